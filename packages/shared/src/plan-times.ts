import type { PlanTrigger } from './plans.ts'

const TIME = /^(\d{1,2}):(\d{2})$/
const DATE = /^(\d{4})-(\d{2})-(\d{2})$/

/** For a plan without a readable time: the middle of the night disturbs nobody. */
const USUAL_TIME = '00:30'
const WORKDAYS = [1, 2, 3, 4, 5]

const HALF_A_DAY_MS = 12 * 60 * 60_000

/** Only what belongs to its kind, in the one form that is stored. */
export function normalizeTrigger({ kind, time, days = [], date = '' }: PlanTrigger): PlanTrigger {
  const trigger = { kind, time: TIME.test(time.trim()) ? time.trim() : USUAL_TIME }
  if (kind === 'weekly') {
    const known = [0, 1, 2, 3, 4, 5, 6].filter((day) => days.includes(day))
    return { ...trigger, days: known.length > 0 ? known : WORKDAYS }
  }
  return kind === 'once' && DATE.test(date.trim()) ? { ...trigger, date: date.trim() } : trigger
}

/** The first time after `moment`, by the wall clock: summer time doesn't move a plan. Nothing when none is left. */
export function computeNextFireAt(trigger: PlanTrigger, moment: number): number | undefined {
  const { kind, days = [], date = '' } = trigger
  const [, hours, minutes] = TIME.exec(trigger.time.trim()) ?? []
  if (hours === undefined || minutes === undefined) return undefined
  const at = (year: number, month: number, day: number) =>
    new Date(year, month, day, Math.min(Number(hours), 23), Math.min(Number(minutes), 59))

  if (kind === 'once') {
    const [, year, month, day] = DATE.exec(date) ?? []
    const only = at(Number(year), Number(month) - 1, Number(day))
    // the 31st of a shorter month never comes
    return only.getTime() > moment && only.getMonth() === Number(month) - 1 ? only.getTime() : undefined
  }
  const today = new Date(moment)
  for (let later = 0; later <= 7; later++) {
    const next = at(today.getFullYear(), today.getMonth(), today.getDate() + later)
    if (next.getTime() > moment && (kind === 'daily' || days.includes(next.getDay()))) return next.getTime()
  }
  return undefined
}

/**
 * Where a waiting plan belongs after the clock was set or the computer has travelled. A time that has had its run stays
 * behind, also when the clock comes to it again.
 */
export function followClock(trigger: PlanTrigger, nextFireAt: number, now: number): number {
  const next = computeNextFireAt(trigger, now)
  if (next === undefined || trigger.kind === 'once') return next ?? nextFireAt
  // further away than the time after next: it was reckoned by a clock that was far ahead
  if (nextFireAt > (computeNextFireAt(trigger, next) ?? next)) return next
  return computeNextFireAt(trigger, Math.max(now, nextFireAt - HALF_A_DAY_MS)) ?? next
}
