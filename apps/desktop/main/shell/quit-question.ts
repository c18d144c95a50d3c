import { isAnyWork, type WorkInProgress } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'

/** Whoever asks again within this time means it, also when the page with the question hangs. */
const INSIST_MS = 10_000
/** The second press of a double click comes before anybody can have read the question. */
const DOUBLE_CLICK_MS = 1000

interface QuitQuestionDeps {
  readonly atWork: () => WorkInProgress
  /** Shows the question; false where no page can. */
  readonly ask: (work: WorkInProgress) => boolean
  readonly quit: () => void
}

/** The user's wish to quit. Work in progress would be cut off or lost, so it is asked about once. */
export class QuitQuestion {
  readonly #deps: QuitQuestionDeps
  #askedAt = Number.NEGATIVE_INFINITY

  constructor(deps: QuitQuestionDeps) {
    this.#deps = deps
  }

  wantToQuit(): void {
    const { atWork, ask, quit } = this.#deps
    const work = atWork()
    const isIdle = !isAnyWork(work)
    const now = steadyNow()
    const sinceAsked = now - this.#askedAt
    if (!isIdle && sinceAsked < DOUBLE_CLICK_MS) return
    const insists = sinceAsked < INSIST_MS
    if (isIdle || insists || !ask(work)) quit()
    else this.#askedAt = now
  }
}
