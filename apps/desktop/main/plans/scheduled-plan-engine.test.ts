import { copyFileSync, existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { join, relative } from 'node:path'
import {
  DAY_MS,
  HOUR_MS,
  type NewPlanInput,
  type TerminalSpawnRequest,
  type TermPresetGroup,
  type UserNotice,
} from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { queueStage, type StageTerminal, statuses } from '../tasks/queue-stage.test-support.ts'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { ScheduledPlanEngine } from './scheduled-plan-engine.ts'
import { ScheduledPlans } from './scheduled-plans.ts'

const SECOND = 1000
const MINUTE = 60 * SECOND

/** As many people write a folder. */
const fromHome = (path: string) => `~/${relative(homedir(), path)}/`
const preset = { id: 's1', name: 'Web', type: 'cli', cwd: fromHome(tmpdir()), cliCmd: 'claude' } as const
const groups: TermPresetGroup[] = [{ id: 'g1', name: 'Work', sessions: [preset] }]
const tasks = ['one', 'two', 'three'].map((title) => ({ title, detail: '' }))
const nine: NewPlanInput = {
  name: 'nine',
  kind: 'cli_run',
  trigger: { kind: 'daily', time: '09:00' },
  cli: { cmd: 'claude' },
  cwd: tmpdir(),
  tasks,
}

let folder: string
const timeZone = process.env.TZ

beforeEach(() => {
  process.env.TZ = 'Europe/Berlin'
  // a Monday; the next Sunday is one hour shorter
  vi.useFakeTimers({ now: new Date(2026, 2, 23, 8, 59, 50) })
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'plans-'))
})
afterEach(() => {
  if (timeZone === undefined) delete process.env.TZ
  else process.env.TZ = timeZone
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true })
})

const localTime = (at = Date.now()) =>
  new Date(at).toLocaleString('en-GB', { weekday: 'short', timeStyle: undefined, hour: '2-digit', minute: '2-digit' })

/** Pelora with real plans and queues. Agents need two seconds to start, and `taskMs` for each task. */
function pelora({ file = 'plans.json', taskMs = 10 * SECOND, boots = true, hasWindow = true } = {}) {
  const stage = queueStage()
  const open = new Map<string, StageTerminal>()
  const asked: TerminalSpawnRequest[] = []
  const closedAsIdle = new Map<string, StageTerminal>()
  /** Whose shell asks something before its first prompt. */
  const asking = new Set<string>()
  const notices: (UserNotice & { readonly at: string })[] = []
  const window = { id: 1, isDestroyed: () => false, send: () => {}, catchingUp: () => undefined }
  const plans = new ScheduledPlans(join(folder, file))
  const terminal = (id: string, change: StageTerminal) => {
    open.set(id, { ...open.get(id), ...change })
    stage.terminal(id, change)
  }
  const close = (id: string) => {
    stage.close(id)
    engine.terminalClosed()
    return open.delete(id)
  }
  /** Its pane stays. */
  const closeAsIdle = (id: string) => {
    closedAsIdle.set(id, { ...open.get(id) })
    close(id)
  }
  const engine = new ScheduledPlanEngine({
    plans,
    queue: stage.queue,
    sensing: stage.sensing,
    presetGroups: () => groups,
    projectOf: () => 'pj_1',
    mainWindow: () => (hasWindow ? window : undefined),
    tell: (notice) => notices.push({ ...notice, at: localTime() }),
    terminals: {
      terminal: (id) => {
        const { cwd = '', meta, types } = open.get(id) ?? closedAsIdle.get(id) ?? {}
        const terminal = { ...NO_TERMINAL, cwd, isOpening: asking.has(id), lastUserStdinAt: types ? 1 : 0 }
        return open.has(id) ? { ...terminal, kind: 'cli', ...(meta && { meta }) } : terminal
      },
      shellStreamList: () => [...open].map(([sessionId, info]) => ({ ...info, sessionId, kind: 'cli' }) as never),
      shellStreamIsEnded: (id) => closedAsIdle.has(id),
      shellStreamSpawn: (_window, cwd, request) => {
        closedAsIdle.delete(request.replaces ?? '')
        const sessionId = `t${asked.push({ ...request, cwd })}`
        if (request.meta?.cmd === 'broken') throw new Error('no more terminals')
        const { presetId, meta } = request
        terminal(sessionId, { state: 'unknown', cwd, ...(presetId && { presetId }), ...(meta && { meta }) })
        if (boots) setTimeout(() => open.has(sessionId) && terminal(sessionId, { state: 'idle' }), 2 * SECOND)
        return { sessionId, cwd: '' }
      },
      shellStreamKill: close,
    },
  })
  stage.queue.setTaskQueueHandlers({
    onState: (sessionId, state) => {
      engine.scheduledPlanHandleQueueState(sessionId, state)
      const task = state.items.find(({ status }) => status === 'executing')
      if (!task || state.currentTaskId !== task.id) return
      const isStillAt = () => stage.queue.taskQueuePeek(sessionId)?.currentTaskId === task.id
      setTimeout(() => isStillAt() && stage.finish(sessionId), taskMs)
    },
  })
  engine.initScheduledPlans()
  return {
    ...stage,
    ...{ engine, plans, open, asked, asking, closedAsIdle, notices, terminal, close, closeAsIdle },
    /** When work began, and on which plan. */
    starts: () =>
      notices.flatMap(({ title, at }) => (title.startsWith('定时任务已开始：') ? [`${at} ${title.slice(8)}`] : [])),
    lastRun: (id: string) => plans.get(id)?.lastRun?.summary,
    /** The disk has done with the last change. */
    saved: () =>
      vi.waitFor(() => {
        const { plans: written } = JSON.parse(readFileSync(join(folder, file), 'utf8'))
        expect(written).toEqual(plans.scheduledPlanList())
      }),
    /** What a power cut leaves. */
    cutOff(): string {
      const left = join(folder, 'left.json')
      if (existsSync(join(folder, file))) copyFileSync(join(folder, file), left)
      engine.dispose()
      plans.dispose()
      stage.queue.dispose()
      return 'left.json'
    },
  }
}

