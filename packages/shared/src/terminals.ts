/** What runs in a terminal: a plain shell, a login on another machine, or a shell that starts a coding agent. */
export type TerminalKind = 'local' | 'ssh' | 'cli'

/** Permission prompts: shown to the user, answered with an approving key, or left alone. */
export type PermMode = 'confirm' | 'auto' | 'off'

/** What a terminal was opened with, as far as it may leave the main process: never a password. */
export interface PublicTerminalMeta {
  readonly host?: string
  readonly user?: string
  readonly port?: number
  /** The agent command line of an agent terminal. */
  readonly cmd?: string
}

export type CliIdleState = 'busy' | 'idle' | 'unknown'

/** One live terminal, as pages, the phone, the task queue and the reports see it. */
export interface TerminalSessionInfo {
  readonly sessionId: string
  readonly cwd: string
  readonly label: string
  readonly permMode: PermMode
  readonly idleTimeoutMs: number
  readonly doneNotify: boolean
  readonly hidden: boolean
  readonly cols: number
  readonly rows: number
  readonly kind: TerminalKind
  readonly meta?: PublicTerminalMeta
  readonly lastTaskSummary?: string
  readonly group?: string
  readonly presetId?: string
  readonly projectId?: string
  readonly providerId: string | null
  readonly effectiveProviderId: string | null
  readonly createdAt: number
  readonly cliState: CliIdleState
  /** The terminal printed something within the last two seconds. */
  readonly busy: boolean
}

/** What a page asks for when it opens a terminal; the folder travels beside it. */
export interface TerminalSpawnOptions {
  readonly kind?: TerminalKind
  readonly meta?: PublicTerminalMeta & { readonly password?: string }
  /** Base64 text made by `safeEncrypt`. */
  readonly sshPasswordEnc?: string
  readonly initialCommand?: string
  readonly label?: string
  readonly group?: string
  readonly presetId?: string
  readonly projectId?: string
  readonly providerId?: string
  /** 0: never closed for idleness. */
  readonly idleTimeoutMs?: number
  readonly permMode?: PermMode
  readonly doneNotify?: boolean
  /** No pane shows this terminal; the page that asked embeds it itself. */
  readonly hidden?: boolean
  readonly shellBin?: string
  readonly shellArgs?: readonly string[]
}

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

/** One stored terminal preset. The terminal screens own the fields; the main process keeps unknown ones as they are. */
export interface TermPresetSession {
  readonly id: string
  readonly name: string
  readonly [field: string]: unknown
}

export interface TermPresetGroup {
  readonly id: string
  readonly name: string
  readonly sessions?: readonly TermPresetSession[]
  readonly [field: string]: unknown
}

/** Never closed for idleness after this long unless asked otherwise. */
export const DEFAULT_IDLE_TIMEOUT_MS = 2 * 60 * 60 * 1000
