import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CliRuntimesAnswer } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost, type MemoryHostOptions } from '../host/memory/memory-host.ts'
import { isShown } from '../host/window-common.ts'
import { AppState } from './app-state.ts'
import { type App, runReadySequence } from './ready-sequence.ts'
import type { Run } from './run.ts'

let folder: string
let app: App | undefined

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'pelora-start-'))
  for (const name of ['log', 'warn', 'error'] as const) vi.spyOn(console, name).mockImplementation(() => undefined)
})
afterEach(() => {
  app?.shutDown()
  app = undefined
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

/** The whole application on a desktop in memory, without a cloud. */
async function open(options: MemoryHostOptions = {}) {
  const host = new MemoryHost(options)
  const state = new AppState()
  const dataFolder = join(folder, 'data')
  mkdirSync(dataFolder, { recursive: true })
  const run: Run = {
    host,
    state,
    dataFolder,
    home: folder,
    kelvaronRoot: folder,
    environment: { PATH: process.env.PATH, HOME: folder, KELVARON_DATA_DIR: join(folder, 'kelvaron') },
    readEnv: () => undefined,
    lifecycleLog: () => undefined,
    devServer: false,
    requestQuit: () => {
      state.isQuitting = true
      host.app.quit()
    },
  }
  app = await runReadySequence(run)
  app.openWindows({ showMain: false })
  const main = host.windowOf('/main')
  if (!main) throw new Error('no main window')
  return { host, state, run, main, ask: (method: string, ...args: unknown[]) => host.receive(method, args, main) }
}

test('starts hidden behind tray and pet, and every request has its handler', async () => {
  const { host, main, ask } = await open()
  expect(host.tray?.menu).toHaveLength(5)
  await vi.waitFor(() => expect([isShown(main), isShown(host.windowOf('/floating'))]).toEqual([false, true]))
  expect(await ask('cliIdleStateAll')).toEqual({})
  expect(await ask('shellList')).toEqual({ sessions: [] })
  expect(await ask('deployActiveGet')).toEqual({ count: 0, changed: false })
})

test('a setting is stored, reaches every window and takes effect at once', async () => {
  const { host, state, main, ask } = await open()
  await ask('setSetting', 'ui.bgImage', '')
  await ask('setSetting', 'ui.bgImageList', 'x'.repeat(20_000))
  await ask('setSetting', 'ui.closeBehavior', 'quit')
  await ask('setSetting', 'ui.closeBehavior', 'exit')
  await ask('setSetting', 'cloud.auth.token', 'stolen')
  await ask('setSetting', 'ui.showFloatingPet', 'false')
  await ask('uiThemePreview', { themeId: 'light', bgFrost: '5', other: 1 })
  expect(isShown(host.windowOf('/floating'))).toBe(false)
  const patches = main.sent.filter(({ event }) => event === 'onUiThemePatch').map(({ value }) => value)
  expect(patches).toEqual([{ bgImage: null }, { themeId: 'light' }])
  const told = main.sent.filter(({ event }) => event === 'onSettingChanged').map(({ value }) => value)
  expect(told.slice(0, 3)).toEqual([
    { key: 'ui.bgImage', value: '' },
    { key: 'ui.bgImageList' },
    { key: 'ui.closeBehavior', value: 'quit' },
  ])
  expect(told).not.toContainEqual({ key: 'cloud.auth.token', value: 'stolen' })
  expect(state.isQuitting).toBe(false)
  await ask('closeMainWindow')
  await vi.waitFor(() => expect(state.isQuitting).toBe(true))

  app?.shutDown()
  const again = await open()
  await again.ask('closeMainWindow')
  expect(again.state.isQuitting).toBe(false)
  expect(again.host.windowOf('/floating')).toBeUndefined()
  expect(await again.ask('getSetting', 'ui.closeBehavior')).toBe('exit')
})

test.skipIf(process.platform === 'win32')('new terminals find a program that was installed meanwhile', async () => {
  const { main, ask } = await open()
  const bin = join(folder, '.local/bin')
  mkdirSync(bin, { recursive: true })
  writeFileSync(join(bin, 'kimi'), '#!/bin/sh\necho "welcome $((40 + 2))"\n', { mode: 0o755 })
  const { runtimes } = (await ask('cliProviderRuntimes')) as CliRuntimesAnswer
  expect(runtimes.find(({ cli }) => cli === 'kimi')?.via).toBe(join(bin, 'kimi'))
  await ask('shellSpawn', folder, { kind: 'local', initialCommand: 'kimi' })
  const output = () =>
    main.sent.filter(({ event }) => event === 'onShellStdout').map(({ value }) => JSON.stringify(value))
  await vi.waitFor(() => expect(output().join('')).toContain('welcome 42'))
})

test('shutting down twice is harmless', async () => {
  await open()
  app?.shutDown()
  expect(() => app?.shutDown()).not.toThrow()
})

test('damaged settings are kept aside, and the start goes on', async () => {
  const data = join(folder, 'data')
  const damaged = 'this is no database, but it may be rescued'
  mkdirSync(data)
  writeFileSync(join(data, 'kelvaron-memory.sqlite'), damaged)
  const { ask } = await open()
  expect(await ask('getSetting', 'ui.closeBehavior')).toBeNull()
  const kept = readdirSync(data).filter((name) => name.startsWith('kelvaron-memory'))
  expect(kept.map((name) => readFileSync(join(data, name), 'latin1'))).toContain(damaged)
})
