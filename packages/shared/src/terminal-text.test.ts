import { expect, test } from 'vitest'
import { isTerminalAnswer, isTerminalReport, REMOTE_PROMPT, stripControlSequences } from './terminal-text.ts'

test.each([
  ['device attributes', '\x1b[?1;2c'],
  ['secondary device attributes', '\x1b[>0;276;0c'],
  ['cursor position', '\x1b[24;80R'],
  ['status', '\x1b[0n'],
  ['mode', '\x1b[?2026;2$y'],
  ['focus gained and lost', '\x1b[I\x1b[O'],
  ['mouse move', '\x1b[<35;10;4M'],
  ['old mouse report', '\x1b[M !!'],
  ['background colour', '\x1b]11;rgb:1e1e/1e1e/1e1e\x1b\\'],
  ['colour, ended by a bell', '\x1b]10;rgb:ffff/ffff/ffff\x07'],
  ['one of its other colours (view)', '\x1b]4;1;rgb:ffff/7b7b/7272\x1b\\'],
  ['terminal version', '\x1bP>|xterm.js(6.0.0)\x1b\\'],
])('%s is a report', (name, data) => {
  expect(isTerminalReport(data)).toBe(true)
  expect(isTerminalAnswer(data)).toBe(!/focus|mouse|view/.test(name))
})

test.each([
  ['nothing', ''],
  ['a letter', 'c'],
  ['Enter', '\r'],
  ['Escape', '\x1b'],
  ['an arrow key', '\x1b[A'],
  ['F3', '\x1bOR'],
  ['a key in the long form', '\x1b[97;5u'],
  ['a bracketed paste', '\x1b[200~text\x1b[201~'],
  ['a report with typing behind it', '\x1b[?1;2cls\r'],
])('%s is typing', (_name, data) => {
  expect(isTerminalReport(data)).toBe(false)
})

test.each([
  ['\x1b[1;32mgreen\x1b[0m', 'green'],
  ['\x1b]0;title\x07text', 'text'],
  ['\x1b]8;;https://example.org\x1b\\link\x1b]8;;\x1b\\', 'link'],
  ['\x1bP1$r0m\x1b\\text', 'text'],
  ['\x1b(Btext\x1b=', 'text'],
  ['\x1b[200~a\nb\x1b[201~', 'a\nb'],
  ['\x1bOAup', 'up'],
  ['text\x1b]0;cut off', 'text'],
  ['text\x1b[3', 'text3'],
  ['\x1b', ''],
])('control sequences go from %j', (text, plain) => {
  expect(stripControlSequences(text)).toBe(plain)
})

test.each([
  ['[root@web-01 ~]# ', true],
  ['Last login: today\r\ndeploy@web-01:/srv/app$ ', true],
  ['root@web-01:~# ', true],
  ["deploy@web-01's password: ", false],
  ['Password: ', false],
  ['Welcome [beta]', false],
])('%j is a remote prompt: %s', (text, expected) => {
  expect(REMOTE_PROMPT.test(text)).toBe(expected)
})
