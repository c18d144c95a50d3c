import { expect, test } from 'vitest'
import { repeatsPrompt, saysNotInstalled } from './failed-start.ts'

test.each([
  ['its shell still loads', 'claude', false, false],
  ['its program is missing', 'zsh: command not found: claude\n12:04 ➜', true, false],
  ['Ubuntu offers one', "$ codex\nCommand 'codex' not found, did you mean:\n  command 'coder'\n$", true, true],
  ['it does so in Chinese', '$ codex\n找不到命令 “codex”，但可以通过以下软件包安装它：\n$', true, true],
  ['it ended before its input box came', '➜ claude\nNo key\n➜', false, true],
  ['it loads', '➜ claude', false, false],
])('what a shell shows of an agent: %s', (_, shown, isMissing, isBack) => {
  expect([saysNotInstalled(shown), repeatsPrompt(shown)]).toEqual([isMissing, isBack])
})
