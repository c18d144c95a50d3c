import { expect, test } from 'vitest'
import { endOfCommand, lastLines } from './text.ts'

test('the end of an output is quoted without colours, blank lines and endless lines', () => {
  const output = `old\r\n\x1b[31mred\x1b[0m\r\n\r\n 45%\r 100% \r\n${'x'.repeat(600)}\r\n`
  expect(lastLines(output, 4)).toBe(`red\n45%\n100%\n${'x'.repeat(500)}…`)
})

test('of a failed Maven build the reason is quoted, and not the advice that stands below each one', () => {
  const output = `[INFO] BUILD FAILURE
[ERROR] Failed to execute goal on project shop: Could not resolve dependencies: none:none:jar:1 was not found
[ERROR]
[ERROR] To see the full stack trace of the errors, re-run Maven with the -e switch.
[ERROR] Re-run Maven using the -X switch to enable full debug logging.
[ERROR]
[ERROR] For more information about the errors and possible solutions, please read the following articles:
[ERROR] [Help 1] http://cwiki.apache.org/confluence/display/MAVEN/DependencyResolutionException`
  expect(lastLines(output, 1)).toMatch(/none:none:jar:1 was not found$/)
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
  const ofOthers = `start.sh: 1: kill: Operation not permitted\n${output}`
  expect(endOfCommand({ output: ofOthers })).toContain('别的账号')
  expect(endOfCommand({ output: 'x.KeyError: 1' })).toBe('x.KeyError: 1')
})
