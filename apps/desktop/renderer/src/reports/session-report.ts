import {
  clockText,
  commandWithoutKeys,
  type DayReport,
  dayKeyOf,
  type ReportFigures,
  sameFolder,
} from '@kelvaron/shared'

import { dayFiguresText } from './stats-shared.ts'

/** How much today's reports say was done in a folder with an agent. A session that began yesterday counts there. */
export function roundsOfToday(
  records: readonly ReportFigures[],
  unit: { readonly cwd: string; readonly cliCmd: string },
  midnight: number,
): number {
  const command = commandWithoutKeys(unit.cliCmd)
  return records.reduce((sum, { cwd, cliCmd, startedAt, rounds }) => {
    const isOurs = sameFolder(cwd, unit.cwd) && (!command || cliCmd === command)
    if (!isOurs || (startedAt > 0 && startedAt < midnight)) return sum
    return sum + (rounds.length || (startedAt > 0 ? 1 : 0))
  }, 0)
}

/** What colours a day: its rounds, or its sessions where no rounds are known. */
export function amountOf(report: DayReport | undefined): number {
  return report?.roundCount || report?.sessionCount || 0
}

/** The figures of a day report and when it was made, with the day only where that was another one. */
export function reportText(report: DayReport): string {
  const { updatedAt, date } = report
  const day = dayKeyOf(updatedAt)
  const madeAt = day === date ? clockText(updatedAt) : `${day.slice(5)} ${clockText(updatedAt)}`
  return [dayFiguresText(report), updatedAt > 0 && `最后生成 ${madeAt}`].filter(Boolean).join(' · ')
}

export function dayTitle(date: string, report: DayReport | undefined, todayRounds: number | undefined): string {
  if (report) return `${date} · ${dayFiguresText(report) || '有日报'}`
  if (todayRounds === undefined) return `${date} · 没有日报`
  return todayRounds > 0 ? `${date} · 今天已 ${todayRounds} 轮（日报未生成）` : `${date} · 今天还没生成`
}

export function dayLabel(date: string, report: DayReport | undefined, rounds: number): string {
  if (report) return `${date} 有日报 ${rounds} 轮`
  return rounds > 0 ? `${date} 今日 ${rounds} 轮` : `${date} 没有日报`
}
