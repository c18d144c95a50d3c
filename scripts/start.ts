import { spawn } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { delimiter, dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findRunningCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { AGENTS, messageOf } from '@kelvaron/shared'
import { pickHomeDataFolder, protectHomeDataFolder } from '../apps/desktop/main/cloud/device-identity.ts'
import { NODE_FLAGS } from '../apps/desktop/main/host/chromium/node-flags.ts'
import { readEnvValue } from '../apps/desktop/main/kit/env-utils.ts'
import { build } from './build.ts'
import { electronProgram, hasDisplay, provideBrowser } from './window-program.ts'

type Environment = NodeJS.ProcessEnv

const CLOUD_ADDRESS = 'KELVARON_CLOUD_API_URL'

/** A second Ctrl+C ends Pelora the hard way, but npm passes the first one on once more. */
const IMPATIENCE_MS = 1_000

const LAST_LINES_MS = 3_000

const root = join(import.meta.dirname, '..')
const desktop = join(root, 'apps/desktop')

export async function run(args: readonly string[]): Promise<void> {
  keepFromProxy(process.env, '127.0.0.1', 'localhost')
  if (!(await build())) process.exit(1)
  const electron = hasDisplay ? electronProgram() : undefined
  if (!electron) provideBrowser()

  const trial = args.includes('--try') ? makeTrialFolder() : undefined
  const env = trial ? trialEnvironment(trial) : withoutNpm(process.env)
  const cloud = await provideCloud(env)
  // its shells are those of Linux and macOS
  const hasServer = trial !== undefined && process.platform !== 'win32'
  const server = hasServer ? await (await import('./trial-server.ts')).startTrialServer(env) : undefined
  tellHowItRuns(trial)
  server?.tell()

  const code = await runDesktop(electron, env)
  await cloud?.close()
  await server?.close()
  if (trial) rmSync(trial, { recursive: true, force: true })
  process.exit(code)
}

/** Node's proxy would get what goes to the cloud of this machine, and can't reach it. */
function keepFromProxy(env: Environment, ...hosts: readonly string[]): void {
  if (!env.NODE_USE_ENV_PROXY) return
  const name = env.no_proxy === undefined ? 'NO_PROXY' : 'no_proxy'
  env[name] = [env[name], ...hosts].filter(Boolean).join(',')
}

/** Puts the cloud's address into `env`. Answers the cloud when it was started for this run. */
async function provideCloud(env: Environment): Promise<{ close(): Promise<void> } | undefined> {
  if (readEnvValue(root, [CLOUD_ADDRESS], env)) return undefined
  const home = env.HOME || homedir()
  protectHomeDataFolder(home)
  const stateFile = join(pickHomeDataFolder(home, env), 'local-cloud.json')
  env[CLOUD_ADDRESS] = await findRunningCloud(stateFile)
  if (env[CLOUD_ADDRESS]) return undefined
  try {
    const cloud = await startLocalCloud({ stateFile, keepsRecords: false })
    env[CLOUD_ADDRESS] = cloud.url
    return cloud
  } catch (error) {
    console.error(
      `The cloud service of this machine can't keep its files in ${dirname(stateFile)}: ${messageOf(error)}`,
    )
    console.error('Does something there belong to another user, as after a start with sudo? Is the disk full?')
    process.exit(1)
  }
}

/** Runs until Pelora ends, and answers its exit code. */
async function runDesktop(electron: string | undefined, env: Environment): Promise<number> {
  const command = electron ? [...electronFlags(), desktop] : [...NODE_FLAGS, join(desktop, 'dist/main/main.js')]
  const isWindows = process.platform === 'win32'
  const app = spawn(electron ?? process.execPath, [...command, '--show'], {
    env,
    // Terminals without a folder of their own open here.
    cwd: env.HOME || homedir(),
    stdio: ['ignore', 'inherit', 'inherit', ...(isWindows ? ['ipc' as const] : [])],
    // In a group of its own it does not get Ctrl+C itself: that would end its browser first.
    detached: !isWindows,
  })
  let endingSince = 0
  const end = () => {
    if (!endingSince) {
      endingSince = Date.now()
      // On Windows a signal would end it on the spot.
      if (isWindows) app.send('quit')
      else app.kill('SIGTERM')
    } else if (app.pid && Date.now() - endingSince > IMPATIENCE_MS) {
      if (isWindows) app.kill()
      else process.kill(-app.pid, 'SIGKILL')
    }
  }
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, end)
  const code = await new Promise<number | null>((resolve, reject) => {
    app.on('error', reject)
    app.on('exit', resolve)
  })
  if (app.pid && !isWindows) await endGroup(app.pid)
  return code ?? (endingSince ? 0 : 1)
}

