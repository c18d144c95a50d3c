import { folderKey } from '@kelvaron/shared'
import type { LogRow, Session } from './sessions.ts'
import type { Metric, UnitTotals } from './stats-shared.ts'

export interface Figures {
  readonly projects: number
  readonly sessions: number
  readonly activeMs: number
  readonly tokens: number
}

export function figuresOf(units: readonly UnitTotals[]): Figures {
  const sum = (figureOf: (unit: UnitTotals) => number) => units.reduce((total, unit) => total + figureOf(unit), 0)
  return {
    // several agents may have worked on one
    projects: new Set(units.map(({ cwd }) => folderKey(cwd))).size,
    sessions: sum(({ sessionCount }) => sessionCount),
    activeMs: sum(({ totalActiveMs }) => totalActiveMs),
    tokens: sum(({ totalInputTokens, totalOutputTokens }) => totalInputTokens + totalOutputTokens),
  }
}

/** The sessions added up by folder and agent, in the order in which those first occur. */
export function unitsOf(sessions: readonly Session[]): UnitTotals[] {
  const units = new Map<string, { -readonly [Key in keyof UnitTotals]: UnitTotals[Key] }>()
  for (const session of sessions) {
    const { unit, cwd, cliCmd, project } = session
    let totals = units.get(unit)
    if (!totals) {
      totals = {
        cwd,
        cliCmd,
        project,
        sessionCount: 0,
        totalActiveMs: 0,
        totalInputTokens: 0,
        totalOutputTokens: 0,
        totalOutputBytes: 0,
      }
      units.set(unit, totals)
    }
    totals.sessionCount += 1
    totals.totalActiveMs += session.activeMs
    totals.totalInputTokens += session.inputTokens
    totals.totalOutputTokens += session.outputTokens
    totals.totalOutputBytes += session.outputBytes
  }
  return [...units.values()]
}

/** More than these nobody compares. */
const MOST_RANKED = 12

interface Ranked {
  readonly unit: UnitTotals
  readonly value: number
}

export function rankUnits(units: readonly UnitTotals[], metric: Metric): Ranked[] {
  return units
    .map((unit) => ({ unit, value: metric.valueOf(unit) }))
    .filter(({ value }) => value > 0)
    .sort((a, b) => b.value - a.value)
    .slice(0, MOST_RANKED)
}

export interface RequestGroup {
  readonly name: string
  /** Rounds, each of which may have called the model many times. */
  readonly count: number
  readonly tokens: number
}

export function groupLog(log: readonly LogRow[], by: 'provider' | 'model'): RequestGroup[] {
  const groups = new Map<string, { name: string; count: number; tokens: number }>()
  for (const row of log) {
    const name = row[by]
    const group = groups.get(name) ?? { name, count: 0, tokens: 0 }
    if (group.count === 0) groups.set(name, group)
    group.count += 1
    group.tokens += row.input + row.output + row.cacheRead + row.cacheCreate
  }
  return [...groups.values()].sort((a, b) => b.count - a.count || b.tokens - a.tokens)
}
