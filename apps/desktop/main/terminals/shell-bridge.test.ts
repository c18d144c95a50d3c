import { createHash } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type PermMode, stripControlSequences, type TerminalKind } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findProgram } from '../../test/support/find-program.ts'
import { plainShell } from '../../test/support/plain-shell.ts'
import { readStat, runningPrograms } from '../kit/running-programs.ts'
import { PipeShells } from '../phone/pipe-shells.ts'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { PacedWriter } from './paced-writer.ts'
import { ShellBridge, type ShellBridgeOptions } from './shell-bridge.ts'
import { TermTape } from './term-tape.ts'
import type { ScreenWatch, SpawnOptions, TerminalEndSnapshot, TerminalOwner } from './terminals.ts'

interface Sent {
  readonly event: string
  readonly value: Record<string, unknown>
}

let folder: string
let home: string
let bridges: ShellBridge[]
let sent: Sent[]
let owner: TerminalOwner

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'terminals-'))
  home = join(folder, 'home')
  mkdirSync(home)
  writeFileSync(join(home, '.bashrc'), "PS1='me@here:\\w$ '\n")
  bridges = []
  const told: Sent[] = []
  sent = told
  owner = {
    id: 1,
    isDestroyed: () => false,
    catchingUp: () => undefined,
    // what a terminal says after its test has ended must not reach the next one
    send: (event, value) => told.push({ event, value: value as Record<string, unknown> }),
  }
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
})

afterEach(() => {
  for (const bridge of bridges) bridge.dispose()
  rmSync(folder, { recursive: true, force: true })
  vi.restoreAllMocks()
})

const noScreens: ScreenWatch = {
  feed: () => undefined,
  resize: () => undefined,
  noteUserInput: () => undefined,
  unwatch: () => undefined,
  answersProgram: () => false,
  catchingUp: () => undefined,
  agent: () => agentReading({ state: 'unknown' }),
}

function makeBridge({ environment = {}, ...options }: Partial<ShellBridgeOptions> = {}): ShellBridge {
  const bridge = new ShellBridge({
    dataFolder: folder,
    home,
    environment: {
      ...plainShell(home, environment.PATH ?? process.env.PATH),
      LANG: 'C.UTF-8',
      HOME: home,
      ...environment,
    },
    agentEnvironment: { KELVARON_HOOK_EXE: '/opt/pelora' },
    screens: noScreens,
    providers: {
      withOwnProvider: () => ({ ok: true, settings: { option: '--settings', file: '/s.json' } }),
      resolveLiveProviderId: () => null,
      mayGetAddress: () => false,
    },
    tapes: new TermTape(join(folder, 'term-tapes'), {}),
    sshClients: { openSsh: () => 'ssh', plink: () => undefined },
    presetGroups: () => [],
    broadcast: (event, value) => sent.push({ event, value: value as Record<string, unknown> }),
    ...options,
  })
  bridges.push(bridge)
  return bridge
}

const until = <T>(check: () => T) => vi.waitFor(check, { interval: 20 })

function outputOf(sessionId: string): string {
  const output = sent
    .filter(({ event, value }) => event === 'onShellStdout' && value.sessionId === sessionId)
    .map(({ value }) => value.data)
    .join('')
  return stripControlSequences(output)
}

/** The window hears of the end last. */
const exitTold = (sessionId: string) =>
  until(() => expect(sent.at(-1)).toMatchObject({ event: 'onShellExit', value: { sessionId } }))

async function typed(bridge: ShellBridge, sessionId: string, text: string): Promise<void> {
  await until(() => expect(outputOf(sessionId)).toContain('$ '))
  bridge.shellStreamUserInput(sessionId, text)
}

test('a shell starts, takes input and ends', async () => {
  const bridge = makeBridge()
  const ended: TerminalEndSnapshot[] = []
  const lines: string[] = []
  bridge.sessionEndSubscribers.add((_id, snapshot) => ended.push(snapshot))
  bridge.sseSubscribers.add((_id, data) => lines.push(data))
  mkdirSync(join(home, 'project'))
  const { sessionId } = bridge.shellStreamSpawn(owner, '~/project', {})
  expect(sent[0]?.event).toBe('onShellCreated')
  await typed(bridge, sessionId, 'echo $((6*7)); exit 3\r')
  await until(() => expect(ended).toHaveLength(1))
  expect(outputOf(sessionId)).toMatch(/[\r\n]42\r\n/)
  expect(ended[0]).toMatchObject({ sessionId, kind: 'local', cwd: join(home, 'project'), exitCode: 3 })
  expect(lines.at(-1)).toBe('\r\n[进程已退出, code=3]')
  expect(sent.at(-1)).toEqual({ event: 'onShellExit', value: { sessionId, code: 3 } })
  expect(bridge.shellStreamList()).toEqual([])
})

