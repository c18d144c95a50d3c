import { expect, test } from 'vitest'
import { lastLines, suggestMkdirFix } from './text.ts'

test('the end of an output is quoted without colours, blank lines and endless lines', () => {
  const output = `old\r\n\x1b[31mred\x1b[0m\r\n\r\n 45%\r 100% \r\n${'x'.repeat(600)}\r\n`
  expect(lastLines(output, 4)).toBe(`red\n45%\n100%\n${'x'.repeat(500)}…`)
})

test.each([
  ['cp a.jar /opt/app/lib/app.jar', 'mkdir -p /opt/app/lib && cp a.jar /opt/app/lib/app.jar'],
  ['mv dist/ bak/', 'mkdir -p bak && mv dist/ bak/'],
  ['cp a.jar b.jar', undefined],
  ['cp a.jar /b.jar', undefined],
  ['cat /opt/app/x', undefined],
  ['cp a /srv/b && rm -rf /srv/old', undefined],
])('%s after a missing folder → %s', (command, repaired) => {
  expect(suggestMkdirFix(command, 'cannot create: No such file or directory')).toBe(repaired)
})
