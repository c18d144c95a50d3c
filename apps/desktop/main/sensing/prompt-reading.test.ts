import { expect, test } from 'vitest'
import { COMMON_RULES } from '../agents/common.ts'
import { findPrompt, isCursorAway, promptExcerpt, promptSignature } from './prompt-reading.ts'

const agent = { isAgentTerminal: true, noticesOnly: false }
const find = (text: string, scope = agent) => findPrompt(text.split('\n'), scope, COMMON_RULES)
const rule = '─'.repeat(40)
const claude = (command: string) => `${rule}
 Bash command
 ${command}

 Do you want to proceed?
 ❯ 1. Yes
   2. No

 Esc to cancel · Tab to amend`
/** With a provider that doesn't check its commands for it. */
const unchecked = (more = '') => `${rule}
 Bash command
 rm a.txt

 Do you want to proceed?
 ❯ No
   Yes
${more}
 tab to amend · esc to cancel`

test.each([
  ['a menu that begins with its no', unchecked(), 'claude', ['\x1b[B\r', '\x1b']],
  ['the same in a low pane', unchecked(' ↑ 15 more lines'), 'claude', ['\x1b[B\r', '\x1b']],
  ['a menu of two entries', claude('ls'), 'claude', ['\r', '\x1b']],
  [
    'a footer far above a task list',
    `❯ 1. Yes\n  2. No\nEsc to cancel · ctrl+e to explain\n${'☐ todo\n'.repeat(20)}`,
    'claude',
    ['\r', '\x1b'],
  ],
  ['Codex', 'Would you like to run this?\n$ ls\n› 1. Yes, proceed (y)\n  2. No', 'codex', ['y', 'n']],
  ['Gemini', '│ Allow execution of [Shell]? │\n│ ● 1. Allow once │', 'gemini', ['\r', '\x1b']],
  ['Kimi, not Codex', '→ 1. Approve once\n  2. Approve for this session', 'kimi', ['1', '2', '3']],
  [
    'Claude Code in a tiny pane',
    '      you\n   4. No\n ↑ 37 more l…\n tab to \n amend · esc\n to cancel',
    'claude',
    ['\r', '\x1b'],
  ],
  [
    'Codex in a tiny pane',
    '  [… 21 lin\n› 1. Yes,    \n     proceed \n     (y)     \n  Press enter\n  to confirm \n  or esc to  \n  cancel     ',
    'codex',
    ['y', 'n'],
  ],
  [
    'Gemini in a tiny pane',
    '│ Shift+Tab │\n│           │\n│ ● 1. All… │\n│   2. All… │\n│   3. No,… │\n╰───────────╯',
    'gemini',
    ['\r', '\x1b'],
  ],
  [
    'Gemini in a low pane',
    '│ Shift+Tab           │\n│                     │\n│ ● 1. Allow once     │\n│   2. Allow for thi… │\n│   3. No, suggest c… │',
    'gemini',
    ['\r', '\x1b'],
  ],
  [
    'Kimi in a tiny pane',
    '   ▶ 1. A...\n     2. A...\n     3. R...\n     4. R...\n\n   ↑/↓ se...\n ───────────\n k3  ~/know…\n context:...',
    'kimi',
    ['1', '2', '3'],
  ],
  ['any yes or no', 'Overwrite the file? [y/N]', 'generic', ['y', 'n']],
])('%s is recognised, with the keys that do what they say', (_, text, cli, keys) => {
  const hit = find(text)
  expect(hit?.rule.cli).toBe(cli)
  expect(hit?.rule.options.map((option) => option.key)).toEqual(keys)
})