test('a program that prints faster than its screen is read has to wait, and loses nothing when it ends', async () => {
  let unread = 0
  let mostUnread = 0
  const screens = {
    ...noScreens,
    feed: (_id: string, data: string) => {
      unread += data.length
      mostUnread = Math.max(mostUnread, unread)
    },
    catchingUp: () => {
      if (unread < 100_000) return undefined
      return new Promise((resolve) => setTimeout(resolve, 300)).then(() => {
        unread = 0
      })
    },
  }
  const bridge = makeBridge({ screens })
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, {})
  await typed(bridge, sessionId, 'stty -echo; exec seq 1 100000\r')
  await exitTold(sessionId)
  expect(outputOf(sessionId).trim().split(/\s+/).slice(-100_000)).toEqual(
    Array.from({ length: 100_000 }, (_, index) => String(index + 1)),
  )
  expect(mostUnread).toBeLessThan(400_000)
})

test('a paste of hundreds of kilobytes arrives whole, and keys wait behind it', async () => {
  const bridge = makeBridge()
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, {})
  await typed(bridge, sessionId, 'stty raw -echo; head -c 300001 | md5sum; stty sane\r')
  await until(() => expect(bridge.terminal(sessionId).foregroundProgram()).not.toMatch(/bash$/))
  const text = Array.from({ length: 100_000 }, (_, index) => '一'.charCodeAt(0) + (index % 5000))
  const paste = String.fromCharCode(...text.slice(0, 50_000)) + String.fromCharCode(...text.slice(50_000))
  bridge.shellStreamStdin(sessionId, paste, 'test')
  bridge.shellStreamUserInput(sessionId, 'k')
  const expected = createHash('md5').update(`${paste}k`).digest('hex')
  await until(() => expect(outputOf(sessionId)).toContain(expected))
})

test('a program that reads nothing holds up nobody, and finds its input later', async () => {
  const bridge = makeBridge()
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, {})
  await typed(bridge, sessionId, 'sleep 1\r')
  bridge.shellStreamStdin(sessionId, `${': wait\r'.repeat(3000)}echo $((6*7))\r`, 'test')
  await until(() => expect(outputOf(sessionId)).toMatch(/[\r\n]42\r\n/))
})

test('a terminal has no handle of another one, and neither has a shell without a terminal', async () => {
  const bridge = makeBridge()
  const first = bridge.shellStreamSpawn(owner, folder, {}).sessionId
  await until(() => expect(outputOf(first)).toContain('$ '))
  const count = 'ls -l /proc/self/fd | grep -c ptmx'
  const second = bridge.shellStreamSpawn(owner, folder, {}).sessionId
  await typed(bridge, second, `echo "handles=$(${count})."\r`)
  await until(() => expect(outputOf(second)).toMatch(/handles=\d/))
  expect(outputOf(second)).toContain('handles=0.')
  const shells = new PipeShells(process.env)
  const sessionId = shells.shellSpawn()
  expect(await shells.shellExec({ sessionId, command: count })).toMatchObject({ output: '0' })
  shells.dispose()
})

test('closing a terminal ends what was started in it, also what ignores the hang-up', async () => {
  const bridge = makeBridge()
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, {})
  await typed(bridge, sessionId, `(trap '' HUP TERM; echo "pid=$BASHPID."; while :; do sleep 0.1; done) &\r`)
  const pid = await until(() => Number(/pid=(\d+)\./.exec(outputOf(sessionId))![1]))
  expect(bridge.shellStreamKill(sessionId)).toBe(true)
  expect(sent.at(-1)).toEqual({ event: 'onShellKilled', value: { sessionId } })
  expect(bridge.shellStreamList()).toEqual([])
  await until(() => expect(() => process.kill(pid, 0)).toThrow())
})

