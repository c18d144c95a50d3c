import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { AgentInFront, ProgramActivity, Terminal } from '../terminals/terminals.ts'
import { UNSEEN } from './program-in-front.ts'
import { ScreenWatcher } from './screen-watch.ts'

const TASK = 't_abcdefgh_1234'
const MARKER = `TASK_DONE_${TASK}`
const RULE = '─'.repeat(40)
const BOX = `${RULE}\r\n❯ \r\n${RULE}\r\n`
const BUSY = `\x1b[2J\x1b[Hworking\r\n✻ Thinking… (2s)\r\n${BOX}esc to interrupt`
const IDLE = `\x1b[2J\x1b[Hdone\r\n\r\n${BOX}? for shortcuts`
const MENU = 'Do you want to proceed?\r\n ❯ 1. Yes\r\n   2. No'
const ASKS = '\x1b[2J\x1b[HDo you want to proceed?\r\n❯ 1. Yes\r\n  2. No'

let watcher: ScreenWatcher
let hasHooks: boolean
let events: string[]
let activity: ProgramActivity | undefined
let printed: string
let inFront: AgentInFront | undefined

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  hasHooks = false
  events = []
  watcher = new ScreenWatcher({
    hasHooks: () => hasHooks,
    theme: () => 'dark',
  })
  activity = { isAtRest: true, workMs: 0 }
  printed = ''
  inFront = undefined
  showIn({
    agentInFront: () => inFront ?? (/[$#] $/.test(printed) ? 'no' : 'yes'),
    activityInFront: async () => activity,
  })
  watcher.onCliIdleStateChange((_, state) => events.push(state))
  watcher.onCliExecutionComplete(() => events.push('round'))
  watcher.onCliPermissionDetected(() => events.push('prompt'))
  watcher.setCliIdleEvents({
    onTaskDone: (_, taskId) => events.push(`done ${taskId}`),
  })
})
afterEach(() => {
  watcher.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const showIn = (terminal: Partial<Terminal>) => watcher.setTerminals({ terminal: () => ({ ...UNSEEN, ...terminal }) })
const print = (data: string) => {
  printed = data
  watcher.feed('a', data, { kind: 'cli', cols: 80, rows: 24, noticesOnly: false })
}
const wait = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000)
const isDone = () => events.some((event) => event.startsWith('done'))

const report = (fields: string) => `\x1b]7501;${fields}\x07`

test.each([
  ['Claude Code', report('state=blocked:app=claude-code:kind=question:msg='), 0],
  ['Codex', report('state=blocked:app=codex:kind=question'), 0],
  ['Gemini', '\x1b]0;✋  Action Required\x07', 0],
  ['Claude Code, for a permission,', report('state=blocked:app=claude-code:kind=permission:msg='), 1],
])('%s asks something that reads like a permission prompt', async (_, asks, prompts) => {
  print(`${IDLE}${asks}\x1b[2J\x1b[HDo you want to run the migration?\r\n❯ 1. Yes\r\n  2. No`)
  await wait(1)
  expect(events.filter((event) => event === 'prompt')).toHaveLength(prompts)
})

test('a terminal without an agent tells whether its shell waits, also where the system names no program', async () => {
  inFront = 'unknown'
  const atShell = []
  for (const data of ['PS C:\\app> ', 'ping -t relay\r\n', 'Reply from 10.0.0.1\r\n', '\r\nPS C:\\app> ']) {
    watcher.feed('plain', data, { kind: 'local', cols: 80, rows: 24, noticesOnly: false })
    await wait(1)
    atShell.push(watcher.agent('plain').isAtShell)
  }
  expect(atShell).toEqual([true, false, false, true])
})

test('an agent that was started by hand in a plain terminal can be asked like any other', async () => {
  watcher.feed('plain', ASKS, { kind: 'local', cols: 80, rows: 24, noticesOnly: false })
  await wait(1)
  expect(watcher.agent('plain')).toMatchObject({ state: 'unknown', hasPrompt: true, hasDialog: true })
})

test.each<[string, string, Partial<Terminal>, string]>([
  ['waits at its input box', IDLE, {}, 'there'],
  ['that only its user knows does so', IDLE, { agentInFront: () => 'no' }, 'there'],
  ['has ended, and its shell has a prompt of its own', `${IDLE}\r\n➜ `, { foregroundProgram: () => '-zsh' }, 'gone'],
  ['has ended where no system tells', `${IDLE}\r\nPS C:\\app> `, {}, 'gone'],
  ['sleeps behind its shell', 'me@here:~$ ', { hasSleepingAgent: () => true }, 'asleep'],
  ['has left its place to a pager', 'a\r\nb\r\n(END)', { agentInFront: () => 'no' }, 'replaced'],
])('an agent that %s', async (_, screen, terminal, presence) => {
  showIn(terminal)
  print(`\x1b[2J\x1b[H${screen}`)
  await wait(1)
  expect(watcher.agent('a').presence).toBe(presence)
})

test('what a shell’s start files print says nothing of the agent that comes after them', async () => {
  showIn({ isOpening: true })
  print('\x1b[2J\x1b[HWelcome back\r\nbash: old_tool: command not found\r\n')
  await wait(10)
  const { state, isNotInstalled } = watcher.agent('a')
  expect([state, isNotInstalled]).toEqual(['unknown', false])
  showIn({ isOpening: false })
  print(`\x1b[2J\x1b[H${IDLE}`)
  await wait(1)
  expect(watcher.agent('a').state).toBe('idle')
})

test('a question is told once, however small its pane gets, and the next one anew', async () => {
  const ids: string[] = []
  watcher.onCliPermissionDetected(({ promptId }) => ids.push(promptId))
  const asks = (command: string) => print(`\x1b[2J\x1b[H${RULE}\r\n Bash command\r\n\r\n ${command}\r\n\r\n ${MENU}`)
  asks('touch /srv/a')
  await wait(4)
  watcher.resize('a', 36, 8)
  print('\x1b[2J')
  await wait(1)
  print(`\x1b[H ${MENU}`)
  await wait(4)
  for (const [cols, command] of [
    [30, 'touch /srv/…'],
    [80, 'touch /srv/a'],
  ] as const) {
    watcher.resize('a', cols, 24)
    asks(command)
    await wait(4)
  }
  expect(ids).toHaveLength(1)
  expect(watcher.agent('a').isPromptOpen(ids[0] ?? '')).toBe(true)

  watcher.resize('a', 79, 24)
  asks('rm b')
  await wait(0.05)
  expect(watcher.agent('a').isPromptOpen(ids[0] ?? '')).toBe(false)
  await wait(4)
  expect(ids).toHaveLength(2)

  // nothing of it can be read, and only a key may have answered it
  watcher.resize('a', 12, 4)
  print('\x1b[2J\x1b[H      you\r\n   4. No')
  await wait(60)
  expect(watcher.agent('a').isPromptOpen(ids[1] ?? '')).toBe(true)
  watcher.noteUserInput('a', '\x1b[A')
  expect(watcher.agent('a').isPromptOpen(ids[1] ?? '')).toBe(true)
  expect(watcher.agent('a').isPromptCursorAway).toBe(true)
  watcher.noteUserInput('a', '\r')
  expect(watcher.agent('a').isPromptOpen(ids[1] ?? '')).toBe(false)
  await wait(1)
  watcher.resize('a', 79, 24)
  asks('rm b')
  await wait(4)
  expect(ids).toHaveLength(3)
  // a key that the agent doesn't take
  watcher.noteUserInput('a', 'x')
  await wait(1)
  watcher.resize('a', 30, 24)
  asks('rm …')
  await wait(4)
  expect(ids).toHaveLength(3)
  // after an answer also the end of a question may belong to the next one
  watcher.markCliSessionAnswered('a')
  watcher.resize('a', 36, 8)
  print(`\x1b[2J\x1b[H ${MENU}`)
  await wait(0.2)
  expect(watcher.agent('a').isPromptOpen(ids[2] ?? '')).toBe(false)
})

test.each([
  ['is cut short', '  Would you like\r\n  [… 17 lines] ^\r\n› 1. Yes, proceed\r\n     (y)\r\n  2. Yes, and'],
  ['is asked twice', '  Would you like to run it?\r\n  $ date\r\n› 1. Yes, proceed (y)\r\n  2. No'],
])('an answer to a question that %s counts for that one alone', async (_, question) => {
  const ids: string[] = []
  watcher.onCliPermissionDetected(({ promptId }) => ids.push(promptId))
  const asks = () => print(`\x1b[2J\x1b[H${question}`)
  asks()
  await wait(4)
  watcher.markCliSessionAnswered('a')
  // a busy agent draws without having read the answer
  activity = { isAtRest: false, workMs: 100 }
  await wait(60)
  asks()
  await wait(4)
  expect(ids).toHaveLength(1)
  activity = { isAtRest: true, workMs: 200 }
  await wait(4)
  expect(ids).toHaveLength(2)
  expect([0, 1].map((index) => watcher.agent('a').isPromptOpen(ids[index] ?? ''))).toEqual([false, true])
})

test('the same question once more is told only when it has stood for a moment: its agent takes no key at first', async () => {
  const told = () => events.filter((event) => event === 'prompt').length
  print(`${report('state=blocked')}${ASKS}`)
  await wait(3)
  watcher.markCliSessionAnswered('a')
  print(`${report('state=working')}${report('state=blocked')}${ASKS}`)
  await wait(0.2)
  expect(told()).toBe(1)
  await wait(0.3)
  expect(told()).toBe(2)
})

test('the next question is told although its agent never pauses beside it', async () => {
  const asked: string[] = []
  watcher.onCliPermissionDetected(({ promptText }) => asked.push(promptText))
  const asks = async (command: string) => {
    for (let frame = 0; frame < 20; frame++) {
      print(`\x1b[2J\x1b[H ${frame % 2 ? '🌒' : '🌓'}\r\n${RULE}\r\n ${command}\r\n ${MENU}`)
      await wait(0.12)
    }
  }
  for (const command of ['touch a', 'touch b']) {
    await asks(command)
    watcher.markCliSessionAnswered('a')
  }
  expect(asked).toEqual([expect.stringContaining('touch a'), expect.stringContaining('touch b')])
})

test.each<[string, ProgramActivity | undefined, number]>([
  ['has read it', { isAtRest: true, workMs: 0 }, 1],
  ['has worked enough since to have read it', { isAtRest: false, workMs: 2000 }, 1],
  ['can’t be looked at', undefined, 6],
])(
  'a prompt takes no answer while a key from the terminal is on its way, until its agent %s',
  async (_, then, seconds) => {
    const ids: string[] = []
    watcher.onCliPermissionDetected(({ promptId }) => ids.push(promptId))
    const isOpen = () => watcher.agent('a').isPromptOpen(ids.at(-1) ?? '')
    print(`\x1b[2J\x1b[H${RULE}\r\n Bash command\r\n\r\n touch a\r\n\r\n ${MENU}`)
    await wait(4)
    expect(isOpen()).toBe(true)
    activity = then && { isAtRest: false, workMs: 0 }
    watcher.noteUserInput('a', '1')
    await wait(then ? 60 : 4)
    expect(isOpen()).toBe(false)
    activity = then
    await wait(seconds)
    // what stands there now is the next one, also if it looks the same
    expect([isOpen(), ids.length]).toEqual([true, 2])
  },
)

test('a prompt that was answered in the terminal before anybody could be told of it is told to nobody', async () => {
  print(ASKS)
  await wait(0.1)
  activity = { isAtRest: false, workMs: 0 }
  watcher.noteUserInput('a', '1')
  await wait(10)
  print(IDLE)
  activity = { isAtRest: true, workMs: 0 }
  await wait(4)
  expect(events).not.toContain('prompt')
})

test('an agent that nobody is logged in to has failed, and asks nothing', async () => {
  const message = 'Not logged in · Please run /login'
  print(`${IDLE}${report(`state=blocked:app=claude-code:kind=auth:msg=${Buffer.from(message).toString('base64')}`)}`)
  await wait(1)
  expect(watcher.agent('a').hasDialog).toBe(false)
  expect(watcher.agent('a').failure).toBe(message)
})

test('an agent that has given the keyboard back is about to end, whatever its screen still shows', async () => {
  print(`\x1b[?2004h${IDLE}`)
  await wait(1)
  expect(watcher.agent('a').isLeaving).toBe(false)
  print('\x1b[?2004l')
  await wait(3)
  expect(watcher.agent('a').isLeaving).toBe(true)
})

describe('on Windows, where nobody names the program in front,', () => {
  beforeEach(() => {
    vi.stubGlobal('process', Object.create(process, { platform: { value: 'win32' } }))
    inFront = 'unknown'
  })
  afterEach(() => void vi.unstubAllGlobals())

  test('an agent that has ended is none that loads, and its box takes nothing', async () => {
    print(`\x1b[?2004h${IDLE}`)
    await wait(1)
    expect(watcher.agent('a')).toMatchObject({ hasInputBox: true, isCovered: false })
    print('\x1b[?2004l\r\nBye!\r\n~ ')
    await wait(10)
    expect(watcher.agent('a')).toMatchObject({ hasInputBox: false, isCovered: true, isGettingReady: false })
    print('dir\r\nsrc\r\n~ ')
    await wait(5)
    expect(watcher.agent('a').state).toBe('idle')
  })

  test('a program without a box that we know may be a shell', async () => {
    print('AI 1.0\r\nask> ')
    await wait(5)
    expect(watcher.agent('a')).toMatchObject({ state: 'idle', isCovered: true })
  })
})

test.each([
  [
    'Claude Code',
    `${report('state=idle:app=claude-code')}Trust this folder?\r\n❯ No, exit\r\n  Yes\r\n\r\nenter to confirm · esc to cancel`,
    'Trust this folder?',
  ],
  [
    'Claude Code, in a dialog with a title,',
    `${'─'.repeat(20)}\r\n  Text style\r\n\r\n  ❯ Dark\r\n    Light\r\n\r\nenter to confirm · esc to cancel`,
    'Text style',
  ],
  [
    'Claude Code, for the servers of a project,',
    `${'─'.repeat(20)}\r\n  2 new MCP servers found in this project\r\n\r\n  ❯ [✔] demo\r\n    [✔] other\r\n\r\n  space to select · esc to reject all`,
    '2 new MCP servers found in this project',
  ],
  [
    'Kimi, in a small pane,',
    '/home/me/app\r\n\r\n   ❯ Trust this folder\r\n     Remembered.\r\n\r\n     Don’t trust\r\n',
    '',
  ],
  [
    'Kimi that has to be brought up to date',
    'Kimi Code Upgrade Required\r\n\r\n↑↓ choose · Enter confirm\r\n\r\n❯ Install update now (9.9.9)\r\n  Skip for this run (8s)',
    '',
  ],
  [
    'Kimi that was brought up to date',
    ` ${'─'.repeat(40)}\r\n  Fullscreen mode is here\r\n  ↑↓ navigate · Enter select · Esc cancel\r\n\r\n   ❯ Switch to fullscreen\r\n     Keep regular mode\r\n ${'─'.repeat(40)}\r\n k3  ~/known`,
    'Fullscreen mode is here',
  ],
  [
    'Kimi that has found an older version',
    ` ${'─'.repeat(40)}\r\n  Migrate this data to kimi-code?\r\n\r\n   ❯ Migrate now\r\n     Ask me later\r\n\r\n  ↑/↓ move · ⏎ select · esc later\r\n`,
    'Migrate this data to kimi-code?',
  ],
  [
    'Gemini that has found agents in the project',
    '│ New Agents Discovered\r\n│ ● 1. Acknowledge and Enable\r\n│   2. Do not enable (Ask again next time)',
    'New Agents Discovered',
  ],
  [
    'Gemini, whose quota is used up,',
    '╭───╮\r\n│   │\r\n│ Usage limit reached for gemini-pro.\r\n│ /model to switch models.\r\n│   │\r\n│ ● 1. Keep trying\r\n│   2. Stop\r\n╰───╯',
    'Usage limit reached for gemini-pro.',
  ],
  [
    'Gemini that has no key yet',
    '│ Enter Gemini API Key\r\n│ ╭───╮\r\n│ (Press Enter to submit, Esc to cancel, Ctrl+C to clear stored key)',
    '',
  ],
  [
    'Kimi, above its status line in a tiny pane,',
    `     the answer Red\r\n   → [2] Blue\r\n     [3] Other\r\n\r\n   ↑↓ select  1-3 / ...\r\n ${'─'.repeat(22)}\r\n k3  ~/known  master […`,
    '',
  ],
  [
    'Codex, whose maker has a new model,',
    '  Meet GPT-6 Sol\r\n\r\n› 1. Try new model\r\n  2. Use existing model\r\n\r\n  enter/esc confirm · ^c quit',
    'Meet GPT-6 Sol',
  ],
])('%s asks at its start until somebody answers, also when it calls itself ready', async (_, screen, question) => {
  const said: (string | boolean)[] = []
  watcher.onCliAsking((_, isAsking) => said.push(isAsking))
  watcher.onCliQuestion((_, text) => said.push(text))
  print(`\x1b[2J\x1b[H${screen}`)
  await wait(4)
  expect(said).toEqual([true, question])
  print(IDLE)
  await wait(2)
  expect(said).toEqual([true, question, false])
})

test.each([
  ['an offer after the work is told', '', ['Switch to gpt-6-luna for lower credit usage?']],
  ['a panel that its user has opened is none', '/model\r', []],
])('%s', async (_, keys, questions) => {
  const said: string[] = []
  watcher.onCliQuestion((_, question) => said.push(question))
  print(BUSY)
  await wait(4)
  print(IDLE)
  await wait(4)
  if (keys) watcher.noteUserInput('a', keys)
  print(
    '\x1b[2J\x1b[H  Switch to gpt-6-luna for lower credit usage?\r\n\r\n› 1. Switch\r\n  2. Keep\r\n\r\n  enter select · esc back',
  )
  await wait(4)
  expect(said).toEqual(questions)
})

test('a panel that its user has opened while it worked is no offer either', async () => {
  const said: string[] = []
  const panel = '\x1b[2J\x1b[H  Select Model\r\n\r\n› 1. gpt-5\r\n  2. gpt-6\r\n\r\n  enter select · esc back'
  watcher.onCliQuestion((_, question) => said.push(question))
  print(`${report('state=working:app=codex')}${BUSY.replace('❯', '›')}`)
  await wait(4)
  watcher.noteUserInput('a', '/model\r')
  for (let second = 0; second < 4; second++) {
    print(panel)
    await wait(1)
  }
  print(report('state=done:app=codex'))
  await wait(5)
  expect(said).toEqual([])
})

test('a question beside the work is told once, and its user may think about it for as long as he wants', async () => {
  const said: string[] = []
  watcher.onCliQuestion((_, question) => said.push(question))
  const asks = '\x1b[2J\x1b[H? What is its name?\r\n\r\n• I go on.\r\n\r\n• Queued follow-up inputs\r\n'
  const waiting = `${asks}  ? 1 question\r\n    shift+← to answer\r\n\r\n${RULE}\r\n› \r\n${RULE}\r\n  esc to interrupt`
  const opened = `${asks}\r\n  What is its name?\r\n\r\n  Type your answer\r\n\r\n  enter submit   ^] skip   shift+→ main prompt`
  watcher.armCliTask('a', TASK, 'codex')
  for (const screen of [waiting, opened, waiting]) {
    if (screen === opened) watcher.noteUserInput('a', '\x1b[1;2D')
    print(`${report('state=working:app=codex')}${screen}`)
    await wait(screen === opened ? 120 : 4)
    expect([said, watcher.agent('a').asksBeside, isDone()]).toEqual([['What is its name?'], true, false])
  }
})

test('a question is told although its pane has got another size right before', async () => {
  const said: boolean[] = []
  watcher.onCliAsking((_, isAsking) => said.push(isAsking))
  print('dev@host:~/app$ ')
  await wait(5)
  watcher.resize('a', 60, 20)
  await wait(0.5)
  print('\x1b[2J\x1b[HTrust this folder?\r\n❯ No, exit\r\n  Yes\r\n\r\nenter to confirm · esc to cancel')
  await wait(5)
  expect(said).toEqual([true])
})

test('a question asks nobody any more once its agent has ended', async () => {
  print('\x1b[2J\x1b[HTrust this folder?\r\n❯ No, exit\r\n  Yes\r\n\r\nenter to confirm · esc to cancel')
  await wait(1)
  expect(watcher.agent('a').hasDialog).toBe(true)
  print('\r\ndev@host:~/app$ ')
  await wait(5)
  expect(watcher.agent('a').hasDialog).toBe(false)
  expect(watcher.agent('a').state).toBe('idle')
})

test('nothing that stands on a screen gets into the log', async () => {
  print(ASKS)
  await wait(1)
  watcher.dumpCliSessionScreen('a')
  const logged = vi.mocked(console.log).mock.calls.join('\n')
  expect(logged).toContain('claude permission prompt')
  expect(logged).not.toContain('Do you want')
})

describe('the state', () => {
  test('follows the screen, one event for each change', async () => {
    expect(watcher.agent('a').state).toBe('unknown')
    print(IDLE)
    await wait(0.4)
    print(IDLE)
    await wait(0.4)
    for (let i = 0; i < 15; i++) {
      print(BUSY)
      await wait(0.1)
    }
    print(IDLE)
    await wait(0.4)
    expect(events).toEqual(['idle', 'busy', 'idle', 'round'])
  })

  test('turns idle when an unknown screen stands still, but not while it waits for an answer', async () => {
    print('something new')
    await wait(2)
    expect(events).toEqual(['busy'])
    await wait(3)
    // nobody has asked it anything yet
    expect(events).toEqual(['busy', 'idle'])
    watcher.noteExternalBusy('a')
    print(ASKS)
    await wait(60)
    expect(watcher.agent('a').state).toBe('busy')
  })

  test('doesn’t believe in a waiting agent while its program loads', async () => {
    print('\x1b[?2004hme@here:~$ ')
    await wait(0.4)
    print('gemini\r\n\x1b[?2004l')
    await wait(10)
    // whoever can't wait writes to it already
    watcher.noteUserInput('a', 'hello\r')
    print('hello\r\n')
    await wait(10)
    expect(events).toEqual([])
    print(`\x1b[?2004h${IDLE}`)
    await wait(0.4)
    expect(events).toEqual(['idle'])
    // once more, on a busy machine, below the box of the last one
    inFront = 'claude'
    print('\r\n\x1b[?2004hme@here:~$ claude\r\n\x1b[?2004l(node) Warning: old')
    await wait(6)
    print('\r\n(node) Warning: slow')
    await wait(60)
    expect(events).toEqual(['idle', 'busy'])
    expect(watcher.agent('a').isGettingReady).toBe(true)
    expect(watcher.agent('a').hasInputBox).toBe(false)
    print(`\x1b[?2004h${IDLE}`)
    await wait(4)
    expect(events, 'nobody has asked it anything').toEqual(['idle', 'busy', 'idle'])
  })

  test('doesn’t take the shell from which an agent starts for one that it has left, whatever size it gets', async () => {
    print('dev@host:~/shop$ ')
    await wait(2)
    watcher.resize('a', 90, 30)
    print('\r\x1b[Kdev@host:~/shop$ ')
    await wait(5)
    expect(events).toEqual([])
    print('codex\r\nbye\r\ndev@host:~/shop$ ')
    await wait(5)
    expect(events).toContain('busy')
  })

  test('waits for a slow Codex, whose input box is there long before its first question', async () => {
    inFront = 'codex'
    print(`\x1b[2J\x1b[H>_ OpenAI Codex\r\n\r\n${RULE}\r\n› Ask Codex to do anything\r\n${RULE}\r\n  ? for shortcuts`)
    await wait(300)
    expect(events).toEqual([])
    expect(watcher.agent('a').isGettingReady).toBe(true)
    print(`\x1b[3G\x1b[Kgpt-5 default · ~/shop\r\n  ← for agents · ? for shortcuts`)
    await wait(2)
    expect(events).toEqual(['idle'])
    expect(watcher.agent('a').isGettingReady).toBe(false)
  })

  test('believes the screen of an agent that forgets to say it has finished', async () => {
    print(IDLE)
    await wait(1)
    print(`${report('state=working')}${BUSY}`)
    await wait(2)
    // it is made to draw again, as it is thought to have stopped while at work
    for (let redraws = 0; redraws < 2; redraws++) {
      print(IDLE)
      await wait(12)
    }
    expect(events).toEqual(['idle', 'busy', 'idle', 'round'])
  })

  test('sees the shell in the middle of what a killed agent has left', async () => {
    print(IDLE)
    await wait(1)
    print(BUSY)
    await wait(1)
    print('\x1b[3;1Hme@here:~/project$ ')
    await wait(4)
    expect(watcher.agent('a').isAtShell).toBe(true)
    expect(watcher.agent('a').state).toBe('idle')
  })

  test.each([
    ['', undefined],
    [', also where nobody names the program in front', 'unknown'],
  ] as const)('knows the prompt of a shell that its user has copied into its box%s', async (_, answer) => {
    inFront = answer
    print(IDLE)
    await wait(1)
    print(`\x1b[2J\x1b[Hdone\r\n\r\n${RULE}\r\n❯ bind() failed\r\n  root@web1:/var/www#\r\n${RULE}\x1b[5;22H`)
    await wait(1)
    expect(watcher.agent('a')).toMatchObject({ isAtShell: false, hasUnsentInput: true })
    print('\r\nroot@web1:/var/www# ')
    await wait(0.4)
    expect(watcher.agent('a')).toMatchObject({ isAtShell: true, hasUnsentInput: false })
  })

  test('stays idle while the user types', async () => {
    print(IDLE)
    await wait(0.4)
    for (const letter of 'hello') {
      watcher.noteUserInput('a', letter)
      print(`\x1b[2J> ${letter}`)
      await wait(0.5)
    }
    expect(events).toEqual(['idle'])
  })

  test('needs no timer for an idle agent', async () => {
    print(IDLE)
    await wait(5)
    expect(vi.getTimerCount()).toBe(0)
  })
})

describe('an armed task', () => {
  const arm = async (agent?: 'kimi') => {
    print(IDLE)
    await wait(1)
    events = []
    watcher.armCliTask('a', TASK, agent)
  }

  test('was lost when the agent waits at an empty box and has not worked since', async () => {
    const rule = '─'.repeat(40)
    const box = `\x1b[2J\x1b[H${rule}\r\n> \r\n${rule}\r\n`
    print(`${report('state=idle')}${box}`)
    await wait(1)
    const armedAt = Date.now()
    watcher.armCliTask('a', TASK)
    await wait(1)
    print(`${report('state=idle')}${box}\x1b[2;3H`)
    await wait(1)
    expect(watcher.agent('a').hasEmptyBox).toBe(true)
    expect(watcher.agent('a').hasWorkedSince(armedAt)).toBe(false)
    print(report('state=working'))
    await wait(1)
    print(report('state=idle'))
    await wait(1)
    expect(watcher.agent('a').hasWorkedSince(armedAt)).toBe(true)
  })

  test('or an idle agent is no busy one for a server that Claude Code has left running, and calls its work', async () => {
    hasHooks = true
    const says = (state: string, message: string) =>
      print(report(`state=${state}:app=claude-code:msg=${Buffer.from(message).toString('base64')}`))
    print(`${report('state=idle:app=claude-code')}${IDLE}`)
    await wait(1)
    for (const armed of [false, true]) {
      events = []
      if (armed) watcher.armCliTask('a', TASK, 'claude')
      says('working', 'Doing it')
      await wait(5)
      // its report counts what this turn has started, its screen what the turns before have as well
      says('working', '1 shell still running')
      print(`${IDLE} · ${armed ? '2 shells' : '1 shell'}`)
      await wait(15)
      expect(events).toEqual(['busy', 'idle', 'round', ...(armed ? [`done ${TASK}`] : [])])
      expect(watcher.agent('a').leftRunning).toBe(armed ? '· 2 shells' : '· 1 shell')
    }
    // it stays the task's until somebody gives it up
    events = []
    watcher.armCliTask('a', TASK, 'claude')
    await wait(1800)
    expect(isDone()).toBe(true)
  })

  test('ends with its marker once the agent is quiet', async () => {
    await arm()
    await wait(6)
    print(`${BUSY}\x1b[5;1HTASK_DO`)
    await wait(0.1)
    print(`NE_${TASK} all done`)
    await wait(10)
    expect(isDone()).toBe(false)
    print(IDLE)
    await wait(6)
    expect(events).toEqual(['busy', 'idle', 'round', `done ${TASK}`])
  })

  test.each([
    ['the echo of its prompt', 2, MARKER, false],
    ['the marker', 6, MARKER, true],
    ['the marker of a longer id', 6, `${MARKER}5`, false],
    ['a marker drawn around letters that were there', 6, `\x1b[10;1HT\x1b[10;2H${MARKER.slice(1)}`, true],
    ['another task’s marker before its own', 6, `TASK_DONE_t_other_0000\r\n${MARKER}`, true],
  ])('and %s after %i s', async (_, seconds, text, ends) => {
    hasHooks = true
    await arm()
    await wait(seconds)
    print(`\x1b[2J\x1b[H${text}\r\n\r\nnot known`)
    await wait(9)
    expect(events).toEqual(ends ? ['busy', 'idle', 'round', `done ${TASK}`] : ['busy'])
  })

  test('doesn’t end with the marker of its earlier run', async () => {
    hasHooks = true
    print(`${MARKER} first time\r\n`)
    await arm()
    print(`${MARKER} first time\r\n`)
    await wait(1)
    watcher.disarmCliTask('a')
    watcher.armCliTask('a', TASK)
    await wait(6)
    print(`\x1b[2J\x1b[H${MARKER} first time\r\n\r\nsome more`)
    await wait(30)
    expect(isDone()).toBe(false)
    print(`\r\n${MARKER} second time`)
    await wait(9)
    expect(isDone()).toBe(true)
  })

  test('ends although a server was left running', async () => {
    hasHooks = true
    await arm()
    print(BUSY)
    await wait(4)
    const screen = `\x1b[2J\x1b[H${MARKER}\r\n> \r\nauto mode on · 1 shell`
    print(screen)
    await wait(15)
    // its silence is broken by the one who wants to wake it
    for (const cols of [81, 80]) {
      watcher.resize('a', cols, 24)
      print(screen)
    }
    await wait(5)
    expect(isDone()).toBe(false)
    await wait(20)
    expect(isDone()).toBe(true)
  })

  test('waits for the marker or the agent’s report where hooks are installed', async () => {
    hasHooks = true
    await arm()
    print(BUSY)
    await wait(4)
    print(IDLE)
    await wait(300)
    expect(isDone()).toBe(false)
    watcher.noteExternalIdle('a')
    expect(events).toEqual(['busy', 'idle', 'round', `done ${TASK}`])
  })

  test('waits for no report of an agent that sends none', async () => {
    hasHooks = true
    await arm('kimi')
    print(BUSY)
    await wait(4)
    print(IDLE)
    await wait(10)
    expect(isDone()).toBe(true)
  })

  test('ends soon also when the agent was done in a moment', async () => {
    await arm('kimi')
    print(BUSY)
    await wait(1.5)
    print(IDLE)
    await wait(2)
    expect(isDone()).toBe(false)
    await wait(3)
    expect(isDone()).toBe(true)
  })

  test('isn’t over before the agent has drawn its last words: it calls itself ready earlier', async () => {
    await arm()
    print(`${report('state=working')}${BUSY}`)
    await wait(5)
    print(report('state=done'))
    await wait(1)
    expect(isDone()).toBe(false)
    print(IDLE)
    await wait(1)
    expect(isDone()).toBe(true)
  })

  test('looks again when the agent reports its end too early', async () => {
    hasHooks = true
    await arm()
    print(BUSY)
    await wait(1)
    watcher.noteExternalIdle('a')
    expect(isDone()).toBe(false)
    print(IDLE)
    await wait(3)
    expect(isDone()).toBe(true)
  })

  test('ends without its marker also below a clock that its user has there', async () => {
    hasHooks = true
    await arm()
    print(`${report('state=working')}${BUSY}`)
    await wait(5)
    print(report('state=done'))
    for (let second = 0; second < 15; second++) {
      print(`${IDLE}\r\n10:42:${second}`)
      await wait(1)
    }
    expect(isDone()).toBe(true)
  })

  test('goes on while an agent writes that shows its work in a way of its own', async () => {
    await arm()
    const writes = (text: string) => print(`\x1b[2J\x1b[H${text}\r\nat it\r\n${BOX}? for shortcuts`)
    for (let second = 0; second < 60; second += 4) {
      writes(`sentence ${second}`)
      await wait(4)
    }
    expect(isDone()).toBe(false)
    // whoever made it draw once more has not woken it
    for (let second = 0; second < 40; second += 10) {
      watcher.resize('a', 81, 24)
      writes('sentence 56 ')
      await wait(0.3)
      watcher.resize('a', 80, 24)
      writes('sentence 56')
      await wait(9.7)
    }
    expect(isDone()).toBe(true)
  })

  test('goes on while its prompt waits for Enter', async () => {
    await arm()
    print(`\x1b[2J\x1b[H${RULE}\r\n❯ [Pasted text #1 +42 lines]\r\n${RULE}`)
    await wait(60)
    expect(isDone()).toBe(false)
    expect(watcher.agent('a').hasUnsentInput).toBe(true)
  })

  test.each([
    ['the cursor stands before a message', 'fix the bug', true],
    ['the same in a box that is faint as a whole', '\r\x1b[2m❯ fix the bug\x1b[22m', true],
    ['a placeholder stands in the box', '\x1b[7mf\x1b[27m\x1b[2mix the bug\x1b[22m', false],
  ])('%s: text waits is %s', async (_, text, isUnsent) => {
    const rule = '─'.repeat(40)
    print(`${IDLE}\x1b[2J\x1b[H${rule}\r\n❯ ${text}\r\n${rule}\r\n? for shortcuts\x1b[2;3H`)
    await wait(1)
    expect(watcher.agent('a')).toMatchObject({ hasUnsentInput: isUnsent, isAtRest: !isUnsent })
  })

  test('goes on while a question waits', async () => {
    await arm()
    print(BUSY)
    await wait(4)
    print(ASKS)
    await wait(120)
    expect(isDone()).toBe(false)
  })

  test.each([
    ['is told soon', [], 1],
    ['is told by nobody to the user who has opened it himself', ['/new-panel', '\r'], 0],
  ])('a menu in a form that nobody knows %s', async (_, keys, questions) => {
    const said: string[] = []
    watcher.onCliQuestion((_, question) => said.push(question))
    inFront = 'claude'
    hasHooks = true
    await arm()
    print(BUSY)
    await wait(20)
    for (const key of keys) watcher.noteUserInput('a', key)
    // the mark of the command that waits blinks all the time
    for (let second = 0; second < 15; second++) {
      const mark = second % 2 ? '●' : ' '
      print(`\x1b[2J\x1b[H${mark} touch a\r\n\r\nIs that all right?\r\n❯ 1. Go on\r\n  2. Leave it`)
      await wait(1)
    }
    expect(said).toEqual(Array(questions).fill('Is that all right?'))
    expect(watcher.agent('a').waitsForAnswer).toBe(questions > 0)
    expect(isDone()).toBe(false)
    print(BUSY)
    await wait(2)
    expect(watcher.agent('a').waitsForAnswer).toBe(false)
  })

  test('is forgotten when it is disarmed', async () => {
    await arm()
    await wait(6)
    print(`\x1b[2J\x1b[H${MARKER}`)
    await wait(1)
    watcher.disarmCliTask('a')
    await wait(60)
    expect(isDone()).toBe(false)
  })

  test('may be followed by the next one at once', async () => {
    watcher.setCliIdleEvents({
      onTaskDone: () => watcher.armCliTask('a', 't_next_0001'),
    })
    await arm()
    print(BUSY)
    await wait(4)
    print(IDLE)
    await wait(1)
    expect(watcher.agent('a').armedTaskId).toBe('t_next_0001')
  })
})

describe('a prompt', () => {
  const asks = (command: string) =>
    `\x1b[2J\x1b[H${RULE}\r\n$ ${command}\r\nDo you want to proceed?\r\n❯ 1. Yes\r\n  2. No`

  test('is reported once, the next one half a second later too', async () => {
    print(asks('one'))
    await wait(0.4)
    watcher.markCliSessionAnswered('a')
    print(BUSY)
    await wait(0.2)
    print(asks('one'))
    await wait(3)
    print(asks('two'))
    await wait(3)
    for (let i = 0; i < 10; i++) {
      print(asks('two'))
      await wait(1)
    }
    expect(events.filter((event) => event === 'prompt')).toHaveLength(3)
  })

  test('goes with its agent, its terminal, or for the next one', async () => {
    const gone: string[] = []
    watcher.onCliPromptGone((_, promptId) => gone.push(promptId))
    const asked: string[] = []
    watcher.onCliPermissionDetected(({ promptId }) => asked.push(promptId))
    print(asks('one'))
    await wait(3)
    print(asks('two'))
    await wait(3)
    expect(gone).toEqual(asked.slice(0, 1))
    inFront = 'no'
    print('\r\n❯ ')
    await wait(3)
    expect(gone).toEqual(asked)
    inFront = 'yes'
    print(asks('three'))
    await wait(3)
    expect(gone).toHaveLength(2)
    watcher.unwatch('a')
    expect(gone).toEqual(asked)
    expect(asked).toHaveLength(3)
  })
})

test('a round holds its own text, also after 6,000 lines', async () => {
  const box = `\r\n${BOX}? for shortcuts`
  const over = '\x1b[2K\x1b[1A'.repeat(4)
  print(`welcome${box}`)
  await wait(1)
  for (const round of ['first', 'second', 'third']) {
    watcher.noteExternalBusy('a')
    const lines = Array.from({ length: 3000 }, (_, i) => `${round} ${i}`)
    print(`${over}\r\n${lines.join('\r\n')}${box}`)
    await wait(1)
    const text = watcher.agent('a').lastRound?.text ?? ''
    expect(text).toMatch(new RegExp(`^${round} 0\\n`))
    expect(text).toHaveLength(8000)
  }
})

test.each([
  ['keeps its beginning when only the height changes', 80, /^second$/],
  ['is looked for anew when lines wrap differently', 100, /^first\n[\s\S]*second$/],
])('a round %s', async (_, cols, text) => {
  const rule = '─'.repeat(40)
  const box = `${rule}\r\n> \r\n${rule}`
  const over = '\x1b[2K\x1b[1A\x1b[2K\x1b[1A\x1b[2K'
  print(box)
  await wait(1)
  for (const round of ['first', 'second']) {
    watcher.noteExternalBusy('a')
    print(`${over}\r${round}\r\n${box}`)
    await wait(1)
    if (round === 'first') watcher.resize('a', cols, 30)
  }
  expect(watcher.agent('a').lastRound?.text).toMatch(text)
})

test('a failing listener stops nobody, and the newest consumer alone hears of tasks', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  const fail = () => {
    throw new Error('broken')
  }
  watcher.onCliIdleStateChange(fail)
  watcher.setCliIdleEvents({ onTaskDone: fail })
  watcher.onCliIdleStateChange((_, state) => events.push(`then ${state}`))
  print(IDLE)
  await wait(1)
  watcher.armCliTask('a', TASK)
  print(BUSY)
  await wait(4)
  print(IDLE)
  await wait(1)
  expect(events).toEqual(['idle', 'then idle', 'busy', 'then busy', 'idle', 'then idle', 'round'])
  expect(watcher.agent('a').armedTaskId).toBe('')
})

