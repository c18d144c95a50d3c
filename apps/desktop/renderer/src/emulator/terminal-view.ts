import '@xterm/xterm/css/xterm.css'
import './terminal-view.css'
import { isTerminalReport, NEW_LINE_KEY, TurnWriter } from '@kelvaron/shared'
import { Unicode11Addon } from '@xterm/addon-unicode11'
import { Terminal } from '@xterm/xterm'
import { copyText } from '../base/clipboard.ts'
import { isComposed } from '../base/composed-key.ts'
import { yieldTurn } from '../base/yield-turn.ts'
import { blinkCursor } from './cursor-blink.ts'
import { type ShownLine, shownLineIn } from './shown-line.ts'
import { canvasIsFast, drawOnCanvas } from './terminal-canvas.ts'
import {
  asksForLessMouse,
  type CellGrid,
  cellsIn,
  copiedByProgram,
  isPastingButton,
  isPhoneWidth,
  keyAction,
  PHONE_GRID,
  pasteData,
} from './terminal-rules.ts'
import { monospaceFont, onPageTheme, paneTerminalTheme } from './terminal-theme.ts'

const SCROLLBACK_LINES = 5000

/** Of a text with its ground, by the usual rule for small letters. */
const READABLE_CONTRAST = 4.5

/** What Ctrl+V sends. */
const PASTE_KEY = '\x16'

/** A held or bouncing key pastes once. */
const PASTE_PAUSE_MS = 250

/** So soon after the mouse was let go a program hands over what was selected in it. Later, it does so unasked. */
const SELECTION_MS = 1000

/** The main process tells every window of a new size, this pane's own included; that echo comes within this time. */
const RESIZE_ECHO_MS = 800

/**
 * Output may come faster than it can be drawn. Of what waits beyond this, only the end is drawn: more lines than the
 * view remembers.
 */
const MOST_WAITING = 8 * 1024 * 1024
const WAITING_KEPT = 2 * 1024 * 1024
/** How often a hidden terminal with much output works on it. */
const HIDDEN_PAUSE_MS = 100
/** How long it rests after each short turn of that work, for what can be seen. */
const HIDDEN_REST_MS = 20
/**
 * Programs wait for the answers to their questions, or ask for all 256 colours at once. One that asks more in one go
 * doesn't listen, and would leave thousands of answers to its shell.
 */
const MOST_QUESTIONS = 300

Terminal.strings.promptLabel = '终端输入'
Terminal.strings.tooMuchOutput = '输出太多，读屏程序跟不上，请在终端里查看'

interface TerminalViewOptions extends Partial<CellGrid> {
  readonly host: HTMLElement
  /** The session was given its width by this window, not by a phone. */
  readonly isOwnWidth: boolean
  /**
   * Agents take a paste as one piece even when they did not ask for it. In a `rehearsal` a paste counts as typing, so
   * that each of its lines runs, and the right button copies what is selected.
   */
  readonly program: 'any' | 'agent' | 'rehearsal'
  readonly send: (data: string, isPasted: boolean) => void
  readonly resize: (grid: CellGrid, isForPhone: boolean) => void
  readonly onPhoneWidth: (isOn: boolean) => void
  /** The view has become visible. */
  readonly onShown: () => void
  /** A line has ended, or the cursor has left it downwards. The screen still shows it as it was. */
  readonly onLineLeft?: () => void
  /** What was written is on the screen. */
  readonly onWritten?: () => void
}

/** The terminal emulator of one session: draws its output, reads keys and pastes, keeps it as large as its place. */
export class TerminalView {
  readonly #options: TerminalViewOptions
  readonly #terminal: Terminal
  readonly #writer: TurnWriter
  readonly #stops: (() => void)[] = []
  #frame = 0
  #isOpen = false
  #isShown = false
  #leaveCanvas = () => {}
  #pause: ReturnType<typeof setTimeout> | undefined
  #isPhone = false
  /** While old output is drawn, the view answers the questions in it; those answers are no input, but typed letters are. */
  #isReplaying = false
  #waiting = ''
  #isWriting = false
  /** In what is being drawn. */
  #questions = 0
  /** There were too many in what was drawn before. */
  #isFlooded = false
  #fittedAt = Number.NEGATIVE_INFINITY
  #pastedAt = Number.NEGATIVE_INFINITY
  #isMouseHeld = false
  #mouseFreeAt = Number.NEGATIVE_INFINITY
  /** How many cells this pane had room for when it was last visible. */
  #ownGrid: CellGrid | undefined
  #sessionGrid: CellGrid

