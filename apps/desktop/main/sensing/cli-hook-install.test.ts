import { execFileSync, spawn, spawnSync } from 'node:child_process'
import { once } from 'node:events'
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parse } from 'smol-toml'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { findCodexNotify } from '../agents/codex/notify-entry.ts'
import { HookInstaller, type HookInstallerOptions } from './cli-hook-install.ts'

let root: string
let home: string
let claudeFile: string
let codexFile: string
let kimiFile: string

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  // blanks and signs that a shell would expand
  root = mkdtempSync(join(tmpdir(), 'hook install $HOME '))
  home = join(root, 'home')
  claudeFile = join(home, '.claude', 'settings.json')
  codexFile = join(home, '.codex', 'config.toml')
  kimiFile = join(home, '.kimi-code', 'config.toml')
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(root, { recursive: true, force: true })
})

function installer(options: Partial<HookInstallerOptions> = {}) {
  const usual = { dataFolder: join(root, 'data'), executable: process.execPath, isPackaged: false }
  return new HookInstaller({ home, environment: {}, ...usual, ...options })
}

function write(file: string, text: string): void {
  mkdirSync(join(file, '..'), { recursive: true })
  writeFileSync(file, text)
}

const read = (file: string) => readFileSync(file, 'utf8')

const USER_SETTINGS = `{
  // mine
  "model": "opus",
  "env": { "ANTHROPIC_AUTH_TOKEN": "secret" },
  "hooks": {
    "Stop": [{ "hooks": [{ "type": "command", "command": "say done" }] }],
    "PreToolUse": [{ "matcher": "Bash", "hooks": [] }],
  },
}`

test('entries of a data folder that is used no longer are replaced', () => {
  write(claudeFile, USER_SETTINGS)
  write(kimiFile, 'default_model = "k3"\n')
  installer({ dataFolder: join(root, 'earlier'), platform: 'win32' }).installCliHooks()
  for (const file of [claudeFile, codexFile, kimiFile]) expect(read(file)).toContain('earlier')
  installer().installCliHooks()
  for (const file of [claudeFile, codexFile, kimiFile]) expect(read(file)).not.toContain('earlier')
  expect(JSON.parse(read(claudeFile)).hooks.Stop).toHaveLength(2)
})

describe('Claude Code', () => {
  test('our entries come behind the user’s own and go again without a trace', () => {
    write(claudeFile, USER_SETTINGS)
    chmodSync(claudeFile, 0o600)
    installer().installCliHooks()
    expect(installer().isInstalled('claude')).toBe(true)

    const installed = JSON.parse(read(claudeFile))
    expect(Object.keys(installed.hooks)).toEqual(['Stop', 'PreToolUse', 'UserPromptSubmit', 'SessionEnd'])
    expect(installed.hooks.Stop).toHaveLength(2)
    expect(installed.hooks.Stop[0].hooks[0].command).toBe('say done')
    if (process.platform !== 'win32') expect(statSync(claudeFile).mode & 0o777).toBe(0o600)

    const before = read(claudeFile)
    installer().installCliHooks()
    expect(read(claudeFile)).toBe(before)

    installer().uninstallCliHooks()
    expect(JSON.parse(read(claudeFile))).toEqual({
      model: 'opus',
      env: { ANTHROPIC_AUTH_TOKEN: 'secret' },
      hooks: {
        Stop: [{ hooks: [{ type: 'command', command: 'say done' }] }],
        PreToolUse: [{ matcher: 'Bash', hooks: [] }],
      },
    })
    expect(readdirSync(join(root, 'data', 'cli-hooks'))).toEqual(['state.json'])
  })

  test('a hook that its user has put into our entry outlives a new data folder, and ours', () => {
    installer({ dataFolder: join(root, 'earlier') }).installCliHooks()
    const settings = JSON.parse(read(claudeFile))
    const own = { type: 'command', command: 'say done' }
    settings.hooks.Stop[0].hooks.push(own)
    write(claudeFile, JSON.stringify(settings))
    installer().installCliHooks()
    installer().uninstallCliHooks()
    expect(JSON.parse(read(claudeFile))).toEqual({ hooks: { Stop: [{ hooks: [own] }] } })
  })

  test.each(['{"hooks": ', '[]'])('a file that holds no settings stays as it is: %s', (text) => {
    vi.spyOn(console, 'warn').mockReturnValue()
    write(claudeFile, text)
    installer().installCliHooks()
    expect(installer().isInstalled('claude')).toBe(false)
    installer().uninstallCliHooks()
    expect(read(claudeFile)).toBe(text)
  })

  test('switching off what was never on costs the user no comment', () => {
    write(claudeFile, USER_SETTINGS)
    installer().uninstallCliHooks()
    expect(read(claudeFile)).toBe(USER_SETTINGS)
  })
})

