import { logOf } from '../kit/log.ts'

const log = logOf('Shell')
type Summarizer = (text: string) => Promise<string>

/** Turns instructions into short terminal labels: one at a time for each terminal, always the newest. */
export class TaskLabels {
  readonly #setLabel: (sessionId: string, label: string) => void
  readonly #waiting = new Map<string, string>()
  readonly #inFlight = new Set<string>()
  #summarize: Summarizer | undefined

  constructor(setLabel: (sessionId: string, label: string) => void) {
    this.#setLabel = setLabel
  }

  register(summarize: Summarizer): void {
    this.#summarize = summarize
  }

  add(sessionId: string, instruction: string): void {
    this.#waiting.set(sessionId, instruction)
    void this.#work(sessionId)
  }

  forget(sessionId: string): void {
    this.#waiting.delete(sessionId)
  }

  async #work(sessionId: string): Promise<void> {
    if (!this.#summarize || this.#inFlight.has(sessionId)) return
    this.#inFlight.add(sessionId)
    // typing must not wait for whatever the summariser does first
    await new Promise((resolve) => setImmediate(resolve))
    for (let text = this.#take(sessionId); text; text = this.#take(sessionId)) {
      try {
        this.#setLabel(sessionId, await this.#summarize(text))
      } catch (error) {
        log.warn('task summary failed:', error)
      }
    }
    this.#inFlight.delete(sessionId)
  }

  #take(sessionId: string): string | undefined {
    const text = this.#waiting.get(sessionId)
    this.#waiting.delete(sessionId)
    return text
  }
}
