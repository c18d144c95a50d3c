import {
  amount,
  filledText,
  listOf,
  type NewPlanInput,
  openRecord,
  type PlanPatch,
  type ReadBy,
  read,
  record,
  type ScheduledPlan,
  scheduledPlan,
  tableOf,
  textOrEmpty,
} from '@kelvaron/shared'
import { JsonStore, storedList } from '../kit/json-store.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import { makePlan, patchPlan, taskOfNotice } from './plan-rules.ts'

const log = logOf('ScheduledPlans')

const storedPlan = openRecord({ ...scheduledPlan.entries, kind: textOrEmpty })
const idList = listOf(filledText)
const deletion = record({ id: filledText, at: amount, takenBy: idList })

/** A deleted plan, and the users whose clouds have deleted it too. Any other user's cloud may still have it. */
type Deletion = ReadBy<typeof deletion>

interface PlanBook {
  readonly plans: readonly ScheduledPlan[]
  /** By plan: the user in whose cloud it is. Missing for what was made while nobody was logged in. */
  readonly owners: Readonly<Record<string, string>>
  readonly deleted: readonly Deletion[]
}

/**
 * All plans of this computer. They are never changed in place, so everybody may keep what was handed out; whoever has
 * waited for something looks the plan up again by its id.
 */
export class ScheduledPlans {
  /** The list has changed. One operation often changes several plans, so this comes once, when it is over. */
  readonly changed = new Listeners<[]>('[ScheduledPlans] change')
  /** A plan has changed on this computer, and others want to know. */
  readonly changedHere = new Listeners<[plan: ScheduledPlan, isNew: boolean]>('[ScheduledPlans] change here')
  readonly deletedHere = new Listeners<[id: string]>('[ScheduledPlans] deletion')
  readonly #store: JsonStore<PlanBook>
  #isClosed = false
  #isAnnounced = false

  constructor(file: string) {
    this.#store = new JsonStore<PlanBook>({
      file,
      name: '[ScheduledPlans]',
      parse: (content) => readBook(content, Date.now()),
      toFile: ({ plans, owners, deleted }) => ({
        version: 1,
        plans,
        owners,
        ...(deleted.length > 0 && { deleted }),
      }),
    })
    log.info(`loaded ${this.scheduledPlanList().length} plan(s) from ${file}`)
  }

  scheduledPlanList(): readonly ScheduledPlan[] {
    return this.#store.value.plans
  }

  get(id: string): ScheduledPlan | undefined {
    return this.scheduledPlanList().find((plan) => plan.id === id)
  }

  scheduledPlanCreate(input: NewPlanInput): ScheduledPlan {
    const plan = makePlan(input, Date.now())
    this.put(plan)
    this.changedHere.emit(plan, true)
    return plan
  }

  scheduledPlanUpdate(id: string, patch: PlanPatch): ScheduledPlan | undefined {
    const old = this.get(id)
    return old && this.putChanged(patchPlan(old, patch, Date.now()))
  }

  scheduledPlanToggle(id: string, enabled: boolean): ScheduledPlan | undefined {
    return this.scheduledPlanUpdate(id, { enabled })
  }

  scheduledPlanDelete(id: string): boolean {
    const plan = this.get(id)
    if (!plan) return false
    this.remove(id)
    this.#noteDeletion(this.#deletionOf(plan))
    this.deletedHere.emit(id)
    return true
  }

  /** At its place, or at the end. */
  put(plan: ScheduledPlan): void {
    const plans = this.scheduledPlanList()
    const index = plans.findIndex(({ id }) => id === plan.id)
    this.#change({ plans: index < 0 ? [...plans, plan] : plans.with(index, plan) })
  }

  /** Also tells whoever wants to know what happens to plans on this computer. */
  putChanged(plan: ScheduledPlan): ScheduledPlan {
    this.put(plan)
    this.changedHere.emit(plan, false)
    return plan
  }

  /** Without a word to the cloud, which knows already. */
  remove(id: string): void {
    const { [id]: _owner, ...owners } = this.#store.value.owners
    this.#change({ plans: this.scheduledPlanList().filter((plan) => plan.id !== id), owners })
  }

  /** Nothing for a plan that the next user's cloud may have. */
  ownerOf(id: string): string | undefined {
    return this.#store.value.owners[id]
  }

  setOwner(id: string, userId: string): void {
    this.#change({ owners: { ...this.#store.value.owners, [id]: userId } })
  }

  /**
   * Whether this user's cloud has only what was deleted, and must not bring it back. Once some cloud has taken the
   * deletion, it may be long ago: what was changed since then stays.
   */
  isDeleted({ id, updatedAt }: Pick<ScheduledPlan, 'id' | 'updatedAt'>, userId: string): boolean {
    const noted = this.#deletion(id)
    if (!noted || noted.takenBy.includes(userId)) return false
    return noted.takenBy.length === 0 || updatedAt <= noted.at
  }

  /** This user's cloud has deleted it, by itself or after this computer. */
  deletedInCloud(id: string, userId: string): void {
    const plan = this.get(id)
    const noted = plan ? this.#deletionOf(plan) : this.#deletion(id)
    if (noted && !noted.takenBy.includes(userId)) this.#noteDeletion({ ...noted, takenBy: [...noted.takenBy, userId] })
  }

  /** Writes at once what has changed. */
  flush(): void {
    this.#store.flush()
  }

  /** What happens to terminals from now on is the end of the application, not of a plan. */
  dispose(): void {
    this.#store.flush()
    this.#isClosed = true
  }

  #deletion(id: string): Deletion | undefined {
    return this.#store.value.deleted.find((other) => other.id === id)
  }

  #deletionOf({ id, updatedAt }: ScheduledPlan): Deletion {
    return { id, at: Math.max(Date.now(), updatedAt), takenBy: [] }
  }

  #noteDeletion(noted: Deletion): void {
    this.#change({ deleted: [...this.#store.value.deleted.filter(({ id }) => id !== noted.id), noted] })
  }

  #change(change: Partial<PlanBook>): void {
    if (this.#isClosed) return
    this.#store.set({ ...this.#store.value, ...change })
    if (change.plans) this.#announce()
  }

  #announce(): void {
    if (this.#isAnnounced) return
    this.#isAnnounced = true
    queueMicrotask(() => {
      this.#isAnnounced = false
      this.changed.emit()
    })
  }
}

function readBook(content: unknown, now: number): PlanBook {
  const { owners, deleted } = (content ?? {}) as Readonly<Record<string, unknown>>
  return {
    plans: storedList(content, 'plans', storedPlan).map(fromStore),
    owners: read(tableOf(filledText), owners) ?? {},
    // earlier versions noted only the ids, until the first cloud had deleted them
    deleted: [
      ...(read(idList, deleted) ?? []).map((id) => ({ id, at: now, takenBy: [] })),
      ...(read(listOf(deletion), deleted) ?? []),
    ],
  }
}

/** Plans that only said something no longer exist. What they said isn't lost. */
function fromStore({ kind, ...plan }: ReadBy<typeof storedPlan>): ScheduledPlan {
  const isNotice = kind === 'notify' && plan.tasks.length === 0
  return {
    ...plan,
    kind: kind === 'cli_run' ? kind : 'chat',
    ...(isNotice && { tasks: taskOfNotice(plan.notifyText?.trim() || plan.name) }),
  }
}
