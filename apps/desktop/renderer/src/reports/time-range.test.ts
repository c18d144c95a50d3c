import { afterAll, expect, test, vi } from 'vitest'
import { recordOf, roundOf } from './answers.test-support.ts'
import { draftOf, finishDraft, pickDay, type RangeDraft, timeOf } from './range-draft.ts'
import { usageOf } from './sessions.ts'
import { boundsOf, type CustomRange, type PresetKey, rangeLabel, type TimeRange } from './time-range.ts'
import { trendOf } from './trend-series.ts'

vi.stubEnv('TZ', 'Europe/Berlin')
afterAll(() => vi.unstubAllEnvs())

/** `2026-07-29 15:20`, local. */
const at = (text: string) => new Date(text.replace(' ', 'T')).getTime()
const custom = (start: string, end: string): CustomRange => ({ start: at(start), end: at(end), isFollowing: false })

test.each<[PresetKey, string, string]>([
  ['today', '2026-03-29 00:00', '2026-03-30 00:00'],
  ['yesterday', '2026-03-28 00:00', '2026-03-29 00:00'],
  ['7d', '2026-03-23 00:00', '2026-03-30 00:00'],
  ['month', '2026-03-01 00:00', '2026-03-30 00:00'],
  ['lastMonth', '2026-02-01 00:00', '2026-03-01 00:00'],
])('%s goes from midnight to midnight, also when the clocks change', (range, from, to) => {
  expect(boundsOf(range, at('2026-03-29 15:20'))).toEqual({ from: at(from), to: at(to) })
})

test('a range that follows the clock ends now, and says so', () => {
  const range = { ...custom('2026-07-13 09:00', '2026-07-24 18:30'), isFollowing: true }
  expect(boundsOf(range, at('2026-07-29 15:20'))?.to).toBe(at('2026-07-29 15:20'))
  expect(rangeLabel(range)).toBe('07-13 09:00 ~ 现在')
})

test('a range over New Year says which year', () => {
  expect(rangeLabel(custom('2026-12-24 18:00', '2026-12-31 23:00'))).toBe('12-24 18:00 ~ 12-31 23:00')
  expect(rangeLabel(custom('2026-01-02 00:00', '2027-01-01 05:07'))).toBe('2026-01-02 00:00 ~ 2027-01-01 05:07')
})

test.each([
  ['2026-07-13', '09:00', '2026-07-13 09:00'],
  ['2026/7/3', '9:05', '2026-07-03 09:05'],
  ['2026-07-13', '', '2026-07-13 00:00'],
  ['2026-06-31', '09:00', undefined],
  ['2026-07-13', '24:00', undefined],
  ['2026-07-13', '9', undefined],
  ['2026-07', '09:00', undefined],
])('%s %s is read as %s', (date, time, moment) => {
  expect(timeOf({ date, time })).toBe(moment ? at(moment) : Number.NaN)
})

const NOW = at('2026-07-29 15:20')

test('the choice of a range begins with what is shown, up to now', () => {
  const draft = { start: { date: '2026-07-23', time: '00:00' }, end: { date: '2026-07-29', time: '15:20' } }
  expect(draftOf('7d', NOW)).toMatchObject(draft)
  expect(draftOf('all', NOW)).toMatchObject(draft)
  expect(draftOf({ ...custom('2026-07-01 08:00', '2026-07-02 08:00'), isFollowing: true }, NOW)).toMatchObject({
    isFollowing: true,
    end: draft.end,
  })
})

const picked = (draft: RangeDraft) => {
  const text = ({ date, time }: RangeDraft['start']) => `${date.slice(5)} ${time}`
  return [text(draft.start), text(draft.end), draft.field]
}

test('days are picked as start and end in turn, and never the wrong way round', () => {
  const first = pickDay(draftOf('7d', NOW), '2026-07-30')
  expect(picked(first)).toEqual(['07-30 00:00', '07-30 23:59', 'end'])
  const earlier = pickDay(first, '2026-07-10')
  expect(picked(earlier)).toEqual(['07-10 00:00', '07-30 23:59', 'end'])
  const last = pickDay(earlier, '2026-08-02')
  expect(picked(last)).toEqual(['07-10 00:00', '08-02 23:59', 'start'])
  expect(last.month).toEqual({ year: 2026, month: 7 })
  const lastWeek = ['2026-07-20', '2026-07-24'].reduce(pickDay, draftOf('today', NOW))
  expect(picked(lastWeek)).toEqual(['07-20 00:00', '07-24 23:59', 'start'])
})

test('what is no range is refused', () => {
  const draft = draftOf('7d', NOW)
  expect(finishDraft(draft, NOW)).toEqual({ start: at('2026-07-23 00:00'), end: NOW, isFollowing: false })
  expect(finishDraft({ ...draft, end: draft.start }, NOW)).toBe('结束时间必须晚于开始时间')
  expect(finishDraft({ ...draft, start: { date: '', time: '' } }, NOW)).toBe('请选择完整的开始/结束时间')
})

function trend(range: TimeRange, sessions: readonly [startedAt: string, minutes: number][]) {
  const records = sessions.map(([startedAt, minutes]) => {
    return recordOf({ startedAt: at(startedAt), activeMs: minutes * 60_000 })
  })
  const { points, tick } = trendOf(usageOf(records).sessions, range, boundsOf(range, NOW), NOW)
  const worked = points.filter(({ ms }) => ms > 0).map(({ title, label, ms }) => [title, label, ms / 60_000])
  return { count: points.length, tick, worked, labels: points.map(({ label }) => label) }
}

test('the trend of a day has its 24 hours, that of today those up to now', () => {
  expect(trend('yesterday', [['2026-07-28 09:00', 60]]).count).toBe(24)
  const { count, tick, worked } = trend('today', [
    ['2026-07-29 09:59', 5],
    ['2026-07-29 09:00', 7],
    ['2026-07-28 09:00', 60],
  ])
  expect({ count, tick, worked }).toEqual({ count: 16, tick: '24h', worked: [['2026-07-29 09:00', '9时', 12]] })
})

test('the trend of everything goes month by month, through those without work', () => {
  const { labels, tick, worked } = trend('all', [
    ['2026-03-31 23:59', 1],
    ['2026-06-01 00:00', 2],
  ])
  expect(labels).toEqual(['3月', '4月', '5月', '6月'])
  expect(tick).toBe('30d')
  expect(worked).toEqual([
    ['2026-03', '3月', 1],
    ['2026-06', '6月', 2],
  ])
})

test.each([
  ['six hours', '2026-07-29 08:00', '2026-07-29 14:00', 36, '08:00'],
  ['a minute more', '2026-07-29 08:00', '2026-07-29 14:01', 7, '08时'],
  ['the night when an hour comes twice', '2025-10-26 00:00', '2025-10-26 12:00', 12, '00时'],
  ['120 days', '2026-04-01 00:00', '2026-07-30 00:00', 120, '04-01'],
  ['a year', '2025-08-01 00:00', '2026-08-01 00:00', 12, '8月'],
])('the trend of %s', (_, start, end, count, label) => {
  const { labels, worked } = trend(custom(start, end), [[start, 3]])
  expect([labels.length, labels[0], worked.length]).toEqual([count, label, 1])
})

test('sessions of which only the end is known are shown there', () => {
  const records = [recordOf({ activeMs: 60_000, rounds: [roundOf({ at: at('2026-05-04 10:00') })] })]
  const { points } = trendOf(usageOf(records).sessions, 'all', undefined, NOW)
  expect(points).toEqual([{ title: '2026-05', label: '5月', ms: 60_000 }])
})
