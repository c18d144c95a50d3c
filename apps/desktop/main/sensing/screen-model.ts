import { TurnWriter } from '@kelvaron/shared'
import { SerializeAddon } from '@xterm/addon-serialize'
import xterm, { type IBufferCell, type IMarker } from '@xterm/headless'
import { newestLines } from './newest-lines.ts'

/** Agents' answers are read from here, however long they are. Five thousand lines take some 7 MB. */
const SCROLLBACK = 5000

/** Of what has scrolled away, this much comes along when a screen is drawn elsewhere. */
const DRAWN_SCROLLBACK = 100

/** Output that the model hasn't taken in yet. Beyond this the program has to wait, or memory grows with what it prints. */
const BACKLOG_LENGTH = 1024 * 1024

/** Who asks more in one go doesn't listen, and would leave thousands of answers to its shell. */
const MOST_ANSWERS = 300

export interface ScreenSize {
  readonly cols: number
  readonly rows: number
}

/** The size of the pseudo-terminal, as far as one can be worked with. */
export function modelSize(cols: number, rows: number): ScreenSize {
  return { cols: Math.max(20, Math.floor(cols)), rows: Math.max(10, Math.floor(rows)) }
}

/**
 * What one terminal shows. Agents draw with cursor movements, so only a rendered screen holds their text in order. Lines
 * count from the first line of the scrollback. The model takes in what it is fed a moment later.
 */
export class ScreenModel {
  readonly #terminal: InstanceType<typeof xterm.Terminal>
  readonly #writer: TurnWriter
  readonly #scrollback: number
  #backlog = 0
  /** To what is just being taken in. */
  #answers = 0
  /** There were too many to what came before. */
  #isFlooded = false
  #isDisposed = false
  #waiting: { promise: Promise<void>; resolve: () => void } | undefined
  #revision = 0
  #view: { revision: number; lines: readonly string[] } | undefined

  /** `scrollback`: lines above the screen that somebody will read. */
  constructor(size: ScreenSize, scrollback = SCROLLBACK) {
    this.#scrollback = scrollback
    this.#terminal = new xterm.Terminal({ ...size, scrollback, allowProposedApi: true })
    this.#writer = new TurnWriter(this.#terminal, setImmediate)
  }

  feed(data: string): void {
    const visible = newestLines(data, this.#terminal.rows + this.#scrollback)
    this.#backlog += visible.length
    this.#writer.write(visible, () => {
      this.#revision++
      this.#isFlooded = this.#answers > MOST_ANSWERS
      this.#answers = 0
      this.#backlog -= visible.length
      if (this.#backlog < BACKLOG_LENGTH / 2) this.#release()
    })
  }

  /**
   * Runs `read` once all that was fed until now is on the screen. After a moment in which the whole process stood still
   * every timer is due at once, and whoever had only waited for a pause would find the screen half drawn.
   */
  onceDrawn(read: () => void): void {
    if (this.#backlog === 0) read()
    else {
      this.#writer.write('', () => {
        if (!this.#isDisposed) read()
      })
    }
  }

