import type { Terminal } from '@xterm/headless'

/** What stands in the terminal now, from top to bottom. */
export function screenLines({ rows, buffer: { active } }: Terminal): string[] {
  return Array.from({ length: rows }, (_, row) => active.getLine(active.baseY + row)?.translateToString(true) ?? '')
}
