import { cutText } from '@kelvaron/shared'
import type { IMarker } from '@xterm/headless'
import type { ScreenRules } from '../agents/screen.ts'
import { lastMessage } from './last-message.ts'
import type { ScreenModel } from './screen-model.ts'
import { findInputBox } from './screen-reading.ts'

const MAX_CHARS = 8000
const MAX_LINES = 4000
/** Where a round is thought to begin when nothing tells. */
const FALLBACK_LINES = 200
/** A shorter line says too little to be found again after a resize. */
const MIN_ANCHOR = 8

/** What an agent has shown between working and waiting. */
export interface ScreenRound {
  readonly text: string
  readonly at: number
}

/**
 * Takes the text of each working round from the screen: finished output scrolls up and stays, so what stands between the
 * input box of the round before and the one of now is new, however often the agent has redrawn its screen.
 */
export class RoundReader {
  readonly #screen: ScreenModel
  /** Where the next round begins. A marker, as line numbers stop growing once the scrollback is full. */
  #watermark: IMarker | undefined
  #inputTop: IMarker | undefined

  readonly #rules: () => ScreenRules

  constructor(screen: ScreenModel, rules: () => ScreenRules) {
    this.#rules = rules
    this.#screen = screen
  }

  /** The working agent will redraw its input box away, so its place is noted before. */
  noteIdleScreen(): void {
    const top = this.#locateInputTop()
    if (top === undefined || lineOf(this.#inputTop) === top) return
    this.#inputTop?.dispose()
    this.#inputTop = this.#screen.mark(top)
  }

  takeRound(now: number): ScreenRound | undefined {
    const screen = this.#screen
    const top = this.#locateInputTop() ?? screen.firstVisible
    const [from, to] = screen.isFullScreen ? [0, top] : this.#newLines(top)
    this.#watermark?.dispose()
    this.#inputTop?.dispose()
    this.#watermark = screen.mark(top)
    this.#inputTop = screen.mark(top)
    const { text } = lastMessage(screen.lines(from, to), this.#rules(), to - from)
    return text === '' ? undefined : { text: cutText(text, MAX_CHARS), at: now }
  }

  /** Call it before the screen changes its size. */
  beforeResize(keepsWidth: boolean): void {
    this.#inputTop?.dispose()
    this.#inputTop = undefined
    const line = lineOf(this.#watermark)
    if (keepsWidth && line !== undefined && this.#screen.line(line).trim().length >= MIN_ANCHOR) return
    this.#watermark?.dispose()
    this.#watermark = undefined
  }

  #newLines(top: number): [from: number, to: number] {
    const fallback = Math.max(0, top - FALLBACK_LINES)
    const noted = lineOf(this.#watermark) ?? lineOf(this.#inputTop) ?? fallback
    const from = noted > top ? fallback : noted
    return [from, Math.min(top, from + MAX_LINES)]
  }

  #locateInputTop(): number | undefined {
    const top = findInputBox(this.#screen.view(), this.#rules())?.top
    return top === undefined ? undefined : this.#screen.firstVisible + top
  }
}

/** A marker whose line has left the scrollback stands for its beginning. */
function lineOf(marker: IMarker | undefined): number | undefined {
  return marker && Math.max(0, marker.line)
}