test('odd sizes and unknown terminals do no harm', () => {
  watcher.feed('a', 'x', { kind: 'cli', cols: 0, rows: 0, noticesOnly: false })
  watcher.resize('a', 5, 3)
  watcher.resize('gone', 80, 24)
  watcher.noteExternalIdle('gone')
  watcher.unwatch('gone')
  expect(watcher.agent('gone').tail()).toBe('')
  expect(watcher.agent('gone').isAtShell).toBe(false)
})

test('a question is told although the whole process stood still while it was drawn', async () => {
  vi.useRealTimers()
  print(IDLE)
  await vi.waitFor(() => expect(events).toContain('idle'))
  // to clear the screen takes an emulator long
  print(`${'\x1b[2J'.repeat(5000)}${ASKS}`)
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 350)
  await vi.waitFor(() => expect(events).toContain('prompt'))
})

test('a question of trust is told also when a task was pasted right before it', async () => {
  const questions: string[] = []
  watcher.onCliQuestion((_, question) => questions.push(question))
  print(`\x1b]0;◇  Ready\x07${IDLE}`)
  await wait(3)
  watcher.armCliTask('a', TASK)
  print('\x1b[2J\x1b[HDo you trust the files in this folder?\r\n│ ● 1. Trust folder (a)\r\n│   2. Trust parent folder')
  await wait(10)
  expect(watcher.agent('a').waitsForAnswer).toBe(true)
  expect(questions).toEqual([expect.stringContaining('Do you trust')])
})

