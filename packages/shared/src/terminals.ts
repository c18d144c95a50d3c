import { amount, flag, listOf, maybe, oneOf, type ReadBy, record, text } from './readers.ts'

/** What runs in a terminal: a plain shell, a login on another machine, or a shell that starts a coding agent. */
export const terminalKind = oneOf('local', 'ssh', 'cli')
export type TerminalKind = ReadBy<typeof terminalKind>

/** Permission prompts: shown to the user, answered with an approving key, or left alone. */
export const permMode = oneOf('confirm', 'auto', 'off')
export type PermMode = ReadBy<typeof permMode>

/** What a terminal was opened with, as far as it may leave the main process: never a password. */
const publicTerminalMeta = record({
  host: maybe(text),
  user: maybe(text),
  port: maybe(amount),
  /** The agent command line of an agent terminal. */
  cmd: maybe(text),
})
export type PublicTerminalMeta = ReadBy<typeof publicTerminalMeta>

/** The same with what only the login gets. */
const terminalMeta = record({
  ...publicTerminalMeta.entries,
  password: maybe(text),
  /** The private key file to log in with. */
  keyPath: maybe(text),
})
export type TerminalMeta = ReadBy<typeof terminalMeta>

export type CliIdleState = 'busy' | 'idle' | 'unknown'

/** What every record of a terminal says. */
export interface TerminalProfile {
  readonly sessionId: string
  readonly kind: TerminalKind
  readonly cwd: string
  readonly label: string
  readonly meta?: PublicTerminalMeta
  readonly group?: string
  readonly lastTaskSummary?: string
  readonly createdAt: number
}

/** How much a terminal has worked until `now`. */
export interface TerminalSessionStats extends TerminalProfile {
  readonly now: number
  readonly activeMs: number
  readonly outputBytes: number
}

/** One live terminal, as pages, the phone, the task queue and the reports see it. */
export interface TerminalSessionInfo extends TerminalProfile {
  readonly permMode: PermMode
  readonly idleTimeoutMs: number
  readonly doneNotify: boolean
  readonly hidden: boolean
  readonly cols: number
  readonly rows: number
  readonly presetId?: string
  readonly projectId?: string
  readonly providerId: string | null
  readonly effectiveProviderId: string | null
  readonly cliState: CliIdleState
  /** The terminal printed something within the last two seconds. */
  readonly busy: boolean
}

/** What a page asks for when it opens a terminal; the folder travels beside it. */
export const terminalSpawnOptions = record({
  kind: maybe(terminalKind),
  meta: maybe(terminalMeta),
  /** Base64 text made by `safeEncrypt`. */
  sshPasswordEnc: maybe(text),
  initialCommand: maybe(text),
  label: maybe(text),
  group: maybe(text),
  presetId: maybe(text),
  projectId: maybe(text),
  providerId: maybe(text),
  /** 0: never closed for idleness. */
  idleTimeoutMs: maybe(amount),
  permMode: maybe(permMode),
  doneNotify: maybe(flag),
  /** No pane shows this terminal; the page that asked embeds it itself. */
  hidden: maybe(flag),
  /** The terminal that this one takes the place of. It ends once it is certain that the new one can start. */
  replaces: maybe(text),
  /** Its agent goes on with the conversation that it had there. */
  continues: maybe(flag),
  shellBin: maybe(text),
  shellArgs: maybe(listOf(text)),
})
export type TerminalSpawnOptions = ReadBy<typeof terminalSpawnOptions>

export interface TerminalSpawnRequest extends TerminalSpawnOptions {
  readonly cwd?: string
}

/** `sessionId` is empty when the terminal could not be opened; `error` then says why. */
export interface TerminalSpawnAnswer {
  readonly sessionId: string
  readonly cwd: string
  readonly label?: string
  readonly idleTimeoutMs?: number
  readonly error?: string
}

/** The notice that a terminal was opened, to the window that owns it. */
export type TerminalCreated = Pick<
  TerminalSessionInfo,
  | 'sessionId'
  | 'cwd'
  | 'label'
  | 'cols'
  | 'rows'
  | 'kind'
  | 'meta'
  | 'permMode'
  | 'idleTimeoutMs'
  | 'doneNotify'
  | 'group'
  | 'presetId'
  | 'projectId'
  | 'providerId'
  | 'effectiveProviderId'
>

/** A terminal that nobody uses is closed after this long, unless asked otherwise. */
export const DEFAULT_IDLE_TIMEOUT_MS = 2 * 60 * 60 * 1000
