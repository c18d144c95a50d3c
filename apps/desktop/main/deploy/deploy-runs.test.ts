import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import {
  type DeployProgressEvent,
  type DeployRunEnd,
  type DeployState,
  deployServer,
  deployTarget,
  phoneRequests,
  type Reader,
  read,
} from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import type { BridgeMessage } from '../relay/bridge-client.ts'
import { DeployCloud } from './deploy-cloud.ts'
import { LocalDeployState } from './deploy-local-state.ts'
import { DeployRuns } from './deploy-runs.ts'
import { phoneDeployHandlers } from './phone-handlers.ts'
import type { RunOrder } from './run/run-order.ts'
import { RunHistory } from './run-history.ts'
import type { DeployRunRecord } from './run-record.ts'

const host = new MemoryHost()
const window = host.createWindow({ title: '', width: 1, height: 1, show: false })
const server = read(deployServer, { id: 's-1', host: 'h' })!
const target = (id: string, fields = {}) => read(deployTarget, { id, name: id, serverId: 's-1', ...fields })!

let folder: string
let toPhone: BridgeMessage[]
/** Answers the cloud's posts, in order. */
let posts: { readonly run: DeployRunRecord; readonly answer: (arrived: boolean) => void }[]
let running: {
  readonly order: RunOrder
  readonly end: (result: DeployRunEnd) => void
  readonly fail: (error: Error) => void
}[]
let state: DeployState
let history: RunHistory
let user: string
/** Told to a user who is elsewhere. */
let asked: string[]
let runs: DeployRuns