test('a week: summer time begins, a night is slept through, and the clock is set', async () => {
  const { plans, starts, lastRun, asked } = pelora()
  const { id } = plans.scheduledPlanCreate(nine)
  const once = plans.scheduledPlanCreate({
    ...nine,
    name: 'once',
    trigger: { kind: 'once', time: '10:00', date: '2026-03-25' },
  })
  plans.scheduledPlanCreate({ ...nine, name: 'weekend', trigger: { kind: 'weekly', time: '02:30', days: [0, 6] } })

  await vi.advanceTimersByTimeAsync(2 * DAY_MS + 4 * HOUR_MS) // Wednesday, 12:59
  vi.setSystemTime(Date.now() + 22 * HOUR_MS) // asleep until Thursday, 10:59
  await vi.advanceTimersByTimeAsync(DAY_MS) // Friday, 10:59
  vi.setSystemTime(Date.now() - 3 * HOUR_MS)
  await vi.advanceTimersByTimeAsync(3 * DAY_MS)
  expect(starts()).toEqual([
    'Mon 09:00 nine',
    'Tue 09:00 nine',
    'Wed 09:00 nine',
    'Wed 10:00 once',
    'Thu 11:00 nine',
    'Fri 09:00 nine',
    'Sat 02:30 weekend',
    'Sat 09:00 nine',
    'Sun 03:30 weekend',
    'Sun 09:00 nine',
  ])
  expect(lastRun(id)).toBe('完成 3/3')
  expect(plans.get(once.id)).toMatchObject({ enabled: false, lastRun: { done: 3, total: 3 } })
  // all of them belong to the one saved terminal, which stays open
  expect(asked).toHaveLength(1)
})

test('nobody is there at night to say whether an agent may update itself', async () => {
  const { plans, asked } = pelora()
  plans.scheduledPlanCreate({ ...nine, cli: { cmd: 'codex --yolo' } })
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(asked).toMatchObject([
    { meta: { cmd: 'codex --yolo' }, initialCommand: 'codex -c check_for_update_on_startup=false --yolo' },
  ])
})

