import {
  either,
  filledName,
  filledText,
  listOf,
  only,
  otherwise,
  type ReadBy,
  record,
  type TaskContentPart,
  type TaskImageRef,
  type TaskInput,
  taskImageRef,
  taskQuote,
  text,
  titleFromText,
} from '@kelvaron/shared'

/** One piece of what stands in an editor, as it is stored and as it travels through the clipboard. */
export const composeSegment = either('t', [
  record({ t: only('text'), s: text }),
  /** A long pasted text, folded into one chip. */
  record({ t: only('paste'), s: text }),
  record({ t: only('img'), name: filledName }),
  record({ t: only('quote'), id: filledText }),
])
export type ComposeSegment = ReadBy<typeof composeSegment>

/** Segments name their pictures and quotes; the records themselves stand beside them, each once. */
export const composeContent = record({
  segs: listOf(composeSegment),
  images: otherwise(listOf(taskImageRef), []),
  quotes: otherwise(listOf(taskQuote), []),
})
export type ComposeContent = ReadBy<typeof composeContent>

/** What the engine keeps of a task's text. */
export interface RichTaskContent {
  readonly text: string
  readonly images: readonly TaskImageRef[]
  readonly parts: readonly TaskContentPart[]
}

export const NO_CONTENT: ComposeContent = { segs: [], images: [], quotes: [] }

/** Chips of pictures and quotes have no text of their own. */
export function textOf(segs: readonly ComposeSegment[]): string {
  return segs.map((seg, at) => textOfSegment(seg, segs[at - 1], segs[at + 1])).join('')
}

/** A pasted text stands on lines of its own, as its chip stands apart from the words around it. */
function textOfSegment(seg: ComposeSegment, before?: ComposeSegment, after?: ComposeSegment): string {
  if (seg.t === 'text') return seg.s
  if (seg.t !== 'paste') return ''
  const isOpenBefore = before !== undefined && before.t !== 'paste' && !(before.t === 'text' && before.s.endsWith('\n'))
  const isOpenAfter =
    after !== undefined &&
    after.t !== 'quote' &&
    !seg.s.endsWith('\n') &&
    !(after.t === 'text' && after.s.startsWith('\n'))
  return `${isOpenBefore ? '\n' : ''}${seg.s}${isOpenAfter ? '\n' : ''}`
}

export function richContentOf({ segs, images }: ComposeContent): RichTaskContent {
  const parts = segs.flatMap((seg, at): TaskContentPart[] => {
    if (seg.t === 'quote') return []
    if (seg.t !== 'img') return [{ kind: 'text', text: textOfSegment(seg, segs[at - 1], segs[at + 1]) }]
    const image = images.find(({ name }) => name === seg.name)
    return image ? [{ kind: 'img', ...image }] : []
  })
  return {
    text: textOf(segs),
    images: parts.flatMap((part) =>
      part.kind === 'img' ? [{ name: part.name, fileUrl: part.fileUrl, filePath: part.filePath }] : [],
    ),
    parts,
  }
}

/** The way back, for a task that is edited again. Tasks of early versions have no parts: pictures follow the text. */
export function contentOfRich({ text, images, parts }: RichTaskContent): ComposeContent {
  const shown: readonly TaskContentPart[] =
    parts.length > 0 ? parts : [{ kind: 'text', text }, ...images.map((image) => ({ kind: 'img' as const, ...image }))]
  return {
    segs: shown.map((part) => (part.kind === 'img' ? { t: 'img', name: part.name } : { t: 'text', s: part.text })),
    images: uniqueBy([...images, ...shown.flatMap((part) => (part.kind === 'img' ? part : []))], ({ name }) => name),
    quotes: [],
  }
}

export function canSend({ segs, images }: ComposeContent): boolean {
  return images.length > 0 || textOf(segs).trim() !== ''
}

export function taskInputOf(content: ComposeContent): TaskInput {
  const { text, images, parts } = richContentOf(content)
  const detail = text.trim()
  const title = titleFromText(detail, images.length > 0)
  const quote = content.quotes[0]
  return { title, detail, images, parts, ...(quote && { quote }) }
}

/** They take no words. Who writes some behind them has a task for a page, a button or an address of that name. */
const WORDLESS_COMMAND = /^\/(?:clear|new|reset|login|logout|exit|quit|help|status|settings)\s/

/** One line such as `/model opus`: an order to the agent's own program, not a task. */
export function slashCommandOf({ segs, images, quotes }: ComposeContent): string | undefined {
  const text = textOf(segs).trim()
  const isCommand = images.length === 0 && quotes.length === 0 && /^[/?][\w:.-]*(?:\s.*)?$/.test(text)
  return isCommand && !text.includes('\n') && !WORDLESS_COMMAND.test(text) ? text : undefined
}

/** One after the other, on lines of their own. A task follows up one other task at most: the later quote stays. */
export function joinContents(first: ComposeContent, second: ComposeContent): ComposeContent {
  if (second.segs.length === 0) return first
  if (first.segs.length === 0) return second
  const isRequoted = second.quotes.length > 0
  return {
    segs: [...first.segs.filter(({ t }) => !(isRequoted && t === 'quote')), { t: 'text', s: '\n' }, ...second.segs],
    images: uniqueBy([...first.images, ...second.images], ({ name }) => name),
    quotes: isRequoted ? second.quotes : first.quotes,
  }
}

/** The first of each key stays. */
export function uniqueBy<Item>(items: readonly Item[], keyOf: (item: Item) => string): Item[] {
  return items.filter((item, index) => items.findIndex((other) => keyOf(other) === keyOf(item)) === index)
}
