import { join } from 'node:path'
import type { Rect, WindowRoute } from '@kelvaron/shared'
import { app, BrowserWindow, type BrowserWindowConstructorOptions, type WebContents } from 'electron'
import { RECEIPT_CHANNEL } from '../../../bridge/receipt.ts'
import { REST_CHANNEL } from '../../../bridge/rest.ts'
import { appFolder } from '../app-folder.ts'
import type { HostWindow, WindowEvents, WindowOptions } from '../host.ts'
import type { PageAddresses } from '../page-address.ts'
import { WindowListeners } from '../window-listeners.ts'

/** A page is asked for a receipt after this many events; joined output comes in pieces of up to 64 KB. */
const EVENTS_PER_RECEIPT = 32

export class ElectronWindow implements HostWindow {
  readonly id: number
  readonly #window: BrowserWindow
  readonly #addresses: PageAddresses
  readonly #listeners = new WindowListeners()
  #unread = 0
  #receipt: PromiseWithResolvers<void> | undefined
  /** Electron tells `show` also of a window that is on the screen already. */
  #isShown: boolean

  constructor(options: WindowOptions, addresses: PageAddresses) {
    this.#addresses = addresses
    this.#window = new BrowserWindow(electronOptions(options))
    this.id = this.#window.id
    this.#isShown = options.show
    this.#forwardEvents()
  }

  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void {
    return this.#listeners.on(name, listener)
  }

  owns(page: WebContents): boolean {
    return !this.#window.isDestroyed() && this.#window.webContents === page
  }

  async load(route: WindowRoute, { localBuild = false }: { localBuild?: boolean } = {}): Promise<void> {
    const url = localBuild ? this.#addresses.fileRendererUrl(route) : this.#addresses.rendererUrl(route)
    // `loadFailed` has told of it
    await this.#window.loadURL(url).catch(() => {})
  }

  url(): string {
    return this.#window.webContents.getURL()
  }

  reload(): void {
    this.#window.webContents.reload()
  }

  repaint(): void {
    this.#window.webContents.invalidate()
  }

