import { type DeployProgressEvent, MOST_STEP_LINES } from '@kelvaron/shared'

type LineEvent = Extract<DeployProgressEvent, { type: 'line' }>

/** Nobody reads faster, and each line that is told costs the window and the phone some work. */
const PAUSE_MS = 50
/** After a flood. The phone's connection also carries its terminals. */
const LONG_PAUSE_MS = 500

/** Passes events on in their order. Of a program that prints without end, only the newest lines go through. */
export class CalmLines {
  readonly #emit: (event: DeployProgressEvent) => void
  #waiting: LineEvent[] = []
  #timer: NodeJS.Timeout | undefined
  #pauseMs = PAUSE_MS

  constructor(emit: (event: DeployProgressEvent) => void) {
    this.#emit = emit
  }

  emit(event: DeployProgressEvent): void {
    if (event.type !== 'line') {
      this.flush()
      this.#emit(event)
      return
    }
    this.#waiting.push(event)
    if (this.#waiting.length > 2 * MOST_STEP_LINES) this.#waiting = this.#newest()
    this.#timer ??= setTimeout(() => this.flush(), this.#pauseMs)
  }

  flush(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    const lines = this.#newest()
    this.#waiting = []
    this.#pauseMs = lines.length < MOST_STEP_LINES ? PAUSE_MS : LONG_PAUSE_MS
    for (const line of lines) this.#emit(line)
  }

  /** A run prints under one step at a time; what was said under others is short. */
  #newest(): LineEvent[] {
    const last = this.#waiting.at(-1)
    const own = this.#waiting.filter(({ key }) => key === last?.key).slice(-MOST_STEP_LINES)
    return [...this.#waiting.filter(({ key }) => key !== last?.key), ...own]
  }
}
