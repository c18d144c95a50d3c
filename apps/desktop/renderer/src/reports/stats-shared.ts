import { MINUTE_MS, namesOfFolder, type ReportUnit, sameFolder } from '@kelvaron/shared'

const MEGABYTE = 1024 * 1024

/** What was done in one folder with one agent, over any time. */
export type UnitTotals = Pick<
  ReportUnit,
  | 'cwd'
  | 'cliCmd'
  | 'project'
  | 'sessionCount'
  | 'totalActiveMs'
  | 'totalInputTokens'
  | 'totalOutputTokens'
  | 'totalOutputBytes'
>

/** A folder with its agent command. */
export function unitKey({ cwd, cliCmd }: { readonly cwd: string; readonly cliCmd?: string }): string {
  return `${cwd}|${cliCmd ?? ''}`
}

type Named = Pick<ReportUnit, 'cwd' | 'project'>

/** With as much of its folder as tells it from the others: many people have a `web` for each customer. */
export function projectName({ cwd, project }: Named, all: readonly Named[]): string {
  const namesakes = all.filter((other) => other.project === project && !sameFolder(other.cwd, cwd))
  const taken = new Set(namesakes.flatMap((other) => namesOfFolder(other.cwd)))
  const name = namesakes.length > 0 && namesOfFolder(cwd).find((place) => !taken.has(place))
  return name || project || cwd
}

/** `34 分钟`, and from an hour on `1 小时 52 分` or `2 小时`. */
export function durationText(ms: number): string {
  const minutes = Math.round(ms / MINUTE_MS)
  if (minutes < 60) return `${minutes} 分钟`
  return `${Math.floor(minutes / 60)} 小时${minutes % 60 ? ` ${minutes % 60} 分` : ''}`
}

/** For time that was worked: a rounded 0 would deny it. */
export function activeText(ms: number): string {
  return ms < MINUTE_MS / 2 ? '不到 1 分钟' : durationText(ms)
}

/** As short as the axis of a chart wants it, and exact enough that its middle is half of its end. */
export function axisDurationText(ms: number): string {
  const minutes = ms / MINUTE_MS
  if (minutes >= 60) return `${(minutes / 60).toFixed(1)}h`
  if (minutes >= 1) return `${Number(minutes.toFixed(minutes < 10 ? 1 : 0))}m`
  return `${Math.max(1, Math.round(ms / 1000))}s`
}

function compactCount(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1)}M`
  return count >= 1000 ? `${(count / 1000).toFixed(1)}k` : String(count)
}

/** For columns of a table, without a needless decimal. */
export function tableCount(count: number): string {
  if (count >= 1_000_000) return `${(count / 1_000_000).toFixed(1).replace(/\.0$/, '')}M`
  return count >= 1000 ? `${(count / 1000).toFixed(1).replace(/\.0$/, '')}K` : String(count)
}

/** By what projects are ranked. Each figure stands beside a bar, so it is never a rounded 0. */
export const METRICS = [
  {
    key: 'active',
    label: '活跃时长',
    valueOf: (unit: UnitTotals) => unit.totalActiveMs,
    format: activeText,
  },
  {
    key: 'sessions',
    label: '场次数',
    valueOf: (unit: UnitTotals) => unit.sessionCount,
    format: (count: number) => `${count} 场`,
  },
  { key: 'tin', label: '输入 token', valueOf: (unit: UnitTotals) => unit.totalInputTokens, format: compactCount },
  { key: 'tout', label: '输出 token', valueOf: (unit: UnitTotals) => unit.totalOutputTokens, format: compactCount },
  {
    key: 'mb',
    label: '输出 MB',
    valueOf: (unit: UnitTotals) => unit.totalOutputBytes / MEGABYTE,
    format: (megabytes: number) => (megabytes < 0.05 ? '不到 0.1 MB' : `${megabytes.toFixed(1)} MB`),
  },
] as const

export type Metric = (typeof METRICS)[number]

interface DayFigures {
  readonly sessionCount: number
  readonly roundCount: number
  readonly activeMs: number
}

/** What a day's work came to; empty without any. */
export function dayFiguresText({ sessionCount, roundCount, activeMs }: DayFigures): string {
  return [
    sessionCount > 0 && `${sessionCount} 场会话`,
    roundCount > 0 && `${roundCount} 轮`,
    activeMs > 0 && `活跃 ${activeText(activeMs)}`,
  ]
    .filter(Boolean)
    .join(' · ')
}