  send(event: string, value: unknown): void {
    const page = this.#window.webContents
    page.send(event, value)
    this.#unread += 1
    if (this.#unread < EVENTS_PER_RECEIPT || this.#receipt) return
    this.#unread = 0
    this.#receipt = Promise.withResolvers()
    page.send(RECEIPT_CHANNEL)
  }

  /** The page has taken everything that was sent before it was asked for a receipt. A new page begins with one. */
  receiptCame(): void {
    this.#receipt?.resolve()
    this.#receipt = undefined
  }

  catchingUp(): Promise<void> | undefined {
    return this.#receipt?.promise
  }

  show(): void {
    this.#window.show()
  }

  showInactive(): void {
    this.#window.showInactive()
  }

  hide(): void {
    this.#window.hide()
  }

  focus(): void {
    this.#window.focus()
  }

  isFocused(): boolean {
    return this.#window.isFocused()
  }

  isVisible(): boolean {
    return this.#window.isVisible()
  }

  minimize(): void {
    this.#window.minimize()
  }

  isMinimized(): boolean {
    return this.#window.isMinimized()
  }

  restore(): void {
    this.#window.restore()
  }

  maximize(): void {
    this.#window.maximize()
  }

  unmaximize(): void {
    this.#window.unmaximize()
  }

  isMaximized(): boolean {
    return this.#window.isMaximized()
  }

  bounds(): Rect {
    return this.#window.getBounds()
  }

  setBounds(bounds: Partial<Rect>): void {
    this.#window.setBounds(withoutUndefined(bounds))
  }

  setAlwaysOnTop(on: boolean): void {
    this.#window.setAlwaysOnTop(on)
  }

  moveTop(): void {
    this.#window.moveTop()
  }

  close(): void {
    this.#window.close()
  }

  destroy(): void {
    this.#window.destroy()
  }

  isDestroyed(): boolean {
    return this.#window.isDestroyed()
  }

  #forwardEvents(): void {
    const window = this.#window
    const page = window.webContents
    const listeners = this.#listeners
    // Electron tells it of every page, also after a reload
    window.once('ready-to-show', () => listeners.emit('readyToShow'))
    window.on('show', () => {
      if (this.#isShown) return
      this.#isShown = true
      listeners.emit('show')
    })
    window.on('hide', () => {
      // macOS also tells it of a window that others cover, or that is minimised
      if (process.platform === 'darwin' && (window.isVisible() || window.isMinimized())) return
      this.#isShown = false
      listeners.emit('hide')
    })
    window.on('focus', () => listeners.emit('focus'))
    window.on('minimize', () => listeners.emit('minimize'))
    window.on('restore', () => listeners.emit('restore'))
    window.on('maximize', () => listeners.emit('maximize'))
    window.on('unmaximize', () => listeners.emit('unmaximize'))
    window.on('move', () => listeners.emit('move'))
    window.on('resize', () => listeners.emit('resize'))
    const tellWhetherSeen = () => {
      // a page may finish loading when its window has just gone
      if (!window.isDestroyed()) page.send(REST_CHANNEL, !window.isVisible() || window.isMinimized())
    }
    window.on('show', tellWhetherSeen)
    window.on('hide', tellWhetherSeen)
    window.on('minimize', tellWhetherSeen)
    window.on('restore', tellWhetherSeen)
    page.on('did-finish-load', tellWhetherSeen)
    window.on('close', (event) => {
      if (!listeners.mayClose()) event.preventDefault()
    })
    window.on('closed', () => {
      this.receiptCame()
      listeners.emit('closed')
    })
    // when the user logs off, Windows ends us as soon as this returns, unless we are quitting by then
    window.on('session-end', () => app.quit())
    page.on('did-finish-load', () => listeners.emit('loaded'))
    page.on('did-fail-load', (_event, code, description, url, topFrame) =>
      listeners.emit('loadFailed', { code, description, url, topFrame }),
    )
    page.on('render-process-gone', (_event, { reason, exitCode }) => listeners.emit('pageGone', { reason, exitCode }))
    page.on('console-message', ({ level, message, sourceId, lineNumber }) =>
      listeners.emit('console', { level, text: message, source: sourceId, line: lineNumber }),
    )
    page.on('will-navigate', (event) => {
      if (!listeners.mayNavigate(event.url)) event.preventDefault()
    })
    page.setWindowOpenHandler(({ url }) => {
      listeners.emit('openWindow', url)
      return { action: 'deny' }
    })
  }
}

function electronOptions(options: WindowOptions): BrowserWindowConstructorOptions {
  const { transparent, shadow, x, y } = options
  return withoutUndefined({
    title: options.title,
    width: options.width,
    height: options.height,
    x: wholePixels(x),
    y: wholePixels(y),
    minWidth: options.minWidth,
    minHeight: options.minHeight,
    frame: false,
    transparent,
    backgroundColor: transparent ? '#00000000' : options.backgroundColor,
    resizable: options.resizable,
    hasShadow: shadow,
    // the system's thick border would lie between a window without a shadow and its neighbour
    thickFrame: shadow,
    alwaysOnTop: options.alwaysOnTop,
    ...(options.inTaskbar === false && outsideTaskbar()),
    show: options.show,
    icon: options.icon,
    autoHideMenuBar: true,
    webPreferences: {
      preload: join(appFolder, 'dist/bridge/preload-electron.cjs'),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
      // a hidden or covered page keeps its timers
      backgroundThrottling: false,
    },
  })
}

/** Linux has no such wish; there the kind of the window says it. */
function outsideTaskbar(): BrowserWindowConstructorOptions {
  return process.platform === 'linux' ? { type: 'toolbar' } : { skipTaskbar: true }
}

/** Electron takes an option that is there but undefined for false. */
function withoutUndefined<Options extends object>(options: Options): Options {
  return Object.fromEntries(Object.entries(options).filter(([, value]) => value !== undefined)) as Options
}

/** A place with a fraction, or with minus zero, counts as none. */
function wholePixels(value: number | undefined): number | undefined {
  return value === undefined ? undefined : Math.round(value) + 0
}
