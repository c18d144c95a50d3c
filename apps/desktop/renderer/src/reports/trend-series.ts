import { clockText, DAY_MS, dayKeyOf, HOUR_MS, twoDigits } from '@kelvaron/shared'

import type { Tick } from './chart-labels.ts'
import type { Session } from './sessions.ts'
import type { Bounds, TimeRange } from './time-range.ts'

interface SeriesPoint {
  /** What its value is about, in full: `2026-07-28`. */
  readonly title: string
  /** What stands under it. */
  readonly label: string
  readonly ms: number
}

export interface Series {
  readonly points: readonly SeriesPoint[]
  readonly tick: Tick
}

const MOST_POINTS = 5000

/** How time is cut into points. Two moments with the same title belong to the same point. */
interface Bucket {
  readonly titleOf: (time: Date) => string
  readonly labelOf: (time: Date) => string
  readonly startOf: (time: Date) => Date
  readonly next: (start: Date) => Date
}

const later = (start: Date, ms: number) => new Date(start.getTime() + ms)

const TEN_MINUTES: Bucket = {
  titleOf: (time) => `${dayKeyOf(time)} ${clockText(TEN_MINUTES.startOf(time).getTime())}`,
  labelOf: (time) => clockText(time.getTime()),
  startOf: (time) => new Date(new Date(time).setMinutes(Math.floor(time.getMinutes() / 10) * 10, 0, 0)),
  next: (start) => later(start, HOUR_MS / 6),
}
const HOUR: Bucket = {
  titleOf: (time) => `${dayKeyOf(time)} ${twoDigits(time.getHours())}:00`,
  labelOf: (time) => `${twoDigits(time.getHours())}时`,
  startOf: (time) => new Date(new Date(time).setMinutes(0, 0, 0)),
  next: (start) => later(start, HOUR_MS),
}
const DAY: Bucket = {
  titleOf: (time) => dayKeyOf(time),
  labelOf: (time) => dayKeyOf(time).slice(5),
  startOf: (time) => new Date(time.getFullYear(), time.getMonth(), time.getDate()),
  next: (start) => new Date(start.getFullYear(), start.getMonth(), start.getDate() + 1),
}
const MONTH: Bucket = {
  titleOf: (time) => dayKeyOf(time).slice(0, 7),
  labelOf: (time) => `${time.getMonth() + 1}月`,
  startOf: (time) => new Date(time.getFullYear(), time.getMonth(), 1),
  next: (start) => new Date(start.getFullYear(), start.getMonth() + 1, 1),
}

/** The active time of the sessions in the range, each counted where it began. It ends now: nobody rests in the future. */
export function trendOf(
  sessions: readonly Session[],
  range: TimeRange,
  bounds: Bounds | undefined,
  now: number,
): Series {
  const present = `${dayKeyOf(now)} ${clockText(now)}`
  const upToNow = ({ points, tick }: Series) => ({ points: points.filter(({ title }) => title <= present), tick })
  const series = seriesOf(sessions, range, bounds, ({ startedAt }) => startedAt)
  if (highestOf(series) > 0 || !sessions.some(({ activeMs }) => activeMs > 0)) return upToNow(series)
  // Sessions of which only the end is known.
  return upToNow(seriesOf(sessions, range, bounds, ({ latestAt }) => latestAt))
}

export function highestOf({ points }: Series): number {
  return points.reduce((highest, { ms }) => Math.max(highest, ms), 0)
}

type TimeOf = (session: Session) => number

function seriesOf(sessions: readonly Session[], range: TimeRange, bounds: Bounds | undefined, timeOf: TimeOf): Series {
  if (!bounds) return { points: cut(sessions, MONTH, spanOf(sessions, timeOf), timeOf), tick: '30d' }
  if (range === 'today' || range === 'yesterday') return { points: hoursOf(sessions, bounds, timeOf), tick: '24h' }
  if (range === '7d') return { points: cut(sessions, DAY, bounds, timeOf), tick: '7d' }
  if (typeof range === 'string') return { points: cut(sessions, DAY, bounds, timeOf), tick: '30d' }
  const span = bounds.to - bounds.from
  if (span <= 6 * HOUR_MS) return { points: cut(sessions, TEN_MINUTES, bounds, timeOf), tick: '24h' }
  if (span <= 48 * HOUR_MS) return { points: cut(sessions, HOUR, bounds, timeOf), tick: '24h' }
  return { points: cut(sessions, span <= 120 * DAY_MS ? DAY : MONTH, bounds, timeOf), tick: '30d' }
}

/** From the first to the last session; nothing without any. */
function spanOf(sessions: readonly Session[], timeOf: TimeOf): Bounds {
  let from = Number.POSITIVE_INFINITY
  let to = 0
  for (const session of sessions) {
    const time = timeOf(session)
    if (time === 0) continue
    from = Math.min(from, time)
    to = Math.max(to, time + 1)
  }
  return { from, to }
}

function cut(sessions: readonly Session[], bucket: Bucket, bounds: Bounds, timeOf: TimeOf): SeriesPoint[] {
  if (bounds.to <= bounds.from) return []
  const labels = new Map<string, string>()
  let start = bucket.startOf(new Date(bounds.from))
  while (start.getTime() < bounds.to && labels.size < MOST_POINTS) {
    labels.set(bucket.titleOf(start), bucket.labelOf(start))
    start = bucket.next(start)
  }
  return addUp(sessions, labels, bucket, bounds, timeOf)
}

/** Always 24, also on the days when the clock is changed. */
function hoursOf(sessions: readonly Session[], bounds: Bounds, timeOf: TimeOf): SeriesPoint[] {
  const day = dayKeyOf(bounds.from)
  const hours = Array.from({ length: 24 }, (_, hour) => [`${day} ${twoDigits(hour)}:00`, `${hour}时`] as const)
  return addUp(sessions, new Map(hours), HOUR, bounds, timeOf)
}

function addUp(
  sessions: readonly Session[],
  labels: ReadonlyMap<string, string>,
  bucket: Bucket,
  { from, to }: Bounds,
  timeOf: TimeOf,
): SeriesPoint[] {
  const sums = new Map<string, number>()
  for (const session of sessions) {
    const time = timeOf(session)
    if (time < from || time >= to) continue
    const title = bucket.titleOf(new Date(time))
    sums.set(title, (sums.get(title) ?? 0) + session.activeMs)
  }
  return [...labels].map(([title, label]) => ({ title, label, ms: sums.get(title) ?? 0 }))
}
