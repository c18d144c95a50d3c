import { listOf, otherwise, type ReadBy, read, record } from '@kelvaron/shared'
import { OWNER_ONLY } from '../kit/atomic-write.ts'
import { type Clock, systemClock } from '../kit/clock.ts'
import { JsonStore } from '../kit/json-store.ts'
import type { BridgeMessage } from '../relay/bridge-client.ts'
import type { DeployCloud } from './deploy-cloud.ts'
import { type DeployRunRecord, deployRunRecord } from './run-record.ts'

const KEPT_RUNS = 50

/** A run that restarts the cloud itself cuts the phone off just before its end, so the phone hears of it again. */
const REPLAYS_MS = [2000, 30_000, 70_000, 120_000]
/** Nobody waits on the phone for what began longer ago. */
const REPLAY_AGE_MS = 2 * 60 * 60_000

const runList = otherwise(listOf(deployRunRecord), [])
const storedRuns = record({
  recent: runList,
  /** Not in the cloud yet. */
  pending: runList,
})
type Runs = ReadBy<typeof storedRuns>

/** The finished runs of this computer, newest first, and what of them the cloud still lacks. */
export class RunHistory {
  readonly #store: JsonStore<Runs>
  readonly #cloud: Pick<DeployCloud, 'postRun'>
  readonly #tellPhone: (frame: BridgeMessage) => void
  readonly #clock: Clock
  readonly #replays = new Set<NodeJS.Timeout>()

  constructor(options: {
    readonly file: string
    readonly cloud: Pick<DeployCloud, 'postRun'>
    readonly tellPhone: (frame: BridgeMessage) => void
    readonly clock?: Clock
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
    this.#cloud = options.cloud
    this.#tellPhone = options.tellPhone
    this.#clock = options.clock ?? systemClock
  }

  /** On disk when this returns. It settles when the cloud has answered. */
  async add(run: DeployRunRecord): Promise<void> {
    const { recent, pending } = this.#store.value
    this.#save({ recent: [run, ...recent].slice(0, KEPT_RUNS), pending: [run, ...pending].slice(0, KEPT_RUNS) })
    this.#replayDone(run)
    if (await this.#cloud.postRun(run)) this.#forgetPending(run)
  }

  async flushPendingDeployRuns(): Promise<void> {
    for (const run of this.#store.value.pending) {
      if (!(await this.#cloud.postRun(run))) continue
      this.#forgetPending(run)
      if (this.#clock.now() - run.startedAt < REPLAY_AGE_MS) this.#replayDone(run)
    }
  }

  dispose(): void {
    for (const timer of this.#replays) clearTimeout(timer)
    this.#replays.clear()
    this.#store.flush()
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

  #replayDone({ id, targetId, ok, error, warnings }: DeployRunRecord): void {
    const event = { type: 'done', targetId, ok, ...(error !== undefined && { error }), ...(warnings && { warnings }) }
    for (const delayMs of REPLAYS_MS) {
      const timer = setTimeout(() => {
        this.#replays.delete(timer)
        this.#tellPhone({ type: 'deploy:progress', runId: id, targetId, event })
      }, delayMs)
      timer.unref()
      this.#replays.add(timer)
    }
  }
}
