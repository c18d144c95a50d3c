import type { Rect, WindowRoute } from '@kelvaron/shared'
import { Listeners } from '../../kit/listeners.ts'
import { AppLife } from '../app-life.ts'
import { matchingDisplay, nearestDisplay } from '../display-geometry.ts'
import type {
  BridgeReceiver,
  Display,
  Host,
  HostApp,
  HostCapabilities,
  HostDialogs,
  HostDisplays,
  HostNotification,
  HostSecrets,
  HostTray,
  HostWindow,
  Point,
  TrayOptions,
  WindowEvents,
  WindowOptions,
} from '../host.ts'
import { type FrameQuirks, type VirtualDesk, VirtualFrame } from '../virtual-frame.ts'
import { WindowListeners } from '../window-listeners.ts'

export interface MemoryHostOptions {
  /** `late`: new bounds hold after 50 ms and are up to 4 pixels off. */
  readonly bounds?: 'exact' | 'late'
  /** In order; the first is the primary one. */
  readonly displays?: readonly Display[]
  readonly appDataFolder?: string
  readonly capabilities?: Partial<HostCapabilities>
}

/** 1920 × 1080 with a taskbar of 40 at the bottom. */
export const ONE_DISPLAY: readonly Display[] = [
  { id: 1, bounds: { x: 0, y: 0, width: 1920, height: 1080 }, workArea: { x: 0, y: 0, width: 1920, height: 1040 } },
]

const LATE_BOUNDS = { settleMs: 50, noise: [4, -4, 3, -2, -4, 1] }

/**
 * A desktop in memory, for tests of window logic. It behaves as awkwardly as real ones and writes down what it is asked
 * for; a test plays the user and the desktop through `window.emit`, `receive` and `life`.
 */
export class MemoryHost implements Host {
  readonly capabilities: HostCapabilities
  readonly app: HostApp
  readonly displays: HostDisplays
  readonly dialogs: HostDialogs
  readonly secrets: HostSecrets
  readonly life: AppLife

  readonly notifications: HostNotification[] = []
  readonly openedAddresses: string[] = []
  readonly openedPaths: string[] = []
  readonly errorBoxes: { readonly title: string; readonly text: string }[] = []
  readonly exitCodes: number[] = []
  /** The answers of the next dialogs, in order; cancelled when there is none. */
  readonly dialogAnswers: string[] = []
  tray: TrayOptions | undefined
  cursor: Point = { x: 0, y: 0 }
  secretsAvailable = true

  readonly #desk: VirtualDesk
  readonly #displaysChanged = new Listeners<[]>('[Host] displays')
  readonly #quirks: FrameQuirks
  #windows: MemoryWindow[] = []
  #bridge: BridgeReceiver | undefined

