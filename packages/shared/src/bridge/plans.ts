import { type CloudReminder, newPlanInput, planPatch, reminderPatch, type ScheduledPlan } from '../plans.ts'
import { filledText, flag, listOf, maybe, text } from '../readers.ts'
import { event, type Outcome, request } from './rows.ts'

const planId = filledText
const reminderId = filledText

interface PlanAnswer {
  readonly plan: ScheduledPlan | null
  readonly error?: string
}

/** Work that starts by itself. */
export const planRows = {
  planList: request<{ plans: readonly ScheduledPlan[] }>()(),
  planCreate: request<PlanAnswer>({ plan: null, error: '创建失败' })(newPlanInput),
  planUpdate: request<PlanAnswer>({ plan: null, error: '更新失败' })(planId, planPatch),
  planDelete: request<Outcome>()(planId),
  planToggle: request<PlanAnswer>()(planId, flag),
  /** The flag: without what an interrupted run had done already. */
  planRunNow: request<Outcome>()(planId, maybe(flag)),
  /** From the texts of its tasks. */
  planSuggestName: request<Outcome & { readonly name?: string }>()(listOf(text)),
  /** null when the cloud couldn't be asked; that is not the same as no reminders. */
  planCloudList: request<{ tasks: readonly CloudReminder[] } | null>()(),
  planCloudDelete: request<Outcome>()(reminderId),
  planCloudUpdate: request<Outcome>()(reminderId, reminderPatch),
  onPlanState: event<readonly ScheduledPlan[]>(),
}
