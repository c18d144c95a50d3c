import {
  clockText,
  copiedPath,
  cutText,
  DEFAULT_AGENT_COMMAND,
  DEFAULT_IDLE_TIMEOUT_MS,
  dayKeyOf,
  firstLineOf,
  MINUTE_MS,
  type NewPlanInput,
  type PlanTrigger,
  type ScheduleDraft,
  type ScheduledPlan,
  type TermPresetGroup,
} from '@kelvaron/shared'

import { blockOfTask, emptyBlock, hasContent, type TaskBlockState, taskOfBlock } from './block-content.ts'
import { cliSpecOf } from './cli-launch-options.ts'
import { onceMomentOf, planStatusOf } from './plan-status.ts'

/** A plan while it is written. */
export interface PlanForm {
  readonly name: string
  readonly triggerKind: PlanTrigger['kind']
  /** `HH:mm`. */
  readonly time: string
  /** `yyyy-MM-dd`. */
  readonly date: string
  readonly cliCmd: string
  readonly cwd: string
  readonly srcMode: 'presets' | 'custom'
  readonly pickedPreset: string
  readonly idleMs: number
  readonly tasks: readonly TaskBlockState[]
}

/** A saved terminal that a plan can run in. */
export interface PresetChoice {
  readonly id: string
  readonly group: string
  readonly name: string
  readonly cmd: string
  readonly cwd: string
}

const FIVE_MINUTES = 5 * 60_000
const NAME_LENGTH = 60

export function newPlanForm(prefill: ScheduleDraft | undefined, now: number): PlanForm {
  const time = defaultPlanTime(now)
  return {
    name: '',
    triggerKind: 'once',
    time,
    date: nextDateForTime(time, now),
    cliCmd: prefill?.cliCmd || DEFAULT_AGENT_COMMAND,
    cwd: prefill?.cwd ?? '',
    srcMode: 'custom',
    pickedPreset: '',
    idleMs: DEFAULT_IDLE_TIMEOUT_MS,
    tasks: prefill?.items.map(blockOfTask) ?? [emptyBlock()],
  }
}

export function formOfPlan(plan: ScheduledPlan, now: number): PlanForm {
  const { name, trigger, cli, cwd = '', idleTimeoutMs, tasks } = plan
  const time = trigger.time.padStart(5, '0') || defaultPlanTime(now)
  return {
    ...newPlanForm(undefined, now),
    name,
    triggerKind: trigger.kind,
    time,
    date: (trigger.kind === 'once' && trigger.date) || nextDateForTime(time, now),
    cliCmd: cli?.cmd || DEFAULT_AGENT_COMMAND,
    cwd,
    idleMs: idleTimeoutMs,
    tasks: tasks.length > 0 ? tasks.map(blockOfTask) : [emptyBlock()],
  }
}

/** In half an hour, at a round time. */
export function defaultPlanTime(now: number): string {
  return clockText(Math.ceil((now - (now % MINUTE_MS) + 6 * FIVE_MINUTES) / FIVE_MINUTES) * FIVE_MINUTES)
}

/** Today where that time is still to come, else tomorrow. */
export function nextDateForTime(time: string, now: number): string {
  const today = dayKeyOf(now)
  if (onceMomentOf({ date: today, time }) > now) return today
  const date = new Date(now)
  return dayKeyOf(new Date(date.getFullYear(), date.getMonth(), date.getDate() + 1))
}

export function isPast({ triggerKind, date, time }: PlanForm, now: number): boolean {
  return triggerKind === 'once' && onceMomentOf({ date, time }) <= now
}

/** What has to be filled in before it can be saved. */
export function missingItems({ tasks, srcMode, cwd, cliCmd }: PlanForm): readonly string[] {
  return [
    !tasks.some(hasContent) && '至少添加 1 项任务',
    srcMode === 'custom' && !cwd.trim() && '执行目录',
    !cliCmd.trim() && 'CLI',
  ].filter((item) => item !== false)
}

/** Equal for two forms that say the same; how the terminal was picked doesn't count. */
export function formKey({ srcMode, pickedPreset, ...said }: PlanForm): string {
  return JSON.stringify(said)
}

export function presetChoices(groups: readonly TermPresetGroup[]): readonly PresetChoice[] {
  return groups.flatMap(({ name: group, sessions = [] }) =>
    sessions
      .filter(({ type }) => type === 'cli')
      .map(({ id, name, cliCmd, cwd }) => ({
        id,
        group: group || '分组',
        name: name || 'CLI 会话',
        cmd: cliCmd || DEFAULT_AGENT_COMMAND,
        cwd: cwd ?? '',
      })),
  )
}

/** The saved terminal that a stored plan belongs to; a plan may not name its own. */
export function choiceOfPlan(choices: readonly PresetChoice[], plan: ScheduledPlan): PresetChoice | undefined {
  const { presetId, cwd, cli } = plan
  return (
    choices.find(({ id }) => id === presetId) ??
    choices.find((choice) => (!cwd || choice.cwd === cwd) && (!cli?.cmd || choice.cmd === cli.cmd)) ??
    choices.find((choice) => cwd && choice.cwd === cwd)
  )
}

export function withChoice(form: PlanForm, { id, cmd, cwd }: PresetChoice): PlanForm {
  return { ...form, srcMode: 'presets', pickedPreset: id, cliCmd: cmd, cwd }
}

export function withMode(form: PlanForm, srcMode: PlanForm['srcMode'], choices: readonly PresetChoice[]): PlanForm {
  if (srcMode === 'custom') return { ...form, srcMode, pickedPreset: '', cwd: '' }
  const choice = choices.find(({ id }) => id === form.pickedPreset) ?? choices[0]
  return choice ? withChoice(form, choice) : { ...form, srcMode }
}

export function planInputOf(form: PlanForm, plan: ScheduledPlan | undefined): NewPlanInput {
  const tasks = form.tasks.filter(hasContent)
  return {
    name: cutText(form.name.trim(), NAME_LENGTH) || firstLineOf(tasks[0]?.content ?? '') || '编码任务',
    kind: 'cli_run',
    trigger: triggerOf(form, plan),
    cli: cliSpecOf(form.cliCmd),
    cwd: copiedPath(form.cwd),
    // An empty one unbinds the plan.
    presetId: form.srcMode === 'presets' ? form.pickedPreset || undefined : '',
    permMode: 'auto',
    idleTimeoutMs: form.idleMs,
    tasks: tasks.map(taskOfBlock),
  }
}

function triggerOf({ triggerKind: kind, time, date }: PlanForm, plan: ScheduledPlan | undefined): PlanTrigger {
  if (kind === 'once') return { kind, time, date: date || dayKeyOf(Date.now()) }
  return kind === 'weekly' ? { kind, time, days: plan?.trigger.days ?? [] } : { kind, time }
}

/** A plan for one time is switched off once it has run. With a new time it runs again, unless the user had stopped it. */
export function runsAgain(form: PlanForm, plan: ScheduledPlan, now: number): boolean {
  return form.triggerKind === 'once' && !isPast(form, now) && planStatusOf(plan).key !== 'off'
}
