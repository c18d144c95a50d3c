import type { IBuffer } from '@xterm/xterm'

/** A line as it was printed, however many rows of the screen it takes. */
export interface ShownLine {
  readonly text: string
  /** How many of its characters stand before the cursor. */
  readonly cursor: number
}

type Screen = Pick<IBuffer, 'type' | 'baseY' | 'cursorX' | 'cursorY' | 'getLine'>

/** The line with the cursor, or that many rows above it. None while a program has the whole screen for itself. */
export function shownLineIn(screen: Screen, above = 0): ShownLine | undefined {
  if (screen.type === 'alternate') return undefined
  const row = screen.baseY + screen.cursorY - above
  let first = row
  while (screen.getLine(first)?.isWrapped) first--
  let text = ''
  let cursor = 0
  for (let at = first; at === first || screen.getLine(at)?.isWrapped; at++) {
    const isWrappedOn = screen.getLine(at + 1)?.isWrapped ?? false
    if (at === row) cursor = text.length + (screen.getLine(at)?.translateToString(false, 0, screen.cursorX).length ?? 0)
    text += screen.getLine(at)?.translateToString(!isWrappedOn) ?? ''
  }
  return { text, cursor }
}
