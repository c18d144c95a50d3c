import { expect, test } from 'vitest'
import { judgeStart, type ServiceSign, type StartLook } from './start-verdict.ts'

const down: ServiceSign = { state: 'down' }
const up = (process?: string, forMs = 10_000): ServiceSign => ({ state: 'healthy', process, forMs })
const runs = (process: string, forMs = 0): ServiceSign => ({ state: 'runs', process, forMs })
const answers = (forMs: number): ServiceSign => ({ state: 'answers', forMs })
const ended = (endedForMs: number) => ({ command: 'ended well', endedForMs }) as const

const cases: [what: string, look: Partial<StartLook>, verdict: ReturnType<typeof judgeStart>][] = [
  ['the first sign of a service that was down', { sign: up('1', 0) }, 'wait'],
  ['a service that stays healthy', { sign: up() }, 'ready'],
  ['another process', { old: up('1'), sign: up('2') }, 'ready'],
  ['the old process beside a command that goes on', { old: up('1'), sign: up('1') }, 'unclear'],
  ['an unknown process beside a command that goes on', { old: up(), sign: up() }, 'unclear'],
  ['the old process after a failure', { old: up('1'), sign: up('1'), command: 'failed' }, 'old'],
  ['the old process, which may still be stopping', { old: up('1'), sign: up('1'), ...ended(10_000) }, 'wait'],
  ['a service that had no need of a start', { old: up('1'), sign: up('1'), ...ended(15_000) }, 'ready'],
  ['an unknown process just after the command', { old: up(), sign: up(), ...ended(0) }, 'wait'],
  ['an unknown process that has been away', { old: up(), sign: up(), hasBeenDown: true }, 'ready'],
  ['a new process that may still fall over', { old: runs('1'), sign: runs('2', 8000) }, 'wait'],
  ['a new process that stays', { old: runs('1'), sign: runs('2', 10_000) }, 'ready'],
  ['an address that has begun to answer', { sign: answers(2000) }, 'wait'],
  ['an address that keeps answering', { sign: answers(15_000) }, 'ready'],
  ['an address that answers after a failure', { sign: answers(15_000), command: 'failed' }, 'wait'],
]

test.each(cases)('%s', (_what, look, verdict) => {
  const usual: StartLook = { sign: down, old: down, hasBeenDown: false, command: 'runs', endedForMs: 0 }
  expect(judgeStart({ ...usual, ...look })).toBe(verdict)
})
