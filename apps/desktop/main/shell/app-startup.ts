import { execFileSync } from 'node:child_process'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { appFolder } from '../host/app-folder.ts'
import { openHost } from '../host/choose-host.ts'
import type { Host } from '../host/host.ts'
import { makeDataFolder, pickDataFolder } from '../kit/data-folder.ts'
import { closeOwnDoors } from '../kit/env-safety.ts'
import { type EnvReader, readEnvValue } from '../kit/env-utils.ts'
import { keepLogIn, logLine, logOf, tellStarter } from '../kit/log.ts'
import { createLifecycleLog, type LifecycleLog } from '../kit/log-file.ts'
import { AppState } from './app-state.ts'
import type { App } from './ready-sequence.ts'
import type { Run } from './run.ts'

const log = logOf('main')

/** `--show`: whoever starts Pelora by hand wants to see it; a start with the system stays in the tray. */
const SHOW_FLAG = '--show'

/** Windows close and a browser writes its profile in less. */
const QUIT_LIMIT_MS = 5000

/** Sent by whoever started the process. */
const QUIT_WORD = 'quit'

/** From the first instruction to the running application. A second instance ends in here. */
export async function startApp(): Promise<void> {
  switchConsoleToUtf8()
  const environment = { ...process.env }
  closeOwnDoors(process.env)

  const host = await openHost()
  const home = homedir()
  const picked = pickDataFolder({ environment, appDataFolder: appDataFolder(host), home })
  if (picked.warning) logLine('warn', picked.warning)
  if (!makeDataFolder(picked.folder))
    return refuseToStart(host, `数据文件夹无法写入：${picked.folder}。请检查它的权限和磁盘空间，再打开 Pelora。`)
  host.app.setDataFolder(picked.folder)
  const lifecycleLog = createLifecycleLog(picked.folder)
  const logFile = join(picked.folder, 'pelora.log')
  keepLogIn(logFile)
  const kelvaronRoot = host.app.isPackaged ? host.app.resourcesFolder : dirname(dirname(appFolder))
  const readEnv: EnvReader = (keys, partners) => readEnvValue(kelvaronRoot, keys, environment, partners)

  const runsBesideOthers = readEnv(['KELVARON_AGENT_BRIDGE_PORT']) !== undefined
  if (!runsBesideOthers && !(await host.app.takeInstanceLock())) {
    lifecycleLog(`SECOND_INSTANCE exit pid=${process.pid} — 已有实例在运行`)
    log.warn('已有Pelora桌面实例在运行，本实例退出（并行调试请设 KELVARON_AGENT_BRIDGE_PORT）')
    host.app.exit(0)
    return
  }

  const state = new AppState()
  let quitTrace = ''
  const run: Run = {
    host,
    dataFolder: picked.folder,
    home,
    kelvaronRoot,
    environment,
    readEnv,
    lifecycleLog,
    state,
    devServer: Boolean(environment.KELVARON_RENDERER_URL),
    requestQuit: () => {
      if (state.isQuitting) return
      quitTrace ||= innermostFrames()
      state.isQuitting = true
      void Promise.resolve(app?.finishWork()).finally(() => host.app.quit())
    },
  }
  let app: App | undefined

  lifecycleLog(
    `START pid=${process.pid} v=${host.app.version} env=${environment.NODE_ENV || 'prod'} argv=${process.argv.slice(2).join(' ')}`,
  )
  try {
    host.app.startCrashReporter()
    lifecycleLog(`crashReporter started, dumps=${host.app.crashDumpsFolder()}`)
  } catch (error) {
    lifecycleLog(`crashReporter start failed: ${error}`)
  }

  host.app.onBeforeQuit(() => {
    lifecycleLog(`before-quit trace=${quitTrace || innermostFrames()}`)
    // also for a quit that the system asked for, or the windows would refuse to close
    state.isQuitting = true
    app?.shutDown()
    // a page that hangs keeps its window, and a process without open stores would only swallow later starts
    setTimeout(() => host.app.exit(0), QUIT_LIMIT_MS).unref()
  })
  host.app.onWillQuit(() => lifecycleLog('will-quit'))
  host.app.onQuit((code) => lifecycleLog(`quit code=${code}`))
  host.app.onChildProcessGone(({ type, reason, exitCode, name = '' }) =>
    lifecycleLog(`child-process-gone type=${type} reason=${reason} exitCode=${exitCode} name=${name}`),
  )
  containFaults(host, lifecycleLog)

  // from the starting script on Windows, where no signal asks a program to end
  process.on('message', (word) => {
    if (word === QUIT_WORD) run.requestQuit()
  })

  host.app.onLaterStart(() => {
    lifecycleLog('second-instance → reveal main')
    app?.reveal()
  })

  const open = async () => {
    // most of the program is loaded while the desktop gets ready
    const [{ runReadySequence }] = await Promise.all([import('./ready-sequence.ts'), host.app.whenReady()])
    app = await runReadySequence(run)
    app.openWindows({ showMain: process.argv.includes(SHOW_FLAG) || !host.capabilities.tray })
    tellStarter(`Pelora is running. Its log is ${logFile}`)
  }
  // not awaited: the desktop may wait for this module before it gets ready
  void open().catch((error) => startFailed(run, error))
}

/** Without a tray and a window nobody could end this process, and every new start would only poke it. */
async function startFailed({ host, lifecycleLog, state }: Run, error: unknown): Promise<void> {
  lifecycleLog(`UNHANDLED_REJECTION ${textOf(error)}`)
  log.error('start failed:', error)
  if (state.tray || host.windows().length > 0) return
  await refuseToStart(host, error instanceof Error ? error.message : String(error))
}

async function refuseToStart(host: Host, reason: string): Promise<void> {
  await host.dialogs.error('Pelora 无法启动', reason).catch(() => undefined)
  host.app.exit(1)
}

function containFaults(host: Host, lifecycleLog: LifecycleLog): void {
  process.on('exit', (code) => lifecycleLog(`process exit code=${code}`))
  process.on('uncaughtException', (error: NodeJS.ErrnoException) => {
    lifecycleLog(`UNCAUGHT ${textOf(error)}`)
    // whoever reads our console is slow or gone; that is no reason to stop
    const isConsoleTrouble = error?.code === 'EAGAIN' || error?.code === 'EPIPE'
    try {
      if (isConsoleTrouble) log.warn('transient stream write error ignored:', error.code)
      else log.error('uncaughtException:', error)
    } catch {
      // the console is the very thing that fails
    }
    if (!isConsoleTrouble) host.app.exit(1)
  })
  process.on('unhandledRejection', (reason) => {
    lifecycleLog(`UNHANDLED_REJECTION ${textOf(reason)}`)
    log.warn('unhandled rejection:', reason)
  })
}

function textOf(error: unknown): string {
  return error instanceof Error ? (error.stack ?? error.message) : String(error)
}

function appDataFolder(host: Host): string {
  try {
    return host.app.appDataFolder()
  } catch {
    return '' // the data folder rule has its own way out
  }
}

function innermostFrames(): string {
  const frames = new Error().stack?.split('\n').slice(2, 7) ?? []
  return frames.map((frame) => frame.trim()).join(' | ')
}

function switchConsoleToUtf8(): void {
  if (process.platform !== 'win32' || !process.stdout.isTTY) return
  try {
    // hidden, it would get a console of its own and change that
    execFileSync('cmd.exe', ['/d', '/c', 'chcp 65001 > nul'], { stdio: 'ignore' })
  } catch {
    // Chinese texts then look wrong in an old console; nothing else suffers
  }
}
