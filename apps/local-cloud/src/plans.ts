/*
 * Keeps a book of plans for each user in the state file and tells the user's desktops and phones
 * about changes. A written plan is first completed, then held against the time of an earlier
 * deletion, merged with the stored plan, saved and announced. `updatedAt` decides which side wins,
 * so writes that arrive late or out of order don't undo newer ones.
 */
import { randomBytes } from 'node:crypto'
import { type Ground, Refusal, recordOf, type Section } from './sections.ts'
import type { PlanBook, StoredPlan } from './state.ts'

/** The plans of a user, from all desktops. The service keeps and passes them on; the desktops run them. */
export function plansSection({ file, relay, phones }: Ground): Section {
  const bookOf = (userId: string): PlanBook => {
    file.state.plans[userId] ??= { plans: {}, deleted: {} }
    return file.state.plans[userId]
  }
  const tell = (userId: string, frame: { type: string; [field: string]: unknown }) => {
    relay.sendToUser(userId, frame)
    phones.send(userId, frame)
  }

  const write = (userId: string, sent: Readonly<Record<string, unknown>>): StoredPlan => {
    const book = bookOf(userId)
    const id = typeof sent.id === 'string' && sent.id ? sent.id : `sp_${randomBytes(6).toString('hex')}`
    const old = book.plans[id]
    const plan = completePlan(id, sent, old)
    // A desktop that missed the deletion may send its old copy. With a deletion noted at 500, a
    // write of 500 is not stored and the deletion is told again; one of 501 brings the plan back.
    if (plan.updatedAt <= (book.deleted[id] ?? Number.NEGATIVE_INFINITY)) {
      tell(userId, { type: 'plan:deleted', planId: id })
      return plan
    }
    const stored = old ? mergePlans(old, plan) : plan
    book.plans[id] = stored
    delete book.deleted[id]
    file.save()
    // Carries the merged plan, so a sender with older content gets the newer one back.
    tell(userId, { type: old ? 'plan:updated' : 'plan:created', plan: stored })
    return stored
  }

  return {
    users: {
      'GET /api/v1/planner/tasks': (user) => ({ json: { plans: Object.values(bookOf(user.id).plans) } }),
      'POST /api/v1/planner/tasks': (user, { body }) => ({ json: write(user.id, recordOf(body)) }),
      'PATCH /api/v1/planner/tasks/:id': (user, { body, parameters: { id = '' } }) => {
        if (!bookOf(user.id).plans[id]) throw new Refusal(404, '计划不存在')
        return { json: { plan: write(user.id, { ...recordOf(body), id }) } }
      },
      'DELETE /api/v1/planner/tasks/:id': (user, { parameters: { id = '' } }) => {
        const book = bookOf(user.id)
        const plan = book.plans[id]
        if (plan) {
          // Notes the plan's own last change, not the time of day, so that only a later edit
          // outlives the deletion.
          book.deleted[id] = plan.updatedAt
          delete book.plans[id]
          file.save()
          tell(user.id, { type: 'plan:deleted', planId: id })
        }
        return { json: { ok: true } }
      },
    },
  }
}

/** A phone leaves out what it doesn't know. */
function completePlan(id: string, sent: Readonly<Record<string, unknown>>, old: StoredPlan | undefined): StoredPlan {
  const now = Date.now()
  // Order matters: sent fields override the defaults, but not the id. Without a sent time, the
  // write is made newer than the stored plan even if that is ahead of this clock: stored 2000 and
  // now 1500 give 2001.
  return {
    source: 'mobile',
    createdAt: old?.createdAt ?? now,
    ...sent,
    id,
    updatedAt: typeof sent.updatedAt === 'number' ? sent.updatedAt : Math.max(now, (old?.updatedAt ?? 0) + 1),
  }
}

/** The newer content stays, with equal times the later write; of the last runs the newer one. */
function mergePlans(old: StoredPlan, next: StoredPlan): StoredPlan {
  const content = next.updatedAt >= old.updatedAt ? next : old
  // Runs are compared apart from the content: content of 12 with a run at 5 over content of 10
  // with a run at 8 keeps the new content and the run at 8. A plan that never ran counts as 0.
  const lastRun = (next.lastRun?.at ?? 0) >= (old.lastRun?.at ?? 0) ? (next.lastRun ?? old.lastRun) : old.lastRun
  return { ...content, ...(lastRun && { lastRun }) }
}
