import xterm from '@xterm/headless'
import { expect, test } from 'vitest'
import { newestLines } from './newest-lines.ts'

const ROWS = 10
const SCROLLBACK = 5

async function screenAfter(...output: readonly string[]): Promise<string[]> {
  const terminal = new xterm.Terminal({ cols: 30, rows: ROWS, scrollback: SCROLLBACK, allowProposedApi: true })
  for (const data of output) await new Promise<void>((resolve) => terminal.write(data, resolve))
  const { active } = terminal.buffer
  return Array.from({ length: active.length }, (_, line) => active.getLine(line)!.translateToString(true))
}

const build = Array.from(
  { length: 200 },
  (_, line) => `\x1b[3${line % 8}m${'模块 '.repeat(line % 9)}\t${line}\r\n`,
).join('')

test.each([
  ['a build', '$ make\r\n', build, true],
  ['an unfinished line at its end', '$ make\r\n', `${build}Continue? [Y/n] `, true],
  ['progress that rewrites its line', '', build.replaceAll(' \t', '\r'), true],
  ['a footer that stays below the output', `\x1b[2J\x1b[10Hfooter\x1b[1;9r\x1b[H`, build, true],
  ['a footer that is drawn meanwhile', '', `\x1b[10Hfooter\x1b[1;9r\x1b[H${build}`, false],
  ['a full-screen program that ends meanwhile', '\x1b[?1049hmenu', `bye\x1b[?1049l${build}`, false],
  ['fewer lines than can be seen', 'before\r\n', build.slice(0, 300), false],
])('%s leaves the same screen', async (_name, before, output, isCut) => {
  const newest = newestLines(output, ROWS + SCROLLBACK)
  expect(newest.length < output.length).toBe(isCut)
  expect(await screenAfter(before, newest)).toEqual(await screenAfter(before, output))
})
