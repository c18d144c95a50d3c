import type { AgentReading, Sensing } from '../sensing/sensing.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'

export interface WorkView {
  readonly terminals: Pick<Terminals, 'shellStreamList'>
  readonly sensing: Pick<Sensing, 'agent'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
}

/**
 * The terminals whose agents would be cut off in the middle of their work. One that asks waits to go on with it, and one
 * that rests between two tasks gets the next, or waits for a build that it has left running.
 */
export function agentsAtWork({ terminals, sensing, queue }: WorkView): readonly { sessionId: string; label: string }[] {
  return terminals.shellStreamList().filter(({ sessionId, kind }) => {
    const agent = sensing.agent(sessionId)
    const isAtWork =
      agent.state === 'busy' ||
      agent.hasPrompt ||
      agent.leftRunning !== '' ||
      queue.taskQueuePeek(sessionId)?.status === 'running'
    return kind === 'cli' && isAtWork && agent.presence !== 'gone'
  })
}

/**
 * The agent has ended or never started, and only its shell is there. While it is still to start, that isn't so. Another
 * program may have been opened in either, so then there is no answer.
 */
export function hasNoAgent(agent: AgentReading): boolean | undefined {
  const { presence } = agent
  if (presence === 'gone') return agent.state !== 'unknown' || agent.isNotInstalled || agent.isBackAtPrompt
  return presence === 'replaced' ? undefined : false
}
