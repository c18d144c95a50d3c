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
  ['a limit that the agent waits for, in a tiny pane', '  ⚠ Usage limit \n  reached · limit \n  resets 3:36pm', true],
  ['a sentence about limits', '  ⚠ Usage limit of guests: 5 a day', false],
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
  [">   Press 'i' for INSERT mode.", ''],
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

test.each([
  ['History 1/12', '❯ an old message', 'an old message'],
  ['History 1/12 · ↑ 2 more lines', '  its end', 'its end'],
])('the box of Claude Code below “%s” is still one', (edge, line, text) => {
  const view = ['● Done.', `─── ${edge} ${'─'.repeat(20)}`, line, '─'.repeat(37)]
  expect(findInputBox(view)).toMatchObject({ text })
})

test.each([
  ['ten of them', Array.from({ length: 10 }, (_, line) => `  status ${line}`)],
  ['a line drawn between them', ['  Opus', `  ${'─'.repeat(20)}`, '  42%']],
  ['a frame', ['  ╭─ ~/app', '  ╰─❯ main']],
])('status lines of its user hide no box: %s', (_, status) => {
  const rule = '─'.repeat(30)
  const view = ['● Done.', '', rule, '❯ half a message', rule, ...status, '  ⏵⏵ auto mode on']
  expect(findInputBox(view)).toMatchObject({ row: 3, text: 'half a message' })
})

test('a message that begins with a number is no menu', () => {
  const rule = '─'.repeat(30)
  const box = ['❯ 1. fix the bug', '● Done.', rule, '❯ 2. and the other', rule, '  ? for shortcuts']
  expect(findInputBox(box)).toMatchObject({ row: 3, text: '2. and the other' })
  expect(hasOpenMenu(box)).toBe(false)
  expect(hasOpenMenu([...box, '             │ esc close · ↑/↓ read'])).toBe(true)
  expect(hasOpenMenu([...box, '  reverse-i-search: '])).toBe(true)
  expect(hasOpenMenu(['Which one?', '  1. Red', '❯ 2. Blue'])).toBe(true)
  expect(hasOpenMenu(['│ │ Paste your API key here │ │', '│ (Press Enter to submit, Esc to cancel) │'])).toBe(true)
  expect(
    hasOpenMenu(['› an old message', '  >_ Session status', '  ←/→ tabs · ↑/↓/j/k select · c copy all · esc close']),
  ).toBe(true)
  expect(hasOpenMenu(['My list:', '1. Red', '2. Blue'])).toBe(false)
})

test('a text that is taller than the box may show a blank line first', () => {
  const view = [
    ' ╭────── ↑ 6 more ──────╮',
    ' │ >                    │',
    ' │   the end            │',
    ' ╰──────────────────────╯',
  ]
  expect(reading.findInputBox(view, AGENT_OF.kimi.screen)).toMatchObject({ text: 'the end' })
})

test('the box of Gemini without a colour behind it stands between plain lines', () => {
  const rule = '─'.repeat(40)
  const box = (text: string) => [
    '✦ Done.',
    '',
    rule,
    ' Shift+Tab to accept edits',
    rule,
    ` >   ${text}`,
    rule,
    ' ~/app',
  ]
  const find = (text: string) => reading.findInputBox(box(text), AGENT_OF.gemini.screen)
  expect(find('Type your message or @path/to/file')).toMatchObject({ top: 1, row: 5, text: '' })
  expect(find('half a message')).toMatchObject({ text: 'half a message' })
})

test.each([
  ['claude', ['─── ↑ 4 more ──────────', '  ', '  ', '  ', '─'.repeat(23)]],
  ['gemini', ['▄'.repeat(23), ' >   ', '     ', '     ', '▀'.repeat(23)]],
] as const)('%s: a text of which only blank lines are in sight is still one', (cli, view) => {
  expect(reading.findInputBox(view, AGENT_OF[cli].screen)?.text).not.toBe('')
})

test('nor is a numbered line of it a menu, with the arrow at the edge', () => {
  const view = ['• done', ' '.repeat(20), '› 2. the pictures  ↑', '  3. the footer     ', ' '.repeat(20)]
  expect(reading.findInputBox(view, AGENT_OF.codex.screen)?.text).toMatch(/^2\. the pictures/)
  expect(reading.hasOpenMenu(view, AGENT_OF.codex.screen)).toBe(false)
})

test.each(['👧', '♀️'])('%s, left of an emoji at the edge of a shaded box, hides no box', (part) => {
  const shaded = [part.padStart(20), '› Ask Codex to do anything', ''].map((row) => row.padEnd(40))
  const view = ['• Done.', '', ...shaded, '  gpt-5 default']
  expect(reading.findInputBox(view, AGENT_OF.codex.screen)).toMatchObject({ row: 3, text: '' })
})
