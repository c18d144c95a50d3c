import {
  type CloudReminder,
  clockText,
  DAY_MS,
  dayKeyOf,
  MINUTE_MS,
  type PlanRun,
  type PlanTrigger,
  type ScheduledPlan,
} from '@kelvaron/shared'

import { WEEKDAY_NAMES } from './cron.ts'

export type PlanStatusKey = 'asking' | 'running' | 'wait' | 'warn' | 'done' | 'expired' | 'off'

export interface PlanStatus {
  readonly key: PlanStatusKey
  readonly label: string
}

export const PLAN_STATUS_ORDER: Readonly<Record<PlanStatusKey, number>> = {
  asking: 0,
  running: 1,
  wait: 2,
  warn: 3,
  done: 4,
  expired: 5,
  off: 6,
}

/** NaN when its date or time can't be read. */
export function onceMomentOf({ date = '', time }: Pick<PlanTrigger, 'date' | 'time'>): number {
  return new Date(`${date}T${clockOf(time)}`).getTime()
}

export function planStatusOf(plan: ScheduledPlan): PlanStatus {
  const { lastRun, trigger, enabled, activeRun, activeRunSessionId, nextFireAt } = plan
  if (activeRun?.state === 'asking') return { key: 'asking', label: '等你回答' }
  if (activeRun?.state === 'starting') return { key: 'running', label: '正在启动' }
  if (activeRun || activeRunSessionId) return { key: 'running', label: '执行中' }
  const trouble = lastRun && troubleOf(lastRun)
  if (trigger.kind === 'once' && nextFireAt === undefined) {
    if (!lastRun || lastRun.missed) return { key: 'expired', label: '已过期' }
    return { key: 'done', label: trouble ?? '已完成' }
  }
  if (!enabled) return { key: 'off', label: '已停用' }
  return trouble ? { key: 'warn', label: trouble } : { key: 'wait', label: '待执行' }
}

/** What was wrong with a run, if anything was. */
export function troubleOf({ missed, stopped, done, total }: PlanRun): string | undefined {
  if (missed) return '上次错过'
  if (stopped) return '上次中断'
  if (done >= total) return undefined
  return done === 0 ? '上次失败' : '上次部分完成'
}

export function isFinished({ key }: PlanStatus): boolean {
  return key === 'done' || key === 'expired'
}

export function reminderStatusOf({ enabled }: CloudReminder): PlanStatus {
  return enabled === false ? { key: 'off', label: '已停用' } : { key: 'wait', label: '待执行' }
}

/** The cloud gives milliseconds or a text. */
export function momentOf(value: string | number | undefined): number | undefined {
  const moment = new Date(value ?? Number.NaN).getTime()
  return Number.isNaN(moment) ? undefined : moment
}

export function formatNextFire(time: number | undefined, now: number): string {
  if (time === undefined) return '未排程'
  const ahead = time - now
  if (ahead <= 0) return '即将触发'
  if (ahead < MINUTE_MS) return `${Math.max(1, Math.round(ahead / 1000))} 秒后`
  if (ahead < 60 * MINUTE_MS) return `${Math.round(ahead / MINUTE_MS)} 分钟后`
  const days = daysUntil(time, now)
  const clock = clockText(time)
  if (days === 0) return `今天 ${clock}`
  return days === 1 ? `明天 ${clock}` : formatShortDateTime(time)
}

/** `07-28 23:30`. */
export function formatShortDateTime(time: number | undefined): string {
  if (time === undefined) return ''
  return `${dayKeyOf(time).slice(5)} ${clockText(time)}`
}

export type DayBucket = 'today' | 'tomorrow' | 'week' | 'later' | 'none'

export function dayBucketOf(time: number | undefined, now: number): DayBucket {
  if (time === undefined) return 'none'
  const days = daysUntil(time, now)
  if (days <= 0) return 'today'
  if (days === 1) return 'tomorrow'
  return days < 7 ? 'week' : 'later'
}

/** Rounded, since a day may have 23 or 25 hours. */
function daysUntil(time: number, now: number): number {
  return Math.round((new Date(time).setHours(0, 0, 0, 0) - new Date(now).setHours(0, 0, 0, 0)) / DAY_MS)
}

const REPEAT_NAMES = { daily: '每天', weekly: '每周', once: '单次' } as const

export function repeatNameOf({ kind }: PlanTrigger): string {
  return REPEAT_NAMES[kind]
}

export function triggerTimeOf({ kind, time, days = [], date = '' }: PlanTrigger): string {
  const clock = clockOf(time)
  if (kind === 'weekly') return `${weekdaysOf(days)} ${clock}`
  return kind === 'once' ? `${date.slice(5).replace('-', '/')} ${clock}`.trim() : clock
}

export function weekdaysOf(days: readonly number[]): string {
  return days
    .toSorted((a, b) => a - b)
    .map((day) => WEEKDAY_NAMES[day])
    .join('·')
}

/** Older plans may say `9:00`. */
function clockOf(time: string): string {
  return (time || '00:00').padStart(5, '0')
}
