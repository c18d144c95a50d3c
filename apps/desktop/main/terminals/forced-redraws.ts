import type { Session } from './session-table.ts'

const BACK_AFTER_MS = 300

/** Make a program draw again by a real change of its size: one column more, and back. */
export class ForcedRedraws {
  readonly #resize: (session: Session, cols: number, rows: number) => void
  readonly #ways = new Map<string, NodeJS.Timeout>()

  constructor(resize: (session: Session, cols: number, rows: number) => void) {
    this.#resize = resize
  }

  start(session: Session): void {
    const { id, cols, rows } = session
    if (this.#ways.has(id)) return
    const back = () => {
      this.#ways.delete(id)
      this.#resize(session, cols, rows)
    }
    this.#ways.set(id, setTimeout(back, BACK_AFTER_MS).unref())
    this.#resize(session, cols + 1, rows)
  }

  /** The terminal has ended, or somebody has given it another size, which stays. */
  forget(sessionId: string): void {
    clearTimeout(this.#ways.get(sessionId))
    this.#ways.delete(sessionId)
  }
}
