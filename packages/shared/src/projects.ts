import type { PermMode } from './terminals.ts'

export interface ProjectPresetRef {
  readonly id: string
  readonly name: string
  readonly cliCmd: string
  readonly permMode?: PermMode
}

/** One folder that the user works in. */
export interface ProjectRecord {
  readonly id: string
  readonly name: string
  readonly root: string
  readonly defaultCli: string
  readonly presets: readonly ProjectPresetRef[]
  readonly labels: readonly string[]
  readonly deviceId: string
  readonly createdAt: number
  readonly updatedAt: number
  readonly deployTargetId?: unknown
  readonly profile?: unknown
}
