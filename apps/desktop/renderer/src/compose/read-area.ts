import type { TaskImageRef, TaskQuote } from '@kelvaron/shared'
import { type ComposeContent, type ComposeSegment, uniqueBy } from './segments.ts'

const BLOCKS = 'div, p, li, blockquote, pre, h1, h2, h3, h4, h5, h6, section, article, tr'

/**
 * Reads what stands in an editor, or in a piece of clipboard HTML, in order. Blocks begin and end on lines of their own;
 * other formatting counts for nothing. `quoteOf` finds the record of a quote chip; a chip without one is left out.
 */
export function readArea(
  root: Node,
  quoteOf: (chip: HTMLElement, id: string) => TaskQuote | undefined,
): ComposeContent {
  const segs: ComposeSegment[] = []
  const images: TaskImageRef[] = []
  const quotes: TaskQuote[] = []
  let atLineStart = true

  const add = (seg: ComposeSegment) => {
    segs.push(seg)
    atLineStart = seg.t === 'text' && seg.s.endsWith('\n')
  }
  const endLine = () => {
    if (!atLineStart) add({ t: 'text', s: '\n' })
  }
  const readChip = (element: HTMLElement): boolean => {
    const { imgName, imgUrl = '', imgPath = '', pasteText, quoteId, saving } = element.dataset
    if (saving) return true
    if (imgName) {
      add({ t: 'img', name: imgName })
      images.push({ name: imgName, fileUrl: imgUrl, filePath: imgPath })
    } else if (pasteText !== undefined) {
      add({ t: 'paste', s: pasteText })
    } else if (quoteId) {
      const quote = quoteOf(element, quoteId)
      if (quote) {
        add({ t: 'quote', id: quoteId })
        quotes.push(quote)
      }
    } else return false
    return true
  }
  const read = (node: Node) => {
    if (node instanceof Text) {
      const text = node.data.replace(/[\u200b\ufeff]/g, '')
      if (text) add({ t: 'text', s: text })
      return
    }
    if (node instanceof HTMLElement) {
      if (readChip(node)) return
      if (node.matches('br')) return add({ t: 'text', s: '\n' })
    }
    if (node instanceof HTMLTableCellElement && node.previousElementSibling) add({ t: 'text', s: '\t' })
    const isBlock = node !== root && node instanceof Element && node.matches(BLOCKS)
    if (isBlock) endLine()
    node.childNodes.forEach(read)
    if (isBlock) endLine()
  }
  read(root)
  return {
    segs,
    images: uniqueBy(images, ({ name }) => name),
    quotes: uniqueBy(quotes, ({ taskId }) => taskId),
  }
}
