import { AGENTS } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { quickCommandsFor } from './quick-commands.ts'

test.each([
  ['claude --model opus', '', 'claude'],
  [' Codex.CMD ', '', 'codex'],
  ['"C:\\Program Files\\Gemini\\gemini.exe" -y', '', 'gemini'],
  ['opencode', 'claude', 'opencode'],
  ['aider', 'claude', undefined],
  ['', 'Kimi 前端', 'kimi'],
  ['', '前端', undefined],
])('the command "%s" in the terminal "%s" is %s', (command, name, kind) => {
  const label = AGENTS.find(({ key }) => key === kind)?.label ?? 'AI CLI'
  expect(quickCommandsFor(command, name).title).toBe(`快捷命令 · ${label}`)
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
