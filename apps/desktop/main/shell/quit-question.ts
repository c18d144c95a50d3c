import type { WorkInProgress } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'

/** Whoever asks again within this time means it, also when the page with the question hangs. */
const INSIST_MS = 10_000

interface QuitQuestionDeps {
  readonly atWork: () => WorkInProgress
  /** Shows the question; false where no page can. */
  readonly ask: (work: WorkInProgress) => boolean
  readonly quit: () => void
}

/** The user's wish to quit. Work in progress would be cut off, so it is asked about once. */
export class QuitQuestion {
  readonly #deps: QuitQuestionDeps
  #askedAt = Number.NEGATIVE_INFINITY

  constructor(deps: QuitQuestionDeps) {
    this.#deps = deps
  }

  wantToQuit(): void {
    const { atWork, ask, quit } = this.#deps
    const work = atWork()
    const isIdle = work.terminals.length + work.deployments.length === 0
    const now = steadyNow()
    const insists = now - this.#askedAt < INSIST_MS
    if (isIdle || insists || !ask(work)) quit()
    else this.#askedAt = now
  }
}
