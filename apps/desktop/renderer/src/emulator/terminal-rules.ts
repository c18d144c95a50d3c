import { PASTE_END, PASTE_START } from '@kelvaron/shared'

/** What a terminal view decides without looking at the page. */

export interface CellGrid {
  readonly cols: number
  readonly rows: number
}

/** Below this width a session was made narrow for a phone. */
const PHONE_BELOW_COLS = 70
export const PHONE_GRID: CellGrid = { cols: 50, rows: 20 }

/** As many whole cells as the room holds. */
export function cellsIn(room: { width: number; height: number }, cell: { width: number; height: number }): CellGrid {
  // the width of a cell is measured over many, so it may be off by a hundredth of a pixel
  const fit = (size: number, step: number) => Math.floor(size / step + 0.02)
  return { cols: Math.max(2, fit(room.width, cell.width)), rows: Math.max(1, fit(room.height, cell.height)) }
}

/**
 * Has somebody sized this session for a phone? A pane of the grid can be as narrow; it is told apart by its own width,
 * from which the main process may stray by one column to make a stuck program draw again.
 */
export function isPhoneWidth(cols: number, ownCols: number | undefined): boolean {
  return cols < PHONE_BELOW_COLS && (ownCols === undefined || Math.abs(cols - ownCols) > 1)
}

type KeyAction = 'type' | 'copy' | 'paste' | 'new line' | 'swallow'

export type KeyPress = Pick<
  KeyboardEvent,
  'type' | 'key' | 'ctrlKey' | 'metaKey' | 'shiftKey' | 'altKey' | 'repeat'
> & {
  readonly isComposing?: boolean
}

/** What happens with a key of the terminal. The release of a key that was taken must not reach the terminal either. */
export function keyAction(press: KeyPress, hasSelection: boolean, isAgent = false): KeyAction {
  const key = press.key.toLowerCase()
  const control = (press.ctrlKey || press.metaKey) && !press.altKey
  const isPaste = (control && key === 'v') || (press.shiftKey && !control && key === 'insert')
  const isCopy = control && (key === 'insert' || (key === 'c' && (press.shiftKey || hasSelection)))
  const isNewLine = isAgent && press.shiftKey && !control && !press.altKey && key === 'enter' && !press.isComposing
  if (isNewLine) return press.type === 'keydown' ? 'new line' : 'swallow'
  if (!isPaste && !isCopy) return 'type'
  if (press.type !== 'keydown' || press.repeat) return 'swallow'
  return isPaste ? 'paste' : 'copy'
}

/** Pasted text as the terminal's program expects it. The text can't end its own bracket and go on as typing. */
export function pasteData(text: string, isBracketed: boolean): string {
  let clean = text.replace(/\r?\n/g, '\r')
  while (clean.includes(PASTE_START) || clean.includes(PASTE_END)) {
    clean = clean.replaceAll(PASTE_START, '').replaceAll(PASTE_END, '')
  }
  return isBracketed ? PASTE_START + clean + PASTE_END : clean
}

/** From the least to the most that a program can ask to hear of the mouse, with the numbers by which it asks. */
const MOUSE_MODES = ['none', 'x10', 'vt200', 'drag', 'any']
const MOUSE_REQUESTS = [undefined, 9, 1000, 1002, 1003]

/** Agents say all their modes again at the first key or press after a pause, the least first. */
export function asksForLessMouse(modes: readonly unknown[], current: string): boolean {
  const wanted = MOUSE_REQUESTS.findIndex((request) => modes.length === 1 && request === modes[0])
  return wanted >= 0 && wanted < MOUSE_MODES.indexOf(current)
}

/**
 * Does the emulator report the right or the middle button? Both paste here, and agents that hear of them paste the same
 * once more. The wheel counts from 64.
 */
export function isPastingButton(data: string): boolean {
  const button = Number(/^\x1b\[<(\d+);/.exec(data)?.[1] ?? 0)
  return button < 64 && [1, 2].includes(button % 4)
}

/**
 * The text that a program hands to the clipboard. Nothing for a question after what the clipboard holds: that is nobody's
 * business.
 */
export function copiedByProgram(data: string): string | undefined {
  const content = data.slice(data.indexOf(';') + 1)
  try {
    const bytes = Uint8Array.from(atob(content), (letter) => letter.charCodeAt(0))
    return new TextDecoder().decode(bytes) || undefined
  } catch {
    return undefined
  }
}

/** A name as it may be written into a terminal, which would obey the control characters that names can hold. */
export function plainName(name: string): string {
  return name.replace(/\p{Cc}/gu, '·')
}

const WINDOWS_STATUS: Readonly<Record<number, string>> = {
  3221225786: '被 Ctrl+C 中断',
  3221225477: '崩溃：内存访问冲突',
  3221226505: '崩溃：栈缓冲区溢出',
  3221225794: '启动失败：DLL 初始化失败',
  3221225781: '启动失败：找不到 DLL',
}

/** Windows states arrive unsigned, signed, or signed with the wrong sign. */
export function shellExitText(code: number): string {
  const unsigned = code >>> 0
  const status = WINDOWS_STATUS[unsigned] ?? WINDOWS_STATUS[2 ** 32 - unsigned]
  return `, code=${code}${status ? `（${status}）` : ''}`
}