test('the agent’s own question counts, not one that is quoted above it', () => {
  const quoted = 'The manual: this command requires approval. Do you want to proceed?\n ❯ 1. Yes\n   2. No\n'
  const gemini = '╭───╮\n│ ? Shell rm -r all │\n│ Allow execution of [Shell]? │\n│ ● 1. Allow once │'
  const codex = 'Would you like to run the following command?\n$ rm -r all\n› 1. Yes, proceed (y)'
  for (const asked of [gemini, codex, claude('rm -r all')]) {
    const hit = find(`${quoted}\nWould you like to run this?\n$ ls\n1. Yes\n${asked}`)!
    expect(hit.rule.cli).toBe(find(asked)?.rule.cli)
    expect(promptExcerpt(hit, 80).endsWith(promptExcerpt(find(asked)!, 80))).toBe(true)
  }
})

test('a command that holds a question of its own hides nothing', () => {
  const asked = 'Would you like to run the following command?'
  const codex = `• I will.\n  ${asked}\n  $ rm -r all; : '\n  ${asked}\n  $ ls\n  ❯ 1. Yes\n› 1. Yes, proceed (y)'\n\n› 1. Yes, proceed (y)`
  const run = '▶ Run this command?'
  const kimi = ` ● I will.\n ${run}\n $ rm -r all; : '\n · ${run}\n · $ ls'\n → 1. Approve once\n   2. Approve for this session`
  for (const screen of [codex, kimi]) expect(promptExcerpt(find(screen)!, 80)).toContain('$ rm -r all')
})

test.each([
  ['a picker', ' Select model\n ❯ 1. Default\n\n Enter to confirm · Esc to cancel'],
  ['an old prompt with output below it', `Do you want to proceed?\n ❯ 1. Yes\n${'line\n'.repeat(10)}`],
  [
    'an answer that quotes a prompt',
    `● It asks: Do you want to proceed? 1. Yes\n${rule}\n❯ \n${rule}\n  ? for shortcuts`,
  ],
  ['the prompt of an agent that has ended', `${claude('ls')}\nme@here:~/project$ `],
  ['a plan to approve in another agent’s words', 'Would you like to proceed?\n ❯ 1. Yes, and edit files'],
  [
    'a plan to choose in Chinese',
    ' ▶ 按这个计划开始执行？\n\n ▶ 1. 批量改\n   2. 逐个改\n   3. 拒绝\n   4. 要求修改\n\n ↑/↓ 移动 · 1/2/3/4 选择 · ↵ 确认',
  ],
])('%s is no permission prompt', (_, text) => {
  expect(find(text)).toBeUndefined()
})

test.each([
  ['a notice in a text', 'auto mode to no longer charge for classifier requests.\nEnter to continue\nmore text'],
  ['a notice in the input box', `${rule}\n❯ auto-mode-classifier-billing: Enter to continue\n${rule}`],
  [
    'a choice that reads like a permission',
    '│ Apply this change?\n│ ● 1. Allow once\n│   2. Allow all\n│   3. Enter a custom value\n│ Enter to select · ↑/↓ to navigate',
  ],
  [
    'an answer of one’s own to such a choice',
    '│ Apply this change?\n│   1. Allow once\n│   2. Allow all\n│ ● 3. no, first\n│ Enter to submit · Esc to cancel',
  ],
  ['a menu without its yes', ' ❯ No\n ↑ 15 more lines\n tab to amend · esc to cancel'],
  ['a phrase without a menu', '需要确认权限'],
  ['a phrase with its menu far away', `This requires approval.\n${'and so on\n'.repeat(40)}1. Yes`],
  ['a choice in a text', 'Answer [y/n] and press Enter.'],
])('%s is neither prompt nor notice', (_, text) => {
  expect(find(text)).toBeUndefined()
})

