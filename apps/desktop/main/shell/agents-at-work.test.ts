import { expect, test } from 'vitest'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import type { AgentReading } from '../sensing/sensing.ts'
import { agentsAtWork, hasNoAgent } from './agents-at-work.ts'

test.each<[string, Partial<AgentReading> & { readonly queue?: string }, boolean]>([
  ['works', { state: 'busy' }, true],
  ['asks', { hasPrompt: true }, true],
  ['rests between two tasks', { queue: 'running' }, true],
  ['waits for a build that it has left running', { leftRunning: '1 shell' }, true],
  ['rests, and its queue is stopped', { queue: 'stopped' }, false],
  ['has left its terminal', { state: 'busy', presence: 'gone' }, false],
  ['sleeps in the middle of a task', { queue: 'running', presence: 'asleep' }, true],
])('an agent that %s', (_, { queue = 'idle', ...agent }, isAtWork) => {
  const found = agentsAtWork({
    terminals: { shellStreamList: () => [{ sessionId: 't', kind: 'cli', label: 'api' }] as never },
    sensing: { agent: () => agentReading(agent) },
    queue: { taskQueuePeek: () => ({ status: queue }) as never },
  })
  expect(found).toHaveLength(isAtWork ? 1 : 0)
})

test.each<[string, Partial<AgentReading>, boolean | undefined]>([
  ['its shell still loads', { state: 'unknown', presence: 'gone' }, false],
  ['it loads', { state: 'unknown' }, false],
  ['its program is missing', { state: 'unknown', presence: 'gone', isNotInstalled: true }, true],
  ['it ended before its input box came', { state: 'unknown', presence: 'gone', isBackAtPrompt: true }, true],
  ['it has ended after its work', { presence: 'gone' }, true],
  ['another program is in front', { presence: 'replaced' }, undefined],
  ['it sleeps', { presence: 'asleep' }, false],
])('a terminal is without its agent, or not: %s', (_, agent, isWithout) => {
  expect(hasNoAgent(agentReading(agent))).toBe(isWithout)
})
