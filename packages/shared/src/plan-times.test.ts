import { afterAll, beforeAll, expect, test } from 'vitest'
import { computeNextFireAt, normalizeTrigger } from './plan-times.ts'
import type { PlanTrigger } from './plans.ts'

const { TZ } = process.env
beforeAll(() => {
  process.env.TZ = 'Europe/Berlin'
})
afterAll(() => {
  if (TZ === undefined) delete process.env.TZ
  else process.env.TZ = TZ
})

const daily = (time: string): PlanTrigger => ({ kind: 'daily', time })
const weekly = (...days: number[]): PlanTrigger => ({ kind: 'weekly', time: '09:00', days })
const once = (date: string): PlanTrigger => ({ kind: 'once', time: '09:00', date })

test.each([
  ['later today', daily('09:00'), '2026-05-04 08:59', '2026-05-04 09:00'],
  ['exactly its time', daily('9:00'), '2026-05-04 09:00', '2026-05-05 09:00'],
  ['a time that no clock shows', daily('99:99'), '2026-05-04 09:00', '2026-05-04 23:59'],
  ['the same weekday, but over', weekly(1), '2026-05-04 10:00', '2026-05-11 09:00'],
  ['the next of its weekdays', weekly(1, 3), '2026-05-04 10:00', '2026-05-06 09:00'],
  ['no weekday', weekly(), '2026-05-04 10:00', undefined],
  ['its date', once('2026-05-04'), '2026-05-04 08:59', '2026-05-04 09:00'],
  ['its date is over', once('2026-05-04'), '2026-05-04 09:00', undefined],
  ['a date that does not exist', once('2026-02-31'), '2026-01-01 00:00', undefined],
  ['no date', { kind: 'once', time: '09:00' }, '2026-01-01 00:00', undefined],
  ['no time', daily('9.00'), '2026-05-04 10:00', undefined],
  ['into summer time', daily('09:00'), '2026-03-28 10:00', '2026-03-29 09:00'],
  ['a time that summer time leaves out', daily('02:30'), '2026-03-28 10:00', '2026-03-29 03:30'],
  ['a time that comes twice', daily('02:30'), '2026-10-25T02:45+01:00', '2026-10-26 02:30'],
] satisfies [string, PlanTrigger, string, string | undefined][])('the next time: %s', (_, trigger, now, next) => {
  const at = computeNextFireAt(trigger, new Date(now).getTime())
  expect(at && new Date(at)).toEqual(next && new Date(next))
})

test.each([
  [
    { kind: 'weekly', time: ' 9:00 ', days: [3, 3, 9, 1], date: 'x' },
    { kind: 'weekly', time: '9:00', days: [1, 3] },
  ],
  [
    { kind: 'weekly', time: '9.00', days: [7] },
    { kind: 'weekly', time: '00:30', days: [1, 2, 3, 4, 5] },
  ],
  [
    { kind: 'once', time: '99:99', date: '2026/05/04' },
    { kind: 'once', time: '99:99' },
  ],
] satisfies [PlanTrigger, PlanTrigger][])('%o is kept in its usual form', (given, kept) => {
  expect(normalizeTrigger(given)).toEqual(kept)
})
