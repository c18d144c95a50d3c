import { countMarkers, TASK_DONE_PREFIX } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { AgentView } from './agent-view.ts'
import type { ScreenModel } from './screen-model.ts'

const log = logOf('CliIdle')

/** The pasted prompt is echoed within about a second; a marker found this early counts only from a working agent. */
const SENTINEL_GRACE_MS = 5000
const SENTINEL_SETTLE_MS = 4000
const SENTINEL_QUIET_MS = 1500
/** A working agent redraws every second; one that is silent for so long has only left a program running, such as a server. */
const BACKGROUND_ONLY_MS = 30_000
/** So long only the marker and the agent's own end-of-turn report count where reports are expected. */
const HOOKS_ONLY_MS = 600_000
/** An idle input box after this time ends the task even if the agent was never seen working: it failed at once. */
const IDLE_GRACE_MS = 5000
/** The echo of a paste looks busy for under a second. */
const MIN_BUSY_MS = 3000
const FREEZE_IDLE_MS = 10_000
const FREEZE_UNKNOWN_MS = 30_000
const TURN_END_RECHECK_MS = 3000

/** Enough for the marker's prefix and any task id. */
const OVERLAP = 64

export const isDebugging = Boolean(process.env.CLIIDLE_DEBUG)

/** What the end of a task depends on beside the marker. */
interface TaskSurroundings {
  readonly sessionId: string
  readonly screen: ScreenModel
  readonly lastDataAt: () => number
  readonly agent: AgentView
  /** Reports of the agent's hooks are expected. */
  readonly hasHooks: () => boolean
  readonly complete: (way: string) => void
}

/** One queued task in an agent's hands: finds out when it has ended. Made for each arming, so no late timer ends the next. */
export class ArmedTask {
  readonly id: string
  readonly armedAt: number
  sawWork = false
  readonly #around: TaskSurroundings
  #tail = ''
  /** 0: no work was seen since the arming. */
  #busySince = 0
  /** When the marker was found; 0 without one. */
  #markerAt = 0
  /** Markers of an earlier run of the same task that are still on screen. */
  #oldMarkers: number
  #timers = new Set<NodeJS.Timeout>()

  constructor(id: string, around: TaskSurroundings) {
    this.id = id
    this.#around = around
    this.armedAt = steadyNow()
    this.#oldMarkers = this.#countOnScreen()
  }

  get hasMarker(): boolean {
    return this.#markerAt > 0
  }

  get sawBusy(): boolean {
    return this.#busySince > 0
  }

  /** The screen doesn't look idle; that may also be the echo of the paste. */
  noteBusy(): void {
    this.#busySince ||= steadyNow()
  }

  /** The agent says that it works, or shows it. */
  noteWork(): void {
    this.noteBusy()
    this.sawWork = true
  }

  /** Looks for the marker in output that the screen hasn't taken in yet. */
  searchOutput(data: string): void {
    const text = this.#tail + data
    this.#tail = text.slice(-OVERLAP)
    // an agent that redraws its conversation prints the marker of an earlier run again
    if (this.#oldMarkers === 0 && text.includes(TASK_DONE_PREFIX) && countMarkers(text, this.id) > 0)
      this.#foundMarker()
  }

  /** Full-screen agents skip cells that already hold the right letter, so the output may never hold the whole marker. */
  searchScreen(): void {
    const count = this.#countOnScreen()
    if (count <= this.#oldMarkers || this.#isEcho()) this.#oldMarkers = count
    else this.#foundMarker()
  }

  /** The agent waits at its input box. One that was never seen at work may show it in a way that we don't know. */
  idleScreen(): void {
    if (!this.sawWork || this.#waitsForHooks()) return
    const now = steadyNow()
    const hasWorked = this.sawBusy && now - this.#busySince >= MIN_BUSY_MS
    if (hasWorked || now - this.armedAt > IDLE_GRACE_MS) this.#around.complete('idle-prompt')
  }

  /** Nothing has moved on the screen for this long. `hasSaidSo`: the agent itself reports that its turn is over. */
  stillScreen(stillMs: number, isIdle: boolean, hasSaidSo: boolean): void {
    if ((!this.sawBusy && !isIdle) || (this.#waitsForHooks() && !hasSaidSo)) return
    const { wasStopped, failure } = this.#around.agent
    // one that was done in a moment came to rest too soon to be believed then
    const hasEnded = wasStopped || failure !== undefined || !this.#waitsForHooks()
    const mostStillMs = isIdle && this.sawWork ? FREEZE_IDLE_MS : FREEZE_UNKNOWN_MS
    if ((this.sawWork && isIdle && hasEnded) || stillMs >= mostStillMs) {
      this.#around.complete(`freeze ${Math.round(stillMs / 1000)}s`)
    }
  }

  /** The agent's hooks reported the end of a turn whose last words hold the marker. */
  turnEnded(): void {
    this.#markerAt ||= steadyNow()
    if (!this.#around.agent.isInTurn) {
      this.#around.complete('l2-stop')
      return
    }
    if (isDebugging) {
      log.info(`[debug] ${this.#around.sessionId} l2-stop vetoed (screen busy/waiting), recheck in 3s`)
    }
    this.#later(TURN_END_RECHECK_MS, () => this.turnEnded())
  }

  dispose(): void {
    for (const timer of this.#timers) clearTimeout(timer)
    this.#timers.clear()
  }

  #waitsForHooks(): boolean {
    return this.#around.hasHooks() && steadyNow() - this.armedAt < HOOKS_ONLY_MS
  }

  #isEcho(): boolean {
    return !this.sawBusy && steadyNow() - this.armedAt <= SENTINEL_GRACE_MS
  }

  #countOnScreen(): number {
    const { screen } = this.#around
    return countMarkers(screen.view().join('\n'), this.id)
  }

  #foundMarker(): void {
    if (this.#markerAt > 0 || this.#isEcho()) return
    this.#markerAt = steadyNow()
    log.info(`sentinel candidate ${TASK_DONE_PREFIX}${this.id} on ${this.#around.sessionId}, settling…`)
    this.#later(SENTINEL_SETTLE_MS, () => this.#settle())
  }

  #settle(): void {
    const { sessionId, lastDataAt, agent, complete } = this.#around
    const silence = steadyNow() - lastDataAt()
    const isQuiet = silence >= SENTINEL_QUIET_MS
    if (isQuiet && !agent.asksItself && (silence >= BACKGROUND_ONLY_MS || !agent.isWorking)) {
      log.info(`sentinel ${TASK_DONE_PREFIX}${this.id} settled on ${sessionId}`)
      complete('sentinel')
      return
    }
    const waited = steadyNow() - this.#markerAt
    const candidate = `sentinel candidate ${this.id} on ${sessionId}`
    if (waited > HOOKS_ONLY_MS) {
      this.#markerAt = 0
      log.info(`${candidate} abandoned: never settled in ${Math.round(waited / 1000)}s`)
      return
    }
    log.info(`${candidate} not settled yet (quiet=${isQuiet}), rechecking…`)
    this.#later(SENTINEL_SETTLE_MS, () => this.#settle())
  }

  #later(delay: number, run: () => void): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      run()
    }, delay).unref()
    this.#timers.add(timer)
  }
}