  /** A promise while more output waits than should. */
  catchingUp(): Promise<void> | undefined {
    if (this.#backlog > BACKLOG_LENGTH) this.#waiting ??= Promise.withResolvers<void>()
    return this.#waiting?.promise
  }

  onTitle(listener: (title: string) => void): void {
    this.#terminal.onTitleChange(listener)
  }

  onOsc(code: number, listener: (data: string) => void): void {
    this.#terminal.parser.registerOscHandler(code, (data) => {
      listener(data)
      return true
    })
  }

  /** What a terminal answers when its program asks for its kind, the place of the cursor or, by `colours`, its colours. */
  onAnswer(colours: () => Readonly<Record<number, string>>, listener: (data: string) => void): void {
    const answer = (data: string) => {
      if (++this.#answers <= MOST_ANSWERS && !this.#isFlooded) listener(data)
    }
    this.#terminal.onData(answer)
    for (const question of Object.keys(colours()).map(Number)) {
      this.onOsc(question, (data) => {
        if (data === '?') answer(colours()[question] ?? '')
      })
    }
  }

  get size(): ScreenSize {
    return { cols: this.#terminal.cols, rows: this.#terminal.rows }
  }

  resize({ cols, rows }: ScreenSize): void {
    this.#terminal.resize(cols, rows)
    this.#revision++
  }

  /** Changes with whatever the terminal shows. */
  get revision(): number {
    return this.#revision
  }

  get lineCount(): number {
    return this.#terminal.buffer.active.length
  }

  /** Full-screen programs draw on a screen of their own, without scrollback. */
  get isFullScreen(): boolean {
    return this.#terminal.buffer.active.type === 'alternate'
  }

  /** The program in front has asked for pastes in brackets. */
  get takesPastes(): boolean {
    return this.#terminal.modes.bracketedPasteMode
  }

  line(index: number): string {
    const line = this.#terminal.buffer.active.getLine(index)?.translateToString(true) ?? ''
    // a text that was copied may hold these, and patterns would take each for the end of its line
    return line.replace(/[\u2028\u2029]/g, ' ')
  }

  lines(from: number, to: number): string[] {
    return Array.from({ length: Math.max(0, to - from) }, (_, i) => this.line(from + i))
  }

  /** The lines on screen. */
  view(): readonly string[] {
    if (this.#view?.revision !== this.#revision) {
      this.#view = { revision: this.#revision, lines: this.lines(this.firstVisible, this.lineCount) }
    }
    return this.#view!.lines
  }

  get firstVisible(): number {
    return Math.max(0, this.lineCount - this.#terminal.rows)
  }

  /** The last lines of scrollback and screen together. */
  tail(count: number): string[] {
    return this.lines(Math.max(0, this.lineCount - count), this.lineCount)
  }

  /** The last lines that aren't blank, the bottom one first. */
  bottomLines(count: number): string[] {
    const found: string[] = []
    for (let index = this.lineCount - 1; index >= 0 && found.length < count; index--) {
      const line = this.line(index)
      if (line.trim() !== '') found.push(line)
    }
    return found
  }

  /** Where the next letter goes: a row of `view()` and a column. */
  get cursor(): { row: number; column: number } {
    const { cursorX, cursorY } = this.#terminal.buffer.active
    return { row: cursorY, column: cursorX }
  }

  /** Whether a letter of `view()` is drawn more faintly than another one in its row, as placeholders are. */
  isFainter(row: number, column: number, otherColumn: number): boolean {
    const line = this.#terminal.buffer.active.getLine(this.firstVisible + row)
    const [cell, other] = [line?.getCell(column), line?.getCell(otherColumn)]
    if (!cell || !other) return false
    return (cell.isDim() !== 0 && other.isDim() === 0) || (isGrey(cell) && !isGrey(other))
  }

  /** The text that draws the same on an empty terminal: the screen as it is after everything that was fed until now. */
  drawing(): Promise<string> {
    const serializer = new SerializeAddon()
    // the add-on is written for terminals with a page, of which it uses nothing
    this.#terminal.loadAddon(serializer as never)
    // a terminal that ends meanwhile still has its lines, but hands them out only to those who asked before
    void this.#terminal.buffer
    return new Promise((resolve) => {
      this.#writer.write('', () => {
        resolve(serializer.serialize({ scrollback: DRAWN_SCROLLBACK }))
        serializer.dispose()
      })
    })
  }

  /** Follows a line while the scrollback moves. A full-screen program's lines can't be followed. */
  mark(line: number): IMarker | undefined {
    const { baseY, cursorY } = this.#terminal.buffer.active
    return this.#terminal.registerMarker(line - baseY - cursorY)
  }

  dispose(): void {
    this.#isDisposed = true
    this.#terminal.dispose()
    this.#release()
  }

  #release(): void {
    this.#waiting?.resolve()
    this.#waiting = undefined
  }
}

/** Neither black nor white: some themes draw all text in one of these. */
function isGrey(cell: IBufferCell): boolean {
  const colour = cell.getFgColor()
  const [red, green, blue] = [colour >> 16, (colour >> 8) & 0xff, colour & 0xff]
  return cell.isFgRGB() && red === green && green === blue && red > 0x50 && red < 0xb0
}
