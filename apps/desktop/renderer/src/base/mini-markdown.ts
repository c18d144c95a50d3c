/**
 * What agents write, as markup: the little of Markdown that they use in results. The text is escaped before anything
 * else, so only the elements made here take effect.
 */

const FENCE = /^\s*```/
const HEADING = /^(#{1,4})\s+(.+)$/
const BULLET = /^\s*[-*•]\s+(.+)$/
const NUMBERED = /^\s*(\d+)[.、)]\s+(.+)$/

export function renderMiniMarkdown(text: string): string {
  const lines = text.replace(/\r\n?/g, '\n').split('\n')
  const pieces: string[] = []
  let list: { tag: 'ul' | 'ol'; items: string[] } | undefined
  let code: string[] | undefined

  const endList = () => {
    if (list) pieces.push(`<${list.tag} class="md-list">${list.items.join('')}</${list.tag}>`)
    list = undefined
  }
  const addItem = (tag: 'ul' | 'ol', item: string, number = '') => {
    if (list?.tag !== tag) endList()
    list ??= { tag, items: [] }
    list.items.push(`<li${number && ` value="${number}"`}>${inline(item)}</li>`)
  }
  const endCode = () => {
    if (code) pieces.push(`<pre class="md-code">${escapeMarkup(code.join('\n'))}</pre>`)
    code = undefined
  }

  for (let at = 0; at < lines.length; at++) {
    const line = lines[at] ?? ''
    if (FENCE.test(line)) {
      if (code) endCode()
      else {
        endList()
        code = []
      }
      continue
    }
    if (code) {
      code.push(line)
      continue
    }
    const table = readTable(lines, at)
    if (table) {
      endList()
      pieces.push(table.markup)
      at = table.lastLine
      continue
    }
    const bullet = BULLET.exec(line)?.[1]
    const numbered = NUMBERED.exec(line)
    if (bullet !== undefined) addItem('ul', bullet)
    // The number as it was written: a list goes on behind the code or the paragraph that interrupts it.
    else if (numbered?.[2]) addItem('ol', numbered[2], numbered[1])
    else {
      endList()
      if (line.trim()) pieces.push(renderBlock(line))
    }
  }
  if (code?.length) endCode()
  endList()
  return pieces.join('\n')
}

function renderBlock(line: string): string {
  const heading = HEADING.exec(line)
  if (heading?.[1] && heading[2]) {
    const tag = `h${heading[1].length + 1}`
    return `<${tag} class="md-h">${inline(heading[2])}</${tag}>`
  }
  if (line.startsWith('>')) return `<blockquote class="md-quote">${inline(line.replace(/^> ?/, ''))}</blockquote>`
  return `<p class="md-p">${inline(line)}</p>`
}

/** Also safe inside a quoted attribute. */
export function escapeMarkup(text: string): string {
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;')
}

/** Stands for a piece of code while the text around it is read. */
const CODE_PLACE = '\u0000'

/** A `<` in an address can only come from the emphasis made before: such an address is broken and stays text. */
const LINK = /\[([^\]]+)\]\((https?:\/\/[^\s)<\u0000]+)\)/g

/** Emphasis lies around words. Other asterisks belong to the text: `a*b*c`, `*.ts`, `2 * 3 * 4`. */
const WORD = String.raw`(?=[\p{L}\p{N}\p{Ps}\p{Pi}&\[${CODE_PLACE}])`
const EMPHASIS = new RegExp(String.raw`(?<![\w*])\*${WORD}([^*]*[^*\s])\*(?![\w*])`, 'gu')
/** What agents stress often begins with a sign: `**✅ done**`, `**.env**`. Behind a slash, a path may go on. */
const STRONG = new RegExp(String.raw`(?<![\w*])\*\*(?:${WORD}|(?<!/\*\*)(?!\s))([^*]*[^*\s])\*\*(?!\*)`, 'gu')

function inline(text: string): string {
  const codes: string[] = []
  return escapeMarkup(text.replaceAll(CODE_PLACE, ''))
    .replace(/`([^`]+)`/g, (_, code) => {
      codes.push(code)
      return CODE_PLACE
    })
    .replace(STRONG, '<strong>$1</strong>')
    .replace(EMPHASIS, '<em>$1</em>')
    .replace(LINK, '<a href="$2" target="_blank" rel="noreferrer">$1</a>')
    .replaceAll(CODE_PLACE, () => `<code class="md-inline-code">${codes.shift()}</code>`)
}

/** The table whose header is this line; nothing when the next line does not underline just as many columns. */
function readTable(lines: readonly string[], at: number): { markup: string; lastLine: number } | undefined {
  const line = lines[at] ?? ''
  if (!line.includes('|')) return undefined
  const header = splitCells(line)
  const alignments = readSeparator(lines[at + 1])
  if (alignments?.length !== header.length) return undefined

  const rows: string[][] = []
  let lastLine = at + 1
  for (const next of lines.slice(at + 2)) {
    if (!next.trim() || FENCE.test(next)) break
    const cells = splitCells(next)
    if (header.length > 1 && cells.length < 2) break
    rows.push(cells)
    lastLine += 1
  }
  const renderRow = (tag: 'th' | 'td', cells: readonly string[]) => {
    const columns = alignments.map((align, column) => {
      const style = align ? ` style="text-align:${align}"` : ''
      return `<${tag}${style}>${inline(cells[column] ?? '')}</${tag}>`
    })
    return `<tr>${columns.join('')}</tr>`
  }
  const head = `<thead>${renderRow('th', header)}</thead>`
  const body = `<tbody>${rows.map((cells) => renderRow('td', cells)).join('')}</tbody>`
  return { markup: `<div class="md-table-wrap"><table class="md-table">${head}${body}</table></div>`, lastLine }
}

function readSeparator(line: string | undefined): ('center' | 'right' | '')[] | undefined {
  const cells = splitCells(line ?? '')
  if (!cells.every((cell) => /^:?-+:?$/.test(cell))) return undefined
  return cells.map((cell) => (cell.endsWith(':') ? (cell.startsWith(':') ? 'center' : 'right') : ''))
}

/** A `|` inside inline code or behind a backslash is a letter like any other. */
function splitCells(line: string): string[] {
  const row = line
    .trim()
    .replace(/^\|/, '')
    .replace(/(?<!\\)\|$/, '')
  const cells = ['']
  for (const [token] of row.matchAll(/\\\||`[^`]*`|./gs)) {
    if (token === '|') cells.push('')
    else cells[cells.length - 1] += token === '\\|' ? '|' : token
  }
  return cells.map((cell) => cell.trim())
}