test('an idle terminal is closed without running what stands at its prompt, unless something waits there', async () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  // its agent asks, has left a server running, or holds a conversation that is kept nowhere; its queue has stopped
  const waiting: string[] = []
  const screens = {
    ...noScreens,
    agent: (id: string) =>
      agentReading({
        state: 'unknown',
        isAtRest: id !== waiting[0],
        leftRunning: id === waiting[1] ? '1 shell' : '',
        lastRound: id === waiting[2] ? { text: 'Done.', at: 1 } : undefined,
      }),
  }
  const bridge = makeBridge({ screens })
  bridge.setAwaited((id) => id === waiting[3])
  for (let count = 0; count < 4; count++) {
    waiting.push(bridge.shellStreamSpawn(owner, folder, { idleTimeoutMs: 1_800_000 }).sessionId)
  }
  const ended = vi.fn()
  bridge.sessionEndSubscribers.add(ended)
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { idleTimeoutMs: 1_800_000 })
  await typed(bridge, sessionId, 'touch ran-by-accident')
  await until(() => expect(outputOf(sessionId)).toContain('ran-by-accident'))
  now += 31 * 60 * 1000
  vi.advanceTimersByTime(5 * 60 * 1000)
  vi.useRealTimers()
  await until(() => expect(ended).toHaveBeenCalled())
  expect(outputOf(sessionId)).toMatch(/\[终端已闲置 0.5 小时，自动关闭\]\s*$/)
  expect(sent.at(-1)).toMatchObject({ event: 'onShellExit', value: { sessionId, timeout: true } })
  expect(existsSync(join(folder, 'ran-by-accident'))).toBe(false)
  expect(bridge.shellStreamEndedList()).toMatchObject([{ sessionId, reason: 'timeout' }])
  expect(bridge.shellStreamList().map((info) => info.sessionId)).toEqual(waiting)
  expect([bridge.shellStreamKill(sessionId), bridge.shellStreamKill(sessionId)]).toEqual([true, false])
  expect(sent.at(-1)).toEqual({ event: 'onShellKilled', value: { sessionId } })
})

test('an agent whose terminal was closed for idleness or replaced unasked goes on with its own conversation', async () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  writeFileSync(join(folder, 'codex'), '#!/bin/sh\necho "given: $*."', { mode: 0o755 })
  const bridge = makeBridge()
  const open = async (options: Partial<SpawnOptions> = {}) => {
    const cmd = './codex --yolo "fix it"'
    const request = { kind: 'cli', meta: { cmd }, initialCommand: cmd, idleTimeoutMs: 1_800_000, ...options } as const
    const { sessionId } = bridge.shellStreamSpawn(owner, folder, request)
    await until(() => expect(outputOf(sessionId)).toMatch(/given: .*\.\s+[^\n]*\$ $/))
    return { sessionId, given: /given: (.*)\./.exec(outputOf(sessionId))?.[1] }
  }
  const first = await open()
  bridge.shellStreamNoteConversation(first.sessionId, 'c-1')
  const second = await open({ replaces: first.sessionId, continues: true })
  now += 31 * 60 * 1000
  vi.advanceTimersByTime(5 * 60 * 1000)
  expect(bridge.shellStreamList()).toEqual([])
  // the agent's good-bye
  bridge.shellStreamNoteConversation(second.sessionId, undefined)
  const third = await open({ replaces: second.sessionId, continues: true })
  const asked = await open({ replaces: third.sessionId })
  bridge.shellStreamNoteConversation(asked.sessionId, '$(reboot)')
  const last = await open({ replaces: asked.sessionId, continues: true })
  vi.useRealTimers()
  const goesOn = 'resume c-1 --yolo'
  // what its user has said once isn't said again without him
  expect([first, second, third, asked, last].map(({ given }) => given)).toEqual([
    '--yolo fix it',
    goesOn,
    goesOn,
    '--yolo fix it',
    '--yolo',
  ])
})

test.skipIf(process.platform === 'win32')(
  'the conversation that its user has opened without a word there is the one that goes on',
  async () => {
    const script = `#!${process.execPath}
      const note = JSON.stringify({ sessionId: 'c-2', cwd: process.cwd() })
      require('node:fs').writeFileSync(process.env.HOME + '/.claude/sessions/' + process.pid + '.json', note)
      console.log('given: ' + process.argv.slice(2).join(' ') + '.')
      process.stdin.resume()`
    writeFileSync(join(folder, 'claude'), script, { mode: 0o755 })
    const transcripts = join(home, '.claude/projects', folder.replace(/\W/g, '-'))
    for (const path of [transcripts, join(home, '.claude/sessions')]) mkdirSync(path, { recursive: true })
    writeFileSync(join(transcripts, 'c-1.jsonl'), '{}')
    const bridge = makeBridge()
    const given = async (cmd: string, replaces = '') => {
      const options = { kind: 'cli', meta: { cmd }, initialCommand: cmd, replaces, continues: true } as const
      const { sessionId } = bridge.shellStreamSpawn(owner, folder, options)
      await until(() => expect(outputOf(sessionId)).toMatch(/given: .*\./))
      return [sessionId, /given: (.*)\./.exec(outputOf(sessionId))?.[1]] as const
    }
    const [first] = await given('./claude')
    bridge.shellStreamNoteConversation(first, 'c-1')
    // as yet nothing was said in that one
    const [second, reported] = await given('./claude', first)
    writeFileSync(join(transcripts, 'c-2.jsonl'), '{}')
    const [, opened] = await given('./claude', second)
    expect([reported, opened]).toEqual(['--resume c-1', '--resume c-2'])
  },
)