beforeEach(() => {
  vi.useFakeTimers()
  folder = mkdtempSync(join(tmpdir(), 'deploy-runs-'))
  toPhone = []
  asked = []
  posts = []
  running = []
  state = { servers: [server], targets: [target('t-1'), target('t-2')] }
  user = 'anna'
  history = openHistory()
  runs = openRuns()
})
afterEach(() => {
  history.dispose()
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

const openHistory = () =>
  new RunHistory({
    file: join(folder, 'deploy-runs.json'),
    openFile: join(folder, 'deploy-open-runs.json'),
    cloud: { postRun: (run) => new Promise((answer) => posts.push({ run, answer })) },
    getUserId: () => user,
    tellPhone: (frame) => toPhone.push(frame),
  })

function openRuns(): DeployRuns {
  const execute = (order: RunOrder) => {
    const { promise, resolve: end, reject: fail } = Promise.withResolvers<DeployRunEnd>()
    running.push({ order, end, fail })
    return promise
  }
  return new DeployRuns({
    executors: { deployExecute: execute, deployRollback: execute, deployRestartExecute: execute },
    trace: () => {},
    state: { getLocalDeployState: () => state },
    history,
    tellPhone: (frame) => toPhone.push(frame),
    mainWindow: () => window,
    notice: { asks: ({ targetName }, question) => void asked.push(`${targetName}: ${question}`) },
  })
}

test('a question finds a user who is elsewhere, unless a command only takes its time', async () => {
  publish('t-1')
  const ask = (text: string, reply?: 'wait') =>
    running[0]!.order.run.emit({
      type: 'question',
      qid: text,
      text,
      detail: '',
      canSkip: true,
      ...(reply && { reply }),
    })
  ask('slow', 'wait')
  ask('down')
  window.show()
  window.focus()
  ask('seen')
  window.hide()
  expect(asked).toEqual(['t-1: down'])
  running[0]!.end({ ok: true })
})

const stored = () => JSON.parse(readFileSync(join(folder, 'deploy-runs.json'), 'utf8'))
const ids = (list: readonly { id: string }[]) => list.map(({ id }) => id)
const publish = (id: string) => {
  const launch = runs.launchDeployRun(window, target(id), server, 'desktop')
  if (!launch.ok) throw new Error(launch.error)
  return launch
}

test('a target has one run at a time, others go on beside it', async () => {
  const counts: number[] = []
  runs.onActiveDeployRunsChange((count) => counts.push(count))
  const first = publish('t-1')
  const version = { id: 'v1', restores: [] }
  expect(runs.launchDeployRollback(window, target('t-1'), server, version)).toEqual({
    ok: false,
    error: '「t-1」正在发布中，等它结束（其它配置不受影响，可同时发）',
  })
  publish('t-2')
  expect(runs.getActiveDeployRun()).toMatchObject({ targetId: 't-1', runId: first.runId })
  running[0]?.end({ ok: true, backup: { restores: [] } })
  // the cloud has not answered yet, and nobody waits for it
  expect(await first.outcome).toEqual({ ok: true, backup: { restores: [] } })
  publish('t-1')
  expect(counts).toEqual([1, 2, 1, 2])
})

test('whoever stops a run reads what that means for the site', () => {
  publish('t-1')
  publish('t-2')
  const { order } = running[0]!
  order.run.emit({ type: 'plan', steps: ['build', 'st_1'].map((key) => ({ key, label: key })) })
  for (const [key, meaning] of [
    ['build', '服务器上的文件没有改动'],
    ['st_1', '服务器上的文件可能不全'],
  ] as const) {
    order.run.emit({ type: 'step', key, status: 'running' })
    expect(order.interruption('连接断过')).toContain(`连接断过，做到「${key}」时中断。${meaning}`)
    order.run.emit({ type: 'step', key, status: 'ok' })
  }
})

test('the record tells how each step went', async () => {
  const { outcome } = publish('t-1')
  const { order, end } = running[0]!
  order.run.emit({ type: 'plan', steps: ['build', 'st_1', 'verify'].map((key) => ({ key, label: key.toUpperCase() })) })
  order.run.emit({ type: 'step', key: 'build', status: 'running' })
  for (let line = 1; line <= 250; line++) order.run.emit({ type: 'line', key: 'build', line: String(line) })
  vi.advanceTimersByTime(1500)
  order.run.emit({ type: 'step', key: 'build', status: 'fail' })
  void order.run.askUser({ text: '本地构建失败', detail: '', canSkip: false })
  // nobody reads the first ones of so many at once
  expect(toPhone.filter(({ event }) => (event as DeployProgressEvent).type === 'line')).toHaveLength(200)
  const retold = runs.retellRuns([])
  expect(retold.slice(0, 3)).toMatchObject([
    { type: 'plan', targetId: 't-1', steps: [{ label: 'BUILD' }, {}, {}] },
    { type: 'step', key: 'build', status: 'fail' },
    { type: 'line', line: '51' },
  ])
  expect(retold.at(-1)).toMatchObject({ type: 'question', text: '本地构建失败' })
  order.run.emit({ type: 'done', ok: false, error: 'stopped' })
  end({ ok: false, error: 'stopped' })
  await outcome
  const [record] = stored().recent
  expect(record).toMatchObject({ targetId: 't-1', ok: false, error: 'stopped', origin: 'desktop', durationMs: 1500 })
  expect(record.steps).toMatchObject([
    { status: 'fail', ms: 1500, lines: { length: 200, 0: '51', 199: '250' } },
    { status: 'pending', lines: [] },
    { status: 'pending', lines: ['❓ 等待处理：本地构建失败'] },
  ])
  expect(window.sent.at(-1)).toEqual({
    event: 'onDeployProgress',
    value: {
      type: 'done',
      runId: expect.any(String),
      at: expect.any(Number),
      ok: false,
      error: 'stopped',
      targetId: 't-1',
    },
  })
  expect(toPhone.at(-1)).toMatchObject({ type: 'deploy:progress', targetId: 't-1', event: { type: 'done' } })
})

test('a run that breaks down ends for everybody, and frees its target', async () => {
  const { outcome } = publish('t-1')
  running[0]?.fail(new Error('broken'))
  await expect(outcome).rejects.toThrow('broken')
  expect(window.sent.at(-1)?.value).toMatchObject({ type: 'done', ok: false, error: 'broken', targetId: 't-1' })
  expect(stored().recent).toMatchObject([{ ok: false, error: 'broken' }])
  publish('t-1')
})

describe('after a crash', () => {
  const plan = { type: 'plan', steps: [{ key: 'st_1', label: '上传' }], stamp: 'v1' } as const
  const begin = (backup: readonly string[]) => {
    publish('t-1')
    const { order } = running.at(-1)!
    order.run.emit(plan)
    order.run.emit({ type: 'step', key: 'st_1', status: 'running' })
    order.run.emit({ type: 'backup', backup: { restores: backup } })
    return order
  }
  const startAgain = () => {
    history.dispose()
    history = openHistory()
    runs = openRuns()
    return history.addCutOff()
  }

  test('the next start knows what was cut off, and tells a page until that has noted it', () => {
    begin(['cp old live'])
    const [cut, ...others] = startAgain()
    expect(others).toEqual([])
    expect(cut).toMatchObject({ ok: false, hasChanged: true, error: expect.stringContaining('做到「上传」时中断') })
    vi.advanceTimersByTime(60_000)
    const end = { type: 'done', targetId: 't-1', runId: cut?.id, ok: false, backup: { restores: ['cp old live'] } }
    expect(runs.retellRuns([])).toMatchObject([plan, {}, end])
    expect(runs.retellRuns([cut!.id])).toEqual([])
    expect(startAgain()).toEqual([])
  })

  test.each([
    ['cp -af /bak/. /app/', undefined],
    ["cd '/my app' && mv bak/* .", true],
  ])('an old version that %s would bring back has left its place: %s', (restore, hasChanged) => {
    publish('t-1')
    const { order } = running.at(-1)!
    order.run.emit(plan)
    order.run.emit({ type: 'backup', backup: { restores: [restore] } })
    expect(startAgain()[0]?.hasChanged).toBe(hasChanged)
  })

  test('a run knows its earlier copies, and how the last whole version comes back, however many have failed since', () => {
    for (const restore of ['cp whole live', 'cp ruin live']) {
      begin([restore])
      startAgain()
    }
    expect(begin([])).toMatchObject({ lastWhole: ['cp whole live'], copies: ['cp ruin live', 'cp whole live'] })
  })
})

test('a way back into an empty folder has changed that as soon as its command runs', () => {
  runs.launchDeployRollback(window, target('t-1'), server, { id: 'v1', restores: [] })
  const { order } = running[0]!
  order.run.emit({ type: 'plan', steps: [{ key: 'restore', label: '还原' }], stamp: 'v2' })
  expect(order.interruption('停止')).toContain('没有改动')
  order.run.emit({ type: 'line', key: 'restore', line: '$ cp -af /bak/. /app/' })
  expect(order.interruption('停止')).toContain('可能不全')
})

test('records reach the cloud in the end, also those that came meanwhile', async () => {
  const first = publish('t-1')
  const second = publish('t-2')
  running[0]?.end({ ok: true })
  await first.outcome
  running[1]?.end({ ok: true })
  await second.outcome
  posts[0]?.answer(true)
  posts[1]?.answer(false)
  await vi.advanceTimersByTimeAsync(0)
  expect(ids(stored().recent)).toEqual([second.runId, first.runId])
  expect(ids(stored().pending)).toEqual([second.runId])

  await vi.advanceTimersByTimeAsync(200_000)
  toPhone = []
  user = 'hong'
  await history.flushPendingDeployRuns()
  expect(posts).toHaveLength(2)
  user = 'anna'
  const flushed = history.flushPendingDeployRuns()
  posts[2]?.answer(true)
  await flushed
  expect(stored().pending).toEqual([])
  await vi.advanceTimersByTimeAsync(200_000)
  expect(toPhone.map(({ runId }) => runId)).toEqual(Array(4).fill(second.runId))
})

test.each(['ends', 'is cut off by a crash'])('a run that %s after its user has left stays his', async (end) => {
  publish('t-1')
  const { order } = running[0]!
  order.run.emit({ type: 'plan', steps: [{ key: 'build', label: '构建' }] })
  user = 'hong'
  toPhone = []
  if (end === 'ends') running[0]!.end({ ok: true })
  else {
    history.dispose()
    history = openHistory()
    history.addCutOff()
  }
  await vi.advanceTimersByTimeAsync(200_000)
  await history.flushPendingDeployRuns()
  expect([posts, toPhone]).toEqual([[], []])
  user = 'anna'
  void history.flushPendingDeployRuns()
  expect(posts).toMatchObject([{ run: { targetId: 't-1' } }])
  expect(posts[0]?.run).not.toHaveProperty('userId')
})

test('answers and stops reach the run that they are meant for', async () => {
  publish('t-1')
  publish('t-2')
  const [first, other] = running.map(({ order }) => order.run)
  const question = { text: 'failed', detail: '', canSkip: true }
  const answers = [first!.askUser(question), other!.askUser(question)]
  const open = () => runs.retellRuns([]).filter((event) => event.type === 'question')
  const [{ qid } = { qid: '' }, second] = open()
  expect(runs.deployAnswer(qid, { action: 'retry', input: 'ls' })).toBe(true)
  // whoever else was shown it
  expect(window.sent.at(-1)?.value).toEqual({ type: 'withdrawn', qid, targetId: 't-1' })
  expect(await answers[0]).toEqual({ action: 'retry', input: 'ls' })
  expect(runs.deployAnswer(qid, { action: 'skip' })).toBe(false)
  expect(open()).toEqual([second])

  runs.stop('t-1')
  expect([first!.signal.aborted, other!.signal.aborted]).toEqual([true, false])
  runs.stop()
  expect(await answers[1]).toEqual({ action: 'abort' })
})

test('the phone starts what is ready for it', async () => {
  const start = (id: string) => runs.launchDeployRunById(id)
  state = {
    ...state,
    targets: [target('t-1'), target('draft', { draft: true }), target('lost', { serverId: 's-9' })],
  }
  expect(start('')).toEqual({ ok: false, error: '缺少 targetId' })
  expect(start('t-9').error).toMatch(/^发布配置不存在/)
  expect(start('draft').error).toMatch(/^草稿配置不能发布/)
  expect(start('lost').error).toMatch(/^该配置未绑定服务器/)
  expect(start('t-1')).toMatchObject({ ok: true, targetName: 't-1' })
  const asked = running[0]!.order.run.askUser({ text: 'failed', detail: '', canSkip: true })
  vi.advanceTimersByTime(600_000)
  expect(await asked).toEqual({ action: 'abort' })
  expect(start('t-1').error).toMatch(/正在发布中/)
  state = { servers: [], targets: [] }
  expect(start('t-2').error).toMatch(/^电脑端还没有/)
})

test('what the phone asks is understood as far as it can be', async () => {
  const answers: unknown[] = []
  vi.spyOn(runs, 'deployAnswer').mockImplementation((...answer) => answers.push(answer) > 0)
  const handlers = phoneDeployHandlers({ runs, state: new LocalDeployState(join(folder, 'state.json')) })
  const ask = (name: keyof typeof handlers, request: object) =>
    handlers[name](read<Reader>(phoneRequests.deploy[name], { type: 'request', ...request }) as never)
  expect(ask('deploy:answer', { qid: 'q', action: 'go on', input: 7 })).toEqual({ ok: true })
  ask('deploy:answer', { qid: 'q', action: 'skip', input: 'x' })
  expect(answers).toEqual([
    ['q', { action: 'retry' }],
    ['q', { action: 'skip', input: 'x' }],
  ])
  expect(ask('deploy:status', {})).toEqual({ ok: true, run: null })
  expect(ask('deploy:run', {})).toEqual({ ok: false, error: '缺少 targetId' })
})

describe('the mirror of servers and targets', () => {
  test('is replaced whole and outlives the application', () => {
    const file = join(folder, 'deploy-state.json')
    const mirror = new LocalDeployState(file)
    const next = { servers: [server], targets: [target('t-1')] }
    expect(mirror.setLocalDeployState(next)).toBe(true)
    expect(new LocalDeployState(file).getLocalDeployState()).toEqual(next)
    writeFileSync(file, JSON.stringify({ servers: 'none', targets: [{ id: 7 }, next.targets[0]], versions: [] }))
    expect(new LocalDeployState(file).getLocalDeployState()).toEqual({ servers: [], targets: next.targets })
  })

  test.each([
    [500, JSON.stringify({ message: `${'x'.repeat(300)}${'y'.repeat(300)}` }), `HTTP 500：…${'y'.repeat(300)}`],
    [502, '<html>'.repeat(100), `HTTP 502：${'<html>'.repeat(50)}`],
    [500, '', 'HTTP 500'],
  ])('says why the cloud refuses it: HTTP %i', async (status, body, error) => {
    vi.spyOn(console, 'warn').mockImplementation(() => {})
    const cloud = new DeployCloud({ send: async () => new Response(body, { status }) }, () => 'd')
    expect(await cloud.deployStatePut(state)).toEqual({ ok: false, error })
    vi.restoreAllMocks()
  })
})
