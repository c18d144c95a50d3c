/*
 * Reads a cron text into sets of permitted values and searches them for the next moment that fits.
 * The search goes day by day from today's local date, then through hours and minutes in ascending
 * order. Days are held as UTC midnights, which summer time can't shift; the time zone comes in
 * when a day, hour and minute become a moment.
 */
import { dayOf, timeOf } from './days.ts'

const MINUTE_MS = 60 * 1000
const DAY_MS = 24 * 60 * MINUTE_MS
/** The 29th of February may be eight years away. */
const FARTHEST_DAYS = 8 * 366

interface Cron {
  readonly minutes: ReadonlySet<number>
  readonly hours: ReadonlySet<number>
  readonly days: ReadonlySet<number>
  readonly months: ReadonlySet<number>
  readonly weekdays: ReadonlySet<number>
  /** With both kinds of days named, either is enough. */
  readonly anyDay: boolean
}

/** Five fields, each of `*`, numbers, ranges and steps. Nothing for any other text. */
export function parseCron(text: string): Cron | undefined {
  const fields = text.trim().split(/\s+/)
  if (fields.length !== 5) return undefined
  const [minutes, hours, days, months, weekdays] = [
    readField(fields[0]!, 0, 59),
    readField(fields[1]!, 0, 23),
    readField(fields[2]!, 1, 31),
    readField(fields[3]!, 1, 12),
    readField(fields[4]!, 0, 7),
  ]
  if (!minutes || !hours || !days || !months || !weekdays) return undefined
  // Sunday may be written as 0 or 7, but `getUTCDay` answers 0.
  if (weekdays.has(7)) weekdays.add(0)
  // `0 9 13 * 5` fires on every 13th and on every Friday. In `0 9 * * 5` the days hold every date,
  // so asking for both leaves the Fridays.
  return { minutes, hours, days, months, weekdays, anyDay: fields[2] !== '*' && fields[4] !== '*' }
}

/**
 * Joins the parts between commas; one bad part spoils the field. For minutes, `1-10/4` gives 1, 5
 * and 9, and `5/20` runs on to the highest value: 5, 25 and 45.
 */
function readField(field: string, lowest: number, highest: number): Set<number> | undefined {
  const found = new Set<number>()
  for (const part of field.split(',')) {
    const [, range, first, last, step] = /^(\*|(\d+)(?:-(\d+))?)(?:\/(\d+))?$/.exec(part) ?? []
    if (!range) return undefined
    const from = first === undefined ? lowest : Number(first)
    const to = first === undefined || (step && !last) ? highest : Number(last ?? first)
    const by = Number(step ?? 1)
    // A step of 0 would keep the loop below from ending. A range can't wrap around: `22-2` is
    // refused.
    if (from < lowest || to > highest || from > to || by < 1) return undefined
    for (let value = from; value <= to; value += by) found.add(value)
  }
  return found
}

/** The first fitting minute after `now`, by the clock of a time zone. */
export function nextFireTime(text: string, now: number, timeZone: string): number | undefined {
  const cron = parseCron(text)
  if (!cron) return undefined
  const hours = [...cron.hours].sort((a, b) => a - b)
  const minutes = [...cron.minutes].sort((a, b) => a - b)
  const today = Date.parse(`${dayOf(now, timeZone)}T00:00Z`)
  for (let day = 0; day < FARTHEST_DAYS; day += 1) {
    const date = new Date(today + day * DAY_MS)
    if (!fitsDay(cron, date)) continue
    for (const hour of hours) {
      for (const minute of minutes) {
        const time = timeOf(date.toISOString().slice(0, 10), hour, minute, timeZone)
        // Strictly later: asked exactly at a fitting minute, it answers the next one. This also
        // skips the hours of today that have passed.
        if (time > now) return time
      }
    }
  }
  // Reached by dates that don't exist, such as `0 0 30 2 *`.
  return undefined
}

function fitsDay(cron: Cron, date: Date): boolean {
  if (!cron.months.has(date.getUTCMonth() + 1)) return false
  const isDay = cron.days.has(date.getUTCDate())
  const isWeekday = cron.weekdays.has(date.getUTCDay())
  return cron.anyDay ? isDay || isWeekday : isDay && isWeekday
}
