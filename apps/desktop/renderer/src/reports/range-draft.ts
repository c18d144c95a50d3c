import { clockText, dayKeyOf } from '@kelvaron/shared'
import { type Month, monthOf } from '../base/day-key.ts'
import { boundsOf, type CustomRange, type TimeRange } from './time-range.ts'

/** A moment as its two fields have it: `2026-07-13` and `09:00`. Either may be half written. */
export interface Moment {
  readonly date: string
  readonly time: string
}

type RangeEnd = 'start' | 'end'

/** A time range while it is being chosen. */
export interface RangeDraft {
  readonly start: Moment
  readonly end: Moment
  /** The end is always now. */
  readonly isFollowing: boolean
  /** Which of the two the next press in the calendar sets. */
  readonly field: RangeEnd
  /** The month that the calendar shows. */
  readonly month: Month
}

const DAY_END = '23:59'

export function momentOf(time: number): Moment {
  return { date: dayKeyOf(time), time: clockText(time) }
}

/** NaN for what is no moment. A day without a time begins at midnight. */
export function timeOf({ date, time }: Moment): number {
  const day = /^(\d{4})[-/.](\d{1,2})[-/.](\d{1,2})$/.exec(date.trim())
  const clock = /^(\d{1,2})[:：](\d{2})$/.exec(time.trim() || '0:00')
  if (!day || !clock) return Number.NaN
  const [year = 0, month = 0, dayOfMonth = 0] = day.slice(1).map(Number)
  const [hour = 0, minute = 0] = clock.slice(1).map(Number)
  const found = new Date(year, month - 1, dayOfMonth, hour, minute)
  // The 31st of June would be the 1st of July, and 24:00 the next day.
  const isReal = found.getMonth() === month - 1 && found.getDate() === dayOfMonth && minute < 60
  return isReal ? found.getTime() : Number.NaN
}

/** Empty for what is no moment. */
export function dayOf(moment: Moment): string {
  const time = timeOf(moment)
  return Number.isNaN(time) ? '' : dayKeyOf(time)
}

/** Begins with what is shown now; of a range that reaches into the future, with its part up to now. */
export function draftOf(range: TimeRange, now: number): RangeDraft {
  const bounds = boundsOf(range, now) ?? boundsOf('7d', now) ?? { from: now, to: now }
  const isFollowing = typeof range !== 'string' && range.isFollowing
  const end = typeof range === 'string' ? Math.min(bounds.to, now) : bounds.to
  const start = momentOf(bounds.from)
  return { start, end: momentOf(end), isFollowing, field: 'start', month: monthOf(start.date) }
}

export function pickDay(draft: RangeDraft, day: string): RangeDraft {
  const next = { ...draft, month: monthOf(day) }
  const start = { ...draft.start, date: day }
  // with the time that stands there, mostly that of this moment, the last day would be cut short
  const end = { date: day, time: DAY_END }
  if (draft.isFollowing) return { ...next, start, field: 'start' }
  if (draft.field === 'start') {
    return { ...next, start, end: timeOf(draft.end) > timeOf(start) ? draft.end : end, field: 'end' }
  }
  return day < dayOf(draft.start) ? { ...next, start } : { ...next, end, field: 'start' }
}

/** The range, or what is wrong with it. */
export function finishDraft({ start, end, isFollowing }: RangeDraft, now: number): CustomRange | string {
  const from = timeOf(start)
  const to = isFollowing ? now : timeOf(end)
  if (Number.isNaN(from) || Number.isNaN(to)) return '请选择完整的开始/结束时间'
  return to > from ? { start: from, end: to, isFollowing } : '结束时间必须晚于开始时间'
}

/** Six weeks, from the Sunday on or before the first of the month. */
export function sixWeeks({ year, month }: Month): readonly string[] {
  const weekday = new Date(year, month, 1).getDay()
  return Array.from({ length: 42 }, (_, index) => dayKeyOf(new Date(year, month, 1 - weekday + index)))
}
