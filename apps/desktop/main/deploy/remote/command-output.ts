import { afterEcho, shownLines, shownToCursor } from './remote-shell-text.ts'

/** Of endless output the newest part is kept, as much as can be worked on without a pause that anybody would notice. */
const MOST_OUTPUT = 1_000_000
/** Prompts and questions stand in the newest part. */
const TAIL_LENGTH = 2000
/** No prompt and no question is longer, whatever colours it has. To look for one in a file without line ends would take minutes. */
const MOST_OF_LINE = 2000

/** What a terminal prints from the moment at which a command is typed: its echo, its output, then a prompt. */
export class CommandOutput {
  /** How much has come. Places in the output are counted like this. */
  length = 0
  tail = ''
  readonly #command: string
  #parts: string[] = []
  #kept = 0
  /** What was let go of because there was too much. */
  #dropped = 0
  /** Where the echo ends; -1 until that has come. */
  start: number
  #end: number | undefined

  constructor(command: string) {
    this.#command = command
    this.start = command === '' ? 0 : -1
  }

  /** Answers what is new of the output itself, as far as that can be told. */
  add(chunk: string): string {
    this.length += chunk.length
    this.tail = (this.tail + chunk).slice(-Math.max(TAIL_LENGTH, 2 * chunk.length))
    if (this.#end !== undefined) return ''
    this.#parts.push(chunk)
    this.#kept += chunk.length
    if (this.#kept > 2 * MOST_OUTPUT) this.#forget()
    if (this.start >= 0) return chunk
    this.start = this.#findStart()
    return this.start < 0 ? '' : this.#raw()
  }

  /** The echo can't be found: the first line is taken for it. False: there is none yet. */
  skipEcho(): boolean {
    const end = this.#join().indexOf('\n')
    if (end >= 0) this.start = end + 1 + this.#dropped
    return end >= 0
  }

  /** The shell's prompt begins there. */
  endAt(place: number): void {
    this.#end = place
  }

  get lengthBehindEnd(): number {
    return this.#end === undefined ? 0 : this.length - this.#end
  }

  /** The unfinished line at the end, but nothing from before that place. */
  lineSince(place: number): string {
    const tail = this.tail.slice(Math.max(0, this.tail.length - (this.length - place)))
    return shownToCursor(tail.slice(tail.lastIndexOf('\n') + 1).slice(-MOST_OF_LINE))
  }

  text(): string {
    return shownLines(this.#raw()).replace(/^\n+/, '').trimEnd()
  }

  lastLine(): string {
    const raw = this.#raw()
    return raw.slice(raw.lastIndexOf('\n') + 1)
  }

  #findStart(): number {
    const all = this.#join()
    const start = afterEcho(all, this.#command)
    if (start >= 0) return start
    // coloured or completed while it is typed, the echo can't be followed; such shells say when they have read the line
    const read = /\x1b\[\?2004l\r*\n?/.exec(all)
    if (read) return read.index + read[0].length
    return all.length > TAIL_LENGTH + 4 * this.#command.length ? all.indexOf('\n') + 1 : -1
  }

  #raw(): string {
    const all = this.#join()
    const start = this.start < 0 ? all.indexOf('\n') + 1 : this.start - this.#dropped
    const end = this.#end === undefined ? all.length : this.#end - this.#dropped
    return all.slice(Math.max(0, start), Math.max(0, end))
  }

  #join(): string {
    const all = this.#parts.join('')
    this.#parts = [all]
    return all
  }

  #forget(): void {
    const kept = this.#join().slice(-MOST_OUTPUT)
    this.#parts = [kept]
    this.#dropped += this.#kept - kept.length
    this.#kept = kept.length
  }
}
