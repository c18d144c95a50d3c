import { join } from 'node:path'
import type { Rect, WindowRoute } from '@kelvaron/shared'
import { BrowserWindow, ipcMain, type WebContents } from 'electron'
import { RECEIPT_CHANNEL } from '../../../bridge/receipt.ts'
import { appFolder } from '../app-folder.ts'
import type { HostWindow, WindowEvents, WindowOptions } from '../host.ts'
import type { PageAddresses } from '../page-address.ts'
import { WindowListeners } from '../window-listeners.ts'

/** A page is asked for a receipt after this many events; joined output comes in pieces of up to 64 KB. */
const EVENTS_PER_RECEIPT = 32

/** A page that has given no receipt for this long keeps nobody waiting. */
const SILENCE_MS = 1000

export class ElectronWindow implements HostWindow {
  readonly id: number
  readonly #window: BrowserWindow
  readonly #addresses: PageAddresses
  readonly #listeners = new WindowListeners()
  #unread = 0
  #receipt: Promise<void> | undefined

  constructor(options: WindowOptions, addresses: PageAddresses) {
    this.#addresses = addresses
    this.#window = new BrowserWindow({
      title: options.title,
      width: options.width,
      height: options.height,
      x: options.x,
      y: options.y,
      minWidth: options.minWidth,
      minHeight: options.minHeight,
      frame: options.frame,
      transparent: options.transparent,
      backgroundColor: options.transparent ? '#00000000' : options.backgroundColor,
      resizable: options.resizable,
      hasShadow: options.shadow,
      // the system's thick border would lie between a window without a shadow and its neighbour
      thickFrame: options.shadow,
      alwaysOnTop: options.alwaysOnTop,
      skipTaskbar: options.inTaskbar === false,
      focusable: options.focusable,
      show: options.show,
      icon: options.icon,
      autoHideMenuBar: true,
      webPreferences: {
        preload: join(appFolder, 'dist/bridge/preload-electron.cjs'),
        contextIsolation: true,
        sandbox: true,
        nodeIntegration: false,
        backgroundThrottling: options.throttled ?? false,
      },
    })
    this.id = this.#window.id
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
    page.send(RECEIPT_CHANNEL)
    this.#receipt = receiptOf(page).then(() => {
      this.#receipt = undefined
    })
  }

  catchingUp(): Promise<void> | undefined {
    return this.#receipt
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
    this.#window.setBounds(bounds)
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
    window.on('ready-to-show', () => listeners.emit('readyToShow'))
    window.on('show', () => listeners.emit('show'))
    window.on('hide', () => listeners.emit('hide'))
    window.on('focus', () => listeners.emit('focus'))
    window.on('minimize', () => listeners.emit('minimize'))
    window.on('restore', () => listeners.emit('restore'))
    window.on('maximize', () => listeners.emit('maximize'))
    window.on('unmaximize', () => listeners.emit('unmaximize'))
    window.on('move', () => listeners.emit('move'))
    window.on('resize', () => listeners.emit('resize'))
    window.on('close', (event) => {
      if (!listeners.mayClose()) event.preventDefault()
    })
    window.on('closed', () => listeners.emit('closed'))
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

/** Settles when the page has taken everything that was sent before, and at the latest after a second. */
function receiptOf(page: WebContents): Promise<void> {
  return new Promise((resolve) => {
    const finish = () => {
      clearTimeout(timer)
      ipcMain.off(RECEIPT_CHANNEL, onReceipt)
      resolve()
    }
    const onReceipt = ({ sender }: Electron.IpcMainEvent) => {
      if (sender === page) finish()
    }
    const timer = setTimeout(finish, SILENCE_MS)
    ipcMain.on(RECEIPT_CHANNEL, onReceipt)
  })
}
