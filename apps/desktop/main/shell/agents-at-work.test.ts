import { expect, test } from 'vitest'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { agentsAtWork, hasNoAgent, type WorkView } from './agents-at-work.ts'

interface Agent {
  readonly cliState?: string
  readonly asks?: boolean
  readonly queue?: string
  readonly leftRunning?: string
  readonly program?: string
  readonly sleeps?: boolean
}

const terminalsWith = ({ program = '', sleeps = false, cliState = '' }): WorkView['terminals'] => ({
  shellStreamList: () => [{ sessionId: 't', kind: 'cli', label: 'api', cliState }] as never,
  shellStreamForegroundProgram: () => program,
  shellStreamAgentInFront: () => (program === 'claude' ? program : 'no'),
  shellStreamHasSleepingAgent: () => sleeps,
})

test.each<[string, Agent, boolean]>([
  ['works', { cliState: 'busy' }, true],
  ['asks', { asks: true }, true],
  ['rests between two tasks', { queue: 'running' }, true],
  ['waits for a build that it has left running', { leftRunning: '1 shell' }, true],
  ['rests, and its queue is stopped', { queue: 'stopped' }, false],
  ['has left its terminal', { cliState: 'busy', program: 'bash' }, false],
  ['sleeps in the middle of a task', { queue: 'running', program: 'bash', sleeps: true }, true],
])('an agent that %s', (_, agent, isAtWork) => {
  const { cliState = 'idle', asks = false, queue = 'idle', program = 'claude', sleeps = false } = agent
  const found = agentsAtWork({
    terminals: terminalsWith({ program, sleeps, cliState }),
    screens: {
      agent: () =>
        agentReading({ hasPrompt: asks, isAtShell: program === 'bash', leftRunning: agent.leftRunning ?? '' }),
    },
    queue: { taskQueuePeek: () => ({ status: queue }) as never },
  })
  expect(found).toHaveLength(isAtWork ? 1 : 0)
})

test.each<[string, Agent & { readonly output: string }, boolean | undefined]>([
  ['its shell still loads', { cliState: 'unknown', program: 'bash', output: 'claude' }, false],
  ['it loads', { cliState: 'unknown', output: '➜ claude' }, false],
  [
    'its program is missing',
    { cliState: 'unknown', program: 'zsh', output: 'zsh: command not found: claude\n12:04 ➜' },
    true,
  ],
  ['it ended before its input box came', { cliState: 'unknown', program: 'zsh', output: '➜ claude\nNo key\n➜' }, true],
  ['it has ended after its work', { program: 'zsh', output: 'Bye\n➜' }, true],
  ['another program is in front', { program: 'less', output: '➜ less a' }, undefined],
  ['it sleeps', { program: 'zsh', sleeps: true, output: 'suspended\n➜' }, false],
])('a terminal is without its agent, or not: %s', (_, agent, isWithout) => {
  const { cliState = 'idle', program = 'claude', sleeps = false, output } = agent
  const onScreen = { state: cliState, tail: () => output, isAtShell: false, hasInputBox: false }
  expect(hasNoAgent(terminalsWith({ program, sleeps }), onScreen as never, 't')).toBe(isWithout)
})
