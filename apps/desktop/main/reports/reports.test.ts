import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import {
  dayKeyOf,
  MINUTE_MS,
  type ReportRecord,
  type TaskItem,
  type TaskQueueState,
  type TerminalSessionInfo,
  type TerminalSessionStats,
} from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { LOCAL_USER_ID } from '../cloud/cloud-auth.ts'
import type { HostWindow } from '../host/host.ts'
import { Listeners } from '../kit/listeners.ts'
import { LlmChat } from '../llm/llm-chat.ts'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import type { TerminalSenseRound } from '../sensing/sensing.ts'
import type { RoundPatch } from '../sensing/term-sense.ts'
import { NO_TERMINAL, type TerminalEndSnapshot } from '../terminals/terminals.ts'
import { openReports } from './open-reports.ts'

/** From the agents' rounds to the cloud's records, with everything that can come between. */

const PARTS = 'POST /api/v1/report/records/partial'
const WHOLE = 'POST /api/v1/report/records'

let folder: string
let cloud: LocalCloud
let base: string
let user: string
let settings: Map<string, unknown>
let open: { dispose(): void }[]

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'reports-'))
  cloud = await startLocalCloud()
  base = cloud.url
  user = 'anna'
  settings = new Map<string, unknown>(Object.entries({ 'feishu.report.enabled': true, 'feishu.report.offFor': '' }))
  open = []
})
afterEach(async () => {
  for (const desktop of open) desktop.dispose()
  await cloud.close()
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

/** One run of the application on this computer. */
function start() {
  const live = new Map<string, TerminalSessionStats>()
  const figures = new Map<string, TerminalSessionStats>()
  const screens = new Map<string, string>()
  const queues = new Map<string, TaskItem[]>()
  const sensed = new Listeners<[round: TerminalSenseRound]>('round')
  const upserted = new Listeners<[roundId: string, patch: RoundPatch]>('upsert')
  const typed = new Listeners<[sessionId: string, text: string]>('typed')
  const created = new Listeners<[{ sessionId: string; cwd: string; label: string }]>('created')
  const ended = new Listeners<[sessionId: string, snapshot: TerminalEndSnapshot]>('ended')
  const registered: (() => void)[] = []
  const llm = new LlmChat(() => undefined)
  const reports = openReports({
    host: { openPath: async () => '', openExternal: async () => {} },
    home: folder,
    environment: {},
    dataFolder: folder,
    settings: {
      getSetting: (name) => settings.get(name) as never,
      setSetting: (name, value) => settings.set(name, value),
    },
    auth: {
      getCloudApiBase: () => base,
      getEffectiveToken: () => (user === LOCAL_USER_ID ? '' : cloud.loginToken(user)),
      getEffectiveUserId: () => user,
    },
    getDeviceId: () => 'desktop-here',
    relay: {
      afterRegistration: (_delay, work) => {
        registered.push(work)
        return () => {}
      },
    },
    attachments: { taskFileOf: () => undefined },
    llm: {
      summarizeCodingSession: (material, plain) => llm.summarizeCodingSession(material, plain),
      summarizeRoundCompletion: (answer) => llm.summarizeRoundCompletion(answer),
      distillRoundRequirement: (question, context) => llm.distillRoundRequirement(question, context),
    },
    providers: { store: { providerGet: () => null, providerList: () => [] }, resolveLiveProviderId: () => null },
    terminals: {
      sessionCreatedSubscribers: created,
      sessionEndSubscribers: ended,
      onCliInstruction: (listener) => typed.add(listener),
      terminal: (id) => ({ ...NO_TERMINAL, ...live.get(id) }),
      shellStreamList: () => [...live.values()] as unknown as TerminalSessionInfo[],
      shellStreamGetStats: (id) => live.get(id) ?? null,
    },
    sensing: { agent: (id) => agentReading({ tail: () => screens.get(id) ?? '' }) },
    rounds: {
      onTermSenseRound: (listener) => sensed.add(listener),
      onTermSenseRoundUpsert: (listener) => upserted.add(listener),
    },
    queue: {
      taskQueuePeek: (id) => {
        const items = queues.get(id)
        return items ? ({ sessionId: id, items } as unknown as TaskQueueState) : null
      },
    },
  })
  open.push(reports)

  const round = (sessionId: string, number: number, answer: string, more: Partial<TerminalSenseRound> = {}) =>
    sensed.emit({
      ...{ roundId: `${sessionId}:${number}`, sessionId, at: Date.now(), detail: answer, source: 'l2-claude' },
      ...more,
    })
  return {
    round,
    upsert: (roundId: string, patch: RoundPatch) => upserted.emit(roundId, patch),
    type: (sessionId: string, text: string) => typed.emit(sessionId, text),
    openTerminal(sessionId: string, activeMs = MINUTE_MS, cmd = 'claude') {
      created.emit({ sessionId, cwd: '/code/shop', label: 'shop' })
      const times = { createdAt: Date.now() - activeMs, now: Date.now(), activeMs }
      const terminal = { cwd: '/code/shop', label: 'shop', meta: { cmd }, outputBytes: 1000 }
      live.set(sessionId, { sessionId, kind: 'cli', ...terminal, ...times })
      figures.set(sessionId, live.get(sessionId)!)
      screens.set(sessionId, 'everything is done')
    },
    /** The agent has been at work for so much longer. */
    works(sessionId: string, ms: number) {
      const before = figures.get(sessionId)!
      live.set(sessionId, { ...before, activeMs: before.activeMs + ms, now: Date.now() })
      figures.set(sessionId, live.get(sessionId)!)
    },
    setTasks(sessionId: string, ...items: Partial<TaskItem>[]) {
      queues.set(
        sessionId,
        items.map((item) => ({ detail: '', status: 'done', startedAt: Date.now(), ...item }) as TaskItem),
      )
      reports.queueChanged(sessionId)
    },
    /** `meanwhile` happens when others are told of the end. */
    endTerminal(sessionId: string, meanwhile = () => {}) {
      const { now: endedAt, ...terminal } = figures.get(sessionId)!
      ended.emit(sessionId, { ...terminal, endedAt, providerId: null, effectiveProviderId: null, exitCode: 0 })
      meanwhile()
      for (const gone of [live, screens, queues]) gone.delete(sessionId)
    },
    /** Whoever is logged in wants a record, or none. */
    record(isOn: boolean) {
      settings.set('account.syncedUser', user)
      settings.set('feishu.report.enabled', isOn)
      reports.recordingChosen(isOn)
    },
    kill: (sessionId: string) => live.delete(sessionId),
    takeQueue: (sessionId: string) => queues.delete(sessionId),
    register() {
      for (const work of registered) work()
    },
    quit() {
      open = open.filter((desktop) => desktop !== reports)
      reports.dispose()
    },
    reports,
  }
}

async function inCloud(id = user): Promise<ReportRecord[]> {
  const answer = await fetch(`${cloud.url}/api/v1/report/records?days=3`, {
    headers: { authorization: `Bearer ${cloud.loginToken(id)}` },
  })
  return (await answer.json()).items
}

const answersInCloud = async (id?: string) =>
  (await inCloud(id)).flatMap(({ rounds }) => rounds.map(({ detail }) => detail)).sort()

const eventually = (check: () => Promise<void> | void) => vi.waitFor(check)

const pushes = (route: string) => cloud.requests.filter(({ method, path }) => `${method} ${path}` === route)

/** While the cloud is away nothing comes in, whatever is asked. */
const takeCloudAway = (fault: 'refuse' | 502 = 'refuse') => {
  const back = [PARTS, WHOLE].map((route) => cloud.disturb(route, fault))
  return () => {
    for (const end of back) end()
  }
}

test('a task’s round and the terminal’s end reach the cloud as one record', async () => {
  const desktop = start()
  desktop.openTerminal('tsh_a', undefined, 'ANTHROPIC_API_KEY=sk-own claude')
  desktop.setTasks('tsh_a', { id: 't_1', title: 'mend the login', detail: 'mend the login\nand test it' })
  const long = 'much was done. '.repeat(200)
  desktop.round('tsh_a', 1, `${long}\nTASK_DONE_t_1 mended`, { tokens: { input: 5, output: 7 } })
  desktop.type('tsh_a', 'and now the logout')
  desktop.round('tsh_a', 2, 'the logout works too\nTASK_DONE_')
  await eventually(async () => {
    const [record] = await inCloud()
    expect(record).toMatchObject({
      exitCode: -1,
      summary: '',
      project: 'shop',
      cliCmd: 'ANTHROPIC_API_KEY=*** claude',
      tasks: [{ id: 't_1' }],
    })
    expect(record?.rounds).toMatchObject([
      { taskId: 't_1', requirement: 'mend the login', question: 'mend the login\nand test it', tokens: { output: 7 } },
      { question: 'and now the logout', summary: 'the logout works too' },
    ])
    expect(JSON.stringify(record?.rounds)).not.toContain('TASK_DONE')
  })

  // the sensing hands out what it held back while the end is told
  desktop.endTerminal('tsh_a', () => desktop.round('tsh_a', 3, 'one last answer'))
  await eventually(async () => {
    const records = await inCloud()
    expect(records).toMatchObject([
      { exitCode: 0, rounds: [{}, {}, { detail: 'one last answer', summary: 'one last answer' }] },
    ])
    expect(records[0]?.summary).toBe('mend the login')
  })
})

test('a terminal whose queue goes on in another one, as after a restart, alone tells what it did', async () => {
  const back = takeCloudAway()
  const desktop = start()
  const done = { id: 't_1', title: 'mend the login', finishedAt: Date.now() - 1.5 * MINUTE_MS }
  desktop.openTerminal('tsh_a', 2 * MINUTE_MS)
  desktop.setTasks('tsh_a', done)
  desktop.takeQueue('tsh_a')
  desktop.endTerminal('tsh_a', back)
  desktop.openTerminal('tsh_b', MINUTE_MS)
  desktop.setTasks('tsh_b', done, { id: 't_2', title: 'and the logout' })
  desktop.endTerminal('tsh_b')
  await eventually(async () => {
    const told = (await inCloud()).map(({ sessionId, tasks }) => [sessionId, ...tasks.map(({ id }) => id)])
    expect(told.sort()).toEqual([
      ['tsh_a', 't_1'],
      ['tsh_b', 't_2'],
    ])
  })
})

test('a gateway that says yes to everything with its own page has taken nothing', async () => {
  const portal = createServer((_request, response) =>
    response.setHeader('content-type', 'text/html').end('<h1>Welcome'),
  )
  await new Promise<void>((listening) => portal.listen(0, '127.0.0.1', listening))
  base = `http://127.0.0.1:${(portal.address() as AddressInfo).port}`
  const desktop = start()
  desktop.openTerminal('tsh_a')
  desktop.round('tsh_a', 1, 'done in a hotel')
  desktop.endTerminal('tsh_a')
  const waiting = () => readFileSync(join(folder, 'report-records-pending.json'), 'utf8')
  await eventually(() => expect(waiting()).toContain('done in a hotel'))
  base = cloud.url
  desktop.register()
  await eventually(async () => expect(await answersInCloud()).toEqual(['done in a hotel']))
  portal.close()
})

test('a week without the cloud, with a crash and a quit, loses and doubles nothing', async () => {
  const comeBack = takeCloudAway()
  const first = start()
  for (const id of ['tsh_a', 'tsh_b']) first.openTerminal(id)
  first.round('tsh_a', 1, 'ended while the cloud was away')
  first.endTerminal('tsh_a')
  first.round('tsh_b', 1, 'running at the crash')
  const onDisk = () =>
    ['pending', 'running'].map((name) => readFileSync(join(folder, `report-records-${name}.json`), 'utf8'))
  await eventually(() =>
    expect(onDisk()).toEqual([expect.stringContaining('ended while'), expect.stringContaining('at the crash')]),
  )
  open = []

  const second = start()
  second.openTerminal('tsh_c')
  second.round('tsh_c', 1, 'running at the quit')
  second.register()
  second.quit()

  const third = start()
  comeBack()
  third.register()
  const answers = ['ended while the cloud was away', 'running at the crash', 'running at the quit']
  await eventually(async () => expect(await answersInCloud()).toEqual(answers))
  expect((await inCloud()).every(({ summary }) => summary !== '')).toBe(true)
  third.quit()

  const sent = pushes(WHOLE).length
  const fourth = start()
  fourth.register()
  fourth.openTerminal('tsh_d')
  fourth.round('tsh_d', 1, 'the next day')
  await eventually(async () => expect(await answersInCloud()).toContain('the next day'))
  expect(pushes(WHOLE)).toHaveLength(sent)
})

test.each([false, true])(
  'right after an outage a day opens with all of it (already sending: %s)',
  async (isSending) => {
    const comeBack = takeCloudAway()
    const desktop = start()
    const answers = ['the login works', 'the logout works', 'the cart works']
    for (const [index, answer] of answers.entries()) {
      desktop.openTerminal(`tsh_${index}`)
      desktop.round(`tsh_${index}`, 1, answer)
      desktop.endTerminal(`tsh_${index}`)
    }
    const waiting = () => readFileSync(join(folder, 'report-records-pending.json'), 'utf8')
    await eventually(() => expect(answers.filter((answer) => waiting().includes(answer))).toEqual(answers))
    comeBack()
    if (isSending) desktop.register()
    const day = { cwd: '/code/shop', cliCmd: 'claude', date: dayKeyOf(Date.now()) }
    const { filePath = '' } = await desktop.reports.handlers.reportOpenDay(day, {} as HostWindow)
    const page = readFileSync(filePath, 'utf8')
    expect(answers.filter((answer) => page.includes(answer))).toEqual(answers)
  },
)

test('what one user did never reaches another one’s account', async () => {
  const desktop = start()
  desktop.openTerminal('tsh_a')
  const comeBack = takeCloudAway()
  desktop.round('tsh_a', 1, 'anna’s answer')
  await eventually(() => expect(pushes(PARTS)).toHaveLength(1))
  user = 'bert'
  comeBack()
  desktop.round('tsh_a', 2, 'bert’s answer')
  desktop.endTerminal('tsh_a')
  await eventually(async () => expect((await inCloud('bert'))[0]).toMatchObject({ exitCode: 0 }))

  user = LOCAL_USER_ID
  desktop.openTerminal('tsh_b')
  desktop.round('tsh_b', 1, 'nobody’s answer')
  desktop.endTerminal('tsh_b')
  desktop.register()
  await new Promise((resolve) => setTimeout(resolve, 300))
  user = 'anna'
  desktop.register()
  await eventually(async () => expect(await answersInCloud('anna')).toEqual(['anna’s answer', 'nobody’s answer']))
  expect(await answersInCloud('bert')).toEqual(['bert’s answer'])
  expect(JSON.stringify(await inCloud('bert'))).not.toContain('anna')
})

test('what somebody has begun stays his when it ends under another login, also through a crash', async () => {
  const first = start()
  first.openTerminal('tsh_a')
  const annas = { id: 't_1', title: 'anna’s task', status: 'queued', userId: 'anna' } as const
  first.setTasks('tsh_a', annas)
  first.type('tsh_a', 'anna’s question')
  user = 'bert'
  first.round('tsh_a', 1, 'an answer for anna')
  first.setTasks('tsh_a', { ...annas, status: 'executing' })
  first.round('tsh_a', 2, 'what was done without a marker for anna')
  const finished = { ...annas, status: 'done', finishedAt: Date.now() } as const
  first.setTasks('tsh_a', finished)
  first.round('tsh_a', 3, 'all is done for anna\nTASK_DONE_t_1')
  first.type('tsh_a', 'bert’s question')
  first.round('tsh_a', 4, 'an answer for bert')
  await eventually(async () => expect(await answersInCloud('bert')).toEqual(['an answer for bert']))
  expect(JSON.stringify(await inCloud('bert'))).not.toContain('anna')
  const onDisk = () => readFileSync(join(folder, 'report-records-running.json'), 'utf8')
  await eventually(() => expect(onDisk()).toContain('all is done for anna'))
  open = []

  user = 'anna'
  start().register()
  await eventually(async () => expect(await answersInCloud('anna')).toHaveLength(3))
  const [record] = await inCloud('anna')
  expect(record?.tasks).toMatchObject([{ title: 'anna’s task' }])
  expect(JSON.stringify(record)).not.toContain('bert')
})

test('of a terminal that two have used, each has his own time', async () => {
  const desktop = start()
  desktop.openTerminal('tsh_a', 2 * MINUTE_MS)
  desktop.round('tsh_a', 1, 'anna’s answer')
  await eventually(async () => expect(await inCloud('anna')).toMatchObject([{ activeMs: 2 * MINUTE_MS }]))
  user = 'bert'
  desktop.works('tsh_a', 30 * MINUTE_MS)
  desktop.round('tsh_a', 2, 'bert’s answer')
  await eventually(async () => expect(await inCloud('bert')).toMatchObject([{ activeMs: 30 * MINUTE_MS }]))
  user = 'anna'
  desktop.works('tsh_a', 5 * MINUTE_MS)
  desktop.round('tsh_a', 3, 'anna’s next answer')
  desktop.endTerminal('tsh_a')
  await eventually(async () => expect(await inCloud('anna')).toMatchObject([{ exitCode: 0, activeMs: 7 * MINUTE_MS }]))
})

test('who records nothing himself loses nothing of the user before him', async () => {
  const desktop = start()
  const comeBack = takeCloudAway()
  desktop.openTerminal('tsh_a')
  desktop.round('tsh_a', 1, 'anna’s answer')
  await eventually(() => expect(pushes(PARTS)).toHaveLength(1))
  user = 'bert'
  desktop.record(false)
  desktop.endTerminal('tsh_a')
  comeBack()
  user = 'anna'
  desktop.register()
  await eventually(async () => expect(await answersInCloud('anna')).toEqual(['anna’s answer']))
})

test('who wants no record gets none, also while somebody else is logged in who does', async () => {
  const desktop = start()
  desktop.openTerminal('tsh_a')
  desktop.record(false)
  const annas = { id: 't_1', title: 'anna’s task', status: 'queued', userId: 'anna' } as const
  desktop.setTasks('tsh_a', annas)
  desktop.type('tsh_a', 'anna’s question')
  user = 'bert'
  desktop.record(true)
  desktop.round('tsh_a', 1, 'an answer for anna')
  desktop.setTasks('tsh_a', { ...annas, status: 'executing' })
  desktop.round('tsh_a', 2, 'without a marker for anna')
  desktop.setTasks('tsh_a', { ...annas, status: 'done', finishedAt: Date.now() })
  desktop.round('tsh_a', 3, 'all is done for anna\nTASK_DONE_t_1')
  desktop.round('tsh_a', 4, 'an answer for bert')
  await eventually(async () => expect(await answersInCloud('bert')).toEqual(['an answer for bert']))
  desktop.quit()
  expect(readFileSync(join(folder, 'report-records-running.json'), 'utf8')).not.toContain('anna')

  user = 'anna'
  const next = start()
  next.register()
  next.openTerminal('tsh_b')
  next.round('tsh_b', 1, 'anna’s next answer')
  user = 'bert'
  next.endTerminal('tsh_b')
  user = 'anna'
  next.register()
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(await inCloud('anna')).toEqual([])
  expect(JSON.stringify(await inCloud('bert'))).not.toContain('anna')
})

test('what was nobody’s stays with the one who logged in next, also through a crash', async () => {
  user = LOCAL_USER_ID
  const first = start()
  first.openTerminal('tsh_a')
  first.round('tsh_a', 1, 'nobody’s answer')
  const onDisk = () => readFileSync(join(folder, 'report-records-running.json'), 'utf8')
  await eventually(() => expect(onDisk()).toContain('nobody’s answer'))
  user = 'anna'
  first.round('tsh_a', 2, 'anna’s answer')
  await eventually(() => expect(onDisk()).toBe('[]\n'))
  expect(await answersInCloud('anna')).toEqual(['anna’s answer', 'nobody’s answer'])
  first.quit()

  user = 'bert'
  const second = start()
  second.register()
  second.openTerminal('tsh_b')
  second.round('tsh_b', 1, 'bert’s answer')
  await eventually(async () => expect(await answersInCloud('bert')).toEqual(['bert’s answer']))
})

test('answers that get lost on their way double nothing', async () => {
  const desktop = start()
  const ends = [PARTS, WHOLE].map((route) => cloud.disturb(route, 'drop'))
  desktop.openTerminal('tsh_a')
  desktop.round('tsh_a', 1, 'one')
  desktop.endTerminal('tsh_a')
  await eventually(() => expect(pushes(WHOLE)).toHaveLength(1))
  for (const end of ends) end()
  await new Promise((resolve) => setTimeout(resolve, 200))
  desktop.register()
  await eventually(() => expect(pushes(WHOLE)).toHaveLength(2))
  expect(await answersInCloud()).toEqual(['one'])
})

test('only terminals of this run are recorded, and of a killed one the last round too', async () => {
  const desktop = start()
  desktop.round('tsh_old', 1, 'read again after the restart')
  desktop.openTerminal('tsh_idle', 14_999)
  desktop.endTerminal('tsh_idle')
  desktop.round('tsh_idle', 1, 'after its end')
  desktop.openTerminal('tsh_a')
  desktop.kill('tsh_a')
  desktop.round('tsh_a', 1, 'handed out after the kill')
  desktop.endTerminal('tsh_a')
  await eventually(async () => expect(await answersInCloud()).toEqual(['handed out after the kill']))
})

test('a cloud that takes whole records only gets those', async () => {
  const desktop = start()
  cloud.disturb(PARTS, 404)
  desktop.openTerminal('tsh_a')
  desktop.round('tsh_a', 1, 'one')
  await eventually(() => expect(pushes(PARTS)).toHaveLength(1))
  desktop.round('tsh_a', 2, 'two')
  desktop.endTerminal('tsh_a')
  await eventually(async () => expect(await answersInCloud()).toEqual(['one', 'two']))
  expect(pushes(PARTS)).toHaveLength(1)
})

test('the page of a gateway says nothing of what the cloud takes', async () => {
  const desktop = start()
  const end = cloud.disturb(PARTS, { status: 405, html: '<h1>405 Not Allowed</h1>' })
  desktop.openTerminal('tsh_a')
  desktop.round('tsh_a', 1, 'one')
  await eventually(() => expect(pushes(PARTS)).toHaveLength(1))
  end()
  desktop.round('tsh_a', 2, 'two')
  await eventually(async () => expect(await answersInCloud()).toEqual(['one', 'two']))
  expect(pushes(PARTS)).toHaveLength(2)
})

test.each([
  ['awake', 1, 0],
  ['asleep', 9 * 60, 30],
])('what a terminal had done by midnight is no work of the new day: %s', async (_, minutes, wanted) => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 3, 22) })
  const desktop = start()
  desktop.openTerminal('tsh_a')
  desktop.round('tsh_a', 1, 'Tuesday')
  await eventually(async () => expect(await answersInCloud()).toHaveLength(1))
  const startedAt = new Date(2026, 2, 4, 0, minutes).getTime()
  vi.setSystemTime(startedAt)
  desktop.works('tsh_a', 30 * MINUTE_MS)
  desktop.round('tsh_a', 2, 'Wednesday')
  await eventually(async () => expect(await answersInCloud()).toHaveLength(2))
  desktop.endTerminal('tsh_a')
  await eventually(async () => {
    const [today] = await inCloud()
    expect(today).toMatchObject({ startedAt, activeMs: wanted * MINUTE_MS, exitCode: 0 })
  })
  vi.useRealTimers()
})

