import type {
  CliIdleState,
  CliKind,
  PermMode,
  PublicTerminalMeta,
  TerminalKind,
  TerminalProfile,
  TerminalSessionInfo,
  TerminalSessionStats,
  TerminalSpawnAnswer,
  TerminalSpawnRequest,
} from '@kelvaron/shared'
import type { Listeners } from '../kit/listeners.ts'
import type { TypedLine } from './typed-line.ts'

/** The window that a terminal belongs to, as far as terminals know windows. */
export interface TerminalOwner {
  readonly id: number
  isDestroyed(): boolean
  send(event: string, value: unknown): void
  /** Answers a promise while the window can't draw as fast as it is sent output. */
  catchingUp(): Promise<unknown> | undefined
}

/** What is known of a terminal when its process has ended. */
export interface TerminalEndSnapshot extends TerminalProfile {
  readonly endedAt: number
  readonly activeMs: number
  readonly outputBytes: number
  readonly projectId?: string
  readonly providerId: string | null
  readonly effectiveProviderId: string | null
  readonly exitCode: number
}

/** A terminal that was closed for idleness and not yet dismissed. */
export interface EndedTerminal extends TerminalProfile {
  readonly projectId?: string
  readonly hidden: boolean
  readonly endedAt: number
  readonly reason: 'timeout'
  /** 0: never. */
  readonly lastUserStdinAt: number
}

/**
 * Whether a coding agent is the program that draws in a terminal and gets its keys. `unknown`: the system can't tell, as
 * on Windows, or as with an agent in a container or on another machine.
 */
export type AgentInFront = CliKind | 'yes' | 'no' | 'unknown'

/** What the programs do that have a terminal's keyboard. */
export interface ProgramActivity {
  /** None of them has anything to do, so what was written for them is read. */
  readonly isAtRest: boolean
  /** How long they have kept a processor busy since they were started. */
  readonly workMs: number
}

/** What there is to know of one terminal. Its own room changes it at any time: who has waited asks for it anew. */
export interface Terminal {
  /** Nothing: it has ended. */
  readonly kind?: TerminalKind
  readonly cwd: string
  readonly meta?: PublicTerminalMeta
  readonly createdAt: number
  label: string
  permMode: PermMode
  doneNotify: boolean
  projectId?: string
  effectiveProviderId: string | null
  lastTaskSummary?: string
  /** By the steady clock; 0: never. Also of one that was closed for idleness. */
  lastUserStdinAt: number
  /** What its user has written and not sent yet. */
  readonly typedLine: Pick<TypedLine, 'text' | 'isBegun' | 'endSince'>
  /** Its shell still reads its start files: what it was opened for isn't typed yet. */
  isOpening: boolean
  /** Whoever the last paste was written for ended or fell asleep before it was read, and it was taken away. */
  readonly isPasteLost: boolean

  // For these the system is asked, and some take long to answer

  /** Whether an agent gets the keys that are written now. */
  agentInFront(): AgentInFront
  /** Linux and macOS name the program in front; elsewhere there is no answer. */
  foregroundProgram(): string | undefined
  /** The number of the agent in front: one that was started again has another. Nothing where none can be seen. */
  foregroundProcess(): string | undefined
  /** The agent is stopped, mostly by its user's Ctrl+Z, and reads nothing. */
  hasSleepingAgent(): boolean
  /** Nothing where the system can't tell, as with an agent on another machine. */
  activityInFront(): Promise<ProgramActivity | undefined>
  /** Whether a program that was started from an agent's terminal listens there. */
  servesPort(port: number): Promise<boolean>
  /** Where the agent can read this file: some need a copy of it. */
  readableFile(file: string): string
}

/** What there is to know of one that has ended, or never was. */
export const NO_TERMINAL: Readonly<Terminal> = {
  cwd: '',
  createdAt: 0,
  label: '',
  permMode: 'confirm',
  doneNotify: true,
  effectiveProviderId: null,
  lastUserStdinAt: 0,
  typedLine: { text: '', isBegun: false, endSince: () => undefined },
  isOpening: false,
  isPasteLost: false,
  agentInFront: () => 'no',
  foregroundProgram: () => undefined,
  foregroundProcess: () => undefined,
  hasSleepingAgent: () => false,
  activityInFront: async () => undefined,
  servesPort: async () => false,
  readableFile: (file) => file,
}

/** The program is already chosen here; `resolveSpawnShell` does that for a request. */
export interface SpawnOptions extends Omit<TerminalSpawnRequest, 'cwd' | 'sshPasswordEnc'> {
  readonly cols?: number
  readonly rows?: number
}

/** What an agent does, as far as its terminal has to know it. Without one there it does nothing. */
interface AgentOnScreen {
  readonly state: CliIdleState
  /** It has ended: its shell is back. */
  readonly isAtShell: boolean
  /** Its input box is known, so what stands in there is certain. */
  readonly hasInputBox: boolean
  /** A question or a panel is open, so a key that is typed now belongs to no instruction. */
  readonly hasDialog: boolean
  /** It counts as busy, and draws nothing until its account may go on. */
  readonly awaitsLimit: boolean
  /** Nothing works, asks or waits for its user there. */
  readonly isAtRest: boolean
  /** Which programs it has left running, in its own words: not every system tells of them. */
  readonly leftRunning: string
  /** The last that it has answered. */
  readonly lastRound: object | undefined
}

