import { commandWithoutKeys, filledText, openRecord, type PlanRun, read, type ScheduledPlan } from '@kelvaron/shared'
import { LOCAL_USER_ID } from '../cloud/cloud-auth.ts'
import { isFolder } from '../kit/folder-look.ts'
import { logOf } from '../kit/log.ts'
import { typedFolder } from '../kit/typed-folder.ts'
import type { ConversationApi } from './conversation-api.ts'
import { fromCloudDto, toCloudDto, withOwnKeys } from './plan-cloud-dto.ts'
import { nextTimeOf, withTasks } from './plan-rules.ts'
import type { ScheduledPlans } from './scheduled-plans.ts'

const log = logOf('PlanSync')

const FIRST_RECONCILE_DELAY_MS = 8000

const identified = openRecord({ id: filledText })

interface PlanCloudSyncDeps {
  readonly plans: ScheduledPlans
  readonly api: Pick<ConversationApi, 'apiListPlans' | 'apiCreatePlan' | 'apiUpdatePlan' | 'apiDeletePlan'>
  /** Whose plans the cloud answers. */
  readonly getUserId: () => string
  /** What this computer calls itself. The cloud usually takes that over when it hears of it. */
  readonly getDeviceId: () => string
  /** Whether the cloud knows who asks. */
  readonly hasLogin: () => boolean
}

/**
 * Keeps the cloud's copies of the plans in step, so that the phone can read and change them. This computer's list is the
 * true one: the cloud takes a plan away from it only by a word that can't be misunderstood. Each plan belongs to one user:
 * while somebody else is logged in it runs, and no cloud hears of it or changes it.
 */
export class PlanCloudSync {
  readonly #plans: ScheduledPlans
  readonly #api: PlanCloudSyncDeps['api']
  readonly #getUserId: () => string
  readonly #getDeviceId: () => string
  readonly #hasLogin: () => boolean
  /**
   * The `updatedAt` of each plan that the cloud is known to have, since this start and for this user. Only what is in
   * here can have been deleted there. No times are compared for that: clocks change.
   */
  #inCloud = { userId: '', versions: new Map<string, number>() }
  /** What is on its way, for each plan: a deletion must not overtake the creation. */
  readonly #sending = new Map<string, Promise<void>>()
  /** This computer, as the cloud calls it. */
  #owner: string | undefined
  #timer: NodeJS.Timeout | undefined
  #isPulling = false
  #isPullWanted = false

  constructor({ plans, api, getUserId, getDeviceId, hasLogin }: PlanCloudSyncDeps) {
    this.#plans = plans
    this.#api = api
    this.#getUserId = getUserId
    this.#getDeviceId = getDeviceId
    this.#hasLogin = hasLogin
  }

  initPlanCloudSync(): void {
    this.#plans.changedHere.add((plan, isNew) => void this.schedulePlanUpsert(plan, isNew))
    this.#plans.deletedHere.add((id) => void this.schedulePlanRemoteDelete(id))
    this.userChanged()
    this.#timer = setTimeout(() => void this.planCloudPullAndMerge(), FIRST_RECONCILE_DELAY_MS).unref()
    log.info('云端双向同步已启用')
  }