test('a task that is worked on over midnight belongs to both days', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 11, 31, 23) })
  const desktop = start()
  desktop.openTerminal('tsh_a')
  const task = { id: 't_1', title: 'measure all night', status: 'executing', startedAt: Date.now() } as const
  desktop.setTasks('tsh_a', task)
  await eventually(async () => expect(await inCloud()).toHaveLength(1))
  vi.setSystemTime(new Date(2027, 0, 1, 8))
  desktop.works('tsh_a', 9 * 60 * MINUTE_MS)
  desktop.setTasks('tsh_a', task)
  await eventually(async () => {
    const records = await inCloud()
    const days = records.map(({ startedAt, tasks }) => [new Date(startedAt).getDate(), tasks.length])
    expect(days).toEqual([
      [1, 1],
      [31, 1],
    ])
  })
  vi.useRealTimers()
})

test('a task that waits for its user all night makes no work at midnight', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 3, 23) })
  const desktop = start()
  desktop.openTerminal('tsh_a')
  const task = { id: 't_1', title: 'ask first', startedAt: Date.now() } as const
  desktop.setTasks('tsh_a', { ...task, status: 'executing' })
  await eventually(async () => expect(await inCloud()).toHaveLength(1))
  const answeredAt = new Date(2026, 2, 4, 7, 31).getTime()
  vi.setSystemTime(answeredAt)
  desktop.works('tsh_a', 2 * MINUTE_MS)
  desktop.setTasks('tsh_a', { ...task, status: 'done', finishedAt: answeredAt })
  await eventually(async () => expect((await inCloud())[0]).toMatchObject({ startedAt: answeredAt }))
  vi.useRealTimers()
})