/**
 * Whoever reads the screens of terminals (sensing) is told everything through this. All calls are cheap and never throw.
 */
export interface ScreenWatch {
  /** Joined output of one terminal, in order. `noticesOnly`: permission prompts are not wanted from it. */
  feed(
    sessionId: string,
    data: string,
    terminal: { kind: TerminalKind; cols: number; rows: number; noticesOnly: boolean },
  ): void
  resize(sessionId: string, cols: number, rows: number): void
  /** Text that the user typed; never what the application writes. */
  noteUserInput(sessionId: string, data: string): void
  /** The terminal has ended or is being closed. */
  unwatch(sessionId: string): void
  /** What the terminal's program asks its terminal is answered from here, before any window has drawn it. */
  answersProgram(sessionId: string): boolean
  /** Answers a promise while output comes faster than it can be read; the program then has to wait. */
  catchingUp(sessionId: string): Promise<unknown> | undefined
  agent(sessionId: string): AgentOnScreen
}

/** The live terminals, as the rest of the main process sees them. The class `ShellBridge` is the real one. */
export interface Terminals {
  readonly outputSubscribers: Listeners<[sessionId: string, data: string]>
  /** Every output chunk, and once at the end a notice of it. Programs may print the same words. */
  readonly sseSubscribers: Listeners<[sessionId: string, data: string, isExitNotice?: boolean]>
  readonly sessionEndSubscribers: Listeners<[sessionId: string, snapshot: TerminalEndSnapshot]>
  readonly sessionCreatedSubscribers: Listeners<[{ sessionId: string; cwd: string; label: string }]>
  readonly resizeSubscribers: Listeners<[sessionId: string, cols: number, rows: number]>
  readonly termOrderSubscribers: Listeners<[]>
  /** Something else that the list says of a live terminal: its name, its mode, what it works on. */
  readonly termChangedSubscribers: Listeners<[]>
  readonly termEndedSubscribers: Listeners<[]>

  resolveSpawnShell(request: TerminalSpawnRequest): Promise<{ shellBin?: string; shellArgs?: readonly string[] }>
  shellStreamSpawn(owner: TerminalOwner, cwd: string, options: SpawnOptions): TerminalSpawnAnswer

  terminal(sessionId: string): Readonly<Terminal>
  shellStreamList(): TerminalSessionInfo[]
  shellStreamGetStats(sessionId: string): TerminalSessionStats | null
  /** Answers the names of terminals whose agent goes along with a switch. From now on they use `keptId`, or null: the new one. */
  shellStreamProviderSwitched(cli: CliKind, keptId: string | null): string[]

  /** As its agent names the conversation that it holds. Nothing: the agent has left it. */
  shellStreamNoteConversation(sessionId: string, conversation: string | undefined): void
  /** Says whether something in a terminal waits for its user, who may come only the next morning. */
  setAwaited(isAwaited: (sessionId: string) => boolean): void
  shellStreamSetPermMode(sessionId: string, mode: PermMode): boolean
  shellStreamSetDoneNotify(sessionId: string, on: boolean): boolean
  shellStreamSetIdleTimeout(sessionId: string, idleTimeoutMs: number): boolean
  shellStreamRename(sessionId: string, label: string): boolean
  shellStreamSetGroup(sessionId: string, group: string): boolean
  shellStreamSetProject(sessionId: string, presetId?: string, projectId?: string): boolean
  shellStreamReorder(orderedIds: readonly string[]): boolean

  /** Keys that the user pressed; an empty text while his input method still has the letters. */
  shellStreamUserInput(sessionId: string, data: string): boolean
  /** A whole command line sent for the user. An agent only gets its text, as with `shellStreamPaste`. */
  shellStreamRunCommand(sessionId: string, command: string): boolean
  /** What the application itself writes; never counts as typing. `reason`: for the log of keys that nobody pressed. */
  shellStreamStdin(sessionId: string, data: string, reason: string): boolean
  /**
   * A text for the agent in front; false where there is none. Whoever sees it there says so with `shellStreamPasteRead`:
   * until then no shell gets it, whatever becomes of the agent.
   */
  shellStreamPaste(sessionId: string, text: string, reason: string): boolean
  shellStreamPasteRead(sessionId: string): void
  shellStreamResize(sessionId: string, cols: number, rows: number): boolean
  shellStreamKill(sessionId: string): boolean
  shellStreamSummarizeInstruction(sessionId: string, text: string): boolean
  shellStreamSetTaskSummary(sessionId: string, summary: string): boolean
  registerTaskSummarizer(summarize: (text: string) => Promise<string>): void
  /** Instruction lines that the user typed into an agent. */
  onCliInstruction(listener: (sessionId: string, text: string) => void): () => void

  /** The newest of a day. */
  shellStreamEndedList(): EndedTerminal[]
  /** Closed for idleness, however long ago. */
  shellStreamIsEnded(sessionId: string): boolean
  shellStreamDismissEnded(sessionId: string): boolean

  /** The terminal page's whole table from terminal to preset. */
  syncTermPresetBinds(binds: Readonly<Record<string, string>>): void
  /** Group and name of a terminal for headers and notices. */
  sessionIdentity(sessionId: string): { group: string; name: string }
  /** `{group} · {name}`, or the name alone. */
  describeTermSession(sessionId: string): string
}
