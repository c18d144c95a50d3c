import {
  anything,
  type CloudReminder,
  cloudReminder,
  listOf,
  type Outcome,
  openRecord,
  type ReminderPatch,
  record,
} from '@kelvaron/shared'
import { type CloudAccess, CloudClient, sameAccount } from '../cloud/cloud-request.ts'
import type { PlanCloudDto } from './plan-cloud-dto.ts'

const PLANS = '/api/v1/planner/tasks'
const REMINDERS = '/api/v1/scheduler/tasks'

const TIMEOUT_MS = 5000
const DELETE_TIMEOUT_MS = 3000

const planList = record({ plans: listOf(anything) })
const reminderList = listOf(cloudReminder)
const stored = openRecord({})
const updated = record({ plan: stored })

/** The cloud's copies of the plans, and the reminders that it sends to the phone by itself. Nothing here throws. */
export class ConversationApi {
  readonly #access: CloudAccess
  readonly #cloud: CloudClient

  constructor(access: CloudAccess) {
    this.#access = access
    this.#cloud = new CloudClient(access)
  }

  /** Nothing when the cloud can't be read; that is not the same as no plans. */
  async apiListPlans(): Promise<readonly unknown[] | undefined> {
    return (await this.#cloud.json(PLANS, planList, { timeoutMs: TIMEOUT_MS }))?.plans
  }

  async apiCreatePlan(plan: PlanCloudDto): Promise<boolean> {
    return Boolean(await this.#cloud.json(PLANS, stored, { method: 'POST', body: plan, timeoutMs: TIMEOUT_MS }))
  }

  async apiUpdatePlan(plan: PlanCloudDto): Promise<boolean> {
    const call = { method: 'PATCH', body: plan, timeoutMs: TIMEOUT_MS } as const
    return Boolean(await this.#cloud.json(addressOf(PLANS, plan.id), updated, call))
  }

  apiDeletePlan(id: string): Promise<boolean> {
    return this.#delete(addressOf(PLANS, id))
  }

  /** Nothing when the cloud can't be read. */
  apiListTasks(): Promise<readonly CloudReminder[] | undefined> {
    return this.#cloud.json(REMINDERS, reminderList, { timeoutMs: TIMEOUT_MS })
  }

  apiDeleteTask(id: string): Promise<boolean> {
    return this.#delete(addressOf(REMINDERS, id))
  }

  /** The cloud can't change a reminder, so a new one takes its place. The old one stays until that is there. */
  changeReminder(id: string, patch: ReminderPatch): Promise<Outcome> {
    return new ConversationApi(sameAccount(this.#access)).#change(id, patch)
  }

  async #change(id: string, { cron, prompt, recurring = true }: ReminderPatch): Promise<Outcome> {
    const before = await this.apiListTasks()
    const isSaved = before !== undefined && (await this.#create({ cron, prompt, recurring }, before))
    if (!isSaved) return { ok: false, error: '更新失败，原提醒已保留' }
    return (await this.#isGone(id)) ? { ok: true } : { ok: false, error: '新提醒已保存，但旧的没能删除，请再删除一次' }
  }

  /** Tries twice. An answer that got lost on its way counts when the reminder is there. */
  async #create({ cron, prompt, recurring }: ReminderPatch, before: readonly CloudReminder[]): Promise<boolean> {
    const body = { cron, prompt, recurring, action: 'notify', actionParams: JSON.stringify({ prompt }) }
    const known = new Set(before.map(({ id }) => id))
    for (let attempt = 0; attempt < 2; attempt++) {
      if (await this.#cloud.json(REMINDERS, stored, { method: 'POST', body, timeoutMs: TIMEOUT_MS })) return true
      const now = await this.apiListTasks()
      if (now?.some((other) => !known.has(other.id) && other.cron === cron && other.prompt === prompt)) return true
    }
    return false
  }

  /** Deletes it. Here, too, the answer may have got lost. */
  async #isGone(id: string): Promise<boolean> {
    if (await this.apiDeleteTask(id)) return true
    const now = await this.apiListTasks()
    return now?.every((reminder) => reminder.id !== id) ?? false
  }

  async #delete(address: string): Promise<boolean> {
    try {
      const response = await this.#cloud.send(address, { method: 'DELETE', timeoutMs: DELETE_TIMEOUT_MS })
      await response.body?.cancel()
      return response.ok
    } catch {
      return false
    }
  }
}

function addressOf(collection: string, id: string): string {
  return `${collection}/${encodeURIComponent(id)}`
}
