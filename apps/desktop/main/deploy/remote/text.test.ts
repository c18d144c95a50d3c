import { expect, test } from 'vitest'
import { endOfCommand, lastLines } from './text.ts'

test('the end of an output is quoted without colours, blank lines and endless lines', () => {
  const output = `old\r\n\x1b[31mred\x1b[0m\r\n\r\n 45%\r 100% \r\n${'x'.repeat(600)}\r\n`
  expect(lastLines(output, 4)).toBe(`red\n45%\n100%\n${'x'.repeat(500)}…`)
})

test('a reason that stands above a long trace is quoted too, and a taken port explained', () => {
  const trace = [
    '    at listen (node:net:1)',
    '  errno: -98,',
    "  syscall: 'listen',",
    '  port: 80',
    '}',
    'Node.js v20',
    '',
  ]
  const output = ['throw er;', 'Error: listen EADDRINUSE: address already in use :::80', ...trace].join('\n')
  expect(endOfCommand({ note: '退出码 1', output }).split('\n')).toEqual([
    '退出码 1',
    'Error: listen EADDRINUSE: address already in use :::80',
    ...trace.slice(0, -1).map((line) => line.trim()),
    expect.stringContaining('端口被占用'),
  ])
  expect(endOfCommand({ output: 'x.KeyError: 1' })).toBe('x.KeyError: 1')
})
