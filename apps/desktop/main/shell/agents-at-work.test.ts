import { expect, test } from 'vitest'
import { agentsAtWork } from './agents-at-work.ts'

interface Agent {
  readonly cliState?: string
  readonly asks?: boolean
  readonly queue?: string
  readonly program?: string
  readonly sleeps?: boolean
}

test.each<[string, Agent, boolean]>([
  ['works', { cliState: 'busy' }, true],
  ['asks', { asks: true }, true],
  ['rests between two tasks', { queue: 'running' }, true],
  ['rests, and its queue is stopped', { queue: 'stopped' }, false],
  ['has left its terminal', { cliState: 'busy', program: 'bash' }, false],
  ['sleeps in the middle of a task', { queue: 'running', program: 'bash', sleeps: true }, true],
])('an agent that %s', (_, agent, isAtWork) => {
  const { cliState = 'idle', asks = false, queue = 'idle', program = 'claude', sleeps = false } = agent
  const found = agentsAtWork({
    terminals: {
      shellStreamList: () => [{ sessionId: 't', kind: 'cli', label: 'api', cliState }] as never,
      shellStreamForegroundProgram: () => program,
      shellStreamHasSleepingAgent: () => sleeps,
    },
    screens: { isCliPromptPending: () => asks, looksLikeBareShell: () => program === 'bash' },
    queue: { taskQueuePeek: () => ({ status: queue }) as never },
  })
  expect(found).toHaveLength(isAtWork ? 1 : 0)
})
