import { spawn } from 'node:child_process'
import {
  appendFileSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import type { TaskItem } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { storeDamaged } from '../kit/json-store.ts'
import { queueStage, statuses } from './queue-stage.test-support.ts'
import { slimTaskStateForBridge } from './task-state-delivery.ts'

let folder: string
let store: string
let stages: ReturnType<typeof queueStage>[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'task-queues-'))
  store = join(folder, 'data', 'task-queues.sqlite3')
  stages = []
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  for (const stage of stages) stage.queue.dispose()
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

/** Starts the engine on the same file, as the next run of the application does. The one before has ended, unsaved. */
function nextRun(path = store) {
  stages.at(-1)?.queue.dispose()
  const stage = queueStage(path, join(folder, 'data', 'cli-events'))
  stages.push(stage)
  return stage
}

function inStore<T>(use: (database: DatabaseSync) => T): T {
  const database = new DatabaseSync(store)
  try {
    return use(database)
  } finally {
    database.close()
  }
}

const rowIds = () =>
  inStore((database) =>
    database
      .prepare('SELECT session_id AS id FROM task_queues ORDER BY 1')
      .all()
      .map((row) => row.id),
  )

function reportStop(sessionId: string, text: string, at = Date.now()) {
  mkdirSync(join(folder, 'data', 'cli-events'), { recursive: true })
  const line = JSON.stringify({
    hook_event_name: 'Stop',
    last_assistant_message: text,
    _kelvaronSessionId: sessionId,
    _at: at,
  })
  appendFileSync(join(folder, 'data', 'cli-events', `spool-${sessionId}.jsonl`), `${line}\n`)
}

/** What the file holds of a queue, while another process may be writing it. */
const stored = (sessionId: string) =>
  inStore((database) => {
    const row = database.prepare('SELECT state FROM task_queues WHERE session_id = ?').get(sessionId)
    return row && statuses(JSON.parse(String(row.state)))
  })

/** Runs `script` with a stage in a process of its own and kills it the hard way once the file holds these tasks. */
async function runUntilSaved(script: string, sessionId: string, ...tasks: string[]): Promise<void> {
  const support = new URL('queue-stage.test-support.ts', import.meta.url).href
  const child = spawn(
    process.execPath,
    [
      '--input-type=module',
      '--eval',
      `import { queueStage } from ${JSON.stringify(support)}
       const stage = queueStage(${JSON.stringify(store)}), { queue } = stage
       ${script}
       setInterval(() => {}, 1000)`,
    ],
    { stdio: ['ignore', 'ignore', 'inherit'] },
  )
  const ended = new Promise((resolve) => child.on('exit', resolve))
  try {
    await vi.waitFor(() => expect(stored(sessionId)).toEqual(tasks), { interval: 20 })
  } finally {
    child.kill('SIGKILL')
    await ended
  }
}

test('two hard kills in the middle of a queue lose no task and repeat none that was finished', async () => {
  await runUntilSaved(
    `stage.terminal('tsh_a', { presetId: 'p1' })
     queue.taskQueueAddBulk('tsh_a', [{ title: 'one' }, { title: 'two' }, { title: 'three' }, { title: 'four' }])
     stage.finish('tsh_a')`,
    'tsh_a',
    ...['one:done', 'two:executing', 'three:queued', 'four:queued'],
  )
  await runUntilSaved(
    `stage.terminal('tsh_b', { presetId: 'p1' })
     queue.taskQueueAdoptForSession('tsh_b')
     queue.taskQueueAdd('tsh_b', { title: 'five' })`,
    'tsh_b',
    ...['one:done', 'two:executing', 'three:queued', 'four:queued', 'five:queued'],
  )
  const { queue, terminal, written } = nextRun()
  const [two] = queue.taskQueuePeek('tsh_b')!.items.filter((task) => task.title === 'two')
  expect(two!.interruptedAt).toBeGreaterThan(0)
  terminal('tsh_c', { presetId: 'p1' })
  const state = queue.taskQueueGet('tsh_c')
  expect(statuses(state)).toEqual(['one:done', 'two:queued', 'three:queued', 'four:queued', 'five:queued'])
  expect(state.status).toBe('running')
  // the agent may have done half of it
  await vi.waitFor(() => expect(written[0]).toMatch(/【任务内容】two\n【继续上次执行】/))
})

