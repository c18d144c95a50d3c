import { onBridgeEvent } from '../base/bridge.ts'

type OutputListener = (data: string) => void

/**
 * Hands the output of each terminal to its view. A new terminal often prints before its view stands; that is kept for
 * the view.
 */
export class SessionOutput {
  readonly #views = new Map<string, OutputListener>()
  readonly #early = new Map<string, string>()
  readonly #onOutput: (sessionId: string) => void

  constructor(onOutput: (sessionId: string) => void) {
    this.#onOutput = onOutput
  }

  /** Listens until the returned function is called. */
  start(): () => void {
    const stops = [
      onBridgeEvent('onShellCreated', ({ sessionId }) => this.#early.set(sessionId, '')),
      onBridgeEvent('onShellKilled', ({ sessionId }) => this.#early.delete(sessionId)),
      onBridgeEvent('onShellStdout', ({ sessionId, data }) => this.#receive(sessionId, data)),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }

  /** Answers what a new terminal has printed so far; undefined for one that was running before this page. */
  attach(sessionId: string, view: OutputListener): string | undefined {
    const early = this.#early.get(sessionId)
    this.#early.delete(sessionId)
    this.#views.set(sessionId, view)
    return early
  }

  detach(sessionId: string): void {
    this.#views.delete(sessionId)
  }

  #receive(sessionId: string, data: string): void {
    const view = this.#views.get(sessionId)
    const early = this.#early.get(sessionId)
    if (view) view(data)
    else if (early !== undefined) this.#early.set(sessionId, early + data)
    else return
    this.#onOutput(sessionId)
  }
}
