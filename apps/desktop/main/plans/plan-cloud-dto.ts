import {
  amount,
  commandWithOwnKeys,
  commandWithoutKeys,
  cutText,
  listOf,
  maybe,
  normalizeTrigger,
  openRecord,
  planTask,
  read,
  type ScheduledPlan,
  scheduledPlan,
} from '@kelvaron/shared'
import { labelOf, nextTimeOf, planName, sanitizeTasks, taskOfNotice, UNNAMED } from './plan-rules.ts'

const DEVICE_ID_MAX = 128

const cloudPlan = openRecord({
  ...scheduledPlan.entries,
  tasks: maybe(listOf(planTask)),
  createdAt: maybe(amount),
  updatedAt: maybe(amount),
})

/** A plan as the cloud and the phone know it: without what only this computer needs to run it. */
export type PlanCloudDto = Omit<ScheduledPlan, Local>
type Local = 'presetId' | 'notifyText' | 'nextFireAt' | 'activeRunSessionId' | 'activeRun'

/** `owner` is this computer, which claims a new plan that way. */
export function toCloudDto(plan: ScheduledPlan, owner: string): PlanCloudDto {
  const {
    presetId: _preset,
    notifyText: _notice,
    nextFireAt: _next,
    activeRunSessionId: _run,
    activeRun: _progress,
    ...sent
  } = plan
  const { cli } = plan
  return {
    ...sent,
    ...(cli && { cli: { cmd: commandWithoutKeys(cli.cmd), label: commandWithoutKeys(cli.label) } }),
    deviceId: plan.deviceId ?? owner,
  }
}

/** The cloud's plan with the keys that its command has here. */
export function withOwnKeys(plan: ScheduledPlan, local: ScheduledPlan | undefined): ScheduledPlan {
  const { cli } = plan
  return cli ? { ...plan, cli: { ...cli, cmd: commandWithOwnKeys(cli.cmd, local?.cli?.cmd) } } : plan
}

/** Nothing for what is no plan. `local` is the same plan here, which keeps its tasks when none can be read. */
export function fromCloudDto(value: unknown, now: number, local?: ScheduledPlan): ScheduledPlan | undefined {
  const sent = read(cloudPlan, value)
  if (!sent) return undefined
  const name = planName(sent.name) || UNNAMED
  const tasks = sanitizeTasks(sent.tasks ?? local?.tasks ?? [])
  const notifyText = sent.notifyText?.trim() || undefined
  const { id, enabled, kind, permMode, idleTimeoutMs, source, lastRun } = sent
  const plan: ScheduledPlan = {
    id,
    name,
    enabled,
    kind,
    trigger: normalizeTrigger(sent.trigger),
    cli: sent.cli?.cmd ? { cmd: sent.cli.cmd, label: sent.cli.label || sent.cli.cmd } : undefined,
    cwd: sent.cwd?.trim() || undefined,
    permMode,
    idleTimeoutMs,
    tasks: tasks.length > 0 ? tasks : taskOfNotice(notifyText ?? ''),
    notifyText,
    labelPrefix: sent.labelPrefix || labelOf(name),
    source,
    lastRun,
    deviceId: cutText(sent.deviceId?.trim() ?? '', DEVICE_ID_MAX) || undefined,
    createdAt: sent.createdAt ?? now,
    updatedAt: sent.updatedAt ?? now,
  }
  return plan.enabled ? { ...plan, nextFireAt: nextTimeOf(plan, undefined, now) } : plan
}
