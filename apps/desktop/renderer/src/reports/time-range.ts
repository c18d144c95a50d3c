import { clockText, dayKeyOf } from '@kelvaron/shared'

/** From the one moment up to the other, which doesn't belong to it. */
export interface Bounds {
  readonly from: number
  readonly to: number
}

function dayStart(now: number, daysLater = 0): number {
  const date = new Date(now)
  return new Date(date.getFullYear(), date.getMonth(), date.getDate() + daysLater).getTime()
}

function monthStart(now: number, monthsLater = 0): number {
  const date = new Date(now)
  return new Date(date.getFullYear(), date.getMonth() + monthsLater, 1).getTime()
}

interface Preset<Key extends string> {
  readonly key: Key
  readonly label: string
  readonly hint: string
  readonly boundsOf: (now: number) => Bounds | undefined
}

const presets = <Key extends string>(...list: readonly Preset<Key>[]) => list

export const PRESETS = presets(
  {
    key: 'today',
    label: '当天',
    hint: '本地时间今天 00:00 起',
    boundsOf: (now) => ({ from: dayStart(now), to: dayStart(now, 1) }),
  },
  {
    key: 'yesterday',
    label: '昨天',
    hint: '本地时间昨天全天',
    boundsOf: (now) => ({ from: dayStart(now, -1), to: dayStart(now) }),
  },
  {
    key: '7d',
    label: '近7天',
    hint: '含今天在内的最近 7 个自然日',
    boundsOf: (now) => ({ from: dayStart(now, -6), to: dayStart(now, 1) }),
  },
  {
    key: 'month',
    label: '本月',
    hint: '本月 1 日至今',
    boundsOf: (now) => ({ from: monthStart(now), to: dayStart(now, 1) }),
  },
  {
    key: 'lastMonth',
    label: '上月',
    hint: '上一个自然月整月',
    boundsOf: (now) => ({ from: monthStart(now, -1), to: monthStart(now) }),
  },
  {
    key: 'all',
    label: '全部',
    hint: '卡片为项目全量汇总；趋势按月（最近 N 天记录）',
    boundsOf: () => undefined,
  },
)

export type PresetKey = (typeof PRESETS)[number]['key']

export interface CustomRange {
  readonly start: number
  /** Of a range that follows the clock: when it was chosen. */
  readonly end: number
  readonly isFollowing: boolean
}

export type TimeRange = PresetKey | CustomRange

/** None: everything counts. */
export function boundsOf(range: TimeRange, now: number): Bounds | undefined {
  if (typeof range === 'string') return PRESETS.find(({ key }) => key === range)?.boundsOf(now)
  return { from: range.start, to: range.isFollowing ? Math.max(now, range.end) : range.end }
}

export function rangeLabel(range: TimeRange): string {
  if (typeof range === 'string') return PRESETS.find(({ key }) => key === range)?.label ?? ''
  const isOneYear = new Date(range.start).getFullYear() === new Date(range.end).getFullYear()
  const text = (time: number) => `${dayKeyOf(time).slice(isOneYear ? 5 : 0)} ${clockText(time)}`
  return `${text(range.start)} ~ ${range.isFollowing ? '现在' : text(range.end)}`
}
