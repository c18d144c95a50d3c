import { type Clock, steadyClock } from '../kit/clock.ts'

/** Whoever asks again within this time means it, also when the page with the question hangs. */
const INSIST_MS = 10_000

export interface QuitQuestionDeps {
  /** The names of the terminals whose agents are at work. */
  readonly atWork: () => readonly string[]
  /** Shows the question; false where no page can. */
  readonly ask: (terminals: readonly string[]) => boolean
  readonly quit: () => void
  readonly clock?: Clock
}

/** The user's wish to quit. Agents at work would be cut off, so it is asked about once. */
export class QuitQuestion {
  readonly #deps: QuitQuestionDeps
  readonly #clock: Clock
  #askedAt = Number.NEGATIVE_INFINITY

  constructor(deps: QuitQuestionDeps) {
    this.#deps = deps
    this.#clock = deps.clock ?? steadyClock
  }

  wantToQuit(): void {
    const { atWork, ask, quit } = this.#deps
    const terminals = atWork()
    const now = this.#clock.now()
    const insists = now - this.#askedAt < INSIST_MS
    if (terminals.length === 0 || insists || !ask(terminals)) quit()
    else this.#askedAt = now
  }
}
