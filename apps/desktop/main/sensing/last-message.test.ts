import { expect, test } from 'vitest'
import { claude } from '../agents/claude/claude.ts'
import { codex } from '../agents/codex/codex.ts'
import { COMMON_RULES } from '../agents/common.ts'
import { gemini } from '../agents/gemini/gemini.ts'
import { kimi } from '../agents/kimi/kimi.ts'
import { lastMessage } from './last-message.ts'
import { findInputBox } from './screen-reading.ts'

const rule = '─'.repeat(40)
const shade = (edge: string, text: string) => [edge.repeat(40), text, '▀'.repeat(40)]
const boxes = {
  claude: [`${' '.repeat(28)}◐ medium · /effort`, rule, '❯ ', rule, '  ⏵⏵ auto mode on'],
  codex: [rule, '› Ask Codex to do anything', rule, '  gpt-5 default · /project'],
  gemini: [
    `${' '.repeat(25)}? for shortcuts`,
    rule,
    ' Shift+Tab',
    ...shade('▄', ' >   Type your message or @path/to/file'),
  ],
  kimi: [` ╭${rule}╮`, ` │ >${' '.repeat(38)}│`, ` ╰${rule}╯`, ' k3  /project'],
}
const LIMIT = `${' '.repeat(20)}⚠ 5h limit: 8% left · resets at 18:20 · /status`
const agents = { claude, codex, gemini, kimi }
const asked = {
  claude: ['❯ go on', ''],
  codex: ['› go on', ''],
  gemini: shade('▄', ' > go on'),
  kimi: [' ✨ go on', ''],
}

test.each([
  [
    'claude',
    ['● Look.', '', '● Done.', '', '  1. twice', '', '✻ Baked for 3s · done 6:43 AM'],
    { text: 'Done.\n\n1. twice' },
  ],
  [
    'claude',
    ['● Look.', '  ⎿  $ rm a', '  ⎿ \u00a0Interrupted · What should Claude do instead?'],
    { wasStopped: true },
  ],
  ['claude', ['∷ Please run /login · API Error: 401 no'], { failure: 'Please run /login · API Error: 401 no' }],
  ['codex', ['• Ran ls', '  └ a', '', '• Done.', '', '  Worked for 5s • 06:42'], { text: 'Done.' }],
  ['codex', ['• I will', '', '■ Conversation interrupted - use /feedback'], { wasStopped: true }],
  ['codex', ['■ We’re currently experiencing high demand'], { failure: 'We’re currently experiencing high demand' }],
  // what is left of its user's limit stands above the box
  ['codex', ['• Shall I?', '', '  Worked for 5s • 06:42', '', LIMIT], { text: 'Shall I?' }],
  ['codex', ['• Shall I?', '', '  1 background terminal running · /ps to view · /stop to close'], { text: 'Shall I?' }],
  [
    'codex',
    ['■ You’ve hit your limit.', 'Try at 6:20 PM.', '', LIMIT],
    { failure: 'You’ve hit your limit.\nTry at 6:20 PM.' },
  ],
  ['codex', ['■ {"detail":"The model is not supported."}'], { failure: 'The model is not supported.' }],
  ['gemini', ['✦ Look.', `╭${rule}╮`, '│ ✓  Shell ls', `╰${rule}╯`, '', '✦ Done.', '  Bye.'], { text: 'Done.\nBye.' }],
  ['gemini', ['✦ Done.', '', rule, ' Shift+Tab to accept edits'], { text: 'Done.' }],
  // on a screen of its own it draws a scroll bar beside the conversation
  [
    'gemini',
    ['✦ Done.              █', '  Shall I go on?     █', `${' '.repeat(21)}▀`],
    { text: 'Done.\nShall I go on?' },
  ],
  ['gemini', ['✦ I will', '', 'ℹ Request cancelled.'], { wasStopped: true }],
  ['gemini', ['✦ I will', '', 'ℹ A potential loop was detected. The request has been halted.'], { wasStopped: true }],
  [
    'gemini',
    ['✕ [API Error: {"error":{"code":401,"message":"no key"}}]', 'ℹ This request failed. Press F12'],
    { failure: 'no key' },
  ],
  [
    'gemini',
    [
      '✕ [API Error: You have exhausted your daily quota on this model.]',
      '  Please wait and try again later. To increase your limits, switch to another /auth method',
      '',
      'ℹ This request failed. Press F12',
    ],
    { failure: 'You have exhausted your daily quota on this model.' },
  ],
  [
    'gemini',
    ['✕ The model returned an empty response with no text or thoughts.'],
    { failure: 'The model returned an empty response with no text or thoughts.' },
  ],
  // it goes on, and may say no more of it
  [
    'kimi',
    [
      ' ● I will',
      '',
      '   $ rm a · interrupted',
      '',
      '   Rejected: Running: rm a',
      '',
      ' ● Done.',
      '',
      '  Worked for 4s',
    ],
    { text: 'Done.', wasStopped: true, wasRefused: true },
  ],
  [
    'kimi',
    [' ✗ Ran a command · $ rm a', '   Rejected: Running: rm a', '', ' ● Done.', '   Bye.'],
    { text: 'Done.\nBye.', wasStopped: true, wasRefused: true },
  ],
  [
    'kimi',
    [
      ' ✗ Ran a command · $ rm a',
      '   Rejected: Running: rm a — "move it"',
      '',
      ' ● Done.',
      '   Rejected: 2 tests',
      '   Bye.',
    ],
    { text: 'Done.\nRejected: 2 tests\nBye.' },
  ],
  [
    'kimi',
    [
      ' ✗ Ran a command · $ rm a',
      '   Tool "Bash" was not run because the user rejected the approval request.',
      '',
      ' ● Ran a command · $ rm b',
      '',
      '   Rejected: Running: rm a',
      '   Approved: Running: rm b',
      '',
      ' ● Done.',
    ],
    { text: 'Done.', wasStopped: true, wasRefused: true },
  ],
  [
    'gemini',
    ['✦ I will.', '╭────╮', '│ -  Shell rm a │', '│    │', '│ ✓  Shell rm b │', '╰────╯', '✦ Done.'],
    { text: 'Done.', wasStopped: true, wasRefused: true },
  ],
  ['kimi', [' ● I will', '   Interrupted by user'], { wasStopped: true }],
  ['kimi', ['   Error: [provider.api_error] 500 {"message":"too many"}'], { failure: 'too many' }],
  // nobody is logged in
  ['kimi', ['   Error: LLM not set, send "/login" to login'], { failure: 'LLM not set, send "/login" to login' }],
] as const)('%s: its last message is read, by its own rules and by the common ones', (cli, said, expected) => {
  const screen = ['● earlier', ...asked[cli], ...said, '', ...boxes[cli]]
  for (const rules of [agents[cli].screen, COMMON_RULES]) {
    const { text, ...rest } = lastMessage(screen, rules)
    expect({ text, ...rest }).toEqual({ text, wasStopped: false, ...expected })
    const above = screen.slice(0, findInputBox(screen, rules)?.top)
    expect(lastMessage(above, rules, above.length)).toEqual({ text, ...rest })
  }
})

test('an offer below a failure doesn’t hide it', () => {
  const offer = ['  Request increase?', '', '  1. Yes (y)', '› 2. No (default) (n)', '', '  enter select · esc back']
  const screen = ['› go on', '', '■ You hit your spend cap.', '', ...offer]
  expect(lastMessage(screen, codex.screen).failure).toBe('You hit your spend cap.')
})
