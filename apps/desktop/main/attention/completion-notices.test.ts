import { mkdtempSync, readFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CliIdleState, TaskItem, UserNotice } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import type { AgentReading } from '../sensing/sensing.ts'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { CompletionNotices } from './completion-notices.ts'

function openNotices({ summary = '', doneNotify = true } = {}) {
  const cards: UserNotice[] = []
  const pushed: unknown[] = []
  const agent: { state: CliIdleState; presence: AgentReading['presence'] } = { state: 'unknown', presence: 'there' }
  const logFile = join(mkdtempSync(join(tmpdir(), 'pelora-notices-')), 'task-done-notify.log')
  const notices = new CompletionNotices({
    terminals: {
      terminal: () => ({ ...NO_TERMINAL, lastTaskSummary: summary, doneNotify }),
      describeTermSession: () => '后端 · api',
    },
    sensing: { agent: () => agentReading(agent) },
    queue: { taskQueuePeek: () => ({ status: 'idle' }) as never },
    pushIdleState: (event) => pushed.push(event),
    tell: (notice) => cards.push(notice),
    logFile,
  })
  /** The agent is busy for so many seconds, then idle. */
  const work = async (seconds: number) => {
    agent.state = 'busy'
    notices.idleStateChanged('t1', 'busy')
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    agent.state = 'idle'
    notices.idleStateChanged('t1', 'idle')
  }
  return { notices, cards, pushed, agent, work, logFile }
}

const task = { id: 't_1', title: '写测试', status: 'done' } as TaskItem

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('long work of a free agent gives one notice, short work none', async () => {
  const { work, cards, pushed, agent } = openNotices({ summary: '修登录' })
  await work(59)
  await vi.advanceTimersByTimeAsync(30_000)
  await work(90)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(cards.map((card) => card.body)).toEqual(['「修登录」已跑完（忙碌约 2 分钟），点击回终端查看结果'])
  expect(pushed).toEqual([
    { sessionId: 't1', state: 'busy', justStarted: true },
    { sessionId: 't1', state: 'idle', justStarted: false },
    { sessionId: 't1', state: 'busy', justStarted: true },
    { sessionId: 't1', state: 'idle', justStarted: false },
  ])
  agent.presence = 'asleep'
  await work(90)
  await vi.advanceTimersByTimeAsync(20_000)
  expect(cards).toHaveLength(1)
})

test('an agent that goes on is not done', async () => {
  const { work, cards } = openNotices()
  await work(120)
  await vi.advanceTimersByTimeAsync(5000)
  await work(30)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(cards).toHaveLength(0)
})

test.each([0, 15])('a queued task that is known to be done after %d seconds has one notice', async (seconds) => {
  const { work, cards, notices, logFile } = openNotices()
  await work(120)
  await vi.advanceTimersByTimeAsync(seconds * 1000)
  notices.queuedTaskEnded('t1', task, 0)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(cards.map((card) => [card.title, card.body])).toEqual([
    ['✅ 后端 · api 任务完成', '「写测试」已完成，队列全部执行完毕'],
  ])
  expect(JSON.parse(readFileSync(logFile, 'utf8'))).toMatchObject({ source: 'queue', sessionId: 't1' })
})

test.each([
  ['manual', 'aborted', [['后端 · api 任务没有完成', '「写测试」：CLI 已经退出', 'failed']]],
  ['plan', 'aborted', []],
  ['plan', 'done', []],
] as const)('a %s task that is %s after long work: whose end is told, and how', async (origin, status, told) => {
  const { work, cards, notices } = openNotices()
  await work(120)
  notices.queuedTaskEnded('t1', { ...task, origin, status, result: 'CLI 已经退出' }, 1)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(cards.map(({ title, body, kind }) => [title, body, kind])).toEqual(told)
})

test('the record of a notice stays whole around a key in it', () => {
  const { notices, logFile } = openNotices()
  notices.queuedTaskEnded('t1', { ...task, title: '设置 TOKEN=abc123' }, 0)
  const record = readFileSync(logFile, 'utf8')
  expect(JSON.parse(record)).toMatchObject({ sessionId: 't1', queueStatus: 'idle' })
  expect(record).not.toContain('abc123')
})

test('switched off means silent', () => {
  const { cards, notices } = openNotices({ doneNotify: false })
  notices.queuedTaskEnded('t1', task, 2)
  expect(cards).toHaveLength(0)
})