test('silence alone closes no terminal in which something still runs', async () => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  const bridge = makeBridge()
  const open = async (line: string, options: Partial<SpawnOptions> = {}) => {
    const { sessionId } = bridge.shellStreamSpawn(owner, folder, { idleTimeoutMs: 1_800_000, ...options })
    await typed(bridge, sessionId, line)
    return sessionId
  }
  const remote = { kind: 'ssh', shellBin: 'bash' } as const
  const closed = [await open('sleep 0 &\r'), await open('true\r', remote)]
  const kept = [await open('sleep 99 >log\r'), await open('sleep 99 >log\r', remote)]
  // an agent's box, and the shell behind an editor that has just ended
  kept.push(await open("printf '\\033[?1049h\\033[28;3H❯ '; sleep 99\r", remote))
  closed.push(await open("printf '\\033[28;3H\\033[?1049l'\r", remote))
  // an agent's tool server is a part of it
  writeFileSync(join(folder, 'codex'), 'sleep 99 & echo ready; wait')
  closed.push(await open('bash ./codex\r', { meta: { cmd: 'codex' } }))
  await until(() => expect(outputOf(closed.at(-1)!)).toContain('ready'))
  await until(() => expect(bridge.terminal(kept[0]!).foregroundProgram()).toMatch(/sleep$/))
  now += 31 * 60 * 1000
  vi.advanceTimersByTime(5 * 60 * 1000)
  vi.useRealTimers()
  expect(bridge.shellStreamList().map(({ sessionId }) => sessionId)).toEqual(kept)
  expect(bridge.shellStreamEndedList().map(({ sessionId }) => sessionId)).toEqual(expect.arrayContaining(closed))
})

test('what a terminal view answers by itself is not typing', async () => {
  const noteUserInput = vi.fn()
  const bridge = makeBridge({ screens: { ...noScreens, noteUserInput } })
  const instructions: string[] = []
  bridge.onCliInstruction((_id, text) => instructions.push(text))
  bridge.registerTaskSummarizer(async (text) => text.toUpperCase())
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', shellBin: 'cat' })
  bridge.shellStreamUserInput(sessionId, '\x1b]11;rgb:1e1e/1e1e/1e1e\x1b\\')
  bridge.shellStreamUserInput(sessionId, '\x1b[I')
  expect(bridge.terminal(sessionId).lastUserStdinAt).toBe(0)
  expect(noteUserInput).not.toHaveBeenCalled()
  bridge.shellStreamUserInput(sessionId, 'fix it\r')
  expect(bridge.terminal(sessionId).lastUserStdinAt).toBeGreaterThan(0)
  expect(instructions).toEqual(['fix it'])
  await until(() => expect(bridge.terminal(sessionId).lastTaskSummary).toBe('FIX IT'))
})

test('what answers a question goes there at once, and belongs to no instruction', () => {
  let hasDialog = true
  const bridge = makeBridge({ screens: { ...noScreens, agent: () => agentReading({ hasDialog }) } })
  const instructions: string[] = []
  bridge.onCliInstruction((_id, text) => instructions.push(text))
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', shellBin: 'cat' })
  const written = vi.spyOn(PacedWriter.prototype, 'write')
  bridge.shellStreamUserInput(sessionId, '1\r')
  expect(written).toHaveBeenCalledWith('1\r')
  hasDialog = false
  bridge.shellStreamUserInput(sessionId, 'fix it\r')
  expect(instructions).toEqual(['fix it'])
})

