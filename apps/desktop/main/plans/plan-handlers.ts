import type { Handlers } from '../host/handlers.ts'
import type { LlmChat } from '../llm/llm-chat.ts'
import type { ConversationApi } from './conversation-api.ts'
import type { ScheduledPlanEngine } from './scheduled-plan-engine.ts'
import type { ScheduledPlans } from './scheduled-plans.ts'

export function planHandlers(deps: {
  readonly plans: ScheduledPlans
  readonly engine: Pick<ScheduledPlanEngine, 'scheduledPlanRunNow'>
  readonly api: ConversationApi
  readonly llm: Pick<LlmChat, 'summarizePlanName'>
}): Handlers<'plans'> {
  const { plans, engine, api, llm } = deps
  return {
    planList: () => ({ plans: plans.scheduledPlanList() }),
    planCreate: (input) => ({ plan: plans.scheduledPlanCreate(input) }),
    planUpdate: (id, patch) => ({ plan: plans.scheduledPlanUpdate(id, patch) ?? null }),
    planDelete: (id) => ({ ok: plans.scheduledPlanDelete(id) }),
    planToggle: (id, enabled) => ({ plan: plans.scheduledPlanToggle(id, enabled) ?? null }),
    planRunNow: (id, onlyLeft) => engine.scheduledPlanRunNow(id, onlyLeft),
    planSuggestName: async (texts) => {
      const tasks = texts.map((text) => text.trim()).filter(Boolean)
      if (tasks.length === 0) return { ok: false, error: '任务清单还是空的，先写点内容再生成' }
      return { ok: true, name: await llm.summarizePlanName(tasks) }
    },
    planCloudList: async () => {
      const tasks = await api.apiListTasks()
      return tasks ? { tasks } : null
    },
    planCloudDelete: async (id) => ({ ok: await api.apiDeleteTask(id) }),
    planCloudUpdate: (id, patch) => api.changeReminder(id, patch),
  }
}
