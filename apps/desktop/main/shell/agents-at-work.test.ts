import { expect, test } from 'vitest'
import { agentsAtWork } from './agents-at-work.ts'

interface Agent {
  readonly cliState?: string
  readonly asks?: boolean
  readonly queue?: string
  readonly program?: string
}

test.each<[string, Agent, boolean]>([
  ['works', { cliState: 'busy' }, true],
  ['asks', { asks: true }, true],
  ['rests between two tasks', { queue: 'running' }, true],
  ['rests, and its queue is stopped', { queue: 'stopped' }, false],
  ['has left its terminal', { cliState: 'busy', program: 'bash' }, false],
])('an agent that %s', (_, { cliState = 'idle', asks = false, queue = 'idle', program = 'claude' }, isAtWork) => {
  const found = agentsAtWork({
    terminals: {
      shellStreamList: () => [{ sessionId: 't', kind: 'cli', label: 'api', cliState }] as never,
      shellStreamForegroundProgram: () => program,
    },
    screens: { isCliPromptPending: () => asks, looksLikeBareShell: () => program === 'bash' },
    queue: { taskQueuePeek: () => ({ status: queue }) as never },
  })
  expect(found).toHaveLength(isAtWork ? 1 : 0)
})
