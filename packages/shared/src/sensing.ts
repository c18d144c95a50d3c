import type { CliKind } from './agents/agents.ts'
import type { CliIdleState } from './terminals.ts'

/** Whose prompt it is, as far as the screen tells. */
export type PromptCliKind = CliKind | 'generic'

export interface CliPermissionOption {
  readonly label: string
  /** The text to write to the terminal for this answer. */
  readonly key: string
}

/** A question that an agent has put on its screen. */
export interface CliPermissionEvent {
  readonly sessionId: string
  /** Names this one question: an answer counts for no other, whatever the terminal shows by then. */
  readonly promptId: string
  readonly cliKind: PromptCliKind
  readonly promptText: string
  readonly options: readonly CliPermissionOption[]
  /** Nothing to decide: the agent only wants to be told to go on. */
  readonly notice: boolean
}

type PromptOptions = Pick<CliPermissionEvent, 'options'>

/** Allows it this once: always the first answer. */
export function approvingKey({ options }: PromptOptions): string {
  return options[0]?.key ?? '\r'
}

export function isRefusing({ options }: PromptOptions, key: string): boolean {
  return options.length > 1 && options.at(-1)?.key === key
}

/** A permission card of the popup window. */
export interface CliPermRequest extends CliPermissionEvent {
  readonly terminalLabel: string
  readonly terminalKind: string
}

/** What the user is told, wherever he looks, and where a press on it leads. */
export interface UserNotice {
  readonly title: string
  readonly body: string
  /** The view that explains it; without one, the terminals. */
  readonly nav?: string
  /** The terminal where it happened. */
  readonly sessionId?: string
  /** Without it, something is done. */
  readonly kind?: 'failed' | 'asking'
  /** Also for whoever comes back hours later: the desktop keeps it. */
  readonly stays?: boolean
}

/** Such a notice as a card of the popup window. */
export interface TaskDoneNotice extends Omit<UserNotice, 'stays'> {
  readonly id: string
}

export interface CliIdleStateEvent {
  readonly sessionId: string
  readonly state: CliIdleState
  /** The agent has just begun to work. */
  readonly justStarted: boolean
}

/** An agent's entries in its own settings, by which it reports to us. */
export interface AgentHookState {
  readonly cli: CliKind
  /** What pages call these entries. */
  readonly name: string
  readonly isInstalled: boolean
}

export interface HookStateAnswer {
  readonly agents: readonly AgentHookState[]
  /** 0 before any event. */
  readonly lastEventAt: number
}