test('a clock that was a year ahead for a moment costs no run', async () => {
  const { plans, starts } = pelora()
  plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(MINUTE)
  vi.setSystemTime(Date.now() + 365 * DAY_MS)
  await vi.advanceTimersByTimeAsync(MINUTE)
  vi.setSystemTime(Date.now() - 365 * DAY_MS)
  await vi.advanceTimersByTimeAsync(2 * DAY_MS)
  expect(starts().slice(2)).toEqual(['Tue 09:00 nine', 'Wed 09:00 nine'])
})

/** The plan is due ten seconds after the start; its terminal is ready some two seconds later. */
test.each([
  ['before its time', 5 * SECOND, 20 * SECOND, '完成 3/3', 0, 1],
  ['while its terminal started', 11 * SECOND, 60 * SECOND, '中断（应用重启），完成 0/3', 0, 0],
  ['just as its tasks were handed over', 13 * SECOND, 60 * SECOND, '中断（应用重启），完成 0/3', 1, 0],
  ['in the middle of its tasks', 30 * SECOND, 60 * SECOND, '中断（应用重启），完成 1/3', 1, 0],
  ['before its time, for too long', 5 * SECOND, 3 * MINUTE, '错过（应用未运行，不补跑）', 0, 0],
])('a power cut %s', async (_, cutAfter, pause, summary, startsBefore, startsAfter) => {
  const first = pelora()
  const { id } = first.plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(cutAfter)
  await first.saved()
  const file = first.cutOff()
  expect(first.starts()).toHaveLength(startsBefore)
  await vi.advanceTimersByTimeAsync(pause)

  const next = pelora({ file })
  await vi.advanceTimersByTimeAsync(5 * MINUTE)
  expect([next.starts().length, next.lastRun(id)]).toEqual([startsAfter, summary])
  const told = { 错过: '错过的定时计划', 中断: '定时任务已停止：nine', 完成: '定时任务已开始：nine' }
  expect(next.notices[0]?.title).toBe(told[summary.slice(0, 2) as keyof typeof told])
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect(next.starts().slice(startsAfter)).toEqual(['Tue 09:00 nine'])
})

test('what was missed while Pelora was away for days is the latest run, not the moment of the start', async () => {
  const first = pelora()
  const { id } = first.plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(5 * SECOND)
  await first.saved()
  const file = first.cutOff()
  await vi.advanceTimersByTimeAsync(2 * DAY_MS + 4 * HOUR_MS)
  const { lastRun } = pelora({ file }).plans.get(id) ?? {}
  expect([localTime(lastRun?.at), lastRun?.missed]).toEqual(['Wed 09:00', true])
})

test('a start just before the time of a plan that was missed the day before doesn’t miss it again', async () => {
  const first = pelora()
  first.plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(5 * SECOND)
  await first.saved()
  const file = first.cutOff()
  await vi.advanceTimersByTimeAsync(DAY_MS - 30 * SECOND)
  const next = pelora({ file })
  await vi.advanceTimersByTimeAsync(5 * MINUTE)
  expect(next.starts()).toEqual(['Tue 09:00 nine'])
})

test('a power cut right after an open terminal got its tasks does not hand them out again', async () => {
  const first = pelora()
  first.terminal('u1', { state: 'idle', presetId: 's1', meta: { cmd: 'claude' } })
  const { id } = first.plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(10 * SECOND + 100)
  expect(first.starts()).toHaveLength(1)
  const next = pelora({ file: first.cutOff() })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect([next.starts(), next.lastRun(id)]).toEqual([[], '中断（应用重启），完成 0/3'])
})

/** Two tasks of the user stand in the terminal already. */
const disturbances: readonly [string, string, (at: ReturnType<typeof pelora>, ids: readonly string[]) => unknown][] = [
  ['nobody interferes', '完成 3/3', () => {}],
  ['the user adds another task', '完成 3/3', ({ queue }) => queue.taskQueueAdd('u1', { title: 'mine too' })],
  ['the user stops the queue', '已停止（1/3 完成，中止 1）', ({ queue }) => queue.taskQueueStop('u1')],
  ['the user clears what is finished', '完成 3/3', ({ queue }, [first = '']) => queue.taskQueueRemove('u1', first)],
  ['the user removes what waits', '完成 2/2', ({ queue }, [, , third = '']) => queue.taskQueueRemove('u1', third)],
  [
    'the user takes all away but the running one',
    '完成 2/2',
    ({ queue }, [, second = '', third = '']) => {
      queue.taskQueueRemove('u1', third)
      queue.taskQueueClearFinished('u1')
      queue.taskQueueRemove('u1', second)
    },
  ],
  ['the terminal is closed', '已停止（1/3 完成，中止 1）', ({ close }) => close('u1')],
]