test('an interrupted task in a queue that has stopped since goes on when its user says so', async () => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAddBulk('tsh_a', [{ title: 'one' }, { title: 'two' }])
  first.queue.flushTaskQueue()
  const { queue, terminal } = nextRun()
  terminal('tsh_b', { state: 'busy' })
  const [one, two] = queue.taskQueueGet('tsh_b').items as [TaskItem, TaskItem]
  queue.taskQueueMoveTo('tsh_b', two.id, one.id, 'before')
  // the agent has ended
  terminal('tsh_b', { state: 'idle', isAtShell: true })
  await vi.waitFor(() => expect(statuses(queue.taskQueueGet('tsh_b'))).toEqual(['two:aborted', 'one:queued']))
  expect(queue.taskQueueGet('tsh_b').status).toBe('stopped')
  terminal('tsh_b', { isAtShell: false })
  queue.taskQueueSetPaused('tsh_b', one.id, false)
  expect(queue.taskQueueGet('tsh_b').status).toBe('running')
})

test('a task that the agent finished while nobody listened is done at the next start', () => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAddBulk('tsh_a', [{ title: 'one' }, { title: 'two' }])
  const [one, two] = first.queue.taskQueueGet('tsh_a').items as [TaskItem, TaskItem]
  first.queue.flushTaskQueue()
  reportStop('tsh_a', `old run TASK_DONE_${one.id}`, one.startedAt! - 5)
  reportStop('tsh_a', `all clean\nTASK_DONE_${one.id} renamed the files`)
  reportStop('tsh_a', `the prefix TASK_DONE_ and the id ${two.id} apart prove nothing`)

  const items = nextRun().queue.taskQueuePeek('tsh_a')!.items
  expect(items.map((task) => task.status)).toEqual(['done', 'queued'])
  expect(items[0]!.resultDetail).toContain('all clean')
})

test('a queue follows its terminal, never a terminal that is still open or was opened by the application', () => {
  const { queue, terminal, close } = nextRun()
  terminal('tsh_a', { cwd: 'C:/Code/App/', state: 'busy' })
  queue.taskQueueAdd('tsh_a', { title: 'one' })
  terminal('tsh_b', { cwd: 'c:\\code\\app' })
  expect(queue.taskQueueGet('tsh_b').items).toEqual([])
  close('tsh_a')
  terminal('tsh_m', { cwd: 'c:\\code\\app' })
  queue.taskQueueMarkMachineSession('tsh_m')
  terminal('tsh_h', { cwd: 'c:\\code\\app', hidden: true })
  expect(queue.taskQueueGet('tsh_m').items).toEqual([])
  expect(queue.taskQueueGet('tsh_h').items).toEqual([])
  expect(statuses(queue.taskQueueGet('tsh_b'))).toEqual(['one:queued'])
  queue.flushTaskQueue()
  expect(rowIds()).toEqual(['tsh_b'])
})

test('what its user adds in a terminal that a plan has opened comes back to him, and nothing of the plan’s', () => {
  const place = { projectId: 'app', meta: { cmd: 'claude' }, state: 'busy' } as const
  const planned = { title: 'planned', origin: 'plan' }
  const first = nextRun()
  first.terminal('tsh_u', place)
  first.queue.taskQueueAdd('tsh_u', { title: 'in his terminal' })
  vi.spyOn(Date, 'now').mockReturnValue(Date.now() + 1000)
  for (const id of ['tsh_m', 'tsh_n']) {
    first.terminal(id, place)
    first.queue.taskQueueMarkMachineSession(id)
  }
  first.queue.taskQueueAddBulk('tsh_m', [planned, { title: 'own' }])
  first.queue.taskQueueAddBulk('tsh_n', [planned])
  // started anew, it goes on as a whole
  first.close('tsh_m')
  first.terminal('tsh_k', place)
  first.queue.taskQueueAdoptForSession('tsh_k', 'tsh_m')
  expect(first.queue.taskQueueGet('tsh_k').status).toBe('running')
  expect(statuses(first.queue.taskQueueGet('tsh_k'))).toEqual(['planned:queued', 'own:queued'])
  first.queue.flushTaskQueue()

  const { queue, terminal } = nextRun()
  const found = ['tsh_1', 'tsh_2', 'tsh_3'].map((id) => {
    terminal(id, place)
    const state = queue.taskQueueGet(id)
    return [state.status, ...statuses(state)]
  })
  expect(found).toEqual([['running', 'in his terminal:queued'], ['running', 'own:queued'], ['idle']])
  queue.taskQueueApplyPresetBinds({})
  queue.flushTaskQueue()
  expect(rowIds()).toEqual(['tsh_1', 'tsh_2'])
})

