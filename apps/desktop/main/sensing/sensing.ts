import type { CliIdleState, CliKind, CliPermissionEvent } from '@kelvaron/shared'
import type { RoundTokens } from '../agents/turns.ts'
import type { ScreenWatch } from '../terminals/terminals.ts'

/** The text of one working round, read from the screen. */
export interface RoundDelta {
  readonly text: string
  readonly fromLine: number
  readonly toLine: number
  readonly at: number
}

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

/** What the agents in the terminals are doing, as the rest of the main process asks for it. */
export interface Sensing extends ScreenWatch {
  /** Empty when no task is armed. */
  getArmedTaskId(sessionId: string): string
  getLastRoundDelta(sessionId: string): RoundDelta | undefined
  getCliOutputTail(sessionId: string, maxLines?: number, maxChars?: number): string
  /** Draws the present screen again on an empty terminal; nothing for a terminal that isn't watched. */
  drawScreen(sessionId: string): Promise<string> | undefined
  /** What the agent has said last, as its screen shows it. */
  getCliAnswer(sessionId: string): string
  /** Why the agent's last turn has failed, empty where it gives no reason; nothing when it hasn't. */
  getCliFailure(sessionId: string): string | undefined
  /** `agent`: the one that the terminal was opened for, where it is known. */
  armCliTask(sessionId: string, taskId: string, agent?: CliKind): void
  disarmCliTask(sessionId: string): void
  setCliIdleEvents(consumer: TaskConsumer): void
  onCliIdleStateChange(listener: (sessionId: string, state: CliIdleState) => void): () => void
  onCliExecutionComplete(listener: (sessionId: string) => void): () => void
  /** The agent itself reported that a turn began or ended. */
  noteExternalBusy(sessionId: string): void
  noteExternalIdle(sessionId: string): void

  /** A permission or notice prompt stands on the terminal's screen. */
  isCliPromptPending(sessionId: string): boolean
  /** That very prompt still waits for its answer: the one moment at which a key may be written for it. */
  isPromptOpen(sessionId: string, promptId: string): boolean
  /** The cursor of the prompt's menu has left the first entry, so Enter would choose something else. */
  isPromptCursorAway(sessionId: string): boolean
  onCliPermissionDetected(listener: (event: CliPermissionEvent) => void): () => void
  /** A reported prompt was answered, or another one has taken its place. */
  onCliPromptGone(listener: (sessionId: string, promptId: string) => void): () => void
  markCliSessionAnswered(sessionId: string): void
  /** The user has refused what the agent asked for. */
  noteCliRefusal(sessionId: string): void
  /** The agent's turn ended unfinished, as it was refused something or interrupted. */
  wasStopped(sessionId: string): boolean
  /** It was started, maybe once more, and takes no text yet. */
  isAgentLoading(sessionId: string): boolean
  /** Its user has refused a part of the task, and it went on without that: whatever it says of the task, nobody knows. */
  wasRefused(sessionId: string): boolean
  /** Writes the bottom of the screen to the log where `CLIPERM_DEBUG` is set, for looking into an answer that didn't work. */
  dumpCliSessionScreen(sessionId: string): void

  /** The agent lets somebody choose, at its start or in the middle of a task. */
  isCliQuestionOpen(sessionId: string): boolean
  /** `question`: its text, empty where it isn't known. */
  onCliQuestion(listener: (sessionId: string, question: string) => void): () => void

  /** A menu or question is up: nobody may paste or press Enter now. */
  isMenuOpen(sessionId: string): boolean
  /** What is up is no question of the agent's: it was opened by the agent's user, such as a list of models. */
  isPanelOpen(sessionId: string): boolean
  /** The agent is about to end: what is written now reaches its shell. */
  isAgentLeaving(sessionId: string): boolean
  /** Text still sits in the agent's input box and no sign of work came: Enter was lost. */
  hasUnsentInput(sessionId: string): boolean
  /** What stands in its input box; of a text that fits into it only the first line. */
  getInputText(sessionId: string): string
  /** How often this stands on the screen, wherever the pane has broken its lines. */
  countOnScreen(sessionId: string, text: string): number
  /** All its lines that are in sight. */
  getInputLines(sessionId: string): readonly string[]
  /** The agent waits, but its user has opened an editor or the like over its input box. */
  isInputCovered(sessionId: string): boolean
  /** The agent waits, and nothing stands in its input box. */
  hasEmptyInput(sessionId: string): boolean
  /** Which programs it has left running, in its own words. When one ends, it goes on by itself. */
  getLeftRunning(sessionId: string): string
  /** Whether the agent was seen at work after that time; no answer where that can't be told. */
  hasWorkedSince(sessionId: string, time: number): boolean | undefined
  /** Whether its user has pressed a key at a question after that time, which it may have asked and forgotten since. */
  wasAnsweredSince(sessionId: string, time: number): boolean
  /** Whether it has drawn anything after that time by itself. */
  hasDrawnSince(sessionId: string, time: number): boolean
}
