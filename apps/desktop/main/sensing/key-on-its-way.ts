import { steadyNow } from '../kit/clock.ts'
import type { ProgramActivity } from '../terminals/terminals.ts'

const LOOK_MS = 100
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
  readonly #activity: () => ProgramActivity | undefined
  readonly #onArrival: () => void
  #timer: NodeJS.Timeout | undefined
  #sentAt = 0
  #workBefore: number | undefined
  #looksAtRest = 0

  constructor(activity: () => ProgramActivity | undefined, onArrival: () => void) {
    this.#activity = activity
    this.#onArrival = onArrival
  }

  get isUnread(): boolean {
    return this.#timer !== undefined
  }

  sent(): void {
    this.forget()
    this.#sentAt = steadyNow()
    this.#workBefore = this.#activity()?.workMs
    this.#looksAtRest = 0
    this.#lookLater()
  }

  /** It has arrived, as something else has shown. */
  forget(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  #lookLater(): void {
    this.#timer = setTimeout(() => {
      if (!this.#hasArrived()) return this.#lookLater()
      this.#timer = undefined
      this.#onArrival()
    }, LOOK_MS).unref()
  }

  #hasArrived(): boolean {
    const activity = this.#activity()
    if (!activity) return steadyNow() - this.#sentAt >= UNSEEN_MS
    this.#looksAtRest = activity.isAtRest ? this.#looksAtRest + 1 : 0
    this.#workBefore ??= activity.workMs
    return this.#looksAtRest >= LOOKS_AT_REST || activity.workMs - this.#workBefore >= ENOUGH_WORK_MS
  }
}