test('the file says in the words of all versions why a queue stands; at the next start it no longer does', () => {
  const first = nextRun()
  first.terminal('tsh_a', { isCovered: true })
  first.queue.taskQueueAdd('tsh_a', { title: 'one' })
  first.queue.flushTaskQueue()
  const state = inStore((database) => database.prepare('SELECT state FROM task_queues').get()?.state)
  expect(JSON.parse(String(state))).toMatchObject({ status: 'running', blockedReason: 'manual', waitsFor: 'program' })
  const told = slimTaskStateForBridge(nextRun().queue.taskQueuePeek('tsh_a')!)
  expect([told.status, told.blockedReason, told.waitsFor]).toEqual(['running', undefined, undefined])
})

test('a terminal that was saved as a preset meanwhile finds its tasks, and its user decides whether they go on', () => {
  const { queue, terminal, close } = nextRun()
  const place = { projectId: 'app', meta: { cmd: 'claude' }, state: 'busy' } as const
  terminal('tsh_a', place)
  queue.taskQueueAdd('tsh_a', { title: 'one' })
  close('tsh_a')
  terminal('tsh_b', { ...place, presetId: 'p-1' })
  expect(statuses(queue.taskQueueGet('tsh_b'))).toEqual(['one:queued'])
  expect(queue.taskQueueGet('tsh_b').status).toBe('paused')
})

test('a terminal that is opened again at once gets back its tasks, and not the one that its user has ended so', () => {
  const { queue, terminal, close } = nextRun()
  terminal('tsh_a')
  queue.taskQueueAddBulk('tsh_a', [{ title: 'one' }, { title: 'two' }])
  close('tsh_a')
  terminal('tsh_b')
  expect(statuses(queue.taskQueueGet('tsh_b'))).toEqual(['one:aborted', 'two:queued'])
  expect(queue.taskQueueGet('tsh_b').status).toBe('stopped')
})

test('after reopening, each agent of a project finds its own tasks, however it is started', () => {
  const open = (stage: ReturnType<typeof queueStage>, sessionId: string, cmd: string) => {
    stage.terminal(sessionId, { projectId: 'app', meta: { cmd }, state: 'busy' })
    return statuses(stage.queue.taskQueueGet(sessionId))
  }
  const first = nextRun()
  for (const agent of ['claude', 'codex', 'gemini']) {
    open(first, `tsh_${agent}`, agent)
    first.queue.taskQueueAdd(`tsh_${agent}`, { title: `for ${agent}` })
  }
  first.queue.flushTaskQueue()
  first.queue.dispose()

  const second = nextRun()
  expect(open(second, 'tsh_1', 'gemini')).toEqual(['for gemini:queued'])
  expect(open(second, 'tsh_2', 'claude -c')).toEqual(['for claude:queued'])
  expect(open(second, 'tsh_3', 'kimi')).toEqual([])
  second.queue.flushTaskQueue()
  second.queue.dispose()

  // an earlier version has stored it without its agent
  inStore((database) => database.exec("UPDATE task_queue_owners SET owner_key = 'project:app'"))
  const third = nextRun()
  expect(open(third, 'tsh_4', 'claude')).toHaveLength(1)
  expect(third.queue.taskQueueGet('tsh_4').status).toBe('paused')
})

test('of several queues that a terminal left behind, the newest comes first; a preset may be known late', () => {
  const { queue, terminal, close } = nextRun()
  vi.spyOn(Date, 'now').mockReturnValue(2000)
  terminal('tsh_a', { presetId: 'p1', state: 'busy' })
  queue.taskQueueAdd('tsh_a', { title: 'old' })
  terminal('tsh_b', { presetId: 'p1', state: 'busy' })
  vi.spyOn(Date, 'now').mockReturnValue(3000)
  queue.taskQueueAdd('tsh_b', { title: 'new' })
  close('tsh_a')
  close('tsh_b')

  terminal('tsh_c')
  expect(queue.taskQueueGet('tsh_c').items).toEqual([])
  terminal('tsh_c', { presetId: 'p1' })
  expect(statuses(queue.taskQueueGet('tsh_c'))).toEqual(['new:queued'])
  terminal('tsh_d', { presetId: 'p1' })
  expect(statuses(queue.taskQueueGet('tsh_d'))).toEqual(['old:queued'])
})

