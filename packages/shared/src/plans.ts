import * as v from 'valibot'
import {
  amount,
  amountOrZero,
  filledText,
  flag,
  listOf,
  maybe,
  oneOf,
  openRecord,
  orNull,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'
import { taskContentPart, taskImageRef } from './tasks.ts'
import { permMode } from './terminals.ts'

/** When a plan fires, by the wall clock of its computer. */
const planTrigger = record({
  kind: otherwise(oneOf('daily', 'weekly', 'once'), 'daily'),
  /** `HH:MM`. */
  time: textOrEmpty,
  /** Weekly: from 0, Sunday, to 6. */
  days: maybe(listOf(amount)),
  /** Once: `yyyy-MM-dd`. */
  date: maybe(text),
})
export type PlanTrigger = ReadBy<typeof planTrigger>

export const planTask = record({
  title: textOrEmpty,
  detail: textOrEmpty,
  images: maybe(listOf(taskImageRef)),
  parts: maybe(listOf(taskContentPart)),
})
export type PlanTask = ReadBy<typeof planTask>

const planCli = record({ cmd: text, label: maybe(text) })

const planFields = {
  name: maybe(text),
  /** `chat` is no longer made, but older plans have it. */
  kind: maybe(text),
  trigger: maybe(planTrigger),
  /** The command that starts the agent. */
  cli: maybe(orNull(planCli)),
  /** Empty: the terminal's usual folder. */
  cwd: maybe(text),
  presetId: maybe(text),
  permMode: maybe(permMode),
  /** 0: never closed for idleness. */
  idleTimeoutMs: maybe(amount),
  tasks: maybe(listOf(planTask)),
  notifyText: maybe(text),
}

export const newPlanInput = record({ ...planFields, source: maybe(text) })
export type NewPlanInput = ReadBy<typeof newPlanInput>

export const planPatch = record({ ...planFields, enabled: maybe(flag) })
export type PlanPatch = ReadBy<typeof planPatch>

/** How the latest run of a plan ended. */
const planRun = record({
  at: amount,
  summary: textOrEmpty,
  done: amountOrZero,
  aborted: amountOrZero,
  total: amountOrZero,
  stopped: maybe(flag),
  /** It didn't run at that time. */
  missed: maybe(flag),
  /** The terminal in which it happened. */
  sessionId: maybe(text),
  /** The places of the tasks that an interrupted run didn't get done. */
  left: maybe(listOf(amount)),
})
export type PlanRun = ReadBy<typeof planRun>

/** How far a run is that goes on. Kept at each step, so that a crash doesn't hide what was done. */
const planProgress = record({
  state: otherwise(oneOf('starting', 'working', 'asking'), 'working'),
  /** The places of the tasks that it was to do, and of those that are done. */
  tasks: otherwise(listOf(amount), []),
  done: otherwise(listOf(amount), []),
  aborted: amountOrZero,
  /** The plan has other tasks by now: the places say nothing of them. */
  isOutdated: maybe(flag),
})
export type PlanProgress = ReadBy<typeof planProgress>

export const scheduledPlan = openRecord({
  id: filledText,
  name: filledText,
  enabled: otherwise(flag, false),
  kind: otherwise(oneOf('cli_run', 'chat'), 'chat'),
  trigger: planTrigger,
  cli: maybe(record({ cmd: text, label: textOrEmpty })),
  cwd: maybe(text),
  presetId: maybe(text),
  permMode: otherwise(permMode, 'auto'),
  idleTimeoutMs: amountOrZero,
  tasks: otherwise(listOf(planTask), []),
  notifyText: maybe(text),
  /** The name of a terminal that the plan opens without a preset. */
  labelPrefix: textOrEmpty,
  source: otherwise(oneOf('manual', 'chat', 'mobile'), 'manual'),
  createdAt: amountOrZero,
  /** Of its content: running doesn't change it. */
  updatedAt: amountOrZero,
  /** Missing: not scheduled. */
  nextFireAt: maybe(amount),
  lastRun: maybe(planRun),
  /** The terminal that works on it now. */
  activeRunSessionId: maybe(text),
  activeRun: maybe(planProgress),
  /** The computer that runs it. */
  deviceId: maybe(text),
})
export type ScheduledPlan = ReadBy<typeof scheduledPlan>

/** Milliseconds, or a date as text. */
const moment = v.union([amount, text])

/** A time and a text that the cloud sends to the phone. */
export const cloudReminder = openRecord({
  id: filledText,
  /** Five fields. */
  cron: textOrEmpty,
  prompt: textOrEmpty,
  recurring: maybe(flag),
  enabled: maybe(flag),
  nextFireAt: maybe(moment),
  lastFiredAt: maybe(moment),
})
export type CloudReminder = ReadBy<typeof cloudReminder>

export const reminderPatch = record({ cron: text, prompt: text, recurring: maybe(flag) })
export type ReminderPatch = ReadBy<typeof reminderPatch>
