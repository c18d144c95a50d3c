/** To clear the screen, four letters, takes an emulator as long as a thousand letters of text. */
const PIECE = 1024

/** A key that is typed in another terminal waits for up to two turns, until it goes there and until its echo comes back. */
const TURN_MS = 4

interface Emulator {
  write(data: string, whenTaken: () => void): void
}

/** Writes into an emulator in short turns: between them everybody else has theirs, whatever a program prints. */
export class TurnWriter {
  readonly #emulator: Emulator
  readonly #yieldTurn: (next: () => void) => void
  readonly #waiting: { readonly data: string; readonly whenTaken?: () => void }[] = []
  #isAtWork = false

  /** `yieldTurn` calls `next` once everybody else has had a turn. */
  constructor(emulator: Emulator, yieldTurn: (next: () => void) => void) {
    this.#emulator = emulator
    this.#yieldTurn = yieldTurn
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
    this.#emulator.write(piece.data, () => {
      piece.whenTaken?.()
      const now = Date.now()
      // the emulator takes what is written from here in the same turn
      if (turnEnd === undefined || now < turnEnd) this.#writeNext(turnEnd ?? now + TURN_MS)
      else this.#yieldTurn(() => this.#writeNext())
    })
  }
}
