import type { TaskItem, TaskQueueState } from '@kelvaron/shared'
import { describe, expect, test } from 'vitest'
import { taskStatusText } from './task-labels.ts'
import { detailPayloadOf, filterTasks, queueFacts, scheduleDraftOf, tasksOfDay } from './task-list.ts'

const today = new Date(2026, 5, 10, 9).getTime()
const yesterday = new Date(2026, 5, 9, 9).getTime()

function task(id: string, rest: Partial<TaskItem> = {}): TaskItem {
  return { id, title: id, detail: '', origin: 'manual', status: 'queued', order: 0, createdAt: today, ...rest }
}

function queue(items: readonly TaskItem[], rest: Partial<TaskQueueState> = {}): TaskQueueState {
  return { sessionId: 's', items, status: 'running', updatedAt: today, ...rest }
}

const ids = (items: readonly TaskItem[]) => items.map(({ id }) => id).join(' ')

test('an older task stays on the list until it is settled', () => {
  const items = [
    task('open', { createdAt: yesterday }),
    task('review', { createdAt: yesterday, status: 'needs_review' }),
    task('done', { createdAt: yesterday, status: 'done' }),
    task('aborted', { createdAt: yesterday, status: 'aborted' }),
    task('new', { status: 'done' }),
  ]
  expect(ids(tasksOfDay(items, '2026-06-10', '2026-06-10'))).toBe('open review new')
  expect(ids(tasksOfDay(items, '2026-06-09', '2026-06-10'))).toBe('open review done aborted')
})

test.each([
  ['  ', 'a b'],
  [' FOO', 'a'],
  ['bar', 'b'],
  ['o\nx', 'a'],
  ['z', ''],
])('the filter %j leaves %j', (filter, left) => {
  const items = [task('a', { title: 'Foo', detail: 'x' }), task('b', { title: 'b', detail: 'a Bar' })]
  expect(ids(filterTasks(items, filter))).toBe(left)
})

describe('what the queue allows', () => {
  const items = [
    task('now', { status: 'needs_review' }),
    task('a'),
    task('b', { status: 'paused' }),
    task('c', { status: 'done' }),
  ]

  test('only waiting tasks can be converted, and vanished ones count as others', () => {
    expect(queueFacts(queue(items), ['b', 'a'])).toMatchObject({ canConvert: true, tickedOther: 0 })
    expect(ids(queueFacts(queue(items), ['b', 'a']).convertible)).toBe('a b')
    expect(queueFacts(queue(items), ['a', 'now', 'gone'])).toMatchObject({
      canConvert: false,
      tickedOther: 2,
      removable: ['a'],
    })
  })

  test.each<[string, Partial<TaskQueueState>, object]>([
    [
      'stuck at a permission',
      { waitsFor: 'answer', currentTaskId: 'now' },
      { running: true, waitsFor: 'answer', canResume: false, canSkip: true },
    ],
    [
      'paused by hand',
      { status: 'paused', waitsFor: 'resume', currentTaskId: 'now' },
      { running: false, waitsFor: undefined, canResume: true, canSkip: false },
    ],
    [
      'paused, while its task waits for the user',
      { status: 'paused', waitsFor: 'letters', currentTaskId: 'now' },
      { waitsFor: 'letters', canResume: true, standsPaused: false },
    ],
    ['paused, and its task has ended', { status: 'paused' }, { canResume: true, standsPaused: true }],
    ['between two tasks', {}, { running: true, waitsFor: undefined, canSkip: false }],
  ])('%s', (_, state, facts) => {
    expect(queueFacts(queue(items, state), [])).toMatchObject(facts)
  })
})

test('what was paused and what was stopped have one button at a time', () => {
  const stopped = task('stopped', { status: 'paused', held: true })
  const facts = (items: TaskItem[]) => queueFacts(queue(items, { status: 'paused' }), [])
  expect(facts([stopped, task('new')])).toMatchObject({ canResume: true, held: 0 })
  expect(facts([stopped])).toMatchObject({ canResume: false, held: 1 })
  expect(queueFacts(queue([stopped, task('new')]), [])).toMatchObject({ canResume: false, held: 1 })
  const neverRead = task('refused', { status: 'aborted', held: true, finishedAt: 1 })
  expect(queueFacts(queue([neverRead, task('next')], { status: 'stopped' }), []).held).toBe(2)
})

test('the task that stopped the queue is named while others wait behind it', () => {
  const given = task('given', { status: 'aborted', finishedAt: 2 })
  const items = [task('done', { status: 'done', finishedAt: 1 }), given, task('next')]
  expect(queueFacts(queue(items, { status: 'stopped' }), []).stoppedBy).toBe(given)
  expect(queueFacts(queue(items), []).stoppedBy).toBeUndefined()
  expect(queueFacts(queue([given], { status: 'stopped' }), []).stoppedBy).toBeUndefined()
})

test('an interrupted task says so until the queue goes on', () => {
  const interrupted = task('a', { interruptedAt: yesterday })
  const texts = (['stopped', 'idle', 'running', 'paused'] as const).map((status) => taskStatusText(interrupted, status))
  expect(texts).toEqual(['已中断', '已中断', '排队中', '排队中'])
  expect(taskStatusText(task('b'), 'stopped')).toBe('待执行')
})

test('tasks become a plan with what is just being written in them', () => {
  const items = [
    task('a', { title: '改时区', detail: '改时区', correction: { detail: '改夏令时' } }),
    task('b', { title: '时区', detail: '改时区', correction: { title: '夏令时' } }),
  ]
  expect(scheduleDraftOf('tsh_1', items, undefined).items).toMatchObject([
    { title: '改夏令时', detail: '改夏令时' },
    { title: '夏令时', detail: '改时区' },
  ])
})

test('the detail of a task knows its neighbours and leaves out what only the agent reads', () => {
  const quote = { taskId: 't_0', title: 'before', resultDetail: 'long' }
  const item = task('a', { detail: '看图\n图片1：a.png → /tmp/a.png', result: '', origin: 'phone', quote })
  const state = queue([item, task('b')])
  const payload = detailPayloadOf(item, { queue: state, dayTasks: state.items, group: '', name: '' })
  expect(payload).toMatchObject({ index: 1, hasPrev: false, hasNext: true, detail: '看图', started: false, dur: null })
  expect(payload.typeLabel).toBe('在任务清单里输入发送')
  expect(payload.result).toBeUndefined()
  expect(payload.quote).not.toHaveProperty('resultDetail')
})