describe('Codex', () => {
  test('the notifier stands at the top level and goes again', () => {
    const config = 'model = "gpt-5"\nprompt = """\n[Rules]\nnotify = ["x"]\n"""\n\n# tools\n[tools]\nnotify = ["y"]\n'
    write(codexFile, config)
    installer({ isPackaged: true, executable: '/opt/a "b"/app' }).installCliHooks()
    expect(installer().isInstalled('codex')).toBe(true)
    expect(read(codexFile)).toBe(
      config.replace('"""\n\n#', '"""\nnotify = ["/opt/a \\"b\\"/app", "--kelvaron-codex-notify"]\n\n#'),
    )
    installer().uninstallCliHooks()
    expect(read(codexFile)).toBe(config)
  })

  test.each([
    ['the user’s own', 'notify = ["notify-send", "Codex"]\n'],
    ['a list over several lines', 'notify = [\n  "notify-send",\n]\n'],
    ['single quotes', "notify = ['notify-send']\n"],
  ])('a notifier that is taken stays alone: %s', (_name, config) => {
    write(codexFile, config)
    installer().installCliHooks()
    expect(installer().isInstalled('codex')).toBe(false)
    installer().uninstallCliHooks()
    expect(read(codexFile)).toBe(config)
    expect(readdirSync(join(codexFile, '..'))).toEqual(['config.toml'])
  })

  test.each([
    ['"C:\\\\Apps\\\\app.exe", "--kelvaron-codex-notify"', []],
    ['"/opt/app", "--kelvaron-codex-notify"', []],
    ['"say", "C:\\\\Windows\\\\cmd.exe", "/c", "D:\\\\kelvaron-codex-notify.cmd"', ['"say"']],
    ['"powershell.exe", "-NoProfile", "-ExecutionPolicy", "Bypass", "-File", "D:\\\\kelvaron-codex-notify.ps1"', []],
    ['"say", "--kelvaron-codex-notify"', ['"say"']],
  ])('knows every form that was ever written: %s', (elements, foreign) => {
    expect(findCodexNotify([`notify = [${elements}]`])?.foreign).toEqual(foreign)
  })

  test('on Windows no command interpreter reads what the agent said, also after an older version', () => {
    write(
      codexFile,
      'notify = ["C:\\\\Windows\\\\System32\\\\cmd.exe", "/c", "D:\\\\cli-hooks\\\\kelvaron-codex-notify.cmd"]\n',
    )
    installer({ platform: 'win32' }).reconcileCliHooks(true)
    const [program, ...rest] =
      findCodexNotify(read(codexFile).split('\n'))?.elements?.map((element) => JSON.parse(element)) ?? []
    expect(program).toBe(process.execPath)

    const spool = join(root, 'data', 'cli-events')
    const said = '{"last-assistant-message":"done & echo hacked > file %PATH%"}'
    execFileSync(program, [...rest, said], { env: { KELVARON_SESSION_ID: 'tsh_1', KELVARON_SPOOL_DIR: spool } })
    expect(read(join(spool, 'spool-tsh_1.jsonl'))).toContain('done & echo hacked > file %PATH%')
    installer({ platform: 'win32' }).uninstallCliHooks()
    expect(read(codexFile)).not.toContain('notify')
  })

  test('takes its words out of the user’s notifier, where an earlier version put them', () => {
    write(codexFile, 'notify = ["say", "C:\\\\app.exe", "--kelvaron-codex-notify"]')
    installer().uninstallCliHooks()
    expect(read(codexFile)).toBe('notify = ["say"]')
  })
})

describe('Kimi', () => {
  const own = '[[hooks]]\nevent = "Stop"\ncommand = "say done"\n'

  test('our tables come behind the user’s own and go again without a trace', () => {
    const config = `default_model = "k3"\n\n${own}\n# mine\n[models.k3]\nmodel = "k3"\n`
    write(kimiFile, config)
    installer().installCliHooks()
    expect(installer().isInstalled('kimi')).toBe(true)
    const { hooks, ...rest } = parse(read(kimiFile)) as { hooks: { event: string; command: string }[] }
    expect(hooks.map(({ event }) => event)).toEqual(['Stop', 'UserPromptSubmit', 'Stop', 'SessionEnd'])
    expect(rest).toEqual({ default_model: 'k3', models: { k3: { model: 'k3' } } })

    const before = read(kimiFile)
    installer().installCliHooks()
    expect(read(kimiFile)).toBe(before)
    installer().uninstallCliHooks()
    expect(read(kimiFile)).toBe(config)
  })

  test.each(['hooks = []\n', '[hooks]\nStop = "say done"\n'])('hooks in another form stay alone: %s', (config) => {
    write(kimiFile, config)
    installer().installCliHooks()
    expect(installer().isInstalled('kimi')).toBe(false)
    expect(read(kimiFile)).toBe(config)
  })
})