test('agents get their switches, their provider and the way to report back', async () => {
  const bin = join(folder, 'bin')
  mkdirSync(bin)
  const script =
    '#!/bin/sh\n[ "$1" = --help ] && echo "  --no-daemon  run alone" && exit\necho "<$0 $*> $KELVARON_HOOK_EXE"\n'
  writeFileSync(join(bin, 'codex'), script, { mode: 0o755 })
  writeFileSync(join(bin, 'claude'), script, { mode: 0o755 })
  const providers = {
    withOwnProvider: (_command: string, id: string) =>
      id === 'good'
        ? ({ ok: true, settings: { option: '--settings', file: '/s.json' } } as const)
        : ({ ok: false, error: '没有密钥' } as const),
    resolveLiveProviderId: () => 'live',
    mayGetAddress: () => false,
  }
  const path = `${bin}:${process.env.PATH}`
  const bridge = makeBridge({ providers, environment: { PATH: path, HOME: home, MY_API_KEY: 'secret' } })
  const toldOf: unknown[] = []
  bridge.sessionCreatedSubscribers.add(({ sessionId }) => {
    toldOf.push(bridge.terminal(sessionId).effectiveProviderId)
  })
  const start = (initialCommand: string, providerId: string, replaces?: string) =>
    bridge.shellStreamSpawn(owner, folder, { kind: 'cli', initialCommand, providerId, ...(replaces && { replaces }) })
  const codex = start('codex resume --last', 'good')
  const first = start('claude -c', 'good')
  expect(() => start('claude', 'bad', first.sessionId)).toThrow('没有密钥')
  expect(bridge.shellStreamList()).toHaveLength(2)
  const claude = start('claude -c', 'good', first.sessionId)
  await until(() => {
    expect(outputOf(codex.sessionId)).toContain('/codex --no-daemon> /opt/pelora')
    expect(outputOf(claude.sessionId)).toContain('/claude --settings /s.json> /opt/pelora')
  })
  expect(bridge.shellStreamList().map((info) => [info.providerId, info.effectiveProviderId])).toEqual([
    [null, null],
    ['good', 'good'],
  ])
  expect(toldOf).toEqual([null, 'good', 'good'])
  bridge.shellStreamUserInput(codex.sessionId, 'echo "key=[$MY_API_KEY]"\r')
  await until(() => expect(outputOf(codex.sessionId)).toContain('key=[]'))
})

test('an agent starts without what the shell’s own files export, and its followers are known by name', async () => {
  writeFileSync(join(home, '.bashrc'), 'export GEMINI_API_KEY=sk-own OTHER=1\n')
  for (const name of ['gemini', 'claude']) {
    writeFileSync(join(folder, name), '#!/bin/sh\necho "<$GEMINI_API_KEY$OTHER>"\ncat\n', { mode: 0o755 })
  }
  const bridge = makeBridge({
    providers: {
      withOwnProvider: () => ({ ok: true, settings: { option: '--settings', file: '/s.json' } }),
      resolveLiveProviderId: () => 'live',
      mayGetAddress: () => false,
    },
    environment: { PATH: `${folder}:${process.env.PATH}`, HOME: home },
  })
  const start = (initialCommand: string, kind: TerminalKind = 'cli') =>
    bridge.shellStreamSpawn(owner, folder, { kind, initialCommand }).sessionId
  const ids = [start('gemini'), start('claude'), start('claude', 'local')]
  for (const [index, id] of ids.entries()) bridge.shellStreamRename(id, `no ${index}`)
  await until(() =>
    expect(ids.map((id) => /^<.*>/m.exec(outputOf(id))?.[0])).toEqual(['<1>', '<sk-own1>', '<sk-own1>']),
  )
  const inUse = () => bridge.shellStreamList().map(({ effectiveProviderId }) => effectiveProviderId)
  const others = inUse().slice(0, 2)
  expect(bridge.shellStreamProviderSwitched('claude', 'left')).toEqual(['no 2'])
  expect(inUse()).toEqual([...others, 'left'])
  expect(bridge.shellStreamProviderSwitched('claude', null)).toEqual(['no 2'])
  expect(inUse()).toEqual([...others, null])
})

test('an agent that its user starts anew from the shell keeps its provider only with the settings of its terminal', async () => {
  writeFileSync(join(folder, 'claude'), '#!/bin/sh\nprintf "<$*>\\033[?2004h\\n"\ncat\n', { mode: 0o755 })
  const file = join(folder, 'cli-provider-sessions/own.json')
  const bridge = makeBridge({
    providers: {
      withOwnProvider: () => ({ ok: true, settings: { option: '--settings', file } }),
      resolveLiveProviderId: () => 'live',
      mayGetAddress: () => false,
    },
    environment: { PATH: `${folder}:${process.env.PATH}`, HOME: home },
  })
  const request = { kind: 'cli', initialCommand: 'claude', meta: { cmd: 'claude' }, providerId: 'own' } as const
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, request)
  await until(() => expect(outputOf(sessionId)).toContain(`<--settings ${file}>`))
  const lines = [
    ['claude -c', null],
    ['claude --settings "$PELORA_SETTINGS" -c', 'own'],
  ] as const
  for (const [line, id] of lines) {
    bridge.shellStreamUserInput(sessionId, '\x03')
    await until(() => expect(outputOf(sessionId)).toMatch(/\$ $/))
    bridge.shellStreamUserInput(sessionId, `${line}\r`)
    const told = { event: 'onShellProviderChanged', value: { sessionId, providerId: id, effectiveProviderId: id } }
    await vi.waitFor(() => expect(sent).toContainEqual(told), 5000)
    expect(bridge.shellStreamList()).toMatchObject([{ providerId: id, effectiveProviderId: id }])
  }
})

