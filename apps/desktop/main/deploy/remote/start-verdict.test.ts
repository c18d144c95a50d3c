import { expect, test } from 'vitest'
import { judgeStart, type ServiceSign, type StartLook } from './start-verdict.ts'

const down: ServiceSign = { state: 'down' }
const up = (process?: string): ServiceSign => ({ state: 'healthy', process })
const runs = (process: string): ServiceSign => ({ state: 'runs', process })
const answers = (forMs: number): ServiceSign => ({ state: 'answers', forMs })

const cases: [what: string, look: Partial<StartLook>, verdict: ReturnType<typeof judgeStart>][] = [
  ['the first sign of a service that was down', { sign: up() }, 'ready'],
  ['another process', { old: up('1'), sign: up('2') }, 'ready'],
  ['the old process, which may still be stopping', { old: up('1'), sign: up('1'), waitedMs: 50_000 }, 'wait'],
  ['the old process beside a command that does not end', { old: up('1'), sign: up('1'), waitedMs: 60_000 }, 'old'],
  ['the old process after a failure', { old: up('1'), sign: up('1'), command: 'failed' }, 'old'],
  [
    'a service that had no need of a start',
    { old: up('1'), sign: up('1'), command: 'ended well', waitedMs: 15_000 },
    'ready',
  ],
  ['an unknown process just after the command', { old: up(), sign: up(), command: 'ended well' }, 'wait'],
  ['an unknown process that has been away', { old: up(), sign: up(), hasBeenDown: true }, 'ready'],
  ['a new process, seen once', { old: runs('1'), sign: runs('2'), last: runs('1') }, 'wait'],
  ['a new process, seen twice', { old: runs('1'), sign: runs('2'), last: runs('2') }, 'wait'],
  ['a new process that stays', { old: runs('1'), sign: runs('2'), last: runs('2'), waitedMs: 10_000 }, 'ready'],
  ['an address that has begun to answer', { sign: answers(2000) }, 'wait'],
  ['an address that keeps answering', { sign: answers(15_000) }, 'ready'],
  ['an address that answers after a failure', { sign: answers(15_000), command: 'failed' }, 'wait'],
]

test.each(cases)('%s', (_what, look, verdict) => {
  const usual: StartLook = { sign: down, old: down, last: down, hasBeenDown: false, command: 'runs', waitedMs: 2000 }
  expect(judgeStart({ ...usual, ...look })).toBe(verdict)
})
