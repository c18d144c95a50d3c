import { shorten, type TaskImageRef, type TaskQuote } from '@kelvaron/shared'
import { fileKindOf, splitStoredName } from './file-kinds.ts'

/**
 * Chips stand in the editors' text as one piece. What they are is written in their data attributes, by which editors
 * and the clipboard know them again.
 */

export const IMAGE_SIGN = '🖼 '
export const QUOTE_SIGN = '↩ '

const SNIPPET_LENGTH = 24
const QUOTE_TITLE_LENGTH = 18

export function makeInlineImageChip({ name, fileUrl, filePath }: TaskImageRef): HTMLElement {
  const kind = fileKindOf(name)
  const isPicture = kind === 'image'
  const chip = makeChip(`token--${kind}`, isPicture ? '悬浮放大预览' : name)
  Object.assign(chip.dataset, { imgName: name, imgUrl: fileUrl, imgPath: filePath })
  const [stamp, ownName] = splitStoredName(name)
  const label = makePart('cut')
  const hidden = makePart('', stamp)
  hidden.hidden = true
  label.append(hidden, ownName)
  chip.append(makePart(`glyph glyph--${isPicture ? 'image' : 'text'}`, IMAGE_SIGN), label)
  return chip
}

/** All that is known of the files whose chips carry only a name. Stored names never repeat. */
const chipImageRegistry = new Map<string, TaskImageRef>()

/** A chip that says no more than the page shows: where its file lies stands in the registry. */
export function makeNamedImageChip(image: TaskImageRef): HTMLElement {
  chipImageRegistry.set(image.name, image)
  const chip = makeInlineImageChip(image)
  delete chip.dataset.imgPath
  if (fileKindOf(image.name) !== 'image') delete chip.dataset.imgUrl
  return chip
}

export function registeredImage(name: string): TaskImageRef | undefined {
  return chipImageRegistry.get(name)
}

/** Stands for a file until it is kept. */
export function makeSavingChip(name: string, savingId: string): HTMLElement {
  const chip = makeChip(`token--${fileKindOf(name)}`, '正在保存附件…')
  chip.dataset.saving = savingId
  chip.append(makePart('token__busy'), makePart('cut', name))
  return chip
}

/** The chip stays the same element, and so the caret stays behind it. */
export function finishSavingChip(
  chip: HTMLElement,
  image: TaskImageRef,
  make: (image: TaskImageRef) => HTMLElement,
): void {
  const finished = make(image)
  delete chip.dataset.saving
  Object.assign(chip.dataset, finished.dataset)
  chip.className = finished.className
  chip.title = finished.title
  chip.replaceChildren(...finished.childNodes)
}

export function makePasteChip(text: string): HTMLElement {
  const count = pasteCount(text)
  const chip = makeChip('token--paste', `已粘贴 ${count} · 点击查看全文`)
  chip.dataset.pasteText = text
  const label = makePart('cut', `已粘贴 ${count} `)
  label.append(makePart('dim', firstLineOf(text)))
  chip.append(makePart('glyph glyph--text', '📄'), label, makeRemoveButton('移除粘贴内容'))
  return chip
}

export function makeQuoteChip({ taskId, title }: TaskQuote): HTMLElement {
  const chip = makeChip('token--quote', `追问自：${title}`)
  chip.dataset.quoteId = taskId
  const label = makePart('cut', `追问：${shorten(title, QUOTE_TITLE_LENGTH)}`)
  chip.append(makePart('glyph glyph--reply', QUOTE_SIGN), label, makeRemoveButton('取消引用'))
  return chip
}

/** As people count a text: "1,200 字". */
export function pasteCount(text: string): string {
  return `${text.length.toLocaleString('zh-CN')} 字`
}

function firstLineOf(text: string): string {
  return shorten(/\S.*/.exec(text)?.[0].trim() ?? '', SNIPPET_LENGTH)
}

function makeChip(look: string, title: string): HTMLElement {
  const chip = makePart(`token token--inline ${look}`)
  chip.contentEditable = 'false'
  chip.title = title
  return chip
}

function makePart(className: string, text = ''): HTMLElement {
  const part = document.createElement('span')
  part.className = className
  part.textContent = text
  return part
}

function makeRemoveButton(title: string): HTMLElement {
  const button = document.createElement('button')
  button.type = 'button'
  button.title = title
  button.setAttribute('aria-label', title)
  button.textContent = '×'
  return button
}