test.for([
  ['zsh', '.zshrc'],
  ['fish', '.config/fish/config.fish'],
] as const)(
  'an agent is found, and finds its key, where its user’s %s says, and works in its folder',
  async ([shell, startFile], { skip }) => {
    const SHELL = findProgram(shell)
    skip(!SHELL, 'it is not installed')
    mkdirSync(join(home, '.config/fish'), { recursive: true })
    writeFileSync(join(home, startFile), `export PATH="${folder}:$PATH"\nexport OPENAI_API_KEY=sk-own\ncd /\n`)
    const agent = '#!/bin/sh\n[ "$1" = --help ] && echo "  --no-daemon" && exit\necho "<$* $OPENAI_API_KEY $PWD>"\n'
    writeFileSync(join(folder, 'codex'), agent, { mode: 0o755 })
    const bridge = makeBridge({ environment: { SHELL } })
    const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', initialCommand: 'codex' })
    await until(() => expect(outputOf(sessionId)).toContain(`<--no-daemon sk-own ${folder}>`))
  },
)

test('an agent gets its switches also where start files call another shell', async () => {
  writeFileSync(join(home, '.bashrc'), "case $0 in *bash) exec ksh ;; esac\nPS1='» '\n")
  symlinkSync('/bin/bash', join(folder, 'ksh'))
  const agent = '#!/bin/sh\n[ "$1" = --help ] && echo "  --no-daemon" && exit\necho "<$*>"\n'
  writeFileSync(join(folder, 'codex'), agent, { mode: 0o755 })
  const bridge = makeBridge({ environment: { PATH: `${folder}:${process.env.PATH}`, HOME: home } })
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', initialCommand: 'codex' })
  await until(() => expect(outputOf(sessionId)).toContain('<--no-daemon>'))
})

test('the command that a terminal was opened for reaches no question of the shell’s files, and no program of its user', async () => {
  const help = 'until [ -e told ]; do sleep 0.1; done; exit'
  const agent = `#!/bin/sh\nif [ "$1" = --help ]; then ${help}; fi\necho welcome\nexec sed "s/.*/<&>/"\n`
  writeFileSync(join(folder, 'codex'), agent, { mode: 0o755 })
  const bridge = makeBridge({ environment: { PATH: `${folder}:${process.env.PATH}`, HOME: home } })
  const start = () => bridge.shellStreamSpawn(owner, folder, { kind: 'cli', initialCommand: 'codex' }).sessionId

  writeFileSync(join(home, '.bashrc'), "PS1='» '\n")
  const impatient = start()
  await until(() => expect(outputOf(impatient)).toMatch(/» $/))
  await new Promise((resolve) => setTimeout(resolve, 1000))
  bridge.shellStreamUserInput(impatient, 'codex\r')
  await until(() => expect(outputOf(impatient)).toMatch(/codex\s+welcome\s+$/))
  writeFileSync(join(folder, 'told'), '')

  writeFileSync(join(home, '.bashrc'), "PS1='» '\n[ -t 0 ] && read -p 'key: ' key && echo \"[$key]\"\n")
  const asked = start()
  await until(() => expect(outputOf(asked)).toBe('key: '))
  await new Promise((resolve) => setTimeout(resolve, 1500))
  expect(outputOf(asked)).toBe('key: ')
  expect(bridge.terminal(asked).isOpening).toBe(true)
  bridge.shellStreamUserInput(asked, 'secret\r')
  await until(() => expect(outputOf(asked)).toMatch(/\[secret\].*codex\s+welcome/s))
  expect(bridge.terminal(asked).isOpening).toBe(false)
  expect(outputOf(impatient)).toMatch(/codex\s+welcome\s+$/)
})

