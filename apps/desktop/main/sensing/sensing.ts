import type { CliIdleState, CliKind, CliPermissionEvent } from '@kelvaron/shared'
import type { RoundTokens } from '../agents/turns.ts'
import type { ScreenWatch } from '../terminals/terminals.ts'
import type { AgentView } from './agent-view.ts'

/** The one who feeds tasks and must hear when they end. */
export interface TaskConsumer {
  /** `hasMarker`: the agent itself has said that it is done, which may no longer stand on its screen. */
  onTaskDone(sessionId: string, taskId: string, hasMarker: boolean): void
}

/** One working round of an agent, from its screen or from its own reports. */
export interface TerminalSenseRound {
  readonly roundId: string
  readonly sessionId: string
  readonly at: number
  readonly question?: string
  readonly detail: string
  readonly model?: string
  readonly tokens?: RoundTokens
  readonly source: string
}

/**
 * The answers to all that is asked of one agent and its screen. They change with the screen, and another agent may come: who
 * has waited asks for it anew.
 */
export type AgentReading = Readonly<AgentView>

/** What the agents in the terminals are doing, as the rest of the main process asks for it. */
export interface Sensing extends ScreenWatch {
  agent(sessionId: string): AgentReading
  /** Draws the present screen again on an empty terminal; nothing for a terminal that isn't watched. */
  drawScreen(sessionId: string): Promise<string> | undefined
  /** `agent`: the one that the terminal was opened for, where it is known. */
  armCliTask(sessionId: string, taskId: string, agent?: CliKind): void
  disarmCliTask(sessionId: string): void
  setCliIdleEvents(consumer: TaskConsumer): void
  onCliIdleStateChange(listener: (sessionId: string, state: CliIdleState) => void): () => void
  onCliExecutionComplete(listener: (sessionId: string) => void): () => void
  /** The agent itself reported that a turn began or ended. */
  noteExternalBusy(sessionId: string): void
  noteExternalIdle(sessionId: string): void

  onCliPermissionDetected(listener: (event: CliPermissionEvent) => void): () => void
  /** A reported prompt was answered, or another one has taken its place. */
  onCliPromptGone(listener: (sessionId: string, promptId: string) => void): () => void
  markCliSessionAnswered(sessionId: string): void
  /** The user has refused what the agent asked for. */
  noteCliRefusal(sessionId: string): void
  /** Writes the bottom of the screen to the log where `CLIPERM_DEBUG` is set, for looking into an answer that didn't work. */
  dumpCliSessionScreen(sessionId: string): void

  /** `question`: its text, empty where it isn't known. */
  onCliQuestion(listener: (sessionId: string, question: string) => void): () => void
}
