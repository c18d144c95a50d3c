import { expect, test } from 'vitest'
import { changeBetween, withNews } from './queue-change.ts'
import type { TaskItem, TaskQueueState } from './tasks.ts'

const task = (id: string): TaskItem => ({
  id,
  title: id,
  detail: '',
  origin: '',
  status: 'queued',
  order: 0,
  createdAt: 0,
})
const [a, b, c, d] = ['a', 'b', 'c', 'd'].map(task) as [TaskItem, TaskItem, TaskItem, TaskItem]
const queue = (updatedAt: number, ...items: TaskItem[]): TaskQueueState => ({
  ...{ sessionId: 's', items, status: 'running', updatedAt },
})

test.each<[string, TaskItem[], number]>([
  ['one more', [a, b, c, d], 2],
  ['one less', [a, c], 2],
  ['another order', [c, a, b], 2],
  ['a changed one', [a, { ...b, status: 'done' }, c], 3],
  ['none left', [], 0],
])('whoever has a queue gets the next from what has changed: %s', (_, items, sent) => {
  const before = queue(1, a, b, c)
  const now = { ...queue(2, ...items), status: 'idle' as const, currentTaskId: 'a' }
  const change = changeBetween(before, now)
  expect(change.items).toHaveLength(sent)
  const copy = structuredClone(before)
  const next = withNews(copy, structuredClone(change))
  expect(next).toEqual(now)
  // what hasn't changed stays the same object, so its row isn't drawn again
  expect(next?.items.map((item) => copy.items.includes(item))).toEqual(items.map((item) => [a, b, c].includes(item)))
})

test('news of an older state changes nothing, and a gap is noticed', () => {
  const [first, second, third] = [queue(1, a), queue(2, a, b), queue(3, b)]
  expect(withNews(second, changeBetween(first, second))).toBe(second)
  expect(withNews(second, first)).toBe(second)
  expect(withNews(first, third)).toBe(third)
  expect(withNews(first, changeBetween(second, third))).toBeUndefined()
  expect(withNews(undefined, changeBetween(second, third))).toBeUndefined()
})
