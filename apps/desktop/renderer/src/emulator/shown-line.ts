import type { IBuffer } from '@xterm/xterm'

/** A line as it was printed, however many rows of the screen it takes. */
export interface ShownLine {
  readonly text: string
  /** How many of its characters stand before the cursor. */
  readonly cursor: number
  /** It reaches the edge of the screen, so it may go on in the next row. */
  readonly isFull: boolean
}

type Screen = Pick<IBuffer, 'type' | 'baseY' | 'cursorX' | 'cursorY' | 'getLine'>

/** The line with the cursor, or the one above it. None while a program has the whole screen for itself. */
export function shownLineIn(screen: Screen, above: 0 | 1 = 0): ShownLine | undefined {
  if (screen.type === 'alternate') return undefined
  const last = screen.baseY + screen.cursorY - above
  let first = last
  // some shells break a long line themselves, at the very edge
  while (first > 0 && (screen.getLine(first)?.isWrapped || isFull(screen, first - 1))) first--
  let text = ''
  for (let row = first; row < last; row++) text += screen.getLine(row)?.translateToString(false) ?? ''
  const row = screen.getLine(last)
  const cursor = text.length + (row?.translateToString(false, 0, screen.cursorX).length ?? 0)
  return { text: text + (row?.translateToString(true) ?? ''), cursor, isFull: isFull(screen, last) }
}

function isFull(screen: Screen, row: number): boolean {
  const line = screen.getLine(row)
  const edge = line?.getCell(line.length - 1)
  return edge !== undefined && (edge.getChars() !== '' || edge.getWidth() === 0)
}