  /** What was made while nobody was logged in goes to the next user: at once, since another one may follow. */
  userChanged(): void {
    for (const { id } of this.#plans.scheduledPlanList()) this.#own(id)
  }

  dispose(): void {
    clearTimeout(this.#timer)
  }

  setPlanDeviceOwner(deviceId: string): void {
    this.#owner = deviceId.trim() || this.#owner
  }

  /** The cloud tells of a plan that was made or changed, also of those that come from here. */
  scheduledPlanMergeRemote(sent: unknown): void {
    if (!this.#take(sent, 'push')) log.warn('无效的云端计划推送，已忽略')
  }

  scheduledPlanRemoveRemote(id: string): void {
    if (this.#isOthers(id)) return
    this.#plans.deletedInCloud(id, this.#getUserId())
    this.#versions().delete(id)
    this.#removeHere(id, '云端删除已落地')
  }

  async schedulePlanUpsert(plan: ScheduledPlan, isNew: boolean): Promise<void> {
    this.#own(plan.id)
    const versions = this.#versions()
    // without an owner, another computer of the user would take the plan for its own
    const dto = toCloudDto(plan, this.#owner ?? this.#getDeviceId())
    await this.#inOrder(plan.id, async () => {
      if (this.#isOthers(plan.id)) return
      const create = () => !this.#isOthers(plan.id) && this.#api.apiCreatePlan(dto)
      const update = () => !this.#isOthers(plan.id) && this.#api.apiUpdatePlan(dto)
      const isStored = isNew ? (await create()) || (await update()) : (await update()) || (await create())
      if (isStored) versions.set(plan.id, plan.updatedAt)
      if (isStored) log.info(`已上行${isNew ? '新建' : '更新'}: ${nameOf(plan)}`)
      else log.warn(`上行失败: ${nameOf(plan)} — 云端不可达或接口错误，下次变更/对账会重试`)
    })
  }

  async schedulePlanRemoteDelete(id: string): Promise<void> {
    await this.#inOrder(id, async () => {
      const userId = this.#getUserId()
      if (await this.#api.apiDeletePlan(id)) {
        this.#plans.deletedInCloud(id, userId)
        log.info(`已上行删除: ${id}`)
      } else {
        log.warn(`删除上行失败: ${id} — 已记墓碑，对账时会重试`)
      }
    })
  }

  /** Compares everything. Asked for again meanwhile, it does so once more: somebody else may have logged in. */
  async planCloudPullAndMerge(): Promise<void> {
    if (!this.#hasLogin()) return
    this.#isPullWanted = true
    if (this.#isPulling) return
    this.#isPulling = true
    try {
      while (this.#isPullWanted) {
        this.#isPullWanted = false
        await this.#reconcile()
      }
    } finally {
      this.#isPulling = false
    }
  }

  async #reconcile(): Promise<void> {
    const versions = this.#versions()
    // what reaches the cloud from now on may be missing in the answer
    const knownBefore = new Map(versions)
    const entries = await this.#api.apiListPlans()
    if (!entries) {
      log.info('云端不可达，跳过本次全量对账')
      return
    }
    if (versions !== this.#versions()) return // the answer is about somebody else's plans

    const listed = new Set(entries.map((entry) => read(identified, entry)?.id))
    for (const entry of entries) this.#take(entry, 'pull')

    const missing = this.#plans.scheduledPlanList().filter(({ id }) => !listed.has(id) && !this.#isOthers(id))
    // an entry that doesn't even say its id could be any of them
    const isDeletedThere = ({ id, updatedAt }: ScheduledPlan) =>
      !listed.has(undefined) && knownBefore.get(id) === updatedAt
    // a list may also be short by a fault of that cloud: it counts for no other user's
    for (const { id } of missing.filter(isDeletedThere)) {
      versions.delete(id)
      this.#removeHere(id, '云端已删除，本地对齐')
    }
    for (const { id } of missing) {
      const plan = this.#plans.get(id)
      if (plan) await this.schedulePlanUpsert(plan, false)
    }
    log.info(`全量对账完成: 云端 ${entries.length} 条 / 本地 ${this.#plans.scheduledPlanList().length} 条`)
  }

  /** Answers whether it could be read. */
  #take(sent: unknown, way: 'push' | 'pull'): boolean {
    const id = read(identified, sent)?.id ?? ''
    const local = this.#plans.get(id)
    const told = fromCloudDto(sent, Date.now(), local)
    if (!told) return false
    const remote = withOwnKeys(told, local)
    if (this.#isOthers(id)) return true
    if (remote.deviceId && remote.deviceId !== this.#owner) {
      // before the cloud has named this computer, the plan may be its own
      if (this.#owner && remote.deviceId !== this.#getDeviceId())
        this.#removeHere(id, `计划已归桌面 ${remote.deviceId}，本机移除`)
      return true
    }
    this.#versions().set(id, remote.updatedAt)
    if (local) {
      this.#merge(local, remote, way)
    } else if (this.#plans.isDeleted(remote, this.#getUserId())) {
      if (way === 'pull') void this.schedulePlanRemoteDelete(id)
      return true
    } else {
      this.#plans.put(remote)
      log.info(`${way === 'push' ? '云端新建已落地' : '对账导入云端计划'}: ${nameOf(remote)}`)
    }
    this.#own(id)
    if (this.#claim(id) || way === 'push') return true
    const plan = this.#plans.get(id)
    const isNewerHere = plan && (plan.updatedAt > remote.updatedAt || isLater(plan.lastRun, remote.lastRun))
    // earlier versions sent it along
    const hasKeyThere = told.cli && commandWithoutKeys(told.cli.cmd) !== told.cli.cmd
    if (plan && (isNewerHere || hasKeyThere)) void this.schedulePlanUpsert(plan, false)
    return true
  }

  /** The newer content stays, and of the last runs the later one. */
  #merge(local: ScheduledPlan, remote: ScheduledPlan, way: 'push' | 'pull'): void {
    const lastRun = isLater(local.lastRun, remote.lastRun) ? local.lastRun : remote.lastRun
    if (local.updatedAt >= remote.updatedAt) {
      if (!isLater(remote.lastRun, local.lastRun)) return
      this.#plans.put({ ...local, lastRun })
      log.info(`${way} 采信云端较新 lastRun: ${nameOf(local)}`)
      return
    }
    const { activeRunSessionId } = local
    const nextFireAt = remote.enabled ? nextTimeOf(remote, local, Date.now()) : undefined
    this.#plans.put({ ...remote, activeRunSessionId, nextFireAt, ...withTasks({ ...local, lastRun }, remote.tasks) })
    const running = activeRunSessionId ? '（执行中，运行时字段保留）' : ''
    log.info(`${way} 云端较新已合并: ${nameOf(remote)}${running}`)
  }

  #isOthers(id: string): boolean {
    return (this.#plans.ownerOf(id) ?? this.#getUserId()) !== this.#getUserId()
  }

  #own(id: string): void {
    const userId = this.#getUserId()
    if (userId !== LOCAL_USER_ID && this.#plans.ownerOf(id) === undefined) this.#plans.setOwner(id, userId)
  }

  /**
   * A plan that no computer runs yet belongs to the first one that sees it and has its folder: a phone may have made it for
   * another computer.
   */
  #claim(id: string): boolean {
    const plan = this.#plans.get(id)
    if (!plan || plan.deviceId || !this.#owner || (plan.cwd && !isFolder(typedFolder(plan.cwd)))) return false
    this.#plans.putChanged({ ...plan, deviceId: this.#owner })
    log.info(`已认领未归属计划: ${nameOf(plan)} → ${this.#owner}`)
    return true
  }

  #removeHere(id: string, why: string): void {
    const plan = this.#plans.get(id)
    if (!plan) return
    this.#plans.remove(id)
    log.info(`${why}: ${nameOf(plan)}`)
  }

  #versions(): Map<string, number> {
    const userId = this.#getUserId()
    if (this.#inCloud.userId !== userId) this.#inCloud = { userId, versions: new Map() }
    return this.#inCloud.versions
  }

  async #inOrder(id: string, send: () => Promise<void>): Promise<void> {
    const sent = (this.#sending.get(id) ?? Promise.resolve()).then(send)
    this.#sending.set(id, sent)
    try {
      await sent
    } finally {
      if (this.#sending.get(id) === sent) this.#sending.delete(id)
    }
  }
}

function isLater(run: PlanRun | undefined, other: PlanRun | undefined): boolean {
  return run !== undefined && run.at > (other?.at ?? Number.NEGATIVE_INFINITY)
}

function nameOf({ name, id }: ScheduledPlan): string {
  return `${name} (${id})`
}
