import { existsSync } from 'node:fs'
import { app } from './app.ts'
import { desk, displayAt, Emitter, isMac, type Rect, tell } from './desk.ts'
import type { Menu } from './menu.ts'

export { app } from './app.ts'
export { Menu } from './menu.ts'
export { ipcMain } from './page.ts'
export { BrowserWindow } from './window.ts'

function needReady(what: string): void {
  if (!app.isReady()) throw new Error(`${what} before app is ready`)
}

/** A picture that isn't there is an empty one, not an error. */
export const nativeImage = { createFromPath: (path: string) => ({ isEmpty: () => !existsSync(path) }) }

export class Tray extends Emitter {
  menu: Menu | null = null
  #isDestroyed = false

  constructor(image: { isEmpty(): boolean }) {
    super()
    needReady('Cannot create Tray')
    tell('tray', Object.assign(this, { image }))
  }

  setToolTip = (_text: string) => this.#check()
  setContextMenu = (menu: Menu | null) => {
    this.#check()
    this.menu = menu
  }
  popUpContextMenu = (menu: Menu | null = this.menu) => {
    this.#check()
    tell('trayMenu', menu)
  }
  destroy = () => {
    this.#isDestroyed = true
  }

  #check(): void {
    if (this.#isDestroyed) throw new Error('Tray is destroyed')
  }
}

export class Notification extends Emitter {
  readonly #content: object

  constructor(content: { title?: string; body?: string }) {
    super()
    needReady('Cannot create Notification')
    this.#content = content
  }

  /** macOS shows none of a program that isn't signed, such as Electron's own. */
  show = () => {
    if (isMac() && !desk.isPackaged) setImmediate(() => this.fire('failed', {}, 'not signed'))
    else tell('notification', { ...this.#content, click: () => this.fire('click') })
  }
}

type DialogArgs = [...window: object[], options: { title?: string; defaultPath?: string }]

async function ask(kind: string, args: DialogArgs): Promise<string[]> {
  needReady('dialog module cannot be used')
  const { title = '', defaultPath = '' } = args.at(-1) as { title?: string; defaultPath?: string }
  tell(kind, { title, startsIn: defaultPath || 'Downloads', hasParent: args.length > 1 })
  return desk.picks.splice(0, 1)
}

export const dialog = {
  showOpenDialog: async (...args: DialogArgs) => ({ filePaths: await ask('openDialog', args) }),
  showSaveDialog: async (...args: DialogArgs) => ({ filePath: (await ask('saveDialog', args))[0] ?? '' }),
  /** The only one that works before the application is ready. */
  showErrorBox: (title: string, text: string) => tell('errorBox', { title, text }),
}

export const safeStorage = {
  getSelectedStorageBackend: () => (app.isReady() ? desk.keyring : 'unknown'),
  encryptStringAsync: async (text: string) => {
    needReady('safeStorage cannot be used')
    return Buffer.from(`v11${text}`)
  },
  decryptStringAsync: async (data: Buffer) => {
    needReady('safeStorage cannot be used')
    if (desk.isKeyringLocked) throw new Error('safeStorage.decryptStringAsync is temporarily unavailable.')
    if (data.length > 0 && !data.toString().startsWith('v11')) throw new Error('Error while decrypting the ciphertext')
    return { result: data.toString().slice(3), shouldReEncrypt: false }
  },
}

type SchemeHandler = (request: Request) => Response | Promise<Response>

export const protocol = {
  handlers: new Map<string, SchemeHandler>(),
  registerSchemesAsPrivileged: (_schemes: readonly object[]) => {
    if (app.isReady()) throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready')
  },
  handle: (scheme: string, handler: SchemeHandler) => {
    needReady('Session cannot be used')
    if (protocol.handlers.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
    protocol.handlers.set(scheme, handler)
  },
}

function displays() {
  needReady("The 'screen' module can't be used")
  return desk.displays
}

export const screen = Object.assign(new Emitter(), {
  getAllDisplays: displays,
  getPrimaryDisplay: () => displays()[0],
  getDisplayNearestPoint: ({ x }: { x: number }) => displays() && displayAt(x),
  getDisplayMatching: ({ x, width }: Rect) => displays() && displayAt(x + width / 2),
  getCursorScreenPoint: () => displays() && { ...desk.cursor },
})

export const shell = {
  openExternal: async (url: string) => tell('openExternal', url),
  openPath: async (path: string) => (existsSync(path) ? (tell('openPath', path) ?? '') : 'No such file or directory'),
  showItemInFolder: (path: string) => tell('showItemInFolder', path),
}

export const net = { fetch }

/** Chromium asks no proxy for it, whatever the settings say. */
const THIS_COMPUTER = /^\w+:\/\/(localhost|127\.|\[::1\])/

export const session = {
  get defaultSession() {
    needReady('Session cannot be used')
    return {
      /** `PROXY host:port`, `HTTPS …`, `SOCKS …`, `SOCKS5 …` or `DIRECT`, or several with nothing but `;` between them. */
      resolveProxy: async (url: string) => (THIS_COMPUTER.test(url) ? 'DIRECT' : desk.proxiesFor(url)),
    }
  },
}

export const crashReporter = { start: (_options: object) => {} }
