import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { Session, SessionTable } from './session-table.ts'
import type { ScreenWatch } from './terminals.ts'

const log = logOf('Shell')

const TICK_MS = 3000
/** A busy agent redraws at least once a second; one that has been silent for this long has stopped drawing. */
const STALL_WAKE_SILENT_MS = 10_000
const STALL_WAKE_RETRY_MS = 15_000

/** Wakes agents that stopped drawing while at work: they have to draw again. One that asks or waits has nothing to draw. */
export class StallWatchdog {
  readonly #sessions: SessionTable
  readonly #screens: Pick<ScreenWatch, 'agent'>
  readonly #redraw: (session: Session) => void
  #timer: NodeJS.Timeout | undefined

  constructor(sessions: SessionTable, screens: Pick<ScreenWatch, 'agent'>, redraw: (session: Session) => void) {
    this.#sessions = sessions
    this.#screens = screens
    this.#redraw = redraw
  }

  /** Runs from the first output of an agent until no agent terminal is left. */
  start(): void {
    if (this.#timer) return
    this.#timer = setInterval(() => this.tick(), TICK_MS)
    this.#timer.unref()
  }

  tick(): void {
    if (!this.#sessions.hasAgents()) {
      this.dispose()
      return
    }
    for (const session of this.#sessions.live()) {
      if (session.kind === 'cli' && this.#screens.agent(session.id).state === 'busy') this.#wakeIfStalled(session)
    }
  }

  dispose(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  #wakeIfStalled(session: Session): void {
    const now = steadyNow()
    const silence = now - (session.lastOutputAt ?? session.lastActivity)
    if (silence < STALL_WAKE_SILENT_MS) return
    if (now - (session.wokenAt ?? Number.NEGATIVE_INFINITY) < STALL_WAKE_RETRY_MS) return
    const { hasDialog, awaitsLimit } = this.#screens.agent(session.id)
    if (hasDialog || awaitsLimit) return
    session.wokenAt = now
    const seconds = Math.round(silence / 1000)
    log.info(`TUI stall watchdog: ${session.id} busy but silent ${seconds}s — resize flush to wake`)
    this.#redraw(session)
  }
}
