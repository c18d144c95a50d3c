import { type ChildProcess, spawn } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { SESSION_SETTINGS_FOLDER, settingsReaders } from './settings-readers.ts'

let folder: string
const started: ChildProcess[] = []
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'readers-'))
})
afterEach(() => {
  vi.unstubAllGlobals()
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

    vi.stubGlobal('process', Object.create(process, { platform: { value: platform } }))
    const found = settingsReaders('claude', { home: own!, environment: {} })
    expect(found.map(({ pid }) => pid).sort()).toEqual([wanted, moved].sort())
    expect(found.find(({ pid }) => pid === wanted)?.environment).toMatchObject(shell)
    expect(settingsReaders('codex', { home: own!, environment: {} })).toEqual([])
  },
)
