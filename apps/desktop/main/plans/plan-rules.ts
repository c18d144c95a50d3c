import {
  computeNextFireAt,
  cutText,
  makeId,
  type NewPlanInput,
  normalizeTrigger,
  type PlanPatch,
  type PlanTask,
  type PlanTrigger,
  type ScheduledPlan,
} from '@kelvaron/shared'

const NAME_MAX = 60
const TITLE_MAX = 120
/** Of a task made from a notice. */
const NOTICE_TITLE_MAX = 30

/** The next time lies at least this much behind the one that fires: a clock that is set back a little repeats nothing. */
const ADVANCE_GUARD_MS = 60_000

/** A plan without a name would not be read again. */
export const UNNAMED = '未命名计划'

const EMPTY_TRIGGER: PlanTrigger = { kind: 'daily', time: '' }

export function makePlan(input: NewPlanInput, now: number): ScheduledPlan {
  const name = planName(input.name ?? '') || UNNAMED
  const plan: ScheduledPlan = {
    id: makeId('sp', 4, now),
    name,
    enabled: true,
    kind: planKind(input.kind),
    trigger: normalizeTrigger(input.trigger ?? EMPTY_TRIGGER),
    cli: planCli(input.cli),
    cwd: filled(input.cwd),
    presetId: filled(input.presetId),
    permMode: input.permMode ?? 'auto',
    idleTimeoutMs: input.idleTimeoutMs ?? 0,
    tasks: sanitizeTasks(input.tasks ?? []),
    notifyText: filled(input.notifyText),
    labelPrefix: labelOf(name),
    source: input.source === 'chat' || input.source === 'mobile' ? input.source : 'manual',
    createdAt: now,
    updatedAt: now,
  }
  return { ...plan, nextFireAt: nextTimeOf(plan, undefined, now) }
}

export function patchPlan(plan: ScheduledPlan, patch: PlanPatch, now: number): ScheduledPlan {
  const name = planName(patch.name ?? '')
  const patched: ScheduledPlan = {
    ...plan,
    ...(name && { name, labelPrefix: labelOf(name) }),
    ...(patch.kind !== undefined && { kind: planKind(patch.kind) }),
    ...(patch.trigger && { trigger: normalizeTrigger(patch.trigger) }),
    ...(patch.cli !== undefined && { cli: planCli(patch.cli) }),
    ...(patch.cwd !== undefined && { cwd: filled(patch.cwd) }),
    ...(patch.presetId !== undefined && { presetId: filled(patch.presetId) }),
    ...(patch.notifyText !== undefined && { notifyText: filled(patch.notifyText) }),
    ...(patch.permMode && { permMode: patch.permMode }),
    ...(patch.idleTimeoutMs !== undefined && { idleTimeoutMs: patch.idleTimeoutMs }),
    ...(patch.tasks && withTasks(plan, sanitizeTasks(patch.tasks))),
    ...(patch.enabled !== undefined && { enabled: patch.enabled }),
    // also newer than before when the clock was set back, or the cloud's older copy would win
    updatedAt: Math.max(now, plan.updatedAt + 1),
  }
  return patched.enabled ? { ...patched, nextFireAt: nextTimeOf(patched, plan, now) } : patched
}

/** What a run has done or left to do counts by places in the list: it says nothing of another one. */
export function withTasks(
  { tasks: before, lastRun, activeRun }: Pick<ScheduledPlan, 'tasks' | 'lastRun' | 'activeRun'>,
  tasks: readonly PlanTask[],
): Pick<ScheduledPlan, 'tasks' | 'lastRun' | 'activeRun'> {
  if (JSON.stringify(tasks) === JSON.stringify(before)) return { tasks, lastRun, activeRun }
  return {
    tasks,
    lastRun: lastRun && { ...lastRun, left: undefined },
    activeRun: activeRun && { ...activeRun, isOutdated: true },
  }
}

/** A task of a plan has a title; the same texts and files count as in a task queue. */
export function sanitizeTasks(tasks: readonly PlanTask[]): readonly PlanTask[] {
  return tasks.flatMap(({ title, detail, images = [], parts = [] }) => {
    const short = cutText(title.trim(), TITLE_MAX)
    const files = { ...(images.length > 0 && { images }), ...(parts.length > 0 && { parts }) }
    return short ? [{ title: short, detail: detail.trim(), ...files }] : []
  })
}

/** Earlier versions had plans that only said something. */
export function taskOfNotice(notice: string): readonly PlanTask[] {
  const detail = notice.trim()
  return detail ? [{ title: cutText(detail, NOTICE_TITLE_MAX), detail }] : []
}

export function planName(text: string): string {
  return cutText(text.trim(), NAME_MAX)
}

export function labelOf(name: string): string {
  return `定时·${name}`
}

/** Whether its tasks could run; until then it isn't scheduled. */
export function isComplete({ kind, tasks, cli }: ScheduledPlan): boolean {
  return kind === 'chat' || (tasks.length > 0 && Boolean(cli?.cmd))
}

/**
 * When an enabled plan runs next. One that came due while the computer slept, and has not been looked at yet, stays due
 * unless its time is what has changed.
 */
export function nextTimeOf(plan: ScheduledPlan, before: ScheduledPlan | undefined, now: number): number | undefined {
  if (!isComplete(plan)) return undefined
  const isWaiting = before?.enabled && before.nextFireAt !== undefined
  if (isWaiting && isSameTrigger(before.trigger, plan.trigger)) return before.nextFireAt
  return computeNextFireAt(plan.trigger, now)
}

function isSameTrigger(a: PlanTrigger, b: PlanTrigger): boolean {
  return a.kind === b.kind && a.time === b.time && a.date === b.date && String(a.days) === String(b.days)
}

export function isDue({ enabled, nextFireAt }: ScheduledPlan, now: number): boolean {
  return enabled && nextFireAt !== undefined && nextFireAt <= now
}

/** The latest time of a due plan that has passed: the user wants to know which run he has missed. */
export function lastDueAt({ trigger, nextFireAt = 0 }: ScheduledPlan, now: number): number {
  let last = nextFireAt
  for (
    let next: number | undefined = last;
    next !== undefined && next <= now;
    next = computeNextFireAt(trigger, next)
  ) {
    last = next
  }
  return last
}

/** A plan that fires has its next time before anything else happens. */
export function advanceAfterFire(plan: ScheduledPlan, now: number): ScheduledPlan {
  const { trigger, nextFireAt = now } = plan
  if (trigger.kind === 'once') return { ...plan, enabled: false, nextFireAt: undefined }
  return { ...plan, nextFireAt: computeNextFireAt(trigger, Math.max(now, nextFireAt + ADVANCE_GUARD_MS)) }
}

function planKind(kind: string | undefined): ScheduledPlan['kind'] {
  return kind === 'cli_run' ? kind : 'chat'
}

function planCli(cli: NewPlanInput['cli']): ScheduledPlan['cli'] {
  return cli?.cmd ? { cmd: cli.cmd, label: cli.label || cli.cmd } : undefined
}

function filled(text = ''): string | undefined {
  return text.trim() || undefined
}
