import { filledText, listOf, otherwise, type ReadBy, read, record } from '@kelvaron/shared'
import { LOCAL_USER_ID, maySendAs } from '../cloud/cloud-auth.ts'
import { OWNER_ONLY } from '../kit/atomic-write.ts'
import { JsonStore, storedList } from '../kit/json-store.ts'
import type { BridgeMessage } from '../relay/bridge-client.ts'
import type { DeployCloud } from './deploy-cloud.ts'
import { cutOff, type DeployRunRecord, deployRunRecord, endOf } from './run-record.ts'

const KEPT_RUNS = 50

/** A run that restarts the cloud itself cuts the phone off just before its end, so the phone hears of it again. */
const REPLAYS_MS = [2000, 30_000, 70_000, 120_000]
/** Nobody waits on the phone for what began longer ago. */
const REPLAY_AGE_MS = 2 * 60 * 60_000

/** With whoever was logged in when it began. Earlier versions didn't say. */
const ownedRun = record({ ...deployRunRecord.entries, userId: otherwise(filledText, LOCAL_USER_ID) })
type OwnedRun = ReadBy<typeof ownedRun>

const storedRuns = record({
  recent: otherwise(listOf(deployRunRecord), []),
  /** Not in the cloud yet. A user's runs wait for that user, those from before a login for the next one. */
  pending: otherwise(listOf(ownedRun), []),
})
type Runs = ReadBy<typeof storedRuns>

/**
 * The runs of this computer, newest first, and what of them the cloud still lacks. Those that go on are on disk as well,
 * before they do anything else: after a crash nobody else knows what has become of the server.
 */
export class RunHistory {
  readonly #store: JsonStore<Runs>
  readonly #open: JsonStore<readonly OwnedRun[]>
  readonly #cloud: Pick<DeployCloud, 'postRun'>
  readonly #getUserId: () => string
  readonly #tellPhone: (frame: BridgeMessage) => void
  readonly #replays = new Set<NodeJS.Timeout>()

  constructor(options: {
    readonly file: string
    /** Of the runs that go on: written often, so it is small. */
    readonly openFile: string
    readonly cloud: Pick<DeployCloud, 'postRun'>
    readonly getUserId: () => string
    readonly tellPhone: (frame: BridgeMessage) => void
  }) {
    this.#store = new JsonStore<Runs>({
      file: options.file,
      name: '[deploy-runs]',
      parse: (content) => {
        const runs = read(storedRuns, content ?? {})
        if (!runs) throw new Error('no lists of runs')
        return runs
      },
      isCompact: true,
      mode: OWNER_ONLY,
    })
    this.#open = new JsonStore({
      file: options.openFile,
      name: '[deploy-runs]',
      parse: (content) => storedList(content, 'runs', ownedRun),
      toFile: (runs) => ({ runs }),
      isCompact: true,
      mode: OWNER_ONLY,
    })
    this.#cloud = options.cloud
    this.#getUserId = options.getUserId
    this.#tellPhone = options.tellPhone
  }

  get recent(): readonly DeployRunRecord[] {
    return this.#store.value.recent
  }

  /** How a run stands now. On disk when this returns. */
  note(run: DeployRunRecord): void {
    this.#open.set([...this.#open.value.filter(({ id }) => id !== run.id), this.#owned(run)])
    this.#open.flush()
  }

  /** Those that ended with this program, the last time that it ran. */
  addCutOff(): readonly DeployRunRecord[] {
    const known = new Set(this.recent.map(({ id }) => id))
    const runs = this.#open.value.filter(({ id }) => !known.has(id)).map(({ userId: _, ...run }) => cutOff(run))
    for (const run of runs) void this.add(run)
    this.#open.set([])
    this.#open.flush()
    return runs
  }

  /** On disk when this returns. It settles when the cloud has answered. */
  async add(run: DeployRunRecord): Promise<void> {
    const { recent, pending } = this.#store.value
    const waiting = this.#owned(run)
    const byUser = Map.groupBy([waiting, ...pending], ({ userId }) => userId)
    this.#save({
      recent: [run, ...recent].slice(0, KEPT_RUNS),
      pending: [...byUser.values()].flatMap((runs) => runs.slice(0, KEPT_RUNS)),
    })
    this.#open.set(this.#open.value.filter(({ id }) => id !== run.id))
    this.#open.flush()
    this.#replayDone(waiting)
    await this.#post(waiting)
  }

  async flushPendingDeployRuns(): Promise<void> {
    for (const run of this.#store.value.pending) {
      if ((await this.#post(run)) && Date.now() - run.startedAt < REPLAY_AGE_MS) this.#replayDone(run)
    }
  }

  dispose(): void {
    for (const timer of this.#replays) clearTimeout(timer)
    this.#replays.clear()
    this.#store.flush()
    this.#open.flush()
  }

  #owned(run: DeployRunRecord): OwnedRun {
    const { userId = this.#getUserId() } = this.#open.value.find(({ id }) => id === run.id) ?? {}
    return { ...run, userId }
  }

  /** Answers whether the cloud has it now. */
  async #post(owned: OwnedRun): Promise<boolean> {
    const { userId: _, ...run } = owned
    const isPosted = maySendAs(this.#getUserId(), owned.userId) && (await this.#cloud.postRun(run))
    if (isPosted) this.#forgetPending(run)
    return isPosted
  }

  /** Others may have come and gone while the cloud took its time. */
  #forgetPending({ id }: DeployRunRecord): void {
    const { recent, pending } = this.#store.value
    this.#save({ recent, pending: pending.filter((run) => run.id !== id) })
  }

  #save(runs: Runs): void {
    this.#store.set(runs)
    this.#store.flush()
  }

  #replayDone(run: OwnedRun): void {
    const { id, targetId } = run
    const event = { ...endOf(run), targetId }
    for (const delayMs of REPLAYS_MS) {
      const timer = setTimeout(() => {
        this.#replays.delete(timer)
        if (maySendAs(this.#getUserId(), run.userId))
          this.#tellPhone({ type: 'deploy:progress', runId: id, targetId, event })
      }, delayMs)
      timer.unref()
      this.#replays.add(timer)
    }
  }
}
