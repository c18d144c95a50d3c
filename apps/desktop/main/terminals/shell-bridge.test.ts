import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { stripControlSequences } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ShellBridge, type ShellBridgeOptions } from './shell-bridge.ts'
import { TermTape } from './term-tape.ts'
import type { ScreenWatch, TerminalEndSnapshot } from './terminals.ts'

interface Sent {
  readonly event: string
  readonly value: Record<string, unknown>
}

let folder: string
let home: string
let bridges: ShellBridge[]
let sent: Sent[]

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'terminals-'))
  home = join(folder, 'home')
  mkdirSync(home)
  writeFileSync(join(home, '.bashrc'), "PS1='me@here:\\w$ '\n")
  bridges = []
  sent = []
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
})

afterEach(async () => {
  await Promise.all(bridges.map((bridge) => bridge.dispose()))
  rmSync(folder, { recursive: true, force: true })
  vi.restoreAllMocks()
})

const noScreens: ScreenWatch = {
  feed: () => undefined,
  resize: () => undefined,
  noteUserInput: () => undefined,
  unwatch: () => undefined,
  idleState: () => 'unknown',
  looksLikeBareShell: () => false,
}

function makeBridge(options: Partial<ShellBridgeOptions> = {}): ShellBridge {
  const bridge = new ShellBridge({
    dataFolder: folder,
    home,
    environment: { PATH: process.env.PATH, LANG: 'C.UTF-8', HOME: home },
    hookProgram: '/opt/pelora',
    screens: noScreens,
    providers: {
      isClaudeCommand: (command) => command.startsWith('claude'),
      materializeClaudeSessionSettings: () => ({ ok: true, path: '/settings.json' }),
      injectClaudeSettingsArg: (command) => command,
      resolveLiveProviderId: () => null,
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

const owner = {
  id: 1,
  isDestroyed: () => false,
  send: (event: string, value: unknown) => sent.push({ event, value: value as Record<string, unknown> }),
}

function outputOf(sessionId: string): string {
  const output = sent
    .filter(({ event, value }) => event === 'onShellStdout' && value.sessionId === sessionId)
    .map(({ value }) => value.data)
    .join('')
  return stripControlSequences(output)
}

async function typed(bridge: ShellBridge, sessionId: string, text: string): Promise<void> {
  await vi.waitFor(() => expect(outputOf(sessionId)).toContain('$ '), 5000)
  bridge.shellStreamUserInput(sessionId, text)
}

test('a shell starts, takes input and ends', async () => {
  const bridge = makeBridge()
  const ended: TerminalEndSnapshot[] = []
  const lines: string[] = []
  bridge.sessionEndSubscribers.add((_id, snapshot) => ended.push(snapshot))
  bridge.sseSubscribers.add((_id, data) => lines.push(data))
  const { sessionId } = bridge.shellStreamSpawn(owner, folder, {})
  expect(sent[0]?.event).toBe('onShellCreated')
  await typed(bridge, sessionId, 'echo $((6*7)); exit 3\r')
  await vi.waitFor(() => expect(ended).toHaveLength(1), 5000)
  expect(outputOf(sessionId)).toMatch(/\r\n42\r\n/)
  expect(ended[0]).toMatchObject({ sessionId, kind: 'local', cwd: folder, exitCode: 3 })
  expect(lines.at(-1)).toBe('\r\n[进程已退出, code=3]')
  expect(sent.at(-1)).toEqual({ event: 'onShellExit', value: { sessionId, code: 3 } })
  expect(bridge.shellStreamList()).toEqual([])
})