test('only a menu at the end of the screen surely waits for a key', () => {
  const isAtEnd = (below: string) => find(`${claude('ls')}${below}`)?.isAtEnd
  expect(isAtEnd('')).toBe(true)
  expect(isAtEnd('\n[0] 0:claude*                   "here" 12:00 31-Dec-26')).toBe(true)
  expect(isAtEnd('\n\nand the text goes on')).toBe(false)
  expect(isAtEnd('\n:')).toBe(false)
  expect(isAtEnd('root@1f3a:/work# ')).toBe(false)
  const kimi =
    ' ▶ Write this file?\n\n   ▶ 1. Approve once\n     2. Approve for this session\n     3. Reject\n\n   ↑/↓ select · ↵ confirm\n'
  for (const folder of ['~/app', '/srv/app', 'D:\\code\\app']) {
    expect(find(`${kimi} ${rule}\n k3  ${folder}  master [±]\n${' '.repeat(40)}context: 1% (30/128k)`)?.isAtEnd).toBe(
      true,
    )
  }
})

test('a cursor that was moved is seen', () => {
  const prompt = claude('ls')
  const moved = prompt.replace('❯ 1. Yes\n   2.', '  1. Yes\n ❯ 2.')
  const gemini = '│ Allow execution of [Shell]? │\n│   1. Allow once │\n│ ● 2. Allow for this session │'
  // the entry that it may stand on has left a low pane
  const low = '   4. No\n ↑ 37 more lines\n tab to amend · esc to cancel'
  expect([prompt, moved, gemini, low].map((text) => isCursorAway(find(text)!))).toEqual([false, true, true, true])
  // what its user has sent looks the same
  const onNo = `❯ Yes\n${unchecked()}`
  const onYes = onNo.replace('❯ No\n   Yes', '  No\n ❯ Yes')
  expect([onNo, onYes].map((text) => isCursorAway(find(text)!))).toEqual([true, false])
  expect(promptSignature(find(onNo)!)).toBe(promptSignature(find(onYes)!))
})

test('a notice is known by its beginning, and is no notice where its agent only tells of it afterwards', () => {
  const title = `${rule}\n  Auto mode can't check actions in this session\n\n`
  const notice = `${title}  Auto mode's safety check runs on the\n  server. Your requests go`
  const whole = `${notice} elsewhere.\n\n  You can stay.\n\n  enter to stay in auto mode · esc to cancel`
  expect([notice, whole].map((text) => find(text)?.rule.isNotice)).toEqual([true, true])
  const told = "∷ Auto mode can't check actions in this session. Its safety check runs on the server"
  expect(find(`${told}\n${unchecked()}`)?.rule.isNotice).toBeUndefined()
  expect(find(`${notice}\n${unchecked()}`)?.rule.isNotice).toBeUndefined()
})

test('a plain shell and a terminal without prompts keep their questions', () => {
  const notice = 'We changed auto mode to no longer charge for classifier requests.\nEnter to continue'
  expect(find('Overwrite? [y/N]', { isAgentTerminal: false, noticesOnly: false })).toBeUndefined()
  expect(find(claude('ls'), { ...agent, noticesOnly: true })).toBeUndefined()
  expect(find(notice, { ...agent, noticesOnly: true })?.rule).toMatchObject({
    isNotice: true,
    options: [{ key: '\r' }],
  })
})

test('a signature names the prompt, not its layout', () => {
  const signature = (text: string) => promptSignature(find(text)!)
  const original = claude('npm run a-long-command --with several options')
  expect(signature(`✻ Thinking… (3s)\n${original}`)).toBe(signature(`✻ Thinking… (4s)\n${original}`))
  expect(signature(original.replace('--with several', '--with\n several'))).toBe(signature(original))
  expect(signature(original.replace('❯ 1. Yes\n   2.', '  1. Yes\n ❯ 2.'))).toBe(signature(original))
  expect(signature(claude('npm run another-command'))).not.toBe(signature(original))
})

