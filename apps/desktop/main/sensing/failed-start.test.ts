import { expect, test } from 'vitest'
import { repeatsPrompt, saysNotInstalled } from './failed-start.ts'

test.each([
  ['its shell still loads', 'claude', false, false],
  ['its program is missing', 'zsh: command not found: claude\n12:04 ➜', true, false],
  ['it ended before its input box came', '➜ claude\nNo key\n➜', false, true],
  ['it loads', '➜ claude', false, false],
])('what a shell shows of an agent: %s', (_, shown, isMissing, isBack) => {
  expect([saysNotInstalled(shown), repeatsPrompt(shown)]).toEqual([isMissing, isBack])
})
