import { dayKeyOf } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { daysSince, monthGrid, monthOf, moveMonth, roundDotLevel } from './day-key.ts'

test('a month has its days and starts on its weekday', () => {
  // The first of August 2026 is a Saturday.
  const { blanks, days } = monthGrid(monthOf('2026-08-20'))
  expect(blanks).toBe(6)
  expect([days[0], days.at(-1), days.length]).toEqual(['2026-08-01', '2026-08-31', 31])
  expect(monthGrid({ year: 2028, month: 1 }).days).toHaveLength(29)
})

test('months run over the end of the year', () => {
  expect(moveMonth(monthOf('2026-01-31'), -1)).toEqual({ year: 2025, month: 11 })
  expect(moveMonth(monthOf('2025-12-31'), 1)).toEqual({ year: 2026, month: 0 })
})

const juneNoon = new Date(2026, 5, 10, 12).getTime()

test.each([
  ['this month', '2026-06-10', 90],
  ['January', '2026-01-01', 162],
  ['more than ten years ago', '2014-01-01', 3660],
  ['a month to come', '2026-09-01', 90],
])('asks for enough days to show %s', (_, day, days) => {
  expect(daysSince(monthOf(day), juneNoon)).toBe(days)
})

test.each([
  [0, 0],
  [1, 1],
  [20, 1],
  [21, 2],
  [41, 3],
  [81, 5],
  [4000, 5],
])('%i rounds are level %i', (rounds, level) => {
  expect(roundDotLevel(rounds)).toBe(level)
})

test('a day ends at local midnight', () => {
  expect(dayKeyOf(new Date(2026, 2, 9, 23, 59, 59))).toBe('2026-03-09')
  expect(dayKeyOf(new Date(2026, 2, 10))).toBe('2026-03-10')
})