  constructor(options: MemoryHostOptions = {}) {
    this.#desk = { displays: options.displays ?? ONE_DISPLAY, stack: [] }
    this.#quirks = {
      ...(options.bounds === 'late' ? LATE_BOUNDS : { settleMs: 0, noise: [0] }),
      minimizedIsVisible: true,
    }
    this.capabilities = { tray: true, transparency: true, display: true, installers: true, ...options.capabilities }
    this.life = new AppLife(
      () => this.windows(),
      (code) => this.exitCodes.push(code),
    )
    this.app = memoryApp(this.life, options.appDataFolder)
    this.displays = {
      all: () => [...this.#desk.displays],
      primary: () => nearestDisplay(this.#desk.displays.slice(0, 1), this.cursor),
      nearest: (point) => nearestDisplay(this.#desk.displays, point),
      matching: (rect) => matchingDisplay(this.#desk.displays, rect),
      cursor: () => this.cursor,
      onChange: (listener) => void this.#displaysChanged.add(listener),
    }
    const nextAnswer = async () => this.dialogAnswers.shift() ?? ''
    this.dialogs = {
      openFolder: nextAnswer,
      openFile: nextAnswer,
      saveFile: nextAnswer,
      error: async (title, text) => {
        this.errorBoxes.push({ title, text })
      },
    }
    this.secrets = {
      available: () => this.secretsAvailable,
      protect: async (text) => {
        if (!this.secretsAvailable) throw new Error('No protected storage')
        return Buffer.from(`protected:${text}`).toString('base64')
      },
      unprotect: async (data) => {
        const text = Buffer.from(data, 'base64').toString()
        if (!this.secretsAvailable || !text.startsWith('protected:')) throw new Error('Not readable')
        return text.slice('protected:'.length)
      },
    }
  }

  /** A cable is pulled or plugged in; the test also moves the windows, as the desktop does. */
  setDisplays(displays: readonly Display[]): void {
    this.#desk.displays = displays
    this.#displaysChanged.emit()
  }

  createWindow(options: WindowOptions): MemoryWindow {
    const window = new MemoryWindow(this.#desk, options, this.#quirks)
    this.#windows.push(window)
    return window
  }

  windows(): MemoryWindow[] {
    this.#windows = this.#windows.filter((window) => !window.isDestroyed())
    return [...this.#windows]
  }

  /** The window that shows this route. */
  windowOf(route: WindowRoute): MemoryWindow | undefined {
    return this.windows().find((window) => window.route === route)
  }

  setBridge(receive: BridgeReceiver): void {
    this.#bridge = receive
  }

  /** A page's request or message, with the arguments as the page packed them. */
  async receive(method: string, args: readonly unknown[], from: HostWindow): Promise<unknown> {
    if (!this.#bridge) throw new Error('No bridge set')
    return this.#bridge(method, args, from)
  }

  createTray(options: TrayOptions): HostTray | undefined {
    if (!this.capabilities.tray) return undefined
    this.tray = options
    return {
      dispose: () => {
        this.tray = undefined
      },
    }
  }

  notify(notification: HostNotification): void {
    this.notifications.push(notification)
  }

  async openExternal(url: string): Promise<void> {
    this.openedAddresses.push(url)
  }

  async openPath(path: string): Promise<string> {
    this.openedPaths.push(path)
    return ''
  }

  showInFolder(path: string): void {
    this.openedPaths.push(path)
  }

  fetch(url: string, init?: RequestInit): Promise<Response> {
    return fetch(url, init)
  }

  async resolveProxy(): Promise<string> {
    return ''
  }

  serveAttachments(): void {}
}

let lastWindowId = 0

/** A window without a page: what would be pushed to it is in `sent`. */
class MemoryWindow implements HostWindow {
  readonly id = ++lastWindowId
  readonly options: WindowOptions
  readonly frame: VirtualFrame
  readonly sent: { readonly event: string; readonly value: unknown }[] = []
  route: WindowRoute | undefined
  /** The last load asked for the local build. */
  localBuild = false
  reloads = 0
  repaints = 0
  /** Set it to play a page that falls behind. */
  behind: Promise<void> | undefined
  readonly #listeners = new WindowListeners()
  #destroyed = false

  constructor(desk: VirtualDesk, options: WindowOptions, quirks: FrameQuirks) {
    this.options = options
    this.frame = new VirtualFrame(desk, options, (event) => this.#listeners.emit(event), quirks)
    if (options.show) this.frame.show()
  }

  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void {
    return this.#listeners.on(name, listener)
  }

  /** Plays the desktop or the page: `loadFailed`, `pageGone`, `close`, anything. It changes no state. */
  emit<Name extends keyof WindowEvents>(name: Name, ...args: WindowEvents[Name]): void {
    this.#listeners.emit(name, ...args)
  }

  async load(route: WindowRoute, options: { localBuild?: boolean } = {}): Promise<void> {
    const first = this.route === undefined
    this.route = route
    this.localBuild = options.localBuild ?? false
    await Promise.resolve()
    if (this.#destroyed) return
    this.emit('loaded')
    if (first) this.emit('readyToShow')
  }

  url(): string {
    return this.route ? `memory:/#${this.route}` : ''
  }

  reload(): void {
    this.reloads += 1
    queueMicrotask(() => {
      if (!this.#destroyed) this.emit('loaded')
    })
  }

  repaint(): void {
    this.repaints += 1
  }

  send(event: string, value: unknown): void {
    if (!this.#destroyed) this.sent.push({ event, value: structuredClone(value) })
  }

  catchingUp(): Promise<void> | undefined {
    return this.behind
  }

  show(): void {
    this.#alive().show()
  }

  showInactive(): void {
    this.#alive().showInactive()
  }

  hide(): void {
    this.#alive().hide()
  }

  focus(): void {
    this.#alive().focus()
  }

  isFocused(): boolean {
    return this.#alive().isFocused()
  }

  isVisible(): boolean {
    return this.#alive().isVisible()
  }

  minimize(): void {
    this.#alive().minimize()
  }

  isMinimized(): boolean {
    return this.#alive().isMinimized()
  }

  restore(): void {
    this.#alive().restore()
  }

  maximize(): void {
    this.#alive().maximize()
  }

  unmaximize(): void {
    this.#alive().unmaximize()
  }

  isMaximized(): boolean {
    return this.#alive().isMaximized()
  }

  bounds(): Rect {
    return this.#alive().bounds()
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#alive().setBounds(bounds)
  }

  setAlwaysOnTop(on: boolean): void {
    this.#alive().alwaysOnTop = on
  }

  moveTop(): void {
    this.#alive().moveTop()
  }

  close(): void {
    if (!this.#destroyed && this.#listeners.mayClose()) this.destroy()
  }

  destroy(): void {
    if (this.#destroyed) return
    this.frame.close()
    this.#destroyed = true
    this.emit('closed')
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  /** Real windows throw as well when they are used after their end. */
  #alive(): VirtualFrame {
    if (this.#destroyed) throw new Error('Object has been destroyed')
    return this.frame
  }
}

function memoryApp(life: AppLife, appDataFolder: string | undefined): HostApp {
  return {
    version: '0.0.0',
    isPackaged: false,
    resourcesFolder: '',
    executable: process.execPath,
    appDataFolder: () => {
      if (appDataFolder === undefined) throw new Error('No application-data folder')
      return appDataFolder
    },
    setDataFolder: () => {},
    crashDumpsFolder: () => '',
    setUserModelId: () => {},
    startCrashReporter: () => {},
    takeInstanceLock: async () => true,
    onLaterStart: (listener) => void life.laterStart.add(listener),
    whenReady: async () => {},
    onQuitChosen: () => {},
    onBeforeQuit: (listener) => void life.beforeQuit.add(listener),
    onWillQuit: (listener) => void life.willQuit.add(listener),
    onQuit: (listener) => void life.quitted.add(listener),
    onChildProcessGone: (listener) => void life.childGone.add(listener),
    quit: () => life.quit(),
    exit: (code) => life.exit(code),
  }
}
