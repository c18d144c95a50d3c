import { hasSettingsFromHere } from './agent-in-front.ts'
import type { Session } from './session-table.ts'

const LOOK_MS = 500
/** An agent that was started from the shell is there by then. */
const LOOKS = 20

/**
 * A terminal's agent stays with the provider that it was started with. Whoever has ended it may start it again from the
 * shell, without those settings: then it goes along with whatever is switched on.
 */
export class ProvidersInForce {
  /** Their agents can be told apart: some give themselves another name, and their command line then says nothing. */
  readonly #telling = new Set<string>()
  readonly #timers = new Map<string, NodeJS.Timeout>()
  readonly #onAgent: (session: Session, goesAlong: boolean) => void

  constructor(onAgent: (session: Session, goesAlong: boolean) => void) {
    this.#onAgent = onAgent
  }

  /** Call it when its user presses Enter or Ctrl+C. `isReady`: the agent that was there before has drawn its input box. */
  async look(session: Session, isReady: boolean, looksLeft = LOOKS): Promise<void> {
    const { id, pty, meta, started } = session
    if (started.effectiveProviderId === null) return
    const hasSettings = await hasSettingsFromHere(pty.pid, meta?.cmd)
    if (isReady && hasSettings) this.#telling.add(id)
    if (!this.#telling.has(id)) return
    if (hasSettings !== undefined) this.#onAgent(session, !hasSettings)
    else if (looksLeft > 0) {
      clearTimeout(this.#timers.get(id))
      this.#timers.set(id, setTimeout(() => void this.look(session, false, looksLeft - 1), LOOK_MS).unref())
    }
  }

  forget(sessionId: string): void {
    clearTimeout(this.#timers.get(sessionId))
    this.#timers.delete(sessionId)
    this.#telling.delete(sessionId)
  }
}
