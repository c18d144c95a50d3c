import { steadyNow } from '../kit/clock.ts'
import type { ProgramActivity } from '../terminals/terminals.ts'

const LOOK_MS = 100
/** Some systems start a program for each look, which may take long on a busy machine and would keep it busy. */
const PAUSE_PER_LOOK = 5
/** A program that sleeps at so many looks in a row has nothing left to read or to draw. */
const LOOKS_AT_REST = 4
/** One that never sleeps, as on a machine that is busy elsewhere, has come to its keys with so much work done. */
const ENOUGH_WORK_MS = 1500
/** Where the system doesn't tell what a program does. */
const UNSEEN_MS = 5000

/**
 * Tells when a program has dealt with the last key that was written for it. Until then its screen says nothing: an agent
 * on a busy machine shows an answered question for seconds, and would take a second answer for its next one.
 */
export class KeyOnItsWay {
  readonly #activity: () => Promise<ProgramActivity | undefined>
  readonly #onArrival: () => void
  /** Of the key that is waited for. */
  #timer: NodeJS.Timeout | undefined

  constructor(activity: () => Promise<ProgramActivity | undefined>, onArrival: () => void) {
    this.#activity = activity
    this.#onArrival = onArrival
  }

  get isUnread(): boolean {
    return this.#timer !== undefined
  }

  sent(): void {
    this.forget()
    const sentAt = steadyNow()
    // what it does until the first answer counts as done before the key
    let workBefore: number | undefined
    let looksAtRest = 0
    const hasArrived = (activity: ProgramActivity | undefined) => {
      if (!activity) return steadyNow() - sentAt >= UNSEEN_MS
      looksAtRest = activity.isAtRest ? looksAtRest + 1 : 0
      workBefore ??= activity.workMs
      return looksAtRest >= LOOKS_AT_REST || activity.workMs - workBefore >= ENOUGH_WORK_MS
    }
    const look = async () => {
      const timer = this.#timer
      const start = steadyNow()
      const activity = await this.#activity()
      // another key has been sent meanwhile, or this one is known to have arrived
      if (timer !== this.#timer) return
      if (!hasArrived(activity)) return lookIn(Math.max(LOOK_MS, PAUSE_PER_LOOK * (steadyNow() - start)))
      this.forget()
      this.#onArrival()
    }
    const lookIn = (delay: number) => {
      this.#timer = setTimeout(look, delay).unref()
    }
    lookIn(LOOK_MS)
  }

  /** It has arrived, as something else has shown. */
  forget(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }
}
