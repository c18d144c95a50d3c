import { type ChildProcess, spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { KelvaronMemoryStore } from '@kelvaron/server'
import type { WindowRoute } from '@kelvaron/shared'
import type { DriverWindow } from '../../main/host/chromium/driver-door.ts'
import { NODE_FLAGS } from '../../main/host/chromium/node-flags.ts'
import { withOwnHandles } from '../../main/kit/own-handles.ts'
import { AppWindow } from './app-window.ts'
import { DriverChannel } from './driver-channel.ts'
import { plainShell } from './plain-shell.ts'
import { waitFor } from './wait-for.ts'

const MAIN_FILE = join(import.meta.dirname, '../../dist/main/main.js')

/** The folder of the fake agents, for `path`. */
export const FAKE_AGENTS = join(import.meta.dirname, '../fake-agent/bin')

/** An application that was asked to end and is still there is ended the hard way. */
const END_MS = 30_000

/** The only names that reach the application from whoever runs the tests. */
const INHERITED = ['PATH', 'LANG', 'LC_ALL', 'USER', 'LOGNAME', 'TMPDIR', 'TERM', 'TZ', 'PELORA_BROWSER']

export interface LaunchOptions {
  /** Home and data folder are temporary ones, and go with the run, unless they are given. */
  readonly home?: string
  readonly dataFolder?: string
  readonly env?: Readonly<Record<string, string>>
  /** Folders that are searched for programs first, such as `FAKE_AGENTS`. */
  readonly path?: readonly string[]
  /** Starts with a user logged in; on unless switched off. */
  readonly loggedIn?: boolean
  /** The cloud of an earlier run, which then stays open at the end of this one. */
  readonly cloud?: LocalCloud
  readonly args?: readonly string[]
  /** Another program on the same desktop host. */
  readonly mainFile?: string
}

/** Starts the real application without a display, beside a cloud of its own. Nothing of it outlives the run. */
export async function launchApp(options: LaunchOptions = {}): Promise<RunningApp> {
  const mainFile = options.mainFile ?? MAIN_FILE
  if (!existsSync(mainFile)) throw new Error('Pelora is not built yet: npm run build')
  const folder = mkdtempSync(join(tmpdir(), 'pelora-test-'))
  const home = options.home ?? join(folder, 'home')
  const dataFolder = options.dataFolder ?? join(folder, 'data')
  for (const path of [home, dataFolder, join(folder, 'bin')]) mkdirSync(path, { recursive: true })

  const cloud = options.cloud ?? (await startLocalCloud())
  if (options.loggedIn ?? true) logIn(dataFolder, cloud)

  const openedFile = join(folder, 'opened')
  writeFileSync(join(folder, 'bin', 'xdg-open'), `#!/bin/sh\nprintf '%s\\n' "$1" >> '${openedFile}'\n`, { mode: 0o755 })

  const inherited = Object.fromEntries(INHERITED.map((name) => [name, process.env[name]]))
  const args = [...NODE_FLAGS, mainFile, ...(options.args ?? [])]
  // it could hold the terminals of a test's own server open
  const child = spawn(...withOwnHandles(process.execPath, args, 4), {
    cwd: home,
    env: {
      ...inherited,
      HOME: home,
      KELVARON_USER_DATA_DIR: dataFolder,
      KELVARON_CLOUD_API_URL: cloud.url,
      PELORA_DRIVER: '1',
      ...plainShell(home, [join(folder, 'bin'), ...(options.path ?? []), process.env.PATH].join(delimiter)),
      ...options.env,
    },
    stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
  })
  return new RunningApp({ child, cloud, ownsCloud: !options.cloud, folder, home, dataFolder, openedFile })
}

interface AppParts {
  readonly child: ChildProcess
  readonly cloud: LocalCloud
  readonly ownsCloud: boolean
  readonly folder: string
  readonly home: string
  readonly dataFolder: string
  readonly openedFile: string
}

interface AppEnd {
  readonly code: number | null
  readonly signal: NodeJS.Signals | null
}

export class RunningApp {
  readonly cloud: LocalCloud
  readonly home: string
  readonly dataFolder: string
  readonly pid: number
  /** Settles when the process has ended, for whatever reason. */
  readonly ended: Promise<AppEnd>
  readonly #parts: AppParts
  readonly #channel: DriverChannel
  readonly #startedAt = new Date().toISOString()
  #output = ''

  constructor(parts: AppParts) {
    this.#parts = parts
    this.cloud = parts.cloud
    this.home = parts.home
    this.dataFolder = parts.dataFolder
    const { child } = parts
    this.pid = child.pid ?? 0
    this.#channel = new DriverChannel(child)
    for (const stream of [child.stdout, child.stderr]) {
      stream?.setEncoding('utf8').on('data', (text: string) => {
        this.#output += text
      })
    }
    this.ended = new Promise((resolve, reject) => {
      child.once('error', reject)
      child.once('exit', (code, signal) => resolve({ code, signal }))
    })
    this.ended.catch(() => {}) // whoever waits for it hears of it
  }

  /** Waits for the window of this route and its page. */
  async window(route: WindowRoute): Promise<AppWindow> {
    const find = async () => (await this.windows()).find((window) => window.route === route && window.loaded)
    const { id } = await waitFor(find, `the window ${route}`).catch((error) => {
      throw new Error(`${error.message}. It wrote:\n${this.output()}`)
    })
    return new AppWindow(this.#channel, id)
  }

  windows(): Promise<DriverWindow[]> {
    return this.#channel.ask({ ask: 'windows' })
  }

  /** The lifecycle log. */
  log(): string {
    const file = join(this.dataFolder, 'main-lifecycle.log')
    return existsSync(file) ? readFileSync(file, 'utf8') : ''
  }

  /** What the application wrote to its console, and since its start to its log. */
  output(): string {
    const files = ['pelora.log.1', 'pelora.log'].map((name) => join(this.dataFolder, name)).filter(existsSync)
    const lines = files.flatMap((file) => readFileSync(file, 'utf8').split('\n'))
    const first = lines.findIndex((line) => line.slice(1) >= this.#startedAt)
    return [this.#output, ...(first < 0 ? [] : lines.slice(first))].join('\n')
  }

  /** Addresses, files and folders that were handed to the system's opener, oldest first. */
  opened(): string[] {
    const { openedFile } = this.#parts
    return existsSync(openedFile) ? readFileSync(openedFile, 'utf8').trimEnd().split('\n') : []
  }

  /** What the user picks in the next folder, open and save dialogs; without it they are cancelled. */
  answerDialogs(...paths: string[]): Promise<void> {
    return this.#channel.ask({ ask: 'answerDialogs', paths })
  }

  notifications(): Promise<{ title: string; body: string }[]> {
    return this.#channel.ask({ ask: 'notifications' })
  }

  /** The system's own quit, such as its quit key. */
  async quit(): Promise<AppEnd> {
    this.#channel.ask({ ask: 'quit' }).catch(() => {}) // it may end before it answers
    return this.#waitForEnd()
  }

  /** A termination signal. */
  async terminate(): Promise<AppEnd> {
    this.#parts.child.kill('SIGTERM')
    return this.#waitForEnd()
  }

  /** Ends it on the spot, as a power cut would. */
  async kill(): Promise<AppEnd> {
    this.#parts.child.kill('SIGKILL')
    return this.#waitForEnd()
  }

  /** Ends everything that this run has started and removes its folders. */
  async dispose(): Promise<void> {
    const { child, cloud, ownsCloud, folder } = this.#parts
    if (child.exitCode === null && child.signalCode === null) await this.quit()
    if (ownsCloud) await cloud.close()
    // the browser may still write its last lines
    rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
  }

  [Symbol.asyncDispose](): Promise<void> {
    return this.dispose()
  }

  async #waitForEnd(): Promise<AppEnd> {
    const timer = setTimeout(() => this.#parts.child.kill('SIGKILL'), END_MS)
    const end = await this.ended
    clearTimeout(timer)
    return end
  }
}

/** As after a login of an earlier run. */
function logIn(dataFolder: string, cloud: LocalCloud): void {
  const store = new KelvaronMemoryStore(join(dataFolder, 'kelvaron-memory.sqlite'), 'test')
  store.setSetting('cloud.auth.token', cloud.loginToken())
  store.setSetting('cloud.auth.user', JSON.stringify(cloud.user()))
  store.close()
}
