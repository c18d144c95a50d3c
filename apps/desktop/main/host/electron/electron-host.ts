import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { bridgeTable } from '@kelvaron/shared'
import {
  app,
  BrowserWindow,
  crashReporter,
  dialog,
  type FileFilter as ElectronFileFilter,
  type IpcMainEvent,
  type IpcMainInvokeEvent,
  ipcMain,
  Menu,
  Notification,
  nativeImage,
  net,
  protocol,
  safeStorage,
  screen,
  shell,
  Tray,
} from 'electron'
import { logOf } from '../../kit/log.ts'
import { appFolder } from '../app-folder.ts'
import type {
  BridgeReceiver,
  Display,
  FileFilter,
  Host,
  HostApp,
  HostDialogs,
  HostDisplays,
  HostSecrets,
  HostTray,
  HostWindow,
  SchemeAnswer,
  TrayOptions,
  WindowOptions,
} from '../host.ts'
import { PageAddresses } from '../page-address.ts'
import { ElectronWindow } from './electron-window.ts'

const log = logOf('Bridge')

const ATTACHMENT_SCHEME = 'kelvaron-file'

/** Notifications that nobody holds are collected, and their clicks with them. */
const shownNotifications = new Set<Notification>()

/** Hands every wish to Electron, one to one. */
export class ElectronHost implements Host {
  readonly name = 'electron'
  readonly capabilities = { tray: true, transparency: true, display: true }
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
    // must be said before Electron is ready
    protocol.registerSchemesAsPrivileged([
      { scheme: ATTACHMENT_SCHEME, privileges: { bypassCSP: true, supportFetchAPI: true, stream: true } },
    ])
    // without a listener Electron quits with the last window
    app.on('window-all-closed', () => {})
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
    const tray = new Tray(nativeImage.createFromPath(options.icon))
    tray.setToolTip(options.tooltip)
    tray.on('click', () => options.onClick())
    tray.setContextMenu(
      Menu.buildFromTemplate(
        options.menu.map((entry) =>
          entry === 'separator' ? { type: 'separator' } : { label: entry.label, click: () => entry.onClick() },
        ),
      ),
    )
    return { dispose: () => tray.destroy() }
  }

  notify({ title, body, onClick }: { title: string; body: string; onClick?: () => void }): void {
    const notification = new Notification({ title, body })
    shownNotifications.add(notification)
    notification.on('close', () => shownNotifications.delete(notification))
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

  serveAttachments(serve: (url: string) => Promise<SchemeAnswer>): void {
    protocol.handle(ATTACHMENT_SCHEME, async ({ url }) => {
      const { status, contentType, body } = await serve(url)
      return new Response(Buffer.from(body), { status, headers: { 'content-type': contentType } })
    })
  }

  /** Frames inside a page and pages of others are not heard. */
  #sender({ sender, senderFrame }: IpcMainEvent | IpcMainInvokeEvent): ElectronWindow {
    const window = [...this.#windows.values()].find((candidate) => candidate.owns(sender))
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
    setUserModelId: (id) => app.setAppUserModelId(id),
    startCrashReporter: () => crashReporter.start({ uploadToServer: false, compress: false }),
    takeInstanceLock: async () => app.requestSingleInstanceLock(),
    onLaterStart: (listener) => void app.on('second-instance', () => listener()),
    whenReady: () => app.whenReady(),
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
  }
}

function createDialogs(): HostDialogs {
  async function open(parent: HostWindow | undefined, options: Electron.OpenDialogOptions): Promise<string> {
    const window = nativeWindow(parent)
    const { filePaths } = await (window ? dialog.showOpenDialog(window, options) : dialog.showOpenDialog(options))
    return filePaths[0] ?? ''
  }
  return {
    openFolder: (parent, { title }) => open(parent, { title, properties: ['openDirectory', 'createDirectory'] }),
    openFile: (parent, { title, filters }) =>
      open(parent, { title, properties: ['openFile'], filters: copyFilters(filters) }),
    saveFile: async (parent, { title, defaultPath, filters }) => {
      const window = nativeWindow(parent)
      const options = { title, defaultPath, filters: copyFilters(filters) }
      const { filePath } = await (window ? dialog.showSaveDialog(window, options) : dialog.showSaveDialog(options))
      return filePath
    },
    error: async (title, text) => dialog.showErrorBox(title, text),
  }
}

function nativeWindow(window: HostWindow | undefined): BrowserWindow | undefined {
  return window && !window.isDestroyed() ? (BrowserWindow.fromId(window.id) ?? undefined) : undefined
}

function copyFilters(filters: readonly FileFilter[] = []): ElectronFileFilter[] {
  return filters.map(({ name, extensions }) => ({ name, extensions: [...extensions] }))
}

function createSecrets(): HostSecrets {
  return {
    // on Linux `basic_text` means a key that everybody knows
    available: () =>
      app.isReady() && (process.platform !== 'linux' || safeStorage.getSelectedStorageBackend() !== 'basic_text'),
    protect: async (text) => (await safeStorage.encryptStringAsync(text)).toString('base64'),
    unprotect: async (data) => (await safeStorage.decryptStringAsync(Buffer.from(data, 'base64'))).result,
  }
}
