import type { Sensing } from '../sensing/sensing.ts'
import { isAgentGone } from '../tasks/agent-presence.ts'
import { isBackAtPrompt, isNotInstalled } from '../tasks/task-outcome.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'

export interface WorkView {
  readonly terminals: Pick<
    Terminals,
    'shellStreamList' | 'shellStreamForegroundProgram' | 'shellStreamHasSleepingAgent'
  >
  readonly screens: Pick<Sensing, 'looksLikeBareShell' | 'isCliPromptPending'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
}

/**
 * The terminals whose agents would be cut off in the middle of their work. One that asks waits to go on with it, and one
 * that rests between two tasks gets the next.
 */
export function agentsAtWork({ terminals, screens, queue }: WorkView): readonly { sessionId: string; label: string }[] {
  return terminals
    .shellStreamList()
    .filter(
      ({ sessionId, kind, cliState }) =>
        kind === 'cli' &&
        (cliState === 'busy' ||
          screens.isCliPromptPending(sessionId) ||
          queue.taskQueuePeek(sessionId)?.status === 'running') &&
        (!isAgentGone(terminals, screens, sessionId) || terminals.shellStreamHasSleepingAgent(sessionId)),
    )
}

interface AgentPlace {
  readonly terminals: Pick<Terminals, 'shellStreamForegroundProgram' | 'shellStreamHasSleepingAgent'>
  readonly screens: Pick<Sensing, 'getCliIdleState' | 'getCliOutputTail' | 'looksLikeBareShell'>
}

/** The agent has ended or never started, and only its shell is there. While it is still to start, that isn't so. */
export function hasNoAgent({ terminals, screens }: AgentPlace, sessionId: string): boolean {
  const hasRun =
    screens.getCliIdleState(sessionId) !== 'unknown' ||
    isNotInstalled(screens, sessionId) ||
    isBackAtPrompt(screens, sessionId)
  return hasRun && isAgentGone(terminals, screens, sessionId) && !terminals.shellStreamHasSleepingAgent(sessionId)
}
