import type { TaskImageRef, TaskQuote } from '@kelvaron/shared'
import {
  CARET_PLACE,
  type CaretPath,
  goToStart,
  leaveFormatting,
  putCaret,
  putCaretAfter,
  putCaretAtEnd,
  rangeIn,
  readCaret,
  restoreCaret,
} from './caret.ts'
import {
  finishSavingChip,
  makeInlineImageChip,
  makeNamedImageChip,
  makePasteChip,
  makeQuoteChip,
  makeSavingChip,
  registeredImage,
} from './chips.ts'
import { filesOf, isLongPaste, isPictureOfText, readClipboard, saveFile, writeClipboard } from './clipboard.ts'
import { ComposeHistory, type EditKind, editKindOf } from './history.ts'
import { readArea } from './read-area.ts'
import { type ComposeContent, type ComposeSegment, NO_CONTENT } from './segments.ts'

interface RichAreaOptions {
  /**
   * `files`: only attachments become chips; no quotes, and a long pasted text stays text. `plain`: of what is pasted,
   * only its words and new files come in, and nothing can be dropped.
   */
  readonly takes?: 'all' | 'files' | 'plain'
  /** After every change of the content. */
  readonly onChange: () => void
  readonly onOpenPaste?: (text: string) => void
}

/** The content as it was once. */
interface Snapshot {
  readonly nodes: DocumentFragment
  readonly caret: CaretPath | undefined
  /** Folded pastes don't count: all snapshots share their text. */
  readonly size: number
}

/** An editable element that holds text and chips, with a clipboard and an undo of its own, which know the chips. */
export class RichArea {
  readonly #root: HTMLElement
  readonly #options: RichAreaOptions
  readonly #makeImageChip: (image: TaskImageRef) => HTMLElement
  readonly #listening = new AbortController()
  /** A quote chip carries only its task's id. */
  readonly #quotes = new Map<string, TaskQuote>()
  /** What became of pasted files, by the ids of their chips. Steps to go back to may still hold the unfinished chip. */
  readonly #saved = new Map<string, TaskImageRef | undefined>()
  #history: ComposeHistory<Snapshot>
  #saving: Promise<void> = Promise.resolve()
  #isComposing = false