test.skipIf(process.platform === 'win32')(
  'letters that come before the prompt don’t keep the agent from its start',
  async () => {
    writeFileSync(join(home, '.bashrc'), "PS1='» '\nsleep 1\n")
    writeFileSync(join(folder, 'claude'), '#!/bin/sh\necho welcome\ncat\n', { mode: 0o755 })
    const bridge = makeBridge({ environment: { PATH: `${folder}:${process.env.PATH}`, HOME: home } })
    const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', initialCommand: 'claude' })
    bridge.shellStreamUserInput(sessionId, 'fix')
    await until(() => expect(outputOf(sessionId)).toMatch(/claude\s+welcome/))
    expect(bridge.terminal(sessionId).typedLine.text).toBe('')
  },
)

test('what a program has read is no begun line of the shell; what was typed ahead is one', async () => {
  const bridge = makeBridge({ environment: { PATH: process.env.PATH ?? '', HOME: home } })
  writeFileSync(join(home, '.bashrc'), "PS1='» '\n")
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { shellBin: 'bash' })
  const settled = () => new Promise((resolve) => setTimeout(resolve, 600))
  const type = async (keys: string, shown: RegExp) => {
    bridge.shellStreamUserInput(sessionId, keys)
    await until(() => expect(outputOf(sessionId)).toMatch(shown))
  }
  await type('echo pager; read -rsn1; echo left\r', /pager\s+$/)
  await type('q', /left\s+» $/)
  await settled()
  expect(bridge.terminal(sessionId).typedLine.isBegun).toBe(false)
  await type('echo slow; sleep 1\r', /slow\s+$/)
  await type('echo ah', /» echo ah$/)
  await settled()
  expect(bridge.terminal(sessionId).typedLine.isBegun).toBe(true)
})

test('a password that another program asks for is no instruction', async () => {
  let hasInputBox = false
  const bridge = makeBridge({ screens: { ...noScreens, agent: () => agentReading({ hasInputBox }) } })
  const instructions: string[] = []
  bridge.onCliInstruction((_id, text) => instructions.push(text))
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', shellBin: 'cat' })
  bridge.shellStreamUserInput(sessionId, 'a password\r')
  hasInputBox = true
  bridge.shellStreamUserInput(sessionId, 'fix it\r')
  expect(instructions).toEqual(['fix it'])
})

test('an agent without a conversation is started anew, and only what it is told counts as an instruction', async () => {
  writeFileSync(join(home, '.bashrc'), "PS1='» '\n")
  const conversations = join(home, '.claude/projects', folder.replace(/\W/g, '-'))
  mkdirSync(conversations, { recursive: true })
  writeFileSync(join(conversations, 'a.jsonl'), '{}')
  const agent =
    '#!/bin/sh\n[ "$1" = -c ] && echo "No conversation found to continue" && sleep 1 && exit 1\necho welcome\ncat\n'
  writeFileSync(join(folder, 'claude'), agent, { mode: 0o755 })
  const bridge = makeBridge({ environment: { PATH: `${folder}:${process.env.PATH}`, HOME: home } })
  const instructions: string[] = []
  bridge.onCliInstruction((_id, text) => instructions.push(text))
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { kind: 'cli', initialCommand: 'claude -c' })
  await until(() => expect(outputOf(sessionId)).toContain('No conversation found'))
  bridge.shellStreamStdin(sessionId, '\x1b[?1;2c', 'an answer that it no longer reads')
  await until(() => expect(outputOf(sessionId)).toMatch(/No conversation found.*welcome/s))
  bridge.shellStreamUserInput(sessionId, 'fix the login\r')
  await until(() => expect(outputOf(sessionId)).toMatch(/fix the login\s+fix the login/))
  bridge.shellStreamUserInput(sessionId, '\x04')
  await until(() => expect(outputOf(sessionId)).toMatch(/» $/))
  bridge.shellStreamUserInput(sessionId, 'echo $((40+2))\r')
  await until(() => expect(outputOf(sessionId)).toMatch(/\s42\s/))
  expect(instructions).toEqual(['fix the login'])
})

test('a password never leaves the terminal that it was saved for', async () => {
  const bridge = makeBridge()
  const told: unknown[] = [sent]
  bridge.sessionEndSubscribers.add((_id, snapshot) => told.push(snapshot))
  const meta = { host: 'web', user: 'deploy', password: 'correct horse' }
  const { sessionId, cwd } = bridge.shellStreamSpawn(owner, '', { kind: 'ssh', shellBin: 'bash', meta })
  expect(cwd).toBe('')
  told.push(bridge.shellStreamList(), bridge.shellStreamGetStats(sessionId))
  bridge.shellStreamKill(sessionId)
  await exitTold(sessionId)
  expect(JSON.stringify(told).match(/"host":"web"/g)).toHaveLength(4)
  expect(JSON.stringify(told)).not.toContain('correct horse')
})