test.each(disturbances)('in an open terminal, %s: %s', async (_, summary, disturb) => {
  const app = pelora()
  const { plans, queue, terminal, asked, lastRun, starts } = app
  terminal('u1', { state: 'idle', presetId: 's1', meta: { cmd: 'Claude ' } })
  await vi.advanceTimersByTimeAsync(3 * SECOND)
  queue.taskQueueAddBulk('u1', [{ title: 'mine' }, { title: 'mine as well' }])
  const { id } = plans.scheduledPlanCreate(nine)
  const own = () => queue.taskQueuePeek('u1')?.items.filter(({ origin }) => origin === 'plan') ?? []
  while (own()[1]?.status !== 'executing') await vi.advanceTimersByTimeAsync(SECOND)
  expect(plans.get(id)).toMatchObject({ activeRunSessionId: 'u1' })
  disturb(
    app,
    own().map((task) => task.id),
  )
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(lastRun(id)).toBe(summary)
  expect(asked).toEqual([])
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect(starts()).toEqual(['Mon 09:00 nine', 'Tue 09:00 nine'])
})

test('an open terminal whose agent has left stops the run at once, and nothing starts it again', async () => {
  const { plans, queue, terminal, lastRun } = pelora()
  terminal('u1', { state: 'idle', presetId: 's1', meta: { cmd: 'claude' } })
  queue.taskQueueAdd('u1', { title: 'mine' })
  queue.taskQueueMarkDone('u1', queue.taskQueueStop('u1').items[0]!.id)
  terminal('u1', { isAtShell: true })
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(lastRun(id)).toMatch(/^CLI 已经退出/)
  expect(statuses(queue.taskQueueGet('u1'))).toEqual(['mine:done', 'one:aborted', 'two:queued', 'three:queued'])
})

