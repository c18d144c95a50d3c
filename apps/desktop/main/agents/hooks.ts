import type { Places } from './places.ts'

/** What an entry in an agent's settings has to name. */
export interface HookPlace extends Places {
  /** Of the programs that agents run to report to us. */
  readonly folder: string
  readonly executable: string
  readonly isPackaged: boolean
  readonly platform: NodeJS.Platform
}

/** Entries in an agent's own settings, by which it reports to us. Only those with our marker are added or removed. */
export interface Hooks {
  /** What pages call these entries. */
  readonly name: string
  install(place: HookPlace): void
  remove(place: HookPlace): void
  /** Throws where its settings can't be read. */
  isInstalled(place: HookPlace): boolean
}
