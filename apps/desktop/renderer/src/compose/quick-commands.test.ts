import { expect, test } from 'vitest'
import { cliKindOf, quickCommandsFor } from './quick-commands.ts'

test.each([
  ['claude --model opus', '', 'claude'],
  [' Codex.CMD ', '', 'codex'],
  ['"C:\\Program Files\\Gemini\\gemini.exe" -y', '', 'gemini'],
  ['opencode', 'claude', 'opencode'],
  ['aider', 'claude', 'generic'],
  ['', 'Kimi 前端', 'kimi'],
  ['', '前端', undefined],
])('the command "%s" in the terminal "%s" is %s', (command, name, kind) => {
  expect(cliKindOf(command, name)).toBe(kind)
})

test('an unknown agent gets what most of them understand', () => {
  expect(quickCommandsFor('', '前端')).toEqual({
    title: '快捷命令 · AI CLI',
    items: [
      { cmd: '/help', desc: '帮助' },
      { cmd: '/quit', desc: '退出' },
    ],
  })
})