test('whose screen is read depends on kind and permission mode', async () => {
  const feed = vi.fn()
  const bridge = makeBridge({ screens: { ...noScreens, feed } })
  const start = (kind: TerminalKind, permMode: PermMode) =>
    bridge.shellStreamSpawn(owner, folder, { kind, permMode, shellBin: 'bash', meta: { host: 'web' } }).sessionId
  const ids = [start('cli', 'off'), start('cli', 'auto'), start('local', 'off'), start('local', 'confirm')]
  ids.push(start('ssh', 'confirm'))
  for (const id of ids) await until(() => expect(outputOf(id)).toContain('$ '))
  const read = ids.map((id) => feed.mock.calls.find(([sessionId]) => sessionId === id)?.[2].noticesOnly)
  expect(read).toEqual([true, false, undefined, false, undefined])
})

test('the order of the tabs keeps every terminal', () => {
  const bridge = makeBridge()
  const reordered = vi.fn()
  bridge.termOrderSubscribers.add(reordered)
  const [a, b, c] = [1, 2, 3].map(() => bridge.shellStreamSpawn(owner, folder, {}).sessionId)
  expect(bridge.shellStreamReorder(['unknown'])).toBe(true)
  expect(reordered).not.toHaveBeenCalled()
  expect(bridge.shellStreamReorder([c, 'unknown', b, c])).toBe(true)
  expect(bridge.shellStreamList().map(({ sessionId }) => sessionId)).toEqual([c, b, a])
  expect(reordered).toHaveBeenCalledOnce()
  expect(bridge.shellStreamReorder([])).toBe(false)
})

test('a terminal is named after its preset group when it has none', () => {
  const presetGroups = () => [{ id: 'g', name: '后端', sessions: [{ id: 'p1', name: 'api' }] }]
  const bridge = makeBridge({ presetGroups })
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, { label: ' api ' })
  expect(bridge.describeTermSession(sessionId)).toBe('api')
  bridge.syncTermPresetBinds({ [sessionId]: 'p1' })
  expect(bridge.describeTermSession(sessionId)).toBe('后端 · api')
  bridge.shellStreamSetGroup(sessionId, '  前端  ')
  bridge.shellStreamSetGroup(sessionId, ' ')
  expect(bridge.sessionIdentity(sessionId)).toEqual({ group: '前端', name: 'api' })
  expect(bridge.describeTermSession('gone')).toBe('终端')
})

test('a text that an agent has not read when it ends or falls asleep is run by no shell', async () => {
  const bridge = makeBridge()
  const { sessionId } = bridge.shellStreamSpawn(owner, '~', { kind: 'cli', shellBin: '/bin/sh' })
  const text = Array.from({ length: 500 }, (_, i) => `touch ran-${i}`).join('\n')
  const isAtShell = () =>
    until(() => expect(bridge.terminal(sessionId).foregroundProgram()).toMatch(/^(?:\/bin\/)?sh$/))
  for (const [end, agent, start] of [
    ['killed', 'sleep 701', 'exec sleep 701'],
    ['asleep', 'sleep 702', 'exec sleep 702'],
    ['killed in a script that goes on', 'sleep 703', 'sleep 703; exec sh'],
  ] as const) {
    bridge.shellStreamUserInput(sessionId, `sh -c 'stty -isig; ${start}'\r`)
    const pid = await until(async () => {
      const found = (await runningPrograms()).find(({ command }) => command.join(' ').startsWith(agent))
      expect(found).toBeDefined()
      return found!.pid
    })
    expect(bridge.shellStreamPaste(sessionId, text, 'task')).toBe(true)
    await until(() => expect(readStat(readStat(pid)[1]!)[0], 'the shell behind it stands still').toBe('T'))
    process.kill(pid, end === 'asleep' ? 'SIGSTOP' : 'SIGKILL')
    if (end === 'asleep') bridge.shellStreamUserInput(sessionId, '\x1a')
    const after = `after-${agent.at(-1)}`
    await isAtShell()
    bridge.shellStreamUserInput(sessionId, `\x15touch ${after}\r`)
    await until(() => expect(existsSync(join(home, after))).toBe(true))
    await isAtShell()
    expect(bridge.shellStreamPaste(sessionId, text, 'task'), 'a shell gets none').toBe(false)
  }
  expect(readdirSync(home).filter((name) => name.startsWith('ran'))).toEqual([])
})
