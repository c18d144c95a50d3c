import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bridgeTable } from '@kelvaron/shared'
import {
  app,
  crashReporter,
  type IpcMainEvent,
  type IpcMainInvokeEvent,
  ipcMain,
  Notification,
  net,
  protocol,
  screen,
  session,
  shell,
  type WebContents,
} from 'electron'
import { RECEIPT_CHANNEL } from '../../../bridge/receipt.ts'
import { logOf } from '../../kit/log.ts'
import { appFolder } from '../app-folder.ts'
import type {
  BridgeReceiver,
  Display,
  Host,
  HostApp,
  HostDisplays,
  HostNotification,
  HostTray,
  HostWindow,
  SchemeAnswer,
  TrayOptions,
  WindowOptions,
} from '../host.ts'
import { PageAddresses } from '../page-address.ts'
import { createDialogs } from './dialogs.ts'
import { ElectronWindow } from './electron-window.ts'
import { createSecrets } from './keyring.ts'
import { createTray, onQuitChosen, replaceDefaultMenu } from './menus.ts'
import { avoidNativePictures } from './pictures.ts'

const log = logOf('Bridge')

const ATTACHMENT_SCHEME = 'kelvaron-file'

/** Notifications that nobody holds are collected, and their clicks with them. */
const shownNotifications = new Set<Notification>()

/** Hands every wish to Electron, one to one. */
export class ElectronHost implements Host {
  readonly capabilities = { tray: true, transparency: true, display: true, installers: process.platform === 'win32' }
  readonly app = createApp()
  readonly displays = createDisplays()
  readonly dialogs = createDialogs()
  readonly secrets = createSecrets()
  readonly #addresses = new PageAddresses(
    pathToFileURL(join(appFolder, 'dist/renderer/index.html')).href,
    process.env.KELVARON_RENDERER_URL,
  )
  readonly #windows = new Map<number, ElectronWindow>()

  constructor() {
    replaceDefaultMenu()
    avoidNativePictures()
    // both must be said before Electron is ready; the language is that of date fields and of the system's own menus
    app.commandLine.appendSwitch('lang', 'zh-CN')
    protocol.registerSchemesAsPrivileged([
      { scheme: ATTACHMENT_SCHEME, privileges: { bypassCSP: true, supportFetchAPI: true, stream: true } },
    ])
    // without a listener Electron quits with the last window
    app.on('window-all-closed', () => {})
    ipcMain.on(RECEIPT_CHANNEL, ({ sender }) => this.#windowOf(sender)?.receiptCame())
  }

  createWindow(options: WindowOptions): HostWindow {
    const window = new ElectronWindow(options, this.#addresses)
    this.#windows.set(window.id, window)
    window.on('closed', () => this.#windows.delete(window.id))
    return window
  }

  windows(): HostWindow[] {
    return [...this.#windows.values()].filter((window) => !window.isDestroyed())
  }

  setBridge(receive: BridgeReceiver): void {
    for (const [method, { kind }] of Object.entries(bridgeTable)) {
      if (kind === 'request') {
        ipcMain.handle(method, (event, ...args: unknown[]) => receive(method, args, this.#sender(event)))
      } else if (kind === 'message') {
        ipcMain.on(method, async (event, ...args: unknown[]) => {
          try {
            await receive(method, args, this.#sender(event))
          } catch (error) {
            // nobody waits for an answer, and unheard it would end the application
            log.error(`${method}:`, error)
          }
        })
      }
    }
  }

  createTray(options: TrayOptions): HostTray {
    return createTray(options)
  }

  notify({ title, body, onClick }: HostNotification): void {
    const notification = new Notification({ title, body })
    shownNotifications.add(notification)
    notification.on('close', () => shownNotifications.delete(notification))
    notification.on('failed', () => shownNotifications.delete(notification))
    notification.on('click', () => onClick?.())
    notification.show()
  }

  openExternal(url: string): Promise<void> {
    return shell.openExternal(url)
  }

  openPath(path: string): Promise<string> {
    return shell.openPath(path)
  }

  showInFolder(path: string): void {
    shell.showItemInFolder(path)
  }

  fetch(url: string, init?: RequestInit): Promise<Response> {
    return net.fetch(url, init)
  }

  resolveProxy(url: string): Promise<string> {
    return session.defaultSession.resolveProxy(url)
  }

  serveAttachments(serve: (url: string) => Promise<SchemeAnswer>): void {
    protocol.handle(ATTACHMENT_SCHEME, async ({ url }) => {
      const { status, contentType, body } = await serve(url)
      return new Response(Buffer.from(body), { status, headers: { 'content-type': contentType } })
    })
  }

  #windowOf(page: WebContents): ElectronWindow | undefined {
    return [...this.#windows.values()].find((candidate) => candidate.owns(page))
  }

  /** Frames inside a page and pages of others are not heard. */
  #sender({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): ElectronWindow {
    const window = this.#windowOf(sender)
    const isOwnPage = senderFrame === sender.mainFrame && this.#addresses.isOwnPage(senderFrame.url)
    if (!window || !isOwnPage) throw new Error('Only pages of the application may ask')
    return window
  }
}

function createApp(): HostApp {
  return {
    version: app.getVersion(),
    isPackaged: app.isPackaged,
    resourcesFolder: process.resourcesPath,
    executable: process.execPath,
    appDataFolder: () => app.getPath('appData'),
    setDataFolder: (folder) => app.setPath('userData', folder),
    crashDumpsFolder: () => app.getPath('crashDumps'),
    setUserModelId(id) {
      if (process.platform === 'win32') app.setAppUserModelId(id)
    },
    startCrashReporter: () => crashReporter.start({ uploadToServer: false, compress: false }),
    takeInstanceLock: async () => app.requestSingleInstanceLock(),
    onLaterStart(listener) {
      app.on('second-instance', () => listener())
      // macOS never starts an application twice: it tells of another wish to see it
      app.on('activate', () => listener())
    },
    whenReady: () => app.whenReady(),
    onQuitChosen,
    onBeforeQuit: (listener) => void app.on('before-quit', () => listener()),
    onWillQuit: (listener) => void app.on('will-quit', () => listener()),
    onQuit: (listener) => void app.on('quit', (_event, code) => listener(code)),
    onChildProcessGone: (listener) => void app.on('child-process-gone', (_event, gone) => listener(gone)),
    quit: () => app.quit(),
    exit: (code) => app.exit(code),
  }
}

function createDisplays(): HostDisplays {
  const read = ({ id, bounds, workArea }: Electron.Display): Display => ({ id, bounds, workArea })
  return {
    all: () => screen.getAllDisplays().map(read),
    primary: () => read(screen.getPrimaryDisplay()),
    nearest: (point) => read(screen.getDisplayNearestPoint(point)),
    matching: (rect) => read(screen.getDisplayMatching(rect)),
    cursor: () => screen.getCursorScreenPoint(),
    onChange(listener) {
      screen.on('display-added', listener)
      screen.on('display-removed', listener)
      screen.on('display-metrics-changed', listener)
    },
  }
}
