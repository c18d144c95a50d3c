import { logLine } from './log.ts'

/** A set of callbacks. One that fails never stops the others or the caller. */
export class Listeners<Args extends unknown[]> {
  readonly #listeners = new Set<(...args: Args) => void>()
  readonly #name: string

  /** `name` stands in the console line about a failing listener, such as `[Shell] output`. */
  constructor(name: string) {
    this.#name = name
  }

  /** Answers the way to remove it again. */
  add(listener: (...args: Args) => void): () => void {
    // a wrapper of its own, so that the same function may be added twice and each unsubscribe removes its own
    const entry = (...args: Args) => listener(...args)
    this.#listeners.add(entry)
    return () => {
      this.#listeners.delete(entry)
    }
  }

  emit(...args: Args): void {
    for (const listener of [...this.#listeners]) {
      try {
        listener(...args)
      } catch (error) {
        logLine('warn', `${this.#name} listener failed:`, error)
      }
    }
  }
}
