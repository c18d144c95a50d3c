import type { CliKind, providerFacts, ReadBy } from '@kelvaron/shared'
import type { Environment, Places } from '../places.ts'
import type { ProviderWriteState } from './write-state.ts'

/** What the adapter of each agent works with. */
export interface SwitchTools extends Places {
  readonly store: {
    readWriteState(cli: CliKind): ProviderWriteState | null
    /** Throws where it can't be kept. */
    writeWriteState(cli: CliKind, state: ProviderWriteState | null): void
  }
  /** Those that run now and read their settings again. Rejects where it isn't known. */
  readersOf(cli: CliKind): Promise<readonly SettingsReader[]>
  /** Does what a crash has cut off, and nothing where somebody has chosen otherwise since. */
  readonly isFinishing?: boolean
}

/** An agent that runs, and goes along with what changes in its settings. */
export interface SettingsReader {
  readonly pid: number
  /** What its shell has given it. */
  readonly environment: Environment
}

/** A model provider with its key in plain text: for the length of one request, and never for a page. */
export type DecryptedProvider = ReadBy<typeof providerFacts> & { readonly apiKey: string }

/** A text for the user that ends a switch before anything was written, or tells what was found after it. */
export class SwitchRefusal extends Error {}

/** By file name; undefined where there is no such file. */
export type Texts = Readonly<Record<string, string | undefined>>

/** An agent's settings, read once and changed in memory. */
export interface OpenSettings {
  /** A value that can't be rewritten answers its own spelling. */
  get(key: string): string | null
  /** Null removes. Throws where it can't be done safely. */
  set(key: string, value: string | null): void
  /** Takes away what is ours by its name, whatever was changed inside. Answers what has to stay. */
  removeOurs?(): readonly string[]
  /** The files' new content: word for word the old one where nothing has changed. */
  texts(): Texts
}

export interface SettingsFiles<Open extends OpenSettings = OpenSettings> {
  readonly cli: CliKind
  /** The first one gets the key. */
  readonly files: (places: Places) => readonly string[]
  /** The key that leads the agent to its provider. */
  readonly pointer: string
  /** Keys whose values are for that provider only. */
  readonly isCredential: (key: string) => boolean
  readonly open: (texts: Texts) => Open
  /** What the agent needs on the way back where the user had nothing. */
  readonly defaultOf?: (settings: Open, key: string) => string | null
  /**
   * For an agent that reads its settings again while it runs, and keeps whatever they no longer mention: what they have to
   * say after the way back, besides the user's own, so that it forgets the provider.
   */
  readonly besideOwn?: (own: Open) => Readonly<Record<string, string>>
  /** As the user knows it. */
  readonly nameOf?: (key: string) => string
  /** Stands before the names of what others have changed. */
  readonly skippedLabel?: string
}

/** Names what is ours in an agent's TOML file. Conversations keep it, so it is the same for every entry. */
export const OUR_NAME = 'kelvaron'

/** Also after a crash, or when another installation has written it. Earlier versions made a name for each entry. */
export function isOurName(name: string | null | undefined): boolean {
  return name === OUR_NAME || (name?.startsWith(`${OUR_NAME}-`) ?? false)
}