test('a start brings back what is missing, refreshes old programs, and removes nothing', () => {
  write(join(root, 'data', 'cli-hooks', 'kelvaron-claude-hook.cmd'), 'old')
  const installed = () =>
    installer()
      .getHookStates()
      .flatMap(({ cli, isInstalled }) => (isInstalled ? [cli] : []))
  installer().reconcileCliHooks(false)
  expect(installed()).toEqual([])
  expect(existsSync(claudeFile)).toBe(false)
  installer().reconcileCliHooks(true)
  expect(installed()).toEqual(['claude', 'codex'])
  expect(read(join(root, 'data', 'cli-hooks', 'kelvaron-claude-hook.cmd'))).not.toBe('old')
  installer().reconcileCliHooks(false)
  expect(installed()).toEqual(['claude', 'codex'])
})

describe.skipIf(process.platform === 'win32')('the installed programs', () => {
  const spool = () => join(root, 'data', 'cli-events')
  const variables = () => ({
    PATH: process.env.PATH,
    KELVARON_SESSION_ID: 'tsh_1',
    KELVARON_SPOOL_DIR: spool(),
    KELVARON_HOOK_EXE: process.execPath,
    KELVARON_HOOK_DIR: join(root, 'data', 'cli-hooks'),
  })

  test('write one line for each event of an agent in our terminals', () => {
    write(kimiFile, '')
    installer().installCliHooks()
    const { command } = JSON.parse(read(claudeFile)).hooks.Stop[0].hooks[0]
    const payload = JSON.stringify({ hook_event_name: 'Stop', text: '完成 %PATH% "q"\n' })
    execFileSync('sh', ['-c', command], { env: variables(), input: payload })

    const kimi = parse(read(kimiFile)) as { hooks: { command: string }[] }
    execFileSync('sh', ['-c', kimi.hooks[0]!.command], { env: variables(), input: payload })

    const notifier = findCodexNotify(read(codexFile).split('\n'))?.elements?.map((element) => JSON.parse(element)) ?? []
    const [program, ...rest] = notifier
    execFileSync(program, [...rest, '{"type":"agent-turn-complete","hook_event_name":"x"}'], { env: variables() })

    const ours = (_agent: string) => ({ _agent, _kelvaronSessionId: 'tsh_1' })
    const events = read(join(spool(), 'spool-tsh_1.jsonl')).trimEnd().split('\n')
    expect(events.map((line) => JSON.parse(line))).toMatchObject([
      { hook_event_name: 'Stop', text: '完成 %PATH% "q"\n', ...ours('claude'), _at: expect.any(Number) },
      { hook_event_name: 'Stop', ...ours('kimi') },
      { hook_event_name: 'CodexNotify', type: 'agent-turn-complete', ...ours('codex') },
    ])
  })

  test.each([
    ['without our variables', { KELVARON_SESSION_ID: '' }, '{}'],
    ['on a computer without Pelora', { KELVARON_HOOK_DIR: '' }, '{}'],
    ['without the program', { KELVARON_HOOK_EXE: '' }, '{}'],
    ['with a broken report', {}, '{"a":'],
    ['with a report beyond all measure', {}, `{"a":"${'x'.repeat(1_100_000)}"}`],
  ])('end quietly %s', (_name, changed, input) => {
    installer().installCliHooks()
    const { command } = JSON.parse(read(claudeFile)).hooks.Stop[0].hooks[0]
    const run = spawnSync('sh', ['-c', command], { env: { ...variables(), ...changed }, input, encoding: 'utf8' })
    expect(run).toMatchObject({ status: 0, stdout: '', stderr: '' })
    expect(existsSync(spool())).toBe(false)
  })

  test('tell nothing of a Claude Code that another agent has started, without a terminal', async () => {
    installer().installCliHooks()
    const { command } = JSON.parse(read(claudeFile)).hooks.Stop[0].hooks[0]
    const inner = spawn('sh', ['-c', `CLAUDE_PID=$$; export CLAUDE_PID; echo '{}' | { ${command}; }`], {
      env: variables(),
      detached: true,
      stdio: 'ignore',
    })
    await once(inner, 'close')
    expect(existsSync(spool())).toBe(false)
  })
})
