import type { TerminalOwner } from './terminals.ts'

/** What is typed comes back in a few letters; that much never waits. */
const ECHO_LENGTH = 4096

/** Between chunks of joined output, so that the window can draw, and answer to keys. Some 4 MB arrive in a second. */
const PAUSE_MS = 8

/** Of what waits for a window beyond this, only the end is sent: more lines than a terminal view remembers. */
const MOST_HELD = 2 * 1024 * 1024
const HELD_KEPT = 1024 * 1024

/** No switch of a mode is longer. */
const SEQUENCE_LENGTH = 32

/**
 * Brings the output of one terminal to its window, no faster than somebody could look at it. The program doesn't wait
 * for that: what has scrolled out of reach meanwhile is left out.
 */
export class WindowFeed {
  readonly #owner: TerminalOwner
  readonly #send: (data: string) => void
  #held: string[] = []
  #heldLength = 0
  #draining: Promise<void> | undefined

  constructor(owner: TerminalOwner, send: (data: string) => void) {
    this.#owner = owner
    this.#send = send
  }

  add(data: string): void {
    if (!this.#draining && data.length <= ECHO_LENGTH) {
      this.#send(data)
      return
    }
    this.#held.push(data)
    this.#heldLength += data.length
    if (this.#heldLength > MOST_HELD) this.#keepNewest()
    this.#draining ??= this.#drain()
  }

  /** Settles when the window has been sent everything; undefined when nothing waits. */
  drained(): Promise<void> | undefined {
    return this.#draining
  }

  async #drain(): Promise<void> {
    while (this.#held.length > 0) {
      this.#send(this.#takeOldest())
      await new Promise((resolve) => setTimeout(resolve, PAUSE_MS))
      if (!this.#owner.isDestroyed()) await this.#owner.catchingUp()?.catch(() => undefined)
    }
    this.#draining = undefined
  }

  #takeOldest(): string {
    const data = this.#held.shift() ?? ''
    this.#heldLength -= data.length
    return data
  }

  /** What is left begins with a whole line, and finds the terminal in the modes that were switched before it. */
  #keepNewest(): void {
    const dropped: string[] = []
    while (this.#heldLength > HELD_KEPT) dropped.push(this.#takeOldest())
    const first = this.#takeOldest()
    const lineStart = first.indexOf('\n') + 1
    dropped.push(first.slice(0, lineStart))
    const start = `${switchedModes(dropped)}\x1b[m${first.slice(lineStart)}`
    this.#held.unshift(start)
    this.#heldLength += start.length
  }
}

/** The last word on each mode, such as the alternate screen or a hidden cursor. */
export function switchedModes(chunks: readonly string[]): string {
  const modes = new Map<string, string>()
  chunks.forEach((chunk, index) => {
    const seam = (chunks[index - 1] ?? '').slice(-SEQUENCE_LENGTH) + chunk.slice(0, SEQUENCE_LENGTH)
    for (const text of [seam, chunk]) {
      // most sequences are colours: looking for the rare start alone is ten times as fast as an expression
      for (let at = text.indexOf('\x1b[?'); at !== -1; at = text.indexOf('\x1b[?', at + 1)) {
        const [sequence, mode] = /^..\?([\d;]+)[hl]/.exec(text.slice(at, at + SEQUENCE_LENGTH)) ?? []
        if (!sequence || !mode) continue
        modes.delete(mode)
        modes.set(mode, sequence)
      }
    }
  })
  return [...modes.values()].join('')
}
