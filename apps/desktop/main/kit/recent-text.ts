/** Small pieces are joined up to this length, or a list of single letters would take more room than the letters. */
const PIECE_LENGTH = 4096

/** The newest part of an endless text. Adding costs the same however much is kept. */
export class RecentText {
  readonly #length: number
  readonly #pieces: string[] = []
  #kept = 0

  /** At least `length` characters are kept once there were as many. */
  constructor(length: number) {
    this.#length = length
  }

  add(text: string): void {
    const last = this.#pieces.length - 1
    if (last >= 0 && this.#pieces[last]!.length < PIECE_LENGTH) this.#pieces[last] += text
    else this.#pieces.push(text)
    this.#kept += text.length
    while (this.#kept - this.#pieces[0]!.length >= this.#length) this.#kept -= this.#pieces.shift()!.length
  }

  /** What is cut off ends with a line, so that no control sequence is halved. */
  read(): string {
    const text = this.#pieces.join('')
    return text.length < this.#length ? text : text.slice(text.indexOf('\n', text.length - this.#length) + 1)
  }
}