test.each([
  ['before it begins with a later task', '', '1. Yes\r\n│ Enter to select · ↑/↓ to navigate'],
  ['in the middle of one', '\x1b]0;✦  Working…\x07', '1. Keep loop detection enabled (esc)'],
  ['about a model that is used up', '\x1b]0;✦  Working…\x07', '1. Keep trying\r\n│   2. Stop'],
])('an agent that calls itself ready, and asks %s, has not finished', async (_case, work, menu) => {
  const questions: string[] = []
  watcher.onCliQuestion((_, question) => questions.push(question))
  const ready = `\x1b]0;◇  Ready\x07${IDLE}`
  print(ready)
  await wait(3)
  watcher.armCliTask('a', TASK)
  print('\x1b]0;✦  Working…\x07')
  await wait(3)
  print(ready)
  await wait(3)
  expect(events).toContain(`done ${TASK}`)
  watcher.armCliTask('a', 't_next_0001')
  print(work)
  // it isn't his own menu because of that
  watcher.noteUserInput('a', '\x1b[A')
  await wait(3)
  print(`\x1b]0;◇  Ready\x07\x1b[2J\x1b[HShall I go on?\r\n│ ● ${menu}`)
  await wait(60)
  expect(questions).toEqual(['Shall I go on?'])
  expect(events).not.toContain('done t_next_0001')
})

