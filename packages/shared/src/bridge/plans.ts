import {
  type CloudReminder,
  newPlanInput,
  type PlanNotice,
  planPatch,
  reminderPatch,
  type ScheduledPlan,
} from '../plans.ts'
import { filledText, flag, listOf, text } from '../readers.ts'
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
  planRunNow: request<Outcome>()(planId),
  /** From the texts of its tasks. */
  planSuggestName: request<Outcome & { readonly name?: string }>()(listOf(text)),
  planCloudList: request<{ tasks: readonly CloudReminder[] }>()(),
  planCloudDelete: request<Outcome>()(reminderId),
  planCloudUpdate: request<Outcome>()(reminderId, reminderPatch),
  onPlanState: event<readonly ScheduledPlan[]>(),
  onPlanNotify: event<PlanNotice>(),
}
