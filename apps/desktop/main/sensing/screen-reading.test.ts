import { expect, test } from 'vitest'
import { AGENT_OF } from '../agents/agents.ts'
import { COMMON_RULES } from '../agents/common.ts'
import * as reading from './screen-reading.ts'

const { isBareShell } = reading
const findInputBox = (view: string[]) => reading.findInputBox(view, COMMON_RULES)
const hasOpenMenu = (view: string[]) => reading.hasOpenMenu(view, COMMON_RULES)
const bottomUp = (text: string) => text.split('\n').reverse()
const lines = (count: number) => Array.from({ length: count }, (_, i) => `line ${i}`).join('\n')

test.each([
  ['a spinner nine lines up', `✻ Thinking…\n${lines(8)}`, true],
  ['a spinner that counts', '  ⠹ Working for 4s · Tip: /goal', true],
  ['a sign that comes', ' ● Compacting context… · Tip: /goal', true],
  ['and goes', '   Compacting context… · Tip: /goal', true],
  ['a context that was made shorter', ' ● Compaction complete (20349 → 896 tokens)', false],
  ['a finished turn', '✻ Baked for 3s · done', false],
  ['a footer seven lines up', `esc to interrupt\n${lines(6)}`, true],
  ['a footer eleven lines up', `esc to interrupt\n${lines(10)}`, false],
  ['a spinner in a frame', `╭───╮\n│ ⠋ Waiting for authentication... │\n╰───╯`, true],
  ['background shells in a footer', 'auto mode on · 2 shells', true],
  ['a sentence about shells', 'I ran 2 shells for you', false],
  ['a bullet with an ellipsis', '• Loading… please wait', false],
])('%s: busy is %s', (_, text, expected) => {
  expect(reading.hasBusyHint(bottomUp(text), COMMON_RULES)).toBe(expected)
})

test.each([
  ['PS C:\\Users\\me>', true],
  ['C:\\work>', true],
  ['me@here:~/project$ ', true],
  ['root@here:/#', true],
  ['me@here:~/project$ claude', false],
  ['>', false],
])('%s: a bare shell is %s', (line, expected) => {
  expect(isBareShell([line])).toBe(expected)
})

test.each([
  ['>   Type your message or @path/to/file', ''],
  ['>   Type your message or|  @path/to/file', ''],
  ['>   Type your|  message or|  @path/to/file', ''],
  ['› Ask Codex to do|  anything', ''],
  ['>   Type your message|  to the user', 'Type your message'],
])('%s: the box holds "%s"', (box, text) => {
  const view = ['─'.repeat(20), ...box.split('|'), '─'.repeat(20), '  status']
  expect(findInputBox(view)).toMatchObject({ text })
})

test.each([
  ['Ask Codex to do anything', ''],
  ['half a message', 'half a message'],
])('a shaded box below a shaded message holds "%s"', (shown, text) => {
  const shaded = (...rows: string[]) => ['', ...rows, ''].map((row) => row.padEnd(40))
  const sent = [...shaded('› an old message'), '', '• Done.', '']
  expect(findInputBox([...sent, ...shaded(`› ${shown}`), '  gpt-5 default'])).toMatchObject({ row: 7, text })
  const dialog = shaded('  Trust this folder?', '', '› 1. Trust', '', '  enter continue')
  expect(findInputBox([...sent, ...dialog])).toBeUndefined()
  const locked = [
    ...sent,
    '  🔒   This conversation is open in another app',
    '   r retry   f fork   ←/esc command center',
  ]
  expect(findInputBox(locked)).toBeUndefined()
  expect(hasOpenMenu(locked)).toBe(true)
})

test.each([
  ['claude', ['─'.repeat(30), '!  ', '─'.repeat(30), '  ! for shell mode']],
  ['codex', ['─'.repeat(30), '! ls', '─'.repeat(30), '  gpt-5 default']],
  ['gemini', ['▄'.repeat(30), ' !   Type your shell command', '▀'.repeat(30), ' ~/app']],
  ['kimi', [` ╭ ! shell mode ${'─'.repeat(20)}╮`, ` │ !${' '.repeat(32)}│`, ` ╰${'─'.repeat(34)}╯`, ' k3  ~/app']],
] as const)('%s: a line for the shell is no empty box', (cli, view) => {
  expect(reading.findInputBox(view, AGENT_OF[cli].screen)?.text).toMatch(/^!/)
})

test('the box of Claude Code that shows an old message is still one', () => {
  const view = ['● Done.', `─── History 1/12 ${'─'.repeat(20)}`, '❯ an old message', '─'.repeat(37)]
  expect(findInputBox(view)).toMatchObject({ text: 'an old message' })
})

test('a message that begins with a number is no menu', () => {
  const rule = '─'.repeat(30)
  const box = ['❯ 1. fix the bug', '● Done.', rule, '❯ 2. and the other', rule, '  ? for shortcuts']
  expect(findInputBox(box)).toMatchObject({ row: 3, text: '2. and the other' })
  expect(hasOpenMenu(box)).toBe(false)
  expect(hasOpenMenu([...box, '             │ esc close · ↑/↓ read'])).toBe(true)
  expect(hasOpenMenu(['Which one?', '  1. Red', '❯ 2. Blue'])).toBe(true)
  expect(hasOpenMenu(['│ │ Paste your API key here │ │', '│ (Press Enter to submit, Esc to cancel) │'])).toBe(true)
  expect(
    hasOpenMenu(['› an old message', '  >_ Session status', '  ←/→ tabs · ↑/↓/j/k select · c copy all · esc close']),
  ).toBe(true)
  expect(hasOpenMenu(['My list:', '1. Red', '2. Blue'])).toBe(false)
})