test('a terminal that is open for days has a record for each, and none of them has what wasn’t to be recorded', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(2026, 2, 3, 22) })
  const desktop = start()
  desktop.openTerminal('tsh_a')
  desktop.setTasks('tsh_a', { id: 't_1', title: 'on Tuesday' })
  desktop.round('tsh_a', 1, 'late on Tuesday')
  await eventually(async () => expect(await answersInCloud()).toHaveLength(1))

  vi.setSystemTime(new Date(2026, 2, 4, 9))
  desktop.works('tsh_a', 30 * MINUTE_MS)
  desktop.round('tsh_a', 2, 'early on Wednesday')
  desktop.record(false)
  desktop.setTasks('tsh_a', { id: 't_1', title: 'on Tuesday', startedAt: 1 }, { id: 't_2', title: 'secret' })
  desktop.record(true)
  desktop.setTasks('tsh_a', { id: 't_2', title: 'secret' }, { id: 't_3', title: 'on Wednesday' })
  desktop.endTerminal('tsh_a')
  await eventually(async () => {
    const records = await inCloud()
    expect(
      records.map(({ startedAt, activeMs, tasks, rounds }) => [
        new Date(startedAt).getDate(),
        activeMs / MINUTE_MS,
        ...tasks.map(({ title }) => title),
        ...rounds.map(({ detail }) => detail),
      ]),
    ).toEqual([
      [4, 30, 'on Wednesday', 'early on Wednesday'],
      [3, 1, 'on Tuesday', 'late on Tuesday'],
    ])
    expect(records[0]?.exitCode).toBe(0)
  })
  vi.useRealTimers()
})
