import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readStat } from '../kit/running-programs.ts'
import { SESSION_SETTINGS_FOLDER, settingsReaders } from './settings-readers.ts'

let folder: string
const started: ChildProcess[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'readers-'))
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.unstubAllEnvs()
  for (const child of started.splice(0)) child.kill('SIGKILL')
  rmSync(folder, { recursive: true, force: true })
})

function homeOf(name: string): string {
  const home = join(folder, name)
  mkdirSync(join(home, '.claude'), { recursive: true })
  writeFileSync(join(home, '.claude/settings.json'), '{}')
  return home
}

async function start(name: string, env: Record<string, string>, ...args: string[]): Promise<number> {
  const wait = ['-e', 'console.log(1); setInterval(() => {}, 1000)', ...args]
  const child = spawn(process.execPath, wait, { argv0: name, env, stdio: ['ignore', 'pipe', 'ignore'] })
  started.push(child)
  await new Promise((resolve) => child.stdout.once('data', resolve))
  return child.pid!
}

// what macOS answers to `ps`, Linux does too
test.runIf(process.platform === 'linux').each(['linux', 'darwin'])(
  'finds the agents that follow these settings, with what their shells gave them (%s)',
  async (platform) => {
    const [own, other] = ['own', 'other'].map(homeOf)
    const shell = { HOME: own!, ANTHROPIC_CUSTOM_HEADERS: 'X-Team: a b', ANTHROPIC_BASE_URL: 'https://own.test/?a=b' }
    const wanted = await start('claude', shell)
    const moved = await start('claude', { HOME: other!, CLAUDE_CONFIG_DIR: join(own!, '.claude') })
    await start('claude', { HOME: other! })
    await start('codex', { HOME: own! })
    await start('claude', { HOME: own! }, '--', join(folder, SESSION_SETTINGS_FOLDER, 'now-1.json'))
    // under another name, and as a part of an editor
    const renamed = await start('assistant', { HOME: own! })
    mkdirSync(join(own!, '.claude/sessions'))
    writeFileSync(join(own!, `.claude/sessions/${renamed}.0123.key`), '')
    // since it was started, somebody has put the computer's clock right
    const early = await start('early', { HOME: own! })
    const note = join(own!, `.claude/sessions/${early}.json`)
    writeFileSync(note, JSON.stringify({ procStart: readStat(early)[19] }))
    utimesSync(note, 0, 0)
    // one that crashed has left its number to another program
    const stranger = await start('editor', { HOME: own! })
    writeFileSync(join(own!, `.claude/sessions/${stranger}.json`), JSON.stringify({ pid: stranger, procStart: '1' }))
    const extension = await start('node', { HOME: own! }, '--', '/ext/vendor.claude-code-2.0.1/resources/cli.js')

    vi.stubGlobal('process', Object.create(process, { platform: { value: platform } }))
    // of agents that others start and end meanwhile the system may tell too little
    const ours = new Set(started.map((child) => child.pid))
    const found = (await settingsReaders('claude', { home: own!, environment: {} })).filter(({ pid }) => ours.has(pid))
    expect(found.map(({ pid }) => pid).sort()).toEqual([wanted, moved, renamed, early, extension].sort())
    expect(found.find(({ pid }) => pid === wanted)?.environment).toMatchObject(shell)
    expect(await settingsReaders('codex', { home: own!, environment: {} })).toEqual([])
  },
)

test.runIf(process.platform === 'linux')('holds nothing up while Windows takes its time to list them', async () => {
  const home = homeOf('own')
  const wanted = await start('claude', { HOME: home })
  const go = join(folder, 'go')
  const list = `#!/bin/sh\nuntil [ -e '${go}' ]; do sleep 0.05; done\nprintf '%s' '${wanted} "C:\\Program Files\\claude.exe" -p'\n`
  writeFileSync(join(folder, 'powershell'), list, { mode: 0o755 })
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`)
  vi.stubGlobal('process', Object.create(process, { platform: { value: 'win32' } }))
  const found = settingsReaders('claude', { home, environment: { OWN: '1' } })
  writeFileSync(go, '')
  expect(await found).toEqual([{ pid: wanted, environment: { OWN: '1' } }])
})
