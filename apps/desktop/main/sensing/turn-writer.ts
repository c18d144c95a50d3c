import type { Terminal } from '@xterm/headless'

/** To clear the screen, four letters, takes an emulator as long as a thousand letters of text. */
const PIECE = 1024

/** A key that is typed in another terminal waits for up to two turns, until it goes there and until its echo comes back. */
const TURN_MS = 4

/** Writes into an emulator in short turns: between them everybody else has theirs, whatever a program prints. */
export class TurnWriter {
  readonly #terminal: Pick<Terminal, 'write'>
  readonly #waiting: { readonly data: string; readonly whenTaken?: () => void }[] = []
  #isAtWork = false

  constructor(terminal: Pick<Terminal, 'write'>) {
    this.#terminal = terminal
  }

  write(data: string, whenTaken: () => void): void {
    let at = 0
    for (; data.length - at > PIECE; at += PIECE) this.#waiting.push({ data: data.slice(at, at + PIECE) })
    this.#waiting.push({ data: data.slice(at), whenTaken })
    if (!this.#isAtWork) this.#writeNext()
  }

  #writeNext(turnEnd?: number): void {
    const piece = this.#waiting.shift()
    this.#isAtWork = piece !== undefined
    if (!piece) return
    this.#terminal.write(piece.data, () => {
      piece.whenTaken?.()
      const now = performance.now()
      // the emulator takes what is written from here in the same turn
      if (turnEnd === undefined || now < turnEnd) this.#writeNext(turnEnd ?? now + TURN_MS)
      else setImmediate(() => this.#writeNext())
    })
  }
}
