import { collapseSpace, stripControlSequences } from '@kelvaron/shared'

/** `y`, `no` and the like answer a question; they are no instruction. */
export const SHORTEST_INSTRUCTION = 4

export interface TypedLine {
  /** What stands on the line that is not finished yet. */
  readonly buffer: string
  /** The last finished line that was long enough. */
  readonly instruction?: string
}

/** Follows what the user types, key by key or pasted, and finds the instruction in it. */
export function captureLine(buffer: string, data: string): TypedLine {
  let line = buffer
  let instruction: string | undefined
  for (const unit of stripControlSequences(data).split('')) {
    if (unit === '\r') {
      const finished = collapseSpace(line)
      if (finished.length >= SHORTEST_INSTRUCTION) instruction = finished
      line = ''
    } else if (unit === '\x03') line = ''
    else if (unit === '\x7f' || unit === '\b') line = line.slice(0, -1)
    else if (unit === '\n') line += ' '
    else if (unit >= ' ') line += unit
  }
  return instruction === undefined ? { buffer: line } : { buffer: line, instruction }
}
