/** Where the caret stands: the child positions on the way down from the editor, and the offset in the last node. */
export interface CaretPath {
  readonly path: readonly number[]
  readonly offset: number
}

/** Nothing when text is selected or the caret is elsewhere. */
export function readCaret(root: Node): CaretPath | undefined {
  const range = rangeIn(root)
  if (!range?.collapsed) return undefined
  const path: number[] = []
  for (let node: Node = range.startContainer; node !== root; node = node.parentNode ?? root) {
    path.unshift([...(node.parentNode?.childNodes ?? [])].indexOf(node as ChildNode))
  }
  return { path, offset: range.startOffset }
}

/** Follows the path as far as it still exists. */
export function restoreCaret(root: Node, caret: CaretPath | undefined): void {
  let node = root
  for (const index of caret?.path ?? []) node = node.childNodes[index] ?? node
  const length = node instanceof Text ? node.length : node.childNodes.length
  putCaret(node, Math.min(caret?.offset ?? 0, length))
}

export function putCaret(node: Node, offset: number): void {
  getSelection()?.collapse(node, offset)
}

export function putCaretAtEnd(root: Node): void {
  putCaret(root, root.childNodes.length)
}

export function putCaretAfter(node: Node): void {
  const parent = node.parentNode
  if (parent) putCaret(parent, [...parent.childNodes].indexOf(node as ChildNode) + 1)
}

/** The selection, when all of it lies in the editor. */
export function rangeIn(root: Node): Range | undefined {
  const selection = getSelection()
  const range = selection?.rangeCount ? selection.getRangeAt(0) : undefined
  return range && root.contains(range.commonAncestorContainer) ? range : undefined
}

/** Like the Home key, which would stop behind chips that begin the line. */
export function goToStart(of: 'line' | 'document', isSelecting: boolean): void {
  const selection = getSelection()
  selection?.modify(isSelecting ? 'extend' : 'move', 'backward', `${of}boundary`)
  while (selection?.focusNode) {
    const chip = chipBefore(selection.focusNode, selection.focusOffset)
    if (!chip?.parentNode) return
    const place = [...chip.parentNode.childNodes].indexOf(chip)
    if (isSelecting) selection.extend(chip.parentNode, place)
    else selection.collapse(chip.parentNode, place)
  }
}

/** The chip that the place touches, unless a line ends between them. */
function chipBefore(node: Node, offset: number): HTMLElement | undefined {
  const isText = node instanceof Text
  if (isText && node.data.slice(0, offset).replaceAll(CARET_PLACE, '') !== '') return undefined
  let before = isText ? node.previousSibling : (node.childNodes[offset - 1] ?? null)
  while (before instanceof Text && before.data.replaceAll(CARET_PLACE, '') === '') before = before.previousSibling
  if (!(before instanceof HTMLElement && before.matches('.token'))) return undefined
  const next = document.createRange()
  next.setStart(node, offset)
  next.setEnd(node, isText ? Math.min(offset + 1, node.length) : offset)
  const { top, height } = next.getBoundingClientRect()
  return height > 0 && top >= before.getBoundingClientRect().bottom ? undefined : before
}

const BLOCKS = 'div, p, li, blockquote, pre, h1, h2, h3, h4, h5, h6, section, article'
const INLINE = 'b, strong, i, em, u, s, strike, del, ins, mark, font, span, a, code, sub, sup'

/** After formatted text was pasted: what is typed next is plain again. */
export function leaveFormatting(root: Element): void {
  const range = rangeIn(root)
  if (!range?.collapsed) return
  let outermost: Element | undefined
  for (let node: Node | null = range.startContainer; node && node !== root; node = node.parentNode) {
    if (!(node instanceof Element)) continue
    if (node.matches(BLOCKS)) break
    if (node.matches(INLINE)) outermost = node
  }
  if (!outermost) return
  const place = new Text(CARET_PLACE)
  outermost.after(place)
  putCaret(place, place.length)
}

/** A character without width, which gives the caret a place where there is no text. Never part of the content. */
export const CARET_PLACE = '\u200b'
