import { expect, test } from 'vitest'
import { formatRunDuration, taskRowTimeOf } from './row-time.ts'

test.each([
  [999, '<1s'],
  [1000, '1s'],
  [65_000, '1m05s'],
  [3_599_999, '59m59s'],
  [11_045_000, '3h04m05s'],
])('%i ms are written as %s', (ms, text) => expect(formatRunDuration(ms)).toBe(text))

const START = new Date(2026, 0, 5, 9, 5, 7).getTime()

test.each([
  [
    { startedAt: START, finishedAt: START + 7000, status: 'done' },
    { start: '09:05:07', end: '09:05:14', dur: '7s' },
  ],
  [
    { startedAt: START, status: 'executing' },
    { start: '09:05:07', end: '—', dur: '1m00s', running: true },
  ],
  [
    { startedAt: START, status: 'aborted' },
    { start: '09:05:07', end: '—' },
  ],
  [{ finishedAt: START, status: 'done' }, { end: '09:05:07' }],
] as const)('%o shows %o', (task, info) => {
  expect(taskRowTimeOf(task, START + 60_000)).toEqual({ dur: null, running: false, ...info })
})

test('a task that never ran has no time line', () => {
  expect(taskRowTimeOf({ status: 'queued' })).toBeUndefined()
})
