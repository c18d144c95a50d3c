import { shown } from './remote-shell-text.ts'
import { clamp } from './text.ts'
import type { LineListener } from './transport.ts'

const PAUSE_MS = 100

/** No step shows more of its lines, so older ones of a flood are not worth sending. */
const MOST_LINES = 200

/** Brings output to whoever follows a step, in whole lines, no faster than anybody could read. */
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
    this.#lines = [...this.#lines, ...lines.slice(-MOST_LINES)].slice(-MOST_LINES)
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