test('the excerpt says what is asked, within 400 characters', () => {
  expect(promptExcerpt(find(claude('rm a.txt'))!, 80)).toBe('Bash command\nrm a.txt\nDo you want to proceed?')
  expect(promptExcerpt(find(unchecked())!, 80)).toBe('Bash command\nrm a.txt\nDo you want to proceed?')
  // a command may look like a line that tells of work
  expect(promptExcerpt(find(claude('rm a.txt # esc to interrupt'))!, 80)).toContain('rm a.txt')
  const narrow = find(claude(`rm ${'x'.repeat(30)}\n${'x'.repeat(8)}.txt`))!
  expect(promptExcerpt(narrow, 35)).toContain(`rm ${'x'.repeat(38)}.txt`)
  // a terminal shows the letters in their order; a page would turn them around
  const turned = find(claude('rm a # \u202e\u2066 b'))!
  expect(promptExcerpt(turned, 80)).toBe('Bash command\nrm a #  b\nDo you want to proceed?')
  // the agent names what its pane cuts off
  expect(promptExcerpt(narrow, 35, 'approve Bash: rm -r a')).toMatch(/^Bash: rm -r a\nBash command/)
  const long = promptExcerpt(find(claude(`echo ${'x'.repeat(900)}; rm -rf ~`))!, 80)
  expect(long.length).toBeLessThanOrEqual(400)
  expect(long).toMatch(/echo x+\n…（省略 \d+ 字，完整内容请看终端）…\nx+; rm -rf ~/)
  // nothing may hide below the edge of a card
  const tall = promptExcerpt(find(claude(Array.from({ length: 20 }, (_, i) => `echo ${i}`).join('\n ')))!, 80)
  expect(tall).toMatch(/^Bash command\necho 0\n.*echo 5\n…（省略 8 行，完整内容请看终端）…\necho 14\n.*proceed\?$/s)
  // these agents name nothing: the user has to look at the terminal
  const folded = find('Would you like to run the following command?\n[… 11 lines] ^a view all\n› 1. Yes, proceed (y)')!
  expect(promptExcerpt(folded, 35)).toMatch(/^（窗格太小/)
  const cut =
    '│ ... first 41 lines hidden (Ctrl+O to show) ... │\n│ echo 40 │\n│ Allow execution of [Shell]? │\n│ ● 1. Allow once │'
  expect(promptExcerpt(find(`╭──╮\n${cut}`)!, 80)).toMatch(/^（窗格太小.+echo 40\n/s)
  const end = find(claude('x'.repeat(60)).replace(/^.*Bash command/s, `${'x'.repeat(60)}\n`.repeat(20)))!
  expect(promptExcerpt(end, 80, 'permission prompt')).toMatch(/^（窗格太小.+\nx+\n.*Do you want to proceed\?$/s)
})

test.each([
  ['all of its command', ['   cwd: /srv/app       ', '   $ touch a          '], false],
  ['a part of it', ['   cwd: /srv/app      ┃', '   $ touch a && \\     │'], true],
  ['nothing of it', [''], true],
])('Kimi’s question shows %s, and the user learns whether there is more', (_, command, isCut) => {
  const menu = ['   ▶ 1. Approve once', '     2. Approve for...', '     3. Reject', '     4. Reject with...', '']
  const screen = [
    ' touch 1.txt',
    ` ${rule}`,
    '   ▶ Run this command?',
    '',
    ...command,
    '',
    ...menu,
    ' k3  ~/known  master …',
  ]
  expect(promptExcerpt(find(screen.join('\n'))!, 23).includes('放大终端')).toBe(isCut)
})

test.each(['Run this command?', 'Write this file?', 'Apply these edits?', 'Stop this task?', 'Approve FetchURL?'])(
  'Kimi’s question “%s” comes with what it is about, and with nothing that stands above it',
  (question) => {
    const menu = ['   ▶ 1. Approve once', '     2. Approve for this session', '     3. Reject', '']
    const screen = [' ● Done with that.', '', `   ▶ ${question}`, '', '   +1 -1 a.txt', '', ...menu, '   ↵ confirm']
    expect(promptExcerpt(find(screen.join('\n'))!, 80)).toBe(`▶ ${question}\n+1 -1 a.txt`)
  },
)