test('a stored queue waits untouched until its terminal is opened again', async () => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAddBulk('tsh_a', [{ title: 'one' }])
  first.queue.flushTaskQueue()
  first.queue.dispose()

  vi.useFakeTimers()
  try {
    const { queue, terminal, written } = nextRun()
    await vi.advanceTimersByTimeAsync(200_000)
    expect(statuses(queue.taskQueuePeek('tsh_a')!)).toEqual(['one:queued'])
    terminal('tsh_b')
    queue.taskQueueAdoptForSession('tsh_b')
    expect(written).toEqual([])
    await vi.advanceTimersByTimeAsync(1000)
    expect(statuses(queue.taskQueueGet('tsh_b'))).toEqual(['one:executing'])
  } finally {
    vi.useRealTimers()
  }
})

test.each([
  ['at work', false, 'one:queued'],
  ['paused', true, 'one:paused'],
])('a locked store is read and written as soon as the lock is gone; a queue was %s', (_case, isPaused, one) => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAdd('tsh_a', { title: 'one' })
  if (isPaused) first.queue.taskQueuePause('tsh_a')
  first.queue.flushTaskQueue()
  first.queue.dispose()

  const other = new DatabaseSync(store)
  // without its write-ahead log an exclusive lock keeps readers out as well
  other.exec('PRAGMA journal_mode = DELETE; BEGIN EXCLUSIVE')
  const second = nextRun()
  second.terminal('tsh_x', { presetId: 'other' })
  second.queue.taskQueueAdd('tsh_x', { title: 'new' })
  second.terminal('tsh_b')
  expect(second.queue.taskQueueGet('tsh_b').items).toEqual([])
  second.queue.taskQueueAdd('tsh_b', { title: 'two' })
  other.exec('ROLLBACK')
  other.close()
  second.queue.flushTaskQueue()
  expect(statuses(second.queue.taskQueuePeek('tsh_b')!)).toEqual([one, 'two:executing'])
  expect(rowIds()).toEqual(['tsh_b', 'tsh_x'])
})

test('one notice tells that tasks can’t be stored, and the next only after they could', async () => {
  vi.useFakeTimers()
  try {
    const { queue, terminal, trouble } = nextRun()
    terminal('tsh_a', { state: 'busy' })
    queue.taskQueueAdd('tsh_a', { title: 'kept' })
    queue.flushTaskQueue()
    const disk = new DatabaseSync(store)
    for (const expected of [1, 2]) {
      disk.exec('BEGIN IMMEDIATE')
      queue.taskQueueAdd('tsh_a', { title: 'one' })
      await vi.advanceTimersByTimeAsync(3000)
      expect(trouble).toHaveLength(expected - 1)
      await vi.advanceTimersByTimeAsync(12_000)
      expect(trouble).toHaveLength(expected)
      disk.exec('ROLLBACK')
      await vi.advanceTimersByTimeAsync(3000)
      expect(stored('tsh_a')).toHaveLength(expected + 1)
    }
    disk.exec('BEGIN IMMEDIATE')
    queue.taskQueueAdd('tsh_a', { title: 'last' })
    await vi.advanceTimersByTimeAsync(3000)
    disk.exec('ROLLBACK')
    // as the last one who has the store open, it moves the journal into the file
    disk.close()
    await vi.advanceTimersByTimeAsync(3000)
    expect(stored('tsh_a')).toHaveLength(4)
    expect(readdirSync(join(folder, 'data')).filter((name) => name.includes('.broken-'))).toEqual([])
  } finally {
    vi.useRealTimers()
  }
})

test.each([
  ['before the start', (queue: () => void) => [damage(), queue()]],
  ['while the application runs', (queue: () => void) => [queue(), damage()]],
])('a store damaged %s is kept beside a new one', (when, order) => {
  mkdirSync(join(folder, 'data'))
  let stage: ReturnType<typeof queueStage>
  const told: string[] = []
  const stop = storeDamaged.add((file) => told.push(file))
  order(() => {
    stage = nextRun()
    stage.terminal('tsh_a')
    stage.queue.taskQueueAdd('tsh_a', { title: 'one' })
  })
  stage!.queue.taskQueueAdd('tsh_a', { title: 'two' })
  stage!.queue.flushTaskQueue()
  expect(rowIds()).toEqual(['tsh_a'])
  const kept = readdirSync(join(folder, 'data')).find((name) => name.includes('.broken-'))!
  expect(readFileSync(join(folder, 'data', kept), 'utf8')).toContain('no database')
  stop()
  // while the application runs it has all tasks in memory
  expect(told).toEqual(when === 'before the start' ? [store] : [])
})

