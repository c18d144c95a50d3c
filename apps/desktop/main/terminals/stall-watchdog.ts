import type { Clock } from '../kit/clock.ts'
import type { Session, SessionTable } from './session-table.ts'
import type { ScreenWatch } from './terminals.ts'

const TICK_MS = 3000
/** A busy agent redraws at least once a second; one that has been silent for this long has stopped drawing. */
const STALL_WAKE_SILENT_MS = 10_000
const STALL_WAKE_RETRY_MS = 15_000
const RESIZE_BACK_MS = 300

/** Wakes agents that stopped drawing while at work: a real change of size makes them draw again. */
export class StallWatchdog {
  readonly #sessions: SessionTable
  readonly #screens: Pick<ScreenWatch, 'idleState'>
  readonly #clock: Clock
  readonly #resize: (sessionId: string, cols: number, rows: number) => void
  readonly #wokenAt = new Map<string, number>()
  #timer: NodeJS.Timeout | undefined

  constructor(
    sessions: SessionTable,
    screens: Pick<ScreenWatch, 'idleState'>,
    clock: Clock,
    resize: (sessionId: string, cols: number, rows: number) => void,
  ) {
    this.#sessions = sessions
    this.#screens = screens
    this.#clock = clock
    this.#resize = resize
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
      if (session.kind === 'cli' && this.#screens.idleState(session.id) === 'busy') this.#wakeIfStalled(session)
    }
  }

  forget(sessionId: string): void {
    this.#wokenAt.delete(sessionId)
  }

  dispose(): void {
    clearInterval(this.#timer)
    this.#timer = undefined
  }

  #wakeIfStalled(session: Session): void {
    const now = this.#clock.now()
    const silence = now - (session.lastOutputAt ?? session.createdAt)
    if (silence < STALL_WAKE_SILENT_MS) return
    if (now - (this.#wokenAt.get(session.id) ?? Number.NEGATIVE_INFINITY) < STALL_WAKE_RETRY_MS) return
    this.#wokenAt.set(session.id, now)
    const { id, cols, rows } = session
    const seconds = Math.round(silence / 1000)
    console.log(`[Shell] TUI stall watchdog: ${id} busy but silent ${seconds}s — resize flush to wake`)
    this.#resize(id, cols + 1, rows)
    setTimeout(() => {
      // a size that somebody has set meanwhile stays
      if (session.cols === cols + 1 && session.rows === rows) this.#resize(id, cols, rows)
    }, RESIZE_BACK_MS).unref()
  }
}
