import { collapseSpace, NEW_LINE_KEY, stripControlSequences } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'

/** `y`, `no` and the like answer a question; they are no instruction. */
export const SHORTEST_INSTRUCTION = 4

const PASTE_EDGE = /\x1b\[20([01])~/
/** Bring back an earlier line. */
const UP_OR_DOWN = /\x1b[[O][AB]/
/** The cursor no longer stands behind all that was typed. */
const MOVED = /\x1b[[O][A-DH]|\x1b\[1~|\x1bb|[\x01\x02]/
/** A shell prints this where it begins to read a new line, and an agent once it takes messages. */
export const TAKES_PASTES = '\x1b[?2004h'
const PROMPT_LENGTH = 1000
/** By then it shows behind its prompt what was typed ahead. */
const PROMPT_SHOWS_MS = 500

/** By Enter or by Ctrl+C. */
export type LineEnd = 'sent' | 'cleared'

/** So many are kept. */
const LINE_ENDS = 20

/** Follows what the user types, key by key or pasted, and finds the instructions in it. */
export class TypedLine {
  #text = ''
  #isInPaste = false
  #isRecalled = false
  /** The newest last. */
  #ends: readonly { readonly at: number; readonly end: LineEnd }[] = []
  /** One line, typed from its beginning to its end: Ctrl+U takes all of it away. */
  #isPlain = true
  /** What a shell has printed from its new prompt on, as long as nobody has typed there. */
  #prompt: string | undefined
  #printedAt = 0

  /** The line that isn't finished yet, as far as letters and backspaces tell. */
  get text(): string {
    return this.#text
  }

  /** What the user has made of the line that stood there then, by the steady clock. Nothing: it isn't finished yet. */
  endSince(time: number): LineEnd | undefined {
    return this.#ends.find(({ at }) => at > time)?.end
  }

  /** Whatever comes behind it now would be sent along with it. It may also be one that an arrow key has brought back. */
  get isBegun(): boolean {
    if (this.#text === '' && !this.#isRecalled) return false
    if (this.#prompt === undefined || steadyNow() - this.#printedAt < PROMPT_SHOWS_MS) return true
    // typed before: it went to another program, such as a pager, unless the shell shows it
    return this.#text !== '' && stripControlSequences(this.#prompt).endsWith(this.#text)
  }

  /** What the terminal of a shell prints. */
  printed(output: string): void {
    this.#printedAt = steadyNow()
    const start = output.lastIndexOf(TAKES_PASTES)
    const before = start >= 0 ? '' : this.#prompt
    if (before !== undefined) this.#prompt = (before + output.slice(Math.max(0, start))).slice(-PROMPT_LENGTH)
  }

  /** Answers the last line that was finished and long enough. */
  add(data: string): string | undefined {
    let instruction: string | undefined
    this.#prompt = undefined
    this.#isRecalled ||= UP_OR_DOWN.test(data)
    if (MOVED.test(data)) this.#isPlain = false
    // the digits between the pieces tell which edge it was
    data.split(PASTE_EDGE).forEach((piece, index) => {
      if (index % 2 === 1) this.#isInPaste = piece === '0'
      else instruction = this.#addPiece(stripControlSequences(piece.replaceAll(NEW_LINE_KEY, '\n'))) ?? instruction
    })
    return instruction
  }

  #addPiece(text: string): string | undefined {
    let instruction: string | undefined
    for (const unit of text.split('')) {
      if (unit === '\n' || (unit === '\r' && this.#isInPaste)) {
        this.#text += ' '
        this.#isPlain = false
      } else if (unit === '\r') {
        const finished = collapseSpace(this.#text)
        if (finished.length >= SHORTEST_INSTRUCTION) instruction = finished
        this.#drop('sent')
      } else if (unit === '\x03') {
        this.#drop('cleared')
        this.#isInPaste = false
      } else if (unit === '\x15') {
        if (this.#isPlain) this.#text = ''
      } else if (unit === '\x7f' || unit === '\b') this.#text = this.#text.slice(0, -1)
      else if (unit >= ' ') this.#text += unit
    }
    return instruction
  }

  #drop(end: LineEnd): void {
    this.#ends = [...this.#ends, { at: steadyNow(), end }].slice(-LINE_ENDS)
    this.#text = ''
    this.#isRecalled = false
    this.#isPlain = true
  }
}
