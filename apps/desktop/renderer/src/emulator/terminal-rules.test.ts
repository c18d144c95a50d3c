import { expect, test } from 'vitest'
import {
  cellsIn,
  copiedByProgram,
  isPastingButton,
  isPhoneWidth,
  type KeyPress,
  keyAction,
  pasteData,
  plainName,
  shellExitText,
} from './terminal-rules.ts'

function press(keys: string, rest: Partial<KeyPress> = {}): KeyPress {
  const names = keys.split('+')
  return {
    type: 'keydown',
    key: names.at(-1) ?? '',
    ctrlKey: names.includes('Ctrl'),
    metaKey: names.includes('Cmd'),
    shiftKey: names.includes('Shift'),
    altKey: names.includes('Alt'),
    repeat: false,
    ...rest,
  }
}

test.each([
  ['Ctrl+c', {}, false, 'type'],
  ['Ctrl+c', {}, true, 'copy'],
  ['Ctrl+Shift+C', {}, false, 'copy'],
  ['Ctrl+Insert', {}, true, 'copy'],
  ['Ctrl+v', {}, false, 'paste'],
  ['Cmd+v', {}, false, 'paste'],
  ['Shift+Insert', {}, false, 'paste'],
  ['Ctrl+v', { repeat: true }, false, 'swallow'],
  ['Ctrl+v', { type: 'keyup' }, false, 'swallow'],
  // AltGr writes a letter on many keyboards
  ['Ctrl+Alt+v', {}, false, 'type'],
  ['v', {}, true, 'type'],
])('%s %o with selection %o: %s', (keys, rest, hasSelection, action) => {
  expect(keyAction(press(keys, rest), hasSelection)).toBe(action)
})

test.each([
  ['Shift+Enter', {}, true, 'new line'],
  // its release, or the agent would get a return behind it
  ['Shift+Enter', { type: 'keypress' }, true, 'swallow'],
  ['Shift+Enter', { isComposing: true }, true, 'type'],
  ['Enter', {}, true, 'type'],
  ['Shift+Enter', {}, false, 'type'],
])('%s %o in an agent %o: %s', (keys, rest, isAgent, action) => {
  expect(keyAction(press(keys, rest), false, isAgent)).toBe(action)
})

test.each([
  ['c;5L+u5aSNIGxvZ2lu', '修复 login'],
  [';b2s=', 'ok'],
  ['c;?', undefined],
  ['c;', undefined],
])('what a program copies: %s is %s', (data, text) => expect(copiedByProgram(data)).toBe(text))

test('a name is written, not obeyed', () => {
  expect(plainName('天气\x1b[6n\x9b2J\r\n服务')).toBe('天气·[6n·2J··服务')
})

test('pasted text cannot leave its bracket', () => {
  expect(pasteData('a\r\nb\nc', false)).toBe('a\rb\rc')
  expect(pasteData('x\x1b[201~\rrm -rf .\r', true)).toBe('\x1b[200~x\rrm -rf .\r\x1b[201~')
  expect(pasteData('\x1b[20\x1b[201~1~y', true)).toBe('\x1b[200~y\x1b[201~')
})

test.each([
  ['a phone narrows a wide pane', 50, 150, true],
  ['a narrow pane of the grid is made to draw again', 46, 45, false],
  ['nobody has seen the pane yet', 50, undefined, true],
  ['another wide window', 100, 150, false],
])('phone width: %s', (_case, cols, ownCols, expected) => expect(isPhoneWidth(cols, ownCols)).toBe(expected))

test('only whole cells fit', () => {
  expect(cellsIn({ width: 1171.9, height: 616 }, { width: 7.8, height: 18 })).toEqual({ cols: 150, rows: 34 })
})

test.each([
  [1, ', code=1'],
  [-1073741510, ', code=-1073741510（被 Ctrl+C 中断）'],
  [3221225477, ', code=3221225477（崩溃：内存访问冲突）'],
  [1073741510, ', code=1073741510（被 Ctrl+C 中断）'],
])('exit code %i', (code, text) => expect(shellExitText(code)).toBe(text))

test.each([
  ['the left button', '\x1b[<0;5;5M', false],
  ['the middle one', '\x1b[<1;5;5M', true],
  ['the right one, let go', '\x1b[<2;5;5m', true],
  ['the right one with Ctrl, moved', '\x1b[<50;5;5M', true],
  ['a move without any', '\x1b[<35;5;5M', false],
  ['the wheel downwards', '\x1b[<65;5;5M', false],
  ['a typed letter', '1', false],
])('a program does not hear of buttons that paste: %s', (_button, data, isPasting) => {
  expect(isPastingButton(data)).toBe(isPasting)
})