  constructor(root: HTMLElement, options: RichAreaOptions) {
    this.#root = root
    this.#options = options
    this.#makeImageChip = options.takes === 'plain' ? makeNamedImageChip : makeInlineImageChip
    this.#history = new ComposeHistory(this.#snapshot())
    this.#showWhetherEmpty()
    this.#listen('beforeinput', (event) => this.#onBeforeInput(event))
    this.#listen('input', (event) => this.#onInput(event))
    this.#listen('compositionstart', () => {
      this.#isComposing = true
    })
    this.#listen('compositionend', ({ data }) => {
      this.#isComposing = false
      // Without data the composition was given up.
      this.#changed(data ? 'insert' : undefined)
    })
    this.#listen('keydown', (event) => this.#onKeyDown(event))
    this.#listen('copy', (event) => this.#onCopy(event))
    this.#listen('cut', (event) => this.#onCopy(event))
    this.#listen('paste', (event) => this.#takeIn(event, event.clipboardData))
    this.#listen('drop', (event) => this.#onDrop(event))
    // The browser would carry the text of a dragged selection without its chips.
    this.#listen('dragstart', (event) => event.preventDefault())
    this.#listen('mousedown', (event) => {
      if (chipPart(event.target, '[data-paste-text], .token button')) event.preventDefault()
    })
    this.#listen('click', (event) => this.#onClick(event))
  }

  dispose(): void {
    this.#listening.abort()
  }

  read(): ComposeContent {
    const content = this.#read(this.#root)
    if (this.#options.takes !== 'plain') return content
    return { ...content, images: content.images.flatMap(({ name }) => registeredImage(name) ?? []) }
  }

  /** What stands here now, with the files that are still being kept. The area may go on without it. */
  async readWhole(): Promise<ComposeContent> {
    const { nodes } = this.#snapshot()
    await this.#saving
    this.#finishChips(nodes)
    return this.#read(nodes)
  }

  isSavingFiles(): boolean {
    return this.#root.querySelector('[data-saving]') !== null
  }

  /** Settles when the files pasted so far stand in the text. */
  filesSaved(): Promise<void> {
    return this.#saving
  }

  /** Starts anew with this content; there is nothing to undo. */
  reset(content: ComposeContent): void {
    this.#fill(content)
    if (document.activeElement === this.#root) putCaretAtEnd(this.#root)
    this.#history = new ComposeHistory(this.#snapshot())
    this.#changed()
  }

  /** Empties the area. The text that stood there is the one step to go back to. */
  clear(): void {
    this.#history = new ComposeHistory(this.#snapshot())
    this.#fill(NO_CONTENT)
    this.#changed('other')
  }

  /** Replaces everything, as one step that can be undone. */
  replace(content: ComposeContent): void {
    this.#fill(content)
    this.#root.focus()
    putCaretAtEnd(this.#root)
    this.#changed('other')
  }

  /** Puts the content in place of the selection, or at the end while nothing is selected here. */
  insert(content: ComposeContent): void {
    const nodes = this.#build(content)
    if (nodes.length === 0) return
    if (content.quotes.length > 0) this.#removeQuotes()
    if (isChip(nodes.at(-1))) nodes.push(new Text(' '))
    this.#place(nodes)
    this.#changed('other')
  }

  /** A task follows up one other task at most. Without a caret in the text, the quote goes before it. */
  insertQuote(quote: TaskQuote): void {
    this.#quotes.set(quote.taskId, quote)
    this.#removeQuotes()
    if (!rangeIn(this.#root)) putCaret(this.#root, 0)
    this.#insertChip(makeQuoteChip(quote), ' ')
  }

  /** On a line of its own below what is already there. */
  appendLine(text: string): void {
    const last = this.read().segs.at(-1)
    const hasText = this.#root.textContent.replaceAll(CARET_PLACE, '').trim() !== ''
    const isOpenLine = hasText && !(last?.t === 'text' && last.s.endsWith('\n'))
    this.#root.append(isOpenLine ? `\n${text}` : text)
    this.#root.focus()
    putCaretAtEnd(this.#root)
    this.#changed('other')
  }

  #read(root: Node): ComposeContent {
    return readArea(root, (_chip, id) => this.#quotes.get(id))
  }

  #listen<Type extends keyof HTMLElementEventMap>(type: Type, listener: (event: HTMLElementEventMap[Type]) => void) {
    this.#root.addEventListener(type, listener, { signal: this.#listening.signal })
  }

  #fill(content: ComposeContent): void {
    this.#root.replaceChildren(...this.#build(content))
  }

  #build({ segs, images, quotes }: ComposeContent): (Text | HTMLElement)[] {
    const { takes = 'all' } = this.#options
    for (const quote of quotes) this.#quotes.set(quote.taskId, quote)
    const build = (seg: ComposeSegment): Text | HTMLElement | undefined => {
      if (seg.t === 'img') {
        const image = images.find(({ name }) => name === seg.name)
        return image && this.#makeImageChip(image)
      }
      if (seg.t === 'quote') {
        const quote = takes !== 'all' ? undefined : quotes.find(({ taskId }) => taskId === seg.id)
        return quote && makeQuoteChip(quote)
      }
      if (seg.t === 'paste' && takes === 'all') return makePasteChip(seg.s)
      return seg.s ? new Text(seg.s) : undefined
    }
    return segs.flatMap((seg) => build(seg) ?? [])
  }

  /** The caret goes right behind the chip, so that a backspace takes it away again. */
  #insertChip(chip: HTMLElement, space: string): void {
    this.#place([chip, new Text(space)])
    putCaretAfter(chip)
    this.#changed('other')
  }

  /** The caret goes behind the last node. */
  #place(nodes: readonly Node[]): void {
    const range = rangeIn(this.#root)
    this.#root.focus()
    const fragment = document.createDocumentFragment()
    fragment.append(...nodes)
    if (range) {
      range.deleteContents()
      range.insertNode(fragment)
    } else this.#root.append(fragment)
    const last = nodes.at(-1)
    if (last) putCaretAfter(last)
  }

  #removeQuotes(): void {
    for (const chip of this.#root.querySelectorAll('[data-quote-id]')) chip.remove()
  }

  #snapshot(): Snapshot {
    const range = document.createRange()
    range.selectNodeContents(this.#root)
    const size = this.#root.textContent.length
    return { nodes: range.cloneContents(), caret: readCaret(this.#root), size }
  }

  /** Without a kind, the change is no step of its own. */
  #changed(kind?: EditKind): void {
    if (kind) this.#history.push(this.#snapshot(), kind, performance.now())
    this.#showWhetherEmpty()
    this.#options.onChange()
  }

  #showWhetherEmpty(): void {
    this.#root.classList.toggle('is-empty', this.#isEmpty())
  }

  /** The browser leaves a line break behind, as an element or as text, when the last character is deleted. */
  #isEmpty(): boolean {
    const text = this.#root.textContent.replaceAll(CARET_PLACE, '')
    const breaks = text.length + this.#root.querySelectorAll('br').length
    return /^\n?$/.test(text) && breaks < 2 && !this.#root.querySelector('.token')
  }

  #travel(snapshot: Snapshot | undefined): void {
    if (!snapshot) return
    this.#root.replaceChildren(snapshot.nodes.cloneNode(true))
    this.#root.focus()
    restoreCaret(this.#root, snapshot.caret)
    this.#finishChips()
    this.#changed()
  }

  #onBeforeInput(event: InputEvent): void {
    const { inputType } = event
    if (inputType === 'historyUndo' || inputType === 'historyRedo') {
      event.preventDefault()
      this.#travel(inputType === 'historyUndo' ? this.#history.undo() : this.#history.redo())
    } else if (inputType === 'insertParagraph') {
      // A break inside the one block: the browser's paragraphs would split the text into nested boxes.
      event.preventDefault()
      document.execCommand('insertLineBreak')
    }
  }

  #onInput(event: Event): void {
    const inputType = event instanceof InputEvent ? event.inputType : ''
    if (inputType === 'insertFromPaste' || inputType === 'insertFromDrop') {
      // What cannot be sent must not look as if it were part of the task.
      for (const element of this.#root.querySelectorAll('img, picture, video, audio, iframe, svg')) element.remove()
      leaveFormatting(this.#root)
    }
    // What an input method is still composing is kept, but is no step to go back to.
    const isComposing = event instanceof InputEvent && event.isComposing
    // The formatting of a deleted text goes with it.
    if (!isComposing && this.#isEmpty()) this.#root.replaceChildren()
    this.#changed(isComposing ? undefined : editKindOf(inputType))
  }

  #onKeyDown(event: KeyboardEvent): void {
    const key = event.key.toLowerCase()
    if (key === 'home' && !event.altKey && !event.metaKey) {
      event.preventDefault()
      goToStart(event.ctrlKey ? 'document' : 'line', event.shiftKey)
    }
    if (!(event.ctrlKey || event.metaKey) || event.altKey || event.isComposing || (key !== 'z' && key !== 'y')) return
    event.preventDefault()
    this.#travel(key === 'z' && !event.shiftKey ? this.#history.undo() : this.#history.redo())
  }

  #onCopy(event: ClipboardEvent): void {
    const range = rangeIn(this.#root)
    if (!range || range.collapsed) return
    const selected = this.#read(range.cloneContents())
    if (!writeClipboard(event.clipboardData, selected)) return
    event.preventDefault()
    if (event.type !== 'cut') return
    range.deleteContents()
    this.#changed('other')
  }

  #onDrop(event: DragEvent): void {
    if (this.#options.takes === 'plain') {
      event.preventDefault()
      return
    }
    const place = document.caretRangeFromPoint(event.clientX, event.clientY)
    if (place && this.#root.contains(place.startContainer)) putCaret(place.startContainer, place.startOffset)
    this.#takeIn(event, event.dataTransfer)
  }

  /** Plain and formatted text is left to the browser. */
  #takeIn(event: Event, data: DataTransfer | null): void {
    if (!data) return
    const { takes = 'all' } = this.#options
    const content = takes === 'plain' ? undefined : readClipboard(data, (id) => this.#quotes.get(id))
    const copied = filesOf(data)
    const files = event.type === 'paste' && isPictureOfText(data, copied) ? [] : copied
    const text = data.getData('text/plain')
    const plain = { ...NO_CONTENT, segs: [{ t: 'text' as const, s: text.replaceAll('\r\n', '\n') }] }
    if (content) this.#afterWord(() => this.insert(content))
    else if (files.length > 0) this.#afterWord(() => this.#insertFiles(files))
    else if (isLongPaste(text) && takes === 'all') this.#afterWord(() => this.#insertChip(makePasteChip(text), ' '))
    else if (takes === 'plain' || this.#isComposing) this.#afterWord(() => this.insert(plain))
    else if (event.type === 'paste' || !data.types.includes('Files')) return
    event.preventDefault()
  }

  /** An input method whose letters are moved while it composes writes them twice, or its word over what came between. */
  #afterWord(insert: () => void): void {
    if (!this.#isComposing) insert()
    else this.#root.addEventListener('compositionend', insert, { once: true, signal: this.#listening.signal })
  }

  /** Their chips stand at once where they were pasted, whatever is typed until the files are kept. */
  #insertFiles(files: readonly File[]): void {
    for (const file of files) {
      const savingId = crypto.randomUUID()
      this.#insertChip(makeSavingChip(file.name, savingId), CARET_PLACE)
      this.#saving = this.#saving.then(async () => {
        this.#saved.set(savingId, await saveFile(file))
        this.#finishChips()
        this.#changed()
      })
    }
  }

  #finishChips(root: ParentNode = this.#root): void {
    for (const chip of root.querySelectorAll<HTMLElement>('[data-saving]')) {
      const savingId = chip.dataset.saving ?? ''
      if (!this.#saved.has(savingId)) continue
      const image = this.#saved.get(savingId)
      if (image) finishSavingChip(chip, image, this.#makeImageChip)
      else chip.remove()
    }
  }

  #onClick(event: MouseEvent): void {
    const button = chipPart(event.target, '.token button')
    const pasted = chipPart(event.target, '[data-paste-text]')
    if (button) {
      button.closest('.token')?.remove()
      this.#changed('other')
    } else if (pasted) this.#options.onOpenPaste?.(pasted.dataset.pasteText ?? '')
  }
}

function isChip(node: Node | undefined): boolean {
  return node instanceof HTMLElement
}

function chipPart(target: EventTarget | null, selector: string): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>(selector) : null
}
