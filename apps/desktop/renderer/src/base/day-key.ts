import { DAY_MS, dayKeyOf, MOST_REPORT_DAYS } from '@kelvaron/shared'
import { useEffect, useState } from 'react'

/** Timers stand still while the computer sleeps, and nothing tells the page of a night that has passed. */
const MAX_WAIT_MS = 60_000

/** Today's key. Moves on at midnight; a machine that slept through it notices soon, or when the window is looked at again. */
export function useLocalDayKey(): string {
  const [today, setToday] = useState(() => dayKeyOf(Date.now()))
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout>
    const read = () => {
      const now = new Date()
      setToday(dayKeyOf(now))
      const midnight = new Date(now.getFullYear(), now.getMonth(), now.getDate() + 1)
      clearTimeout(timer)
      timer = setTimeout(read, Math.min(Math.max(1, midnight.getTime() - now.getTime()), MAX_WAIT_MS))
    }
    read()
    window.addEventListener('focus', read)
    document.addEventListener('visibilitychange', read)
    return () => {
      clearTimeout(timer)
      window.removeEventListener('focus', read)
      document.removeEventListener('visibilitychange', read)
    }
  }, [])
  return today
}

/** A month of a calendar; `month` counts from 0 and may run over either end of the year. */
export interface Month {
  readonly year: number
  readonly month: number
}

export function monthOf(dayKey: string): Month {
  return { year: Number(dayKey.slice(0, 4)), month: Number(dayKey.slice(5, 7)) - 1 }
}

export function moveMonth({ year, month }: Month, by: number): Month {
  const first = new Date(year, month + by, 1)
  return { year: first.getFullYear(), month: first.getMonth() }
}

/** The days of a month, and how many weekdays its first week lacks when weeks start on Sunday. */
export function monthGrid({ year, month }: Month): { readonly blanks: number; readonly days: readonly string[] } {
  const length = new Date(year, month + 1, 0).getDate()
  return {
    blanks: new Date(year, month, 1).getDay(),
    days: Array.from({ length }, (_, day) => dayKeyOf(new Date(year, month, day + 1))),
  }
}

/** One quarter is loaded anyway. */
const LEAST_DAYS = 90

/** How many days back from now reach the first of the month. */
export function daysSince({ year, month }: Month, now: number): number {
  const days = Math.ceil((now - new Date(year, month, 1).getTime()) / DAY_MS) + 1
  return Math.min(Math.max(days, LEAST_DAYS), MOST_REPORT_DAYS)
}

/** From 1 (some) to 5 (a very long day); 0 without any. */
export function roundDotLevel(rounds: number): number {
  return rounds > 0 ? Math.min(Math.ceil(rounds / 20), 5) : 0
}