  constructor(options: TerminalViewOptions) {
    this.#options = options
    this.#sessionGrid = { cols: options.cols ?? 100, rows: options.rows ?? 20 }
    this.#terminal = new Terminal({
      ...this.#sessionGrid,
      cursorBlink: true,
      fontSize: 13,
      fontFamily: monospaceFont(),
      lineHeight: 1.2,
      allowTransparency: true,
      // programs choose letters for the ground that another terminal has
      minimumContrastRatio: READABLE_CONTRAST,
      // for the widths of today's emoji
      allowProposedApi: true,
      scrollback: SCROLLBACK_LINES,
      // on Macs it would: that button pastes, and the next Ctrl+C would copy the word instead of interrupting
      rightClickSelectsWord: false,
      theme: paneTerminalTheme(),
      linkHandler: {
        hover: (_event, address) => {
          options.host.title = address
        },
        leave: () => options.host.removeAttribute('title'),
        activate: (event, address) => {
          if (event.ctrlKey || event.metaKey) window.open(address)
        },
      },
    })
    this.#writer = new TurnWriter(this.#terminal, (next) => {
      if (this.#isShown) yieldTurn(next)
      else setTimeout(next, HIDDEN_REST_MS)
    })
    this.#terminal.loadAddon(new Unicode11Addon())
    this.#terminal.unicode.activeVersion = '11'
    this.#terminal.onData((data) => {
      const isAnswer = this.#isWriting && isTerminalReport(data)
      if (isAnswer && (++this.#questions > MOST_QUESTIONS || this.#isFlooded || this.#isReplaying)) return
      if (!isPastingButton(data)) options.send(data, false)
    })
    this.#terminal.parser.registerOscHandler(52, (data) => this.#onProgramCopies(data))
    // the emulator would forget the drag that has just begun, and the program sees no selection
    this.#terminal.parser.registerCsiHandler(
      { prefix: '?', final: 'h' },
      (modes) => this.#isMouseHeld && asksForLessMouse(modes, this.#terminal.modes.mouseTrackingMode),
    )
    // some agents draw everything anew at another size: whoever read old output has no place in it any more
    this.#terminal.parser.registerCsiHandler({ final: 'J' }, ([part]) => {
      if (part === 3) this.#terminal.scrollToBottom()
      return false
    })
    this.#terminal.attachCustomKeyEventHandler((event) => this.#onKey(event))
    if (options.onLineLeft) this.#terminal.onLineFeed(options.onLineLeft)
    if (options.onWritten) this.#terminal.onWriteParsed(options.onWritten)

    const observer = new ResizeObserver(() => {
      cancelAnimationFrame(this.#frame)
      this.#frame = requestAnimationFrame(() => this.#placeChanged())
    })
    observer.observe(options.host)
    const onContextMenu = (event: MouseEvent) => {
      event.preventDefault()
      // the menu key has no button, and is often hit by mistake
      if (event.button < 0) return
      if (options.program === 'rehearsal' && this.#terminal.hasSelection()) void this.#copySelection()
      else void this.#pasteClipboard()
    }
    const onPaste = (event: ClipboardEvent) => {
      event.preventDefault()
      event.stopPropagation()
      this.#paste(event.clipboardData?.getData('text/plain') ?? '')
    }
    // a selection often ends outside the pane
    const onMouseUp = () => {
      this.#isMouseHeld = false
      this.#mouseFreeAt = performance.now()
    }
    const onMouseDown = () => {
      this.#isMouseHeld = true
      // on Macs the Option key selects columns; where a program reads the mouse, nothing else selects at all
      this.#terminal.options.macOptionClickForcesSelection = this.#terminal.modes.mouseTrackingMode !== 'none'
      window.addEventListener('mouseup', onMouseUp, { capture: true, once: true })
    }
    // the emulator reads its field a moment later, when the next key may have come: it finds nothing there
    const onWritten = (event: Event) => {
      const { data, isComposing, target } = event as InputEvent
      if (isComposing) return
      if (event.type === 'input') event.stopPropagation()
      if (data) this.#terminal.input(data)
      ;(target as HTMLTextAreaElement).value = ''
    }
    options.host.addEventListener('input', onWritten, true)
    options.host.addEventListener('compositionend', onWritten)
    options.host.addEventListener('mousedown', onMouseDown, true)
    options.host.addEventListener('contextmenu', onContextMenu)
    options.host.addEventListener('paste', onPaste, true)
    if (!canvasIsFast()) this.#stops.push(blinkCursor(options.host))
    this.#stops.push(
      () => observer.disconnect(),
      () => options.host.removeEventListener('input', onWritten, true),
      () => options.host.removeEventListener('compositionend', onWritten),
      () => options.host.removeEventListener('mousedown', onMouseDown, true),
      () => window.removeEventListener('mouseup', onMouseUp, true),
      () => options.host.removeEventListener('contextmenu', onContextMenu),
      () => options.host.removeEventListener('paste', onPaste, true),
      onPageTheme(() => {
        this.#terminal.options.theme = paneTerminalTheme()
      }),
    )
  }

  dispose(): void {
    cancelAnimationFrame(this.#frame)
    clearTimeout(this.#pause)
    for (const stop of this.#stops) stop()
    this.#terminal.dispose()
  }

  /** The first piece is drawn at once, so that typing echoes; what comes while it is drawn follows in one piece. */
  write(data: string): void {
    this.#waiting += data
    if (!this.#isWriting) this.#writeWaiting()
  }

  /** Draws what the terminal printed before this page was loaded. The tape also holds what it prints until then. */
  async replay(tape: Promise<string | null | undefined>): Promise<void> {
    this.#isReplaying = true
    this.#isWriting = true
    const old = await tape
    this.#draw(old || this.#waiting, () => {
      this.#isReplaying = false
    })
  }

  focus(): void {
    if (this.#isOpen) this.#terminal.focus()
  }

  /** The line that the cursor is in, or the one above it. None while a program has the whole screen for itself. */
  shownLine(above: 0 | 1 = 0): ShownLine | undefined {
    return shownLineIn(this.#terminal.buffer.active, above)
  }

  setPhoneWidth(isOn: boolean): void {
    this.#turnPhone(isOn)
    if (isOn) this.#options.resize(PHONE_GRID, true)
    else this.#fit()
  }

  /** The session has a new size, whoever gave it. */
  sessionResized(grid: CellGrid): void {
    this.#sessionGrid = grid
    this.#resizeView(grid)
    if (performance.now() - this.#fittedAt < RESIZE_ECHO_MS) return
    this.#turnPhone(isPhoneWidth(grid.cols, this.#ownGrid?.cols))
  }

  #writeWaiting(): void {
    const data = this.#waiting
    const isTooMuch = data.length > MOST_WAITING
    this.#draw(isTooMuch ? data.slice(data.indexOf('\n', data.length - WAITING_KEPT) + 1) : data)
  }

  #draw(data: string, whenDrawn?: () => void): void {
    this.#waiting = ''
    this.#isWriting = true
    this.#isFlooded = this.#questions > MOST_QUESTIONS
    this.#questions = 0
    this.#writer.write(data, () => {
      whenDrawn?.()
      if (this.#isShown) this.#goOn()
      else this.#pause = setTimeout(() => this.#goOn(), HIDDEN_PAUSE_MS)
    })
  }

  #goOn(): void {
    this.#pause = undefined
    // only the pane's title is drawn, and the questions in old output must not be answered
    if (this.#isReplaying) return
    this.#isWriting = false
    if (this.#waiting) this.#writeWaiting()
  }

  /** Size zero means hidden: the emulator can only be opened, measured and focused while it is visible. */
  #placeChanged(): void {
    const { host, onShown } = this.#options
    const wasShown = this.#isShown
    this.#isShown = host.clientWidth > 0 && host.clientHeight > 0
    if (this.#isShown !== wasShown) this.#leaveCanvas()
    if (!this.#isShown) return
    const isFirst = !this.#isOpen
    if (isFirst) this.#terminal.open(host)
    this.#isOpen = true
    if (!wasShown) this.#leaveCanvas = drawOnCanvas(this.#terminal)
    if (isFirst) {
      const { cols } = this.#sessionGrid
      const isOwn = this.#options.isOwnWidth && cols === this.#options.cols
      this.#turnPhone(!isOwn && isPhoneWidth(cols, this.#measure()?.cols))
    }
    this.#fit()
    if (wasShown) return
    if (this.#pause !== undefined) {
      clearTimeout(this.#pause)
      this.#goOn()
    }
    onShown()
  }

  #fit(): void {
    const grid = this.#measure()
    if (!grid) return
    this.#ownGrid = grid
    if (this.#isPhone) return
    this.#resizeView(grid)
    if (grid.cols === this.#sessionGrid.cols && grid.rows === this.#sessionGrid.rows) return
    this.#sessionGrid = grid
    this.#fittedAt = performance.now()
    this.#options.resize(grid, false)
  }

  #measure(): CellGrid | undefined {
    const { host } = this.#options
    const screen = host.querySelector<HTMLElement>('.xterm-screen')
    const { cols, rows } = this.#terminal
    const cell = {
      width: Number.parseFloat(screen?.style.width ?? '') / cols,
      height: Number.parseFloat(screen?.style.height ?? '') / rows,
    }
    if (!(cell.width > 0 && cell.height > 0)) return undefined
    const { paddingLeft, paddingRight, paddingTop, paddingBottom } = getComputedStyle(host)
    const room = {
      width: host.clientWidth - Number.parseFloat(paddingLeft) - Number.parseFloat(paddingRight),
      height: host.clientHeight - Number.parseFloat(paddingTop) - Number.parseFloat(paddingBottom),
    }
    return room.width > 0 && room.height > 0 ? cellsIn(room, cell) : undefined
  }

  #resizeView({ cols, rows }: CellGrid): void {
    if (cols === this.#terminal.cols && rows === this.#terminal.rows) return
    const { viewportY, baseY, cursorY } = this.#terminal.buffer.active
    // lines are broken anew, so the first visible one gets another number
    const place = viewportY < baseY ? this.#terminal.registerMarker(viewportY - baseY - cursorY) : undefined
    this.#terminal.resize(cols, rows)
    if (place && !place.isDisposed) {
      // the first one still goes by the old length of the scrollbar, and renews it
      this.#terminal.scrollToLine(place.line)
      this.#terminal.scrollToLine(place.line)
    } else this.#terminal.scrollToBottom()
    place?.dispose()
    // without a canvas the emulator remembers what was selected last, and would show it again
    if (!this.#terminal.hasSelection()) this.#terminal.select(0, 0, 0)
  }

  #turnPhone(isOn: boolean): void {
    if (isOn === this.#isPhone) return
    this.#isPhone = isOn
    this.#options.onPhoneWidth(isOn)
  }

  #onKey(event: KeyboardEvent): boolean {
    const action = keyAction(event, this.#terminal.hasSelection(), this.#options.program === 'agent')
    if (action === 'type') {
      // the emulator sends what this key writes, and the field would a second time
      if (event.type === 'keypress') event.preventDefault()
      if (event.type !== 'keydown') return true
      // what an input method writes comes through the field; any other key meanwhile would send its letters as well
      if (isComposed(event)) return false
      // an input method makes ， of a comma, which only the keypress tells; a Mac repeats a held letter without any
      const isSign = /^[^a-z\d\s]$/i.test(event.key)
      return !isSign || event.ctrlKey || event.altKey || event.metaKey
    }
    event.preventDefault()
    if (action === 'copy') void this.#copySelection()
    if (action === 'new line') this.#options.send(NEW_LINE_KEY, false)
    if (action === 'paste' && event.timeStamp - this.#pastedAt >= PASTE_PAUSE_MS) {
      this.#pastedAt = event.timeStamp
      void this.#pasteClipboard()
    }
    return false
  }

  /**
   * Programs that read the mouse select by themselves. Only what the user has just selected goes to the clipboard: a
   * printed file could hold the same sequence.
   */
  #onProgramCopies(data: string): boolean {
    const readsMouse = this.#terminal.modes.mouseTrackingMode !== 'none'
    const isSelected = readsMouse && !this.#isReplaying && performance.now() - this.#mouseFreeAt < SELECTION_MS
    const text = isSelected ? copiedByProgram(data) : undefined
    if (text) void copyText(text)
    return true
  }

  /** The selection goes with the copy, so that the next Ctrl+C interrupts. */
  async #copySelection(): Promise<void> {
    const text = this.#terminal.getSelection()
    if (text && (await copyText(text))) this.#terminal.clearSelection()
  }

  async #pasteClipboard(): Promise<void> {
    // some desktops refuse where there is no text, as for a picture
    this.#paste(await navigator.clipboard.readText().catch(() => ''))
  }

  #paste(text: string): void {
    const { program, send } = this.#options
    const isAgent = program === 'agent'
    if (!text) {
      // an agent that gets the key fetches the picture itself
      if (isAgent) send(PASTE_KEY, true)
      return
    }
    const isBracketed = this.#terminal.modes.bracketedPasteMode
    const isWrapped = isAgent || (isBracketed && program !== 'rehearsal')
    const size = (text.length / 1024).toFixed(1)
    console.log(`[TermPane] paste ${size}KB bracketed=${isBracketed} cli=${isAgent} wrap=${isWrapped}`)
    send(pasteData(text, isWrapped), true)
  }
}