test('a backup put in the place of the store while the application runs is kept beside all tasks', () => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAdd('tsh_a', { title: 'one' })
  first.queue.flushTaskQueue()
  first.queue.dispose()
  const backup = readFileSync(store)

  const second = nextRun()
  for (const id of ['tsh_b', 'tsh_c', 'tsh_d']) {
    second.terminal(id, { cwd: `/code/${id}` })
    second.queue.taskQueueAdd(id, { title: id, detail: 'long '.repeat(5000) })
  }
  second.queue.flushTaskQueue()
  second.queue.dispose()

  const third = nextRun()
  third.terminal('tsh_e', { cwd: '/code/e' })
  third.queue.taskQueueAdd('tsh_e', { title: 'two' })
  third.queue.flushTaskQueue()
  // it is still the same file
  utimesSync(store, 1, 1)
  third.queue.taskQueueAdd('tsh_e', { title: 'more' })
  third.queue.flushTaskQueue()
  expect(readdirSync(join(folder, 'data')).filter((name) => name.includes('.broken-'))).toEqual([])

  writeFileSync(store, backup)
  third.queue.taskQueueAdd('tsh_e', { title: 'three' })
  third.queue.flushTaskQueue()
  expect(rowIds()).toEqual(['tsh_a', 'tsh_b', 'tsh_c', 'tsh_d', 'tsh_e'])
  const kept = readdirSync(join(folder, 'data')).find((name) => name.includes('.broken-'))!
  expect(readFileSync(join(folder, 'data', kept)).equals(backup)).toBe(true)
})

test('another program that has the store open doesn’t keep it from being read', () => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAdd('tsh_a', { title: 'one' })
  first.queue.flushTaskQueue()
  first.queue.dispose()
  inStore((viewer) => {
    viewer.prepare('SELECT * FROM task_queues').all()
    expect(statuses(nextRun().queue.taskQueuePeek('tsh_a')!)).toEqual(['one:queued'])
  })
})

function damage() {
  writeFileSync(store, 'this is no database at all. '.repeat(200))
}

test('stored tasks that are odd are mended or left out', () => {
  const first = nextRun()
  first.terminal('tsh_a')
  first.queue.taskQueueAdd('tsh_a', { title: 'fine' })
  first.queue.flushTaskQueue()
  first.queue.dispose()
  const odd = { id: 't_1', title: 'follow', quote: {}, parts: 7, status: 'later', order: 1, later: true }
  inStore((database) => {
    const add = database.prepare("UPDATE task_queues SET state = json_insert(state, '$.items[#]', json(?))")
    for (const task of [odd, { title: 'no id' }, null]) add.run(JSON.stringify(task))
  })
  const state = nextRun().queue.taskQueuePeek('tsh_a')!
  expect(statuses(state)).toEqual(['fine:queued', 'follow:paused'])
  expect(state.items[1]).not.toHaveProperty('quote')
  expect(state.items[1]).toHaveProperty('later', true)
})

