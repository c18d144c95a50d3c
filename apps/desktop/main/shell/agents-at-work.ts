import type { Sensing } from '../sensing/sensing.ts'
import { hasMadeRoom, isAgentGone } from '../tasks/agent-presence.ts'
import { isBackAtPrompt, isNotInstalled } from '../tasks/task-outcome.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'

export interface WorkView {
  readonly terminals: Pick<
    Terminals,
    'shellStreamList' | 'shellStreamForegroundProgram' | 'shellStreamHasSleepingAgent'
  >
  readonly screens: Pick<Sensing, 'looksLikeBareShell' | 'isCliPromptPending' | 'getLeftRunning'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
}

/**
 * The terminals whose agents would be cut off in the middle of their work. One that asks waits to go on with it, and one
 * that rests between two tasks gets the next, or waits for a build that it has left running.
 */
export function agentsAtWork({ terminals, screens, queue }: WorkView): readonly { sessionId: string; label: string }[] {
  return terminals
    .shellStreamList()
    .filter(
      ({ sessionId, kind, cliState }) =>
        kind === 'cli' &&
        (cliState === 'busy' ||
          screens.isCliPromptPending(sessionId) ||
          screens.getLeftRunning(sessionId) !== '' ||
          queue.taskQueuePeek(sessionId)?.status === 'running') &&
        (!isAgentGone(terminals, screens, sessionId) || terminals.shellStreamHasSleepingAgent(sessionId)),
    )
}

export interface AgentPlace {
  readonly terminals: Pick<
    Terminals,
    'shellStreamForegroundProgram' | 'shellStreamAgentInFront' | 'shellStreamHasSleepingAgent'
  >
  readonly screens: Pick<Sensing, 'getCliIdleState' | 'getCliOutputTail' | 'looksLikeBareShell' | 'hasInputBox'>
}

/**
 * The agent has ended or never started, and only its shell is there. While it is still to start, that isn't so. Another
 * program may have been opened in either, so then there is no answer.
 */
export function hasNoAgent({ terminals, screens }: AgentPlace, sessionId: string): boolean | undefined {
  const hasRun =
    screens.getCliIdleState(sessionId) !== 'unknown' ||
    isNotInstalled(screens, sessionId) ||
    isBackAtPrompt(screens, sessionId)
  if (isAgentGone(terminals, screens, sessionId)) {
    return hasRun && !terminals.shellStreamHasSleepingAgent(sessionId)
  }
  return hasMadeRoom(terminals, screens, sessionId) ? undefined : false
}
