import { mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { WindowRoute } from '@kelvaron/shared'
import { vi } from 'vitest'
import type { desk as Desk } from './electron/desk.ts'
import { waitFor } from './wait-for.ts'

// what brings machine code is loaded for the system that really runs
await import('@lydell/node-pty')

/** What the application hears of its process. */
const PROCESS_EVENTS = ['uncaughtException', 'unhandledRejection', 'exit', 'message'] as const

/**
 * The whole application on the double of Electron, as on the given system. It runs in the test's own process, with
 * modules of its own; its end is told and doesn't end the test.
 */
export async function startOnElectron(platform: NodeJS.Platform, settings: Partial<typeof Desk> = {}) {
  const folder = mkdtempSync(join(tmpdir(), 'pelora-electron-'))
  const dataFolder = join(folder, 'data')
  mkdirSync(dataFolder, { recursive: true })
  vi.stubEnv('HOME', folder)
  vi.stubEnv('KELVARON_USER_DATA_DIR', dataFolder)
  vi.stubEnv('KELVARON_DATA_DIR', join(folder, 'kelvaron'))
  const real = process.platform
  const before = PROCESS_EVENTS.map((event) => [event, process.rawListeners(event)] as const)
  Object.defineProperty(process, 'platform', { value: platform })
  Object.defineProperty(process.versions, 'electron', { value: '45.8.3', configurable: true })
  vi.resetModules()

  const { desk } = await import('./electron/desk.ts')
  Object.assign(desk, settings)
  const { app } = await import('./electron/app.ts')
  const { BrowserWindow } = await import('./electron/window.ts')
  const { startApp } = await import('../../main/shell/app-startup.ts')
  await startApp()
  app.becomeReady()

  const findWindow = (route: WindowRoute) =>
    BrowserWindow.getAllWindows().find(({ webContents }) => webContents.getURL().endsWith(`#${route}`))
  const ended = () => desk.seen.find(({ kind }) => kind === 'end')
  return {
    desk,
    app,
    folder,
    findWindow,
    window: (route: WindowRoute) => waitFor(() => findWindow(route), `the window ${route}`),
    /** The exit code. */
    end: async () => (await waitFor(ended, 'the end of the application')).value,
    log: () => readFileSync(join(dataFolder, 'main-lifecycle.log'), 'utf8'),
    dispose() {
      if (!ended()) app.exit()
      for (const [event, listeners] of before) {
        for (const listener of process.rawListeners(event)) {
          if (!listeners.includes(listener)) process.off(event, listener as () => void)
        }
      }
      Object.defineProperty(process, 'platform', { value: real })
      Reflect.deleteProperty(process.versions, 'electron')
      vi.unstubAllEnvs()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
