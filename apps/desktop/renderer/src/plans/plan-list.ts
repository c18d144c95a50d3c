import {
  type CloudReminder,
  DAY_MS,
  dayKeyOf,
  type NewPlanInput,
  type PlanTrigger,
  type ScheduledPlan,
} from '@kelvaron/shared'

import {
  type DayBucket,
  dayBucketOf,
  isFinished,
  onceMomentOf,
  PLAN_STATUS_ORDER,
  type PlanStatus,
  type PlanStatusKey,
  planStatusOf,
  reminderStatusOf,
  troubleOf,
} from './plan-status.ts'

export type ScheduleFilter = 'all' | PlanStatusKey

const SCHEDULE_FILTERS: readonly { readonly key: ScheduleFilter; readonly label: string }[] = [
  { key: 'all', label: '全部' },
  { key: 'asking', label: '等你回答' },
  { key: 'running', label: '执行中' },
  { key: 'wait', label: '待执行' },
  { key: 'warn', label: '上次异常' },
  { key: 'done', label: '已完成' },
  { key: 'expired', label: '已过期' },
  { key: 'off', label: '已停用' },
]
const ALWAYS_OFFERED: readonly ScheduleFilter[] = ['all', 'wait', 'off']

/** A plan with what follows from it at this moment. */
interface PlanEntry {
  readonly plan: ScheduledPlan
  readonly status: PlanStatus
}

interface PlanGroup {
  readonly label: string
  readonly entries: readonly PlanEntry[]
  /** Can be folded. */
  readonly isHistory?: boolean
}

export function planEntries(plans: readonly ScheduledPlan[]): readonly PlanEntry[] {
  return plans.map((plan) => ({ plan, status: planStatusOf(plan) }))
}

/** What went wrong is found in one place, also where it was for one time only. */
function filterOf({ plan: { lastRun }, status: { key } }: PlanEntry): ScheduleFilter {
  return key === 'done' && lastRun && troubleOf(lastRun) ? 'warn' : key
}

/** The filters that lead somewhere, with how much each would show. */
export function filterChips(entries: readonly PlanEntry[], reminders: readonly CloudReminder[]) {
  const shownBy = [...entries.map(filterOf), ...reminders.map((reminder) => reminderStatusOf(reminder).key)]
  return SCHEDULE_FILTERS.map(({ key, label }) => ({
    key,
    label,
    count: key === 'all' ? shownBy.length : shownBy.filter((filter) => filter === key).length,
  })).filter(({ key, count }) => count > 0 || ALWAYS_OFFERED.includes(key))
}

export function searchPlans(entries: readonly PlanEntry[], filter: ScheduleFilter, search: string) {
  const wanted = search.trim().toLowerCase()
  return entries.filter((entry) => {
    if (filter !== 'all' && filterOf(entry) !== filter) return false
    if (!wanted) return true
    const { name, cwd, cli, tasks } = entry.plan
    const texts = [name, cwd, cli?.cmd, cli?.label, ...tasks.flatMap(({ title, detail }) => [title, detail])]
    return texts.join('\n').toLowerCase().includes(wanted)
  })
}

export function searchReminders(reminders: readonly CloudReminder[], filter: ScheduleFilter, search: string) {
  const wanted = search.trim().toLowerCase()
  return reminders.filter(
    (reminder) =>
      (filter === 'all' || reminderStatusOf(reminder).key === filter) &&
      `${reminder.prompt} ${reminder.cron}`.toLowerCase().includes(wanted),
  )
}

/** From Friday evening to Monday morning. */
const WEEKEND_MS = 3 * DAY_MS

/** Whoever comes back after a night or a weekend looks for what ran while he was away. */
export function hasRecentHistory(groups: readonly PlanGroup[], now: number): boolean {
  const history = groups.find(({ isHistory }) => isHistory)?.entries ?? []
  return history.some(({ plan: { lastRun } }) => lastRun !== undefined && lastRun.at > now - WEEKEND_MS)
}

const DAY_GROUPS: readonly (readonly [DayBucket, string])[] = [
  ['today', '今天'],
  ['tomorrow', '明天'],
  ['week', '本周内'],
  ['later', '更晚'],
  ['none', '待排程'],
]

/** What happens next comes first; what is over comes last, the newest first. */
export function groupPlans(entries: readonly PlanEntry[], filter: ScheduleFilter, now: number): readonly PlanGroup[] {
  const sorted = entries.toSorted(
    (a, b) =>
      PLAN_STATUS_ORDER[a.status.key] - PLAN_STATUS_ORDER[b.status.key] ||
      (a.plan.nextFireAt ?? Number.MAX_VALUE) - (b.plan.nextFireAt ?? Number.MAX_VALUE),
  )
  if (filter !== 'all') {
    const label = SCHEDULE_FILTERS.find(({ key }) => key === filter)?.label ?? ''
    return [{ label, entries: sorted }].filter((group) => group.entries.length > 0)
  }
  const withStatus = (...keys: PlanStatusKey[]) => sorted.filter(({ status }) => keys.includes(status.key))
  const waiting = withStatus('wait', 'warn')
  const groups: readonly PlanGroup[] = [
    { label: '等你回答', entries: withStatus('asking') },
    { label: '执行中', entries: withStatus('running') },
    ...DAY_GROUPS.map(([bucket, label]) => ({
      label,
      entries: waiting.filter(({ plan }) => dayBucketOf(plan.nextFireAt, now) === bucket),
    })),
    { label: '已停用', entries: withStatus('off') },
    {
      label: '历史',
      isHistory: true,
      entries: entries
        .filter(({ status }) => isFinished(status))
        .toSorted((a, b) => (b.plan.lastRun?.at ?? 0) - (a.plan.lastRun?.at ?? 0)),
    },
  ]
  return groups.filter((group) => group.entries.length > 0)
}

/** Answers a text where the plan can't be copied. The copy isn't bound to the saved terminal. */
export function copyOfPlan(plan: ScheduledPlan, now: number): NewPlanInput | string {
  const { name, kind, trigger, cli, cwd, permMode, idleTimeoutMs, tasks } = plan
  if (kind !== 'cli_run') return '存量会话任务不支持复制'
  if (!cli?.cmd) return '该任务缺少 CLI 配置，无法复制'
  return {
    name: `${name} 副本`,
    kind,
    trigger: stillToCome(trigger, now),
    cli,
    cwd,
    permMode,
    idleTimeoutMs,
    tasks,
  }
}

/** What is over comes again tomorrow at the same time. */
function stillToCome(trigger: PlanTrigger, now: number): PlanTrigger {
  if (trigger.kind !== 'once' || onceMomentOf(trigger) > now) return trigger
  const today = new Date(now)
  return { ...trigger, date: dayKeyOf(new Date(today.getFullYear(), today.getMonth(), today.getDate() + 1)) }
}