/** The browser ends after the application and still writes its last lines. */
async function endGroup(group: number): Promise<void> {
  const deadline = Date.now() + LAST_LINES_MS
  try {
    while (Date.now() < deadline) {
      process.kill(-group, 0)
      await wait(50)
    }
    process.kill(-group, 'SIGKILL')
  } catch {
    // nobody is left
  }
}

function electronFlags(): string[] {
  return [
    // The main process takes them only from here. They also reach the pages, which draw as fast with them.
    `--js-flags=${NODE_FLAGS.join(' ')}`,
    // It does not start as root without this.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
    // Wayland lets no program place its windows, so the task window could not stand beside the main one.
    ...(process.platform === 'linux' && process.env.DISPLAY ? ['--ozone-platform=x11'] : []),
  ]
}

function tellHowItRuns(trial: string | undefined): void {
  if (trial) console.log(`Trial: home and data are in ${trial} and go when it ends; the agents are played by fakes`)
  if (!hasDisplay) {
    console.log('There is no display, so Pelora runs without visible windows. `npm run shot` saves pictures of them;')
    console.log('to see the windows themselves, start Pelora in a desktop session.')
  }
  console.log('Pelora is starting. Ctrl+C ends it.')
}

const NPM_NAMES = ['INIT_CWD', 'NODE', 'COLOR']

/** What npm adds for its scripts would reach every terminal that Pelora opens. */
function withoutNpm(env: Environment): Environment {
  const kept = Object.entries(env).filter(([name]) => !/^npm_/i.test(name) && !NPM_NAMES.includes(name))
  const clean: Environment = Object.fromEntries(kept)
  // npm names vi where nobody has chosen an editor.
  if (clean.EDITOR === 'vi') delete clean.EDITOR
  const isOfNpm = /[\\/]node_modules[\\/](\.bin|.*node-gyp-bin)$/
  clean.PATH = env.PATH?.split(delimiter)
    .filter((folder) => !isOfNpm.test(folder))
    .join(delimiter)
  return clean
}

function makeTrialFolder(): string {
  const folder = mkdtempSync(join(tmpdir(), 'pelora-trial-'))
  for (const name of ['home', 'data']) mkdirSync(join(folder, name))
  return folder
}

function trialEnvironment(folder: string): Environment {
  const env = withoutNpm(process.env)
  const home = join(folder, 'home')
  // The screen's key lies in the real home.
  const screenKey = join(homedir(), '.Xauthority')
  if (!env.XAUTHORITY && existsSync(screenKey)) env.XAUTHORITY = screenKey
  // These would lead Pelora and the agents to the real folders all the same.
  const agents = AGENTS.map(({ key }) => key.toUpperCase()).join('|')
  const leading = new RegExp(`^(KELVARON_|XDG_(CONFIG|DATA|STATE|CACHE)_HOME$|(${agents})_)`)
  for (const name of Object.keys(env)) {
    if (leading.test(name)) delete env[name]
  }
  return {
    ...env,
    HOME: home,
    USERPROFILE: home,
    APPDATA: join(home, 'AppData/Roaming'),
    KELVARON_USER_DATA_DIR: join(folder, 'data'),
    PATH: [join(desktop, 'test/fake-agent/bin'), env.PATH].join(delimiter),
  }
}