test.each([
  ['its kind', '\x1b[c', '\x1b[?1;2c'],
  ['the place of the cursor', 'ab\x1b[6n', '\x1b[1;3R'],
  ['its colours', '\x1b]10;?\x1b\\\x1b]11;?\x07', '\x1b]10;rgb:c9c9/d1d1/d9d9\x1b\\\x1b]11;rgb:0d0d/1111/1717\x1b\\'],
])('an agent that asks its terminal for %s is answered at once', async (_, question, answer) => {
  const replies: string[] = []
  watcher.replies.add((_, data) => replies.push(data))
  print(question)
  await wait(0)
  expect(replies.join('')).toBe(answer)
  expect(watcher.answersProgram('a')).toBe(true)
  // its windows know where the cursor is in a pane that is lower than the screen read here
  watcher.feed('a', question, { kind: 'cli', cols: 80, rows: 7, noticesOnly: false })
  await wait(0)
  expect(replies.join('')).toBe(answer)
  expect(watcher.answersProgram('a')).toBe(false)
})

test('what was refused of the task before is no refusal of this one, however late the agent draws it', async () => {
  inFront = 'kimi'
  const box = ` ╭${'─'.repeat(60)}╮\r\n │ >${' '.repeat(58)}│\r\n ╰${'─'.repeat(60)}╯\r\n`
  const refusal = ' ✗ Ran a command · $ rm a\r\n   Rejected: Running: rm a\r\n\r\n ● Done.\r\n'
  const before = ` ✨ first\r\n\r\n${refusal}`
  const draw = async (text: string) => {
    print(`\x1b[2J\x1b[H${text}\r\n${box}`)
    await wait(4)
    return watcher.agent('a').wasRefused
  }
  await draw(before)
  watcher.armCliTask('a', TASK, 'kimi')
  expect(await draw(before)).toBe(false)
  expect(await draw(`${before}\r\n ✨ second\r\n`)).toBe(false)
  expect(await draw(`${before}\r\n ✨ second\r\n\r\n ● Yes.\r\n`)).toBe(false)
  expect(await draw(` ✨ second\r\n\r\n${refusal}`)).toBe(true)
  expect(await draw(' ● A long answer.\r\n'), 'out of reach').toBe(true)
})