test('what the saved terminal had left behind goes on as well, but is none of the plan’s', async () => {
  const { plans, queue, terminal, close, lastRun } = pelora()
  terminal('u1', { state: 'busy', presetId: 's1', meta: { cmd: 'claude' } })
  queue.taskQueueAddBulk('u1', [{ title: 'mine' }, { title: 'mine too' }])
  queue.taskQueuePause('u1')
  close('u1')
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(3 * MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
  expect(statuses(queue.taskQueueGet('t1'))).toHaveLength(5)
})

test('what a plan didn’t get to before its terminal closed runs once, in the next run', async () => {
  const { plans, queue, terminal, close, lastRun } = pelora()
  terminal('u1', { state: 'idle', presetId: 's1', meta: { cmd: 'claude' } })
  const { id } = plans.scheduledPlanCreate(nine)
  while (queue.taskQueuePeek('u1')?.items[1]?.status !== 'executing') await vi.advanceTimersByTimeAsync(SECOND)
  queue.taskQueueAdd('u1', { title: 'mine' })
  close('u1')
  await vi.advanceTimersByTimeAsync(DAY_MS + 2 * MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
  // it may build on what was cut off
  const ran = ['one:done', 'two:aborted', 'mine:paused', 'one:done', 'two:done', 'three:done']
  expect(statuses(queue.taskQueueGet('t1'))).toEqual(ran)
})

test('a run goes on in the terminal that takes the place of its own, as after a switch of the model', async () => {
  const { plans, queue, terminal, close, lastRun } = pelora()
  const { id } = plans.scheduledPlanCreate(nine)
  terminal('before', { state: 'idle', presetId: 's1', meta: { cmd: 'claude' } })
  await vi.advanceTimersByTimeAsync(25 * SECOND)
  close('before')
  terminal('after', { state: 'idle', presetId: 's1', meta: { cmd: 'claude' } })
  queue.taskQueueAdoptForSession('after', 'before')
  expect(plans.get(id)?.activeRunSessionId).toBe('after')
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
})

test('a run that still goes on is not started again', async () => {
  const { plans, lastRun, starts, engine } = pelora({ taskMs: 13 * HOUR_MS })
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(DAY_MS + MINUTE)
  expect(lastRun(id)).toBe('上一轮仍在执行，本次到点跳过')
  expect(engine.scheduledPlanRunNow(id)).toEqual({ ok: false, error: '上一轮任务还在执行中' })
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect([lastRun(id), starts()]).toEqual(['完成 3/3', ['Mon 09:00 nine', 'Wed 09:00 nine']])
})

test.each([
  [
    'is of a kind that no longer exists',
    { kind: 'chat' },
    {},
    '会话任务（chat）类型已随对话功能下线，请改成终端任务',
    0,
  ],
  ['has nothing to do', { tasks: [] }, {}, '计划配置不完整（缺 CLI 或任务为空）', 0],
  ['finds no window', {}, { hasWindow: false }, '主窗口不可用（应用可能已退到托盘且窗口已销毁）', 0],
  ['has lost its folder', { cwd: '/no/such' }, {}, '目录不存在：/no/such', 0],
  ['gets no terminal', { cli: { cmd: 'broken' } }, {}, 'no more terminals', 1],
  [
    'has an agent that never gets ready',
    {},
    { boots: false },
    'CLI claude 启动超时/失败（120s 未就绪），已关闭终端',
    1,
  ],
])('a plan that %s says so', async (_, change, situation, summary, terminals) => {
  const { plans, engine, notices, open, asked } = pelora(situation)
  const { id } = plans.scheduledPlanCreate({ ...nine, ...change })
  const { nextFireAt } = plans.scheduledPlanToggle(id, false)!
  expect(engine.scheduledPlanRunNow(id)).toEqual({ ok: true })
  await vi.advanceTimersByTimeAsync(3 * MINUTE)
  expect(notices).toMatchObject([{ title: '定时任务失败：nine', body: summary, nav: 'schedule' }])
  expect(plans.get(id)).toMatchObject({ enabled: false, nextFireAt, lastRun: { summary, done: 0 } })
  expect([asked.length, open.size, plans.get(id)?.activeRun]).toEqual([terminals, 0, undefined])
})

test('a plan whose agent isn’t installed says so, not before it is certain, and tries again the next time', async () => {
  const { plans, open, terminal, lastRun, notices } = pelora({ boots: false })
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(12 * SECOND)
  terminal('t1', { isAtShell: true, output: 'bash: claude: command not found\n$' })
  await vi.advanceTimersByTimeAsync(10 * SECOND)
  expect(lastRun(id)).toBeUndefined()
  await vi.advanceTimersByTimeAsync(15 * SECOND)
  expect(lastRun(id)).toMatch(/^启动命令找不到/)
  expect(notices.at(-1)).toMatchObject({ title: '定时任务失败：nine', sessionId: 't1' })
  await vi.advanceTimersByTimeAsync(DAY_MS - 20 * SECOND)
  expect([...open.keys()]).toEqual(['t2'])
  terminal('t2', { state: 'idle' })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
})

test('a plan whose agent fails says why, and begins anew in a terminal that takes the place of the old one', async () => {
  const { plans, queue, open, terminal, lastRun, looksFinished } = pelora({ taskMs: HOUR_MS })
  const { id } = plans.scheduledPlanCreate({ ...nine, cwd: folder })
  await vi.advanceTimersByTimeAsync(20 * SECOND)
  terminal('t1', { failure: '401 no key' })
  looksFinished('t1')
  expect(lastRun(id)).toBe('CLI 执行出错：401 no key')
  expect(plans.get(id)?.lastRun).toMatchObject({ done: 0, aborted: 1, sessionId: 't1' })
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect([...open.keys()]).toEqual(['t2'])
  expect(statuses(queue.taskQueueGet('t2'))).toEqual(['one:executing', 'two:queued', 'three:queued'])
})

test('an agent that needs the user’s help to start keeps its terminal', async () => {
  const { plans, open, terminal, lastRun } = pelora({ boots: false })
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(MINUTE)
  terminal('t1', { types: true })
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect([lastRun(id), open.size]).toEqual(['CLI claude 启动超时/失败（120s 未就绪）', 1])
})

test('a plan whose shell asks something at its start waits for the answer, and the user hears of it', async () => {
  const { plans, notices, terminal, lastRun, asking } = pelora({ boots: false })
  const { id } = plans.scheduledPlanCreate(nine)
  asking.add('t1')
  await vi.advanceTimersByTimeAsync(HOUR_MS)
  expect(notices).toEqual([expect.objectContaining({ title: '定时任务在等你回答：nine', sessionId: 't1' })])
  asking.delete('t1')
  await vi.advanceTimersByTimeAsync(MINUTE)
  terminal('t1', { state: 'idle' })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
})

test('an agent that asks whether it may trust the folder is waited for, and the user hears of it at once', async () => {
  const { plans, notices, terminal, lastRun } = pelora({ boots: false })
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(11 * SECOND)
  expect(plans.get(id)?.activeRun?.state).toBe('starting')
  terminal('t1', { hasDialog: true })
  await vi.advanceTimersByTimeAsync(10 * SECOND)
  expect(plans.get(id)).toMatchObject({ activeRunSessionId: 't1', activeRun: { state: 'asking' } })
  expect(notices).toEqual([expect.objectContaining({ title: '定时任务在等你回答：nine', sessionId: 't1' })])
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect(lastRun(id)).toBe('上一轮在等你回答，本次到点跳过')
  terminal('t1', { hasDialog: false, state: 'idle' })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
})

test('a task that its user is changing holds up the run without a notice of its own, and outlasts the next run', async () => {
  const { plans, queue, notices, lastRun } = pelora()
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(16 * SECOND)
  const [, second] = queue.taskQueueGet('t1').items
  queue.taskQueueCorrect('t1', second!.id, { detail: 'half' })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(queue.taskQueueGet('t1').waitsFor).toBe('edit')
  expect(notices.map(({ title }) => title)).toEqual(['定时任务已开始：nine'])
  queue.taskQueueStop('t1')
  expect(lastRun(id)).toContain('已停止（1/3 完成）')
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect(queue.taskQueueGet('t1').items.find(({ correction }) => correction)?.id).toBe(second!.id)
})

test('a plan that can’t begin before its user has dealt with the terminal says so', async () => {
  const { plans, terminal, notices, lastRun } = pelora()
  terminal('u1', { state: 'idle', presetId: 's1', meta: { cmd: 'claude' }, hasDialog: true })
  const { id } = plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(plans.get(id)?.activeRun).toMatchObject({ state: 'asking', done: [] })
  expect(notices.at(-1)).toMatchObject({ title: '定时任务在等你回答：nine', sessionId: 'u1' })
  terminal('u1', { hasDialog: false })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(lastRun(id)).toBe('完成 3/3')
})

test('what an interrupted run had done is left out if the user wants that', async () => {
  const first = pelora()
  const { id } = first.plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(30 * SECOND)
  await first.saved()
  const { plans, engine, queue, lastRun } = pelora({ file: first.cutOff() })
  expect(plans.get(id)?.lastRun).toMatchObject({ done: 1, left: [1, 2] })
  // its terminal is gone, and nobody is sent there
  expect(plans.get(id)?.lastRun?.sessionId).toBeUndefined()
  engine.scheduledPlanRunNow(id, true)
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(queue.taskQueuePeek('t1')?.items.map(({ title }) => title)).toEqual(['two', 'three'])
  expect(lastRun(id)).toBe('完成 2/2')
})

test('of other tasks, written while the terminal for the rest of the old ones opens, none is left out', async () => {
  const first = pelora()
  const { id } = first.plans.scheduledPlanCreate(nine)
  await vi.advanceTimersByTimeAsync(30 * SECOND)
  await first.saved()
  const { plans, engine, queue } = pelora({ file: first.cutOff() })
  engine.scheduledPlanRunNow(id, true)
  await vi.advanceTimersByTimeAsync(SECOND)
  plans.scheduledPlanUpdate(id, { tasks: ['four', 'five', 'six'].map((title) => ({ title, detail: '' })) })
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect(queue.taskQueuePeek('t1')?.items.map(({ title }) => title)).toEqual(['four', 'five', 'six'])
})

test.each(['its terminal closes', 'the application crashes'])(
  'other tasks, written during a run, are all done afterwards: %s',
  async (end) => {
    let run = pelora()
    const { id } = run.plans.scheduledPlanCreate(nine)
    await vi.advanceTimersByTimeAsync(25 * SECOND)
    run.plans.scheduledPlanUpdate(id, { tasks: ['four', 'five', 'six'].map((title) => ({ title, detail: '' })) })
    await vi.advanceTimersByTimeAsync(5 * SECOND)
    await run.saved()
    if (end === 'its terminal closes') run.close('t1')
    else run = pelora({ file: run.cutOff() })
    await vi.advanceTimersByTimeAsync(5 * SECOND)
    expect(run.plans.get(id)?.lastRun).toMatchObject({ done: 1, total: 3, stopped: true })
    expect(run.plans.get(id)?.lastRun?.left).toBeUndefined()
  },
)

test('plans that are due together in one saved terminal run in their order, also with the same words', async () => {
  const { plans, starts, asked, lastRun } = pelora()
  const same = { ...nine, tasks: tasks.slice(0, 1) }
  const names = ['first', 'copy', 'last']
  const ids = names.map((name) => plans.scheduledPlanCreate({ ...same, name }).id)
  await vi.advanceTimersByTimeAsync(2 * MINUTE)
  expect(starts()).toEqual(names.map((name) => `Mon 09:00 ${name}`))
  expect(asked).toHaveLength(1)
  expect(ids.map(lastRun)).toEqual(['完成 1/1', '完成 1/1', '完成 1/1'])
})

test('a plan without a saved terminal goes on in what its last run has left, until its user takes that over', async () => {
  const { plans, asked, terminal } = pelora()
  plans.scheduledPlanCreate({ ...nine, cwd: fromHome(folder) })
  await vi.advanceTimersByTimeAsync(2 * DAY_MS)
  expect(asked).toHaveLength(1)
  terminal('t1', { types: true })
  await vi.advanceTimersByTimeAsync(DAY_MS)
  expect(asked).toHaveLength(2)
})

test('a terminal that was closed for idleness makes room for the next run’s, unless its user had worked there', async () => {
  const { plans, terminal, closedAsIdle, closeAsIdle, queue } = pelora()
  const { id } = plans.scheduledPlanCreate(nine)
  for (const [sessionId, use] of [
    ['t1', () => undefined],
    ['t2', () => terminal('t2', { types: true })],
    ['t3', () => queue.taskQueueAdd('t3', { title: 'mine', detail: '' })],
  ] as const) {
    await vi.advanceTimersByTimeAsync(HOUR_MS)
    use()
    await vi.advanceTimersByTimeAsync(MINUTE)
    closeAsIdle(sessionId)
    await vi.advanceTimersByTimeAsync(HOUR_MS)
    expect(plans.get(id)?.lastRun?.sessionId).toBe(sessionId)
    await vi.advanceTimersByTimeAsync(DAY_MS - 2 * HOUR_MS - MINUTE)
  }
  await vi.advanceTimersByTimeAsync(MINUTE)
  expect([...closedAsIdle.keys()]).toEqual(['t2', 't3'])
})

test('while its agent starts, a plan is replaced or deleted', async () => {
  const { plans, engine, open, queue, notices } = pelora()
  const elsewhere = { ...nine, cwd: folder }
  const [replaced, deleted] = [plans.scheduledPlanCreate(elsewhere), plans.scheduledPlanCreate(elsewhere)]
  for (const { id } of [replaced, deleted]) engine.scheduledPlanRunNow(id)
  expect(engine.scheduledPlanRunNow(deleted.id)).toEqual({ ok: false, error: '正在触发中，请稍候' })
  await vi.advanceTimersByTimeAsync(SECOND)
  plans.put({ ...replaced, name: 'new', tasks: [{ title: 'other', detail: '' }] })
  plans.scheduledPlanDelete(deleted.id)
  await vi.advanceTimersByTimeAsync(3 * SECOND)
  expect([...open.keys()]).toEqual(['t1'])
  expect(statuses(queue.taskQueueGet('t1'))).toEqual(['other:executing'])
  expect(notices.map(({ title }) => title)).toEqual(['定时任务已开始：new'])
})
