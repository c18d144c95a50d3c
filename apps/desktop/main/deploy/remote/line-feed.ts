import { MOST_STEP_LINES } from '@kelvaron/shared'
import { shown } from './remote-shell-text.ts'
import { clamp } from './text.ts'
import type { LineListener } from './transport.ts'

const PAUSE_MS = 100

/**
 * Makes whole lines of what a terminal prints. Working out what each of them shows takes time, so of a flood only the newest
 * are worked out. How often a run tells its lines, wherever they come from, is up to `CalmLines`.
 */
export class LineFeed {
  readonly #send: LineListener
  #lines: string[] = []
  #unfinished = ''
  #pause: NodeJS.Timeout | undefined

  constructor(send: LineListener) {
    this.#send = send
  }

  add(text: string): void {
    const lines = (this.#unfinished + text).split('\n')
    this.#unfinished = lines.pop() ?? ''
    this.#lines = [...this.#lines, ...lines.slice(-MOST_STEP_LINES)].slice(-MOST_STEP_LINES)
    if (!this.#pause) this.#flush()
  }

  /** `rest`: the last line, when not all that has come of it is output. */
  end(rest = this.#unfinished): void {
    this.#lines.push(rest)
    this.#unfinished = ''
    clearTimeout(this.#pause)
    this.#pause = undefined
    this.#sendAll()
  }

  #flush(): void {
    if (this.#lines.length === 0) return
    this.#pause = setTimeout(() => {
      this.#pause = undefined
      this.#flush()
    }, PAUSE_MS)
    this.#sendAll()
  }

  #sendAll(): void {
    const lines = this.#lines
    this.#lines = []
    for (const line of lines) {
      const text = shown(line).trim()
      if (text) this.#send(clamp(text))
    }
  }
}