test('tasks that only another version can read are told, and there for it when it comes back', () => {
  const first = nextRun()
  for (const id of ['tsh_a', 'tsh_b']) {
    first.terminal(id, { presetId: id })
    first.queue.taskQueueAdd(id, { title: 'one' })
  }
  first.queue.flushTaskQueue()
  first.queue.dispose()
  const rows = () => inStore((database) => database.prepare('SELECT * FROM task_queues ORDER BY 1').all())
  inStore((database) => {
    const add = 'UPDATE task_queues SET state = json_insert(state, \'$.items[#]\', json(\'{"uid":"later"}\'))'
    database.exec(`${add} WHERE session_id = 'tsh_a'`)
    database.exec("UPDATE task_queues SET state = replace(state, '\"id\"', '\"uid\"') WHERE session_id = 'tsh_b'")
  })
  const before = rows()
  const told: string[] = []
  const stop = storeDamaged.add((file) => told.push(file))
  const second = nextRun()
  stop()
  expect(told).toEqual([store])
  second.terminal('tsh_c', { presetId: 'tsh_a' })
  expect(statuses(second.queue.taskQueueGet('tsh_c'))).toEqual(['one:queued'])
  second.queue.taskQueueApplyPresetBinds({})
  second.queue.flushTaskQueue()
  second.queue.taskQueueAdd('tsh_c', { title: 'two' })
  second.queue.flushTaskQueue()
  second.queue.dispose()

  const copies = readdirSync(join(folder, 'data')).filter((name) => name.includes('.broken-'))
  expect(copies).toHaveLength(1)
  const copy = new DatabaseSync(join(folder, 'data', copies[0]!), { readOnly: true })
  expect(copy.prepare('SELECT * FROM task_queues ORDER BY 1').all()).toEqual(before)
  copy.close()

  inStore((database) => database.exec('UPDATE task_queues SET state = replace(state, \'"uid"\', \'"id"\')'))
  const third = nextRun()
  third.terminal('tsh_d', { presetId: 'tsh_b' })
  expect(statuses(third.queue.taskQueueGet('tsh_d'))).toEqual(['one:queued'])
})

test('a store that vanished is written again, whole', () => {
  const { queue, terminal } = nextRun()
  terminal('tsh_a')
  terminal('tsh_b', { cwd: '/other' })
  queue.taskQueueAdd('tsh_a', { title: 'one' })
  queue.taskQueueAdd('tsh_b', { title: 'two' })
  queue.flushTaskQueue()
  rmSync(join(folder, 'data'), { recursive: true })
  queue.taskQueueAdd('tsh_b', { title: 'three' })
  queue.flushTaskQueue()
  expect(rowIds()).toEqual(['tsh_a', 'tsh_b'])
})

test('the older archive is imported once; what could not be read keeps it', () => {
  const legacy = join(folder, 'data', 'task-queues.json')
  const task = { id: 't_1', title: 'old', detail: '', status: 'queued', order: 0, createdAt: 1 }
  mkdirSync(join(folder, 'data'))
  const write = (queues: unknown) => writeFileSync(legacy, JSON.stringify({ version: 2, queues, owners: {} }))
  write({
    tsh_a: { sessionId: 'tsh_a', items: [task], status: 'idle', updatedAt: 1 },
    tsh_x: 'broken',
    tsh_e: { items: [] },
  })
  const first = nextRun()
  expect(statuses(first.queue.taskQueuePeek('tsh_a')!)).toEqual(['old:queued'])
  expect(existsSync(legacy)).toBe(true)
  first.queue.flushTaskQueue()

  // its owner becomes known only when the page tells its presets
  write({ tsh_a: { sessionId: 'tsh_a', items: [{ ...task, title: 'older' }], status: 'idle' } })
  const second = nextRun()
  expect(existsSync(legacy)).toBe(false)
  expect(existsSync(`${legacy}.imported`)).toBe(true)
  second.queue.taskQueueApplyPresetBinds({ tsh_a: 'p1' })
  second.queue.flushTaskQueue()
  const third = nextRun()
  third.terminal('tsh_b', { presetId: 'p1' })
  expect(statuses(third.queue.taskQueueGet('tsh_b'))).toEqual(['old:queued'])
})

test('typed instructions get the answer of their own turn', () => {
  const { queue, terminal, endRound } = nextRun()
  terminal('tsh_a', { state: 'busy' })
  const answers = () => queue.taskQueueGet('tsh_a').items.map((task) => task.resultDetail)
  queue.taskQueueLogCliInstruction('tsh_a', 'fix')
  queue.taskQueueLogCliInstruction('tsh_a', ' explain   this\nfile ')
  reportStop('tsh_a', 'done. TASK_DONE_t_other_1')
  endRound('tsh_a')
  expect(answers()).toEqual([undefined])
  reportStop('tsh_a', 'it sorts the list')
  endRound('tsh_a')
  expect(answers()).toEqual(['it sorts the list'])
  expect(queue.taskQueueGet('tsh_a')).toMatchObject({
    status: 'idle',
    items: [{ title: 'explain this file', status: 'logged', origin: 'cli' }],
  })
  for (let n = 0; n < 100; n++) queue.taskQueueLogCliInstruction('tsh_a', `number ${n}`)
  expect(queue.taskQueueGet('tsh_a').items).toHaveLength(100)
  expect(queue.taskQueueGet('tsh_a').items[0]!.title).toBe('number 0')
})
