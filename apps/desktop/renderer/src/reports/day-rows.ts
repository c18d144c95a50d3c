import type { DayReport } from '@kelvaron/shared'
import type { Session } from './sessions.ts'

/** A day of a project. Its figures are this computer's own where it has any, else those of the report. */
export interface DayRow {
  readonly date: string
  readonly report: DayReport | undefined
  readonly sessionCount: number
  readonly roundCount: number
  readonly activeMs: number
}

const NOTHING = { sessionCount: 0, roundCount: 0, activeMs: 0 }

/** Today, whatever happened, and every earlier day with work or a report, newest first. */
export function dayRowsOf(
  sessions: readonly Session[],
  reports: readonly DayReport[],
  today: string,
): { readonly today: DayRow; readonly earlier: readonly DayRow[] } {
  const worked = new Map<string, typeof NOTHING>()
  for (const { day, roundCount, activeMs } of sessions) {
    if (!day) continue
    const sum = worked.get(day) ?? NOTHING
    worked.set(day, {
      sessionCount: sum.sessionCount + 1,
      roundCount: sum.roundCount + roundCount,
      activeMs: sum.activeMs + activeMs,
    })
  }
  const reported = new Map(reports.map((report) => [report.date, report]))
  const rowOf = (date: string, usual: typeof NOTHING | undefined): DayRow => {
    const { sessionCount, roundCount, activeMs } = worked.get(date) ?? usual ?? NOTHING
    return { date, report: reported.get(date), sessionCount, roundCount, activeMs }
  }
  const dates = new Set([...worked.keys(), ...reported.keys()])
  dates.delete(today)
  return {
    today: rowOf(today, NOTHING),
    earlier: [...dates]
      .sort()
      .reverse()
      .map((date) => rowOf(date, reported.get(date))),
  }
}
