import { homedir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { Listeners } from '../../kit/listeners.ts'
import { logOf } from '../../kit/log.ts'
import { appFolder, appVersion } from '../app-folder.ts'
import { AppLife } from '../app-life.ts'
import { matchingDisplay, nearestDisplay } from '../display-geometry.ts'
import type {
  BridgeReceiver,
  Host,
  HostApp,
  HostCapabilities,
  HostDialogs,
  HostDisplays,
  HostNotification,
  HostTray,
  Point,
  SchemeAnswer,
  WindowOptions,
} from '../host.ts'
import { PageAddresses } from '../page-address.ts'
import { ProtectedTexts } from '../protected-texts.ts'
import type { VirtualDesk } from '../virtual-frame.ts'
import { BrowserDesk } from './browser-desk.ts'
import { BrowserProcess } from './browser-process.ts'
import { ChromiumWindow, type OpenedPage, type WindowSurroundings } from './chromium-window.ts'
import type { DevToolsEvent } from './devtools.ts'
import { DevToolsMirror } from './devtools-mirror.ts'
import { createDialogs, type DialogPage } from './dialogs.ts'
import { openDriverDoor, takeDoorFlag } from './driver-door.ts'
import { findBrowser } from './find-browser.ts'
import { InstanceLock } from './instance-lock.ts'
import { PAGE_ORIGIN, readPageFile } from './page-server.ts'
import { loadPreload, preparePage } from './prepare-page.ts'
import { SystemOpener } from './system-opener.ts'
import { X11Desk } from './x11-desk.ts'

const log = logOf('Host')

/** The pages are built for it, as `vite.renderer.ts` says. */
const OLDEST_BROWSER = 120

/** What a desktop without a display looks like: Full HD with a taskbar, unless a picture of another one is wanted. */
const headlessScreen = (size = '1920x1080') => `--screen-info={0,0 ${size} workAreaBottom=40}`

/** The browser gets this long to write its profile at the end. */
const BROWSER_END_MS = 2000

const ATTACHMENT_SCHEME = 'kelvaron-file:'

interface Browser {
  readonly process: BrowserProcess
  readonly desk: BrowserDesk
}

/** Draws Pelora's windows with an installed browser, where Electron's program is not there or there is no display. */
export class ChromiumHost implements Host {
  readonly capabilities: HostCapabilities
  readonly app: HostApp
  readonly displays: HostDisplays
  readonly dialogs: HostDialogs
  readonly secrets = new ProtectedTexts(() => this.#needDataFolder())
  readonly life: AppLife
  /** For tests, which play the user: the answers of the next dialogs, and what was shown. */
  readonly dialogAnswers: string[] = []
  readonly notifications: HostNotification[] = []

  readonly #program: string
  readonly #x11: X11Desk | undefined
  readonly #isDriven: boolean
  readonly #opener = new SystemOpener()
  readonly #addresses: PageAddresses
  readonly #desk: VirtualDesk = { displays: [], stack: [] }
  readonly #displaysChanged = new Listeners<[]>('[Host] displays')
  readonly #surroundings: WindowSurroundings
  #dataFolder: string | undefined
  #lock: InstanceLock | undefined
  #browser: Promise<Browser> | undefined
  #windows: ChromiumWindow[] = []
  #bridge: BridgeReceiver | undefined
  #serveAttachment: ((url: string) => Promise<SchemeAnswer>) | undefined
  #ending = false

  private constructor(program: string, hasDisplay: boolean, x11: X11Desk | undefined, isDriven: boolean) {
    this.#isDriven = isDriven
    this.#program = program
    this.#x11 = x11
    this.#addresses = new PageAddresses(`${PAGE_ORIGIN}/index.html`, process.env.KELVARON_RENDERER_URL)
    this.capabilities = {
      tray: false,
      transparency: !hasDisplay,
      display: hasDisplay,
      installers: process.platform === 'win32' || isDriven,
    }
    this.life = new AppLife(
      () => this.windows(),
      (code) => void this.#end(code),
    )
    this.app = this.#createApp()
    this.displays = {
      all: () => [...this.#desk.displays],
      primary: () => nearestDisplay(this.#desk.displays.slice(0, 1), { x: 0, y: 0 }),
      nearest: (point) => nearestDisplay(this.#desk.displays, point),
      matching: (rect) => matchingDisplay(this.#desk.displays, rect),
      cursor: () => this.cursor(),
      onChange: (listener) => void this.#displaysChanged.add(listener),
    }
    this.dialogs = isDriven ? this.#drivenDialogs() : createDialogs(this.#dialogPage(), hasDisplay)
    this.#surroundings = {
      desk: this.#desk,
      addresses: this.#addresses,
      headless: !hasDisplay,
      openPage: (window) => {
        const open = () => this.#openPage(window)
        return x11 ? x11.whileOpening(open) : open()
      },
      bridge: () => this.#bridge,
      serve: (url) => this.#serve(url),
    }
    for (const signal of ['SIGTERM', 'SIGINT', 'SIGHUP'] as const) process.on(signal, () => this.app.quit())
  }

  static async open(): Promise<ChromiumHost> {
    const program = findBrowser()
    if (!program) {
      throw new Error('找不到可以显示窗口的浏览器。请安装 Chromium，或用 PELORA_BROWSER 指定一个浏览器。')
    }
    const isDriven = takeDoorFlag()
    const x11 = process.env.DISPLAY ? await X11Desk.connect(process.env.DISPLAY) : undefined
    const hasDisplay = process.platform === 'linux' ? x11 !== undefined : true
    const host = new ChromiumHost(program, hasDisplay, x11, isDriven)
    if (isDriven) openDriverDoor(host)
    return host
  }

  createWindow(options: WindowOptions): ChromiumWindow {
    const window = new ChromiumWindow(options, this.#surroundings)
    this.#windows.push(window)
    return window
  }

  windows(): ChromiumWindow[] {
    this.#windows = this.#windows.filter((window) => !window.isDestroyed())
    return [...this.#windows]
  }

  setBridge(receive: BridgeReceiver): void {
    this.#bridge = receive
  }

  createTray(): HostTray | undefined {
    return undefined
  }

  notify(notification: HostNotification): void {
    if (this.#isDriven) {
      this.notifications.push(notification)
      return
    }
    this.#startedBrowser().then(
      ({ desk }) => desk.notify(notification.title, notification.body, notification.onClick),
      (error) => log.warn('notification:', error),
    )
  }

  openExternal(url: string): Promise<void> {
    return this.#opener.openExternal(url)
  }

  openPath(path: string): Promise<string> {
    return this.#opener.openPath(path)
  }

  showInFolder(path: string): void {
    this.#opener.showInFolder(path)
  }

  fetch(url: string, init?: RequestInit): Promise<Response> {
    return fetch(url, init)
  }

  async resolveProxy(): Promise<string> {
    return ''
  }

  serveAttachments(serve: (url: string) => Promise<SchemeAnswer>): void {
    this.#serveAttachment = serve
  }

  cursor(): Point {
    return this.#x11?.cursor() ?? { x: 0, y: 0 }
  }

  #createApp(): HostApp {
    const { life } = this
    return {
      version: appVersion,
      isPackaged: false,
      resourcesFolder: appFolder,
      executable: process.execPath,
      appDataFolder,
      setDataFolder: (folder) => {
        this.#dataFolder = folder
      },
      crashDumpsFolder: () => join(this.#needDataFolder(), 'browser', 'Crash Reports'),
      setUserModelId: () => {},
      startCrashReporter: () => {
        throw new Error('用浏览器显示窗口时没有崩溃记录')
      },
      takeInstanceLock: async () => {
        this.#lock = new InstanceLock(this.#needDataFolder(), () => life.laterStart.emit())
        const isFirst = await this.#lock.take()
        if (isFirst) this.#startedBrowser().catch(() => {}) // `whenReady` tells
        return isFirst
      },
      onLaterStart: (listener) => void life.laterStart.add(listener),
      whenReady: async () => void (await this.#startedBrowser()),
      onQuitChosen: () => {},
      onBeforeQuit: (listener) => void life.beforeQuit.add(listener),
      onWillQuit: (listener) => void life.willQuit.add(listener),
      onQuit: (listener) => void life.quitted.add(listener),
      onChildProcessGone: (listener) => void life.childGone.add(listener),
      quit: () => life.quit(),
      exit: (code) => process.exit(code),
    }
  }

  #dialogPage(): DialogPage {
    return {
      prompt: async (parent, text, proposal) => {
        const windows = this.windows()
        const window = windows.find((candidate) => candidate === parent) ?? windows.find((other) => other.isVisible())
        const expression = `prompt(${JSON.stringify(text)}, ${JSON.stringify(proposal)})`
        const answer = await window?.devtools('Runtime.evaluate', { expression, returnByValue: true })
        const { value } = (answer as { result: { value?: unknown } } | undefined)?.result ?? {}
        return typeof value === 'string' ? value : undefined
      },
      alert: async (text) => {
        const { desk } = await this.#startedBrowser()
        this.#x11?.showDesk()
        await desk.evaluate(`alert(${JSON.stringify(text)})`)
        await this.#x11?.hideDesk()
      },
    }
  }

  #drivenDialogs(): HostDialogs {
    const answer = async () => this.dialogAnswers.shift() ?? ''
    const error = async (title: string, text: string) => log.error(`${title}: ${text}`)
    return { openFolder: answer, openFile: answer, saveFile: answer, error }
  }

  #needDataFolder(): string {
    if (this.#dataFolder === undefined) throw new Error('The data folder is not set yet')
    return this.#dataFolder
  }

  #startedBrowser(): Promise<Browser> {
    this.#browser ??= this.#startBrowser()
    return this.#browser
  }

  async #startBrowser(): Promise<Browser> {
    const headless = !this.capabilities.display
    const browser = await BrowserProcess.start({
      program: this.#program,
      profileFolder: join(this.#needDataFolder(), 'browser'),
      headless,
      flags: headless ? [headlessScreen(process.env.PELORA_SCREEN)] : ['--ozone-platform-hint=x11'],
    })
    const desk = new BrowserDesk(browser, (displays, scale) => {
      this.#desk.displays = displays
      this.#x11?.setScale(scale)
      this.#displaysChanged.emit()
    })
    browser.devtools.events.add((event) => this.#handle(desk, event))
    void browser.ended.then(({ code }) => this.#browserEnded(code ?? 1))
    await desk.start().catch((error) => {
      const ways = '请更新或重新安装它，或用 PELORA_BROWSER 指定另一个浏览器。'
      throw new Error(`浏览器不能用来显示窗口：${this.#program}。${ways}`, { cause: error })
    })
    void this.#warnIfOld(browser).catch(() => {}) // it has just ended
    await this.#x11?.hideDesk()
    return { process: browser, desk }
  }

  async #warnIfOld({ devtools }: BrowserProcess): Promise<void> {
    const { product } = await devtools.send<{ product: string }>('Browser.getVersion')
    if (Number(/\/(\d+)/.exec(product)?.[1]) >= OLDEST_BROWSER) return
    log.warn(`${product} 太旧，窗口可能显示不全。请把浏览器更新到 ${OLDEST_BROWSER} 或更新的版本：${this.#program}`)
  }

  #handle(desk: BrowserDesk, event: DevToolsEvent): void {
    if (desk.handle(event)) return
    if (event.method === 'Target.targetCrashed') {
      const { targetId, errorCode } = event.params
      this.#windows.find((window) => window.targetId === targetId)?.pageCrashed(errorCode)
      return
    }
    const { method, params, sessionId } = event
    // the browser has closed the page without asking
    if (method === 'Target.detachedFromTarget') this.#windowOf(params.sessionId)?.destroy()
    else if (sessionId !== undefined) this.#windowOf(sessionId)?.handle(event)
  }

  #windowOf(sessionId: string): ChromiumWindow | undefined {
    return this.#windows.find((window) => window.sessionId === sessionId)
  }

  async #openPage(window: ChromiumWindow): Promise<OpenedPage> {
    const { process: browser, desk } = await this.#startedBrowser()
    const { devtools } = browser
    const { sessionId, targetId } = await desk.openPage(window.frame.bounds())
    window.connect(devtools, sessionId, targetId)
    await preparePage(devtools, sessionId, await loadPreload(), window.options, this.capabilities.transparency)
    const page = { devtools, sessionId, targetId, frame: window.frame }
    const mirror = this.#x11
      ? await this.#x11.adopt(page, window.options)
      : new DevToolsMirror({ ...page, headless: !this.capabilities.display })
    return { devtools, sessionId, targetId, mirror }
  }

  #serve(url: string): Promise<SchemeAnswer> | undefined {
    if (url.startsWith(`${PAGE_ORIGIN}/`)) return readPageFile(join(appFolder, 'dist', 'renderer'), url)
    if (url.startsWith(ATTACHMENT_SCHEME)) return this.#serveAttachment?.(url)
    return undefined
  }

  /** Pages can be loaded again in a new browser, so the terminals behind them live on. */
  #browserEnded(exitCode: number): void {
    if (this.#ending) return
    this.#browser = undefined
    this.life.childGone.emit({ type: 'Browser', reason: 'crashed', exitCode })
    for (const window of this.windows()) window.browserGone()
  }

  async #end(code: number): Promise<void> {
    this.#ending = true
    this.#lock?.release()
    const browser = await this.#browser?.catch(() => undefined)
    await browser?.process.stop(BROWSER_END_MS)
    process.exit(code)
  }
}

function appDataFolder(): string {
  const { XDG_CONFIG_HOME, APPDATA } = process.env
  if (process.platform === 'win32') {
    if (!APPDATA) throw new Error('APPDATA is not set')
    return APPDATA
  }
  if (process.platform === 'darwin') return join(homedir(), 'Library', 'Application Support')
  return XDG_CONFIG_HOME && isAbsolute(XDG_CONFIG_HOME) ? XDG_CONFIG_HOME : join(homedir(), '.config')
}
