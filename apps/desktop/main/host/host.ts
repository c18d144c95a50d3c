import type { Rect, WindowRoute } from '@kelvaron/shared'

/**
 * What Pelora needs of a desktop. Electron, the Chromium stand-in and the desktop in memory implement it; nothing else
 * in the main process knows which one is running.
 */
export interface Host {
  /** What this desktop can't do is said here and never faked. */
  readonly capabilities: HostCapabilities
  readonly app: HostApp
  readonly displays: HostDisplays
  readonly dialogs: HostDialogs
  readonly secrets: HostSecrets

  createWindow(options: WindowOptions): HostWindow
  /** Every window that is not destroyed. */
  windows(): HostWindow[]
  /** Pages' requests and messages. Set once, before the first window. */
  setBridge(receive: BridgeReceiver): void

  /** Nothing on a desktop without a tray. */
  createTray(options: TrayOptions): HostTray | undefined
  notify(notification: HostNotification): void
  openExternal(url: string): Promise<void>
  /** Answers an error text; empty when it worked. */
  openPath(path: string): Promise<string>
  showInFolder(path: string): void
  /** A second way to the network, with the system's proxy and certificates. */
  fetch(url: string, init?: RequestInit): Promise<Response>
  /**
   * The ways to an address that the system's settings name, best first: `PROXY 10.0.0.1:8080;DIRECT`. Empty where this
   * desktop can't tell.
   */
  resolveProxy(url: string): Promise<string>
  /** Serves `kelvaron-file:` addresses to the pages. */
  serveAttachments(serve: (url: string) => Promise<SchemeAnswer>): void
}

export interface HostCapabilities {
  readonly tray: boolean
  /** Windows can be see-through, so that the pet and the cards have no box around them. */
  readonly transparency: boolean
  /** There is a screen that somebody may look at. */
  readonly display: boolean
  /** New versions come as installers for Windows. */
  readonly installers: boolean
}

export interface HostApp {
  readonly version: string
  readonly isPackaged: boolean
  readonly resourcesFolder: string
  /** The application's own program. With `ELECTRON_RUN_AS_NODE=1` it runs a script file, which is how hooks use it. */
  readonly executable: string
  /** The per-user folder for application data; throws when the desktop has none. */
  appDataFolder(): string
  setDataFolder(folder: string): void
  crashDumpsFolder(): string
  setUserModelId(id: string): void
  startCrashReporter(): void
  /** False: another instance has this data folder. It is told of our start and its `onLaterStart` listeners run. */
  takeInstanceLock(): Promise<boolean>
  onLaterStart(listener: () => void): void
  whenReady(): Promise<void>
  /**
   * The user quits by the menu that only macOS has, or by its key; the listener decides. Nobody is asked at a logout, nor
   * by the Dock or a signal, which look the same: holding up a logout is worse than a task that goes on later.
   */
  onQuitChosen(listener: () => void): void
  onBeforeQuit(listener: () => void): void
  onWillQuit(listener: () => void): void
  onQuit(listener: (code: number) => void): void
  onChildProcessGone(listener: (gone: ChildProcessGone) => void): void
  /** Asks every window to close, then ends the process. */
  quit(): void
  /** Ends the process at once. */
  exit(code: number): void
}

export interface ChildProcessGone {
  readonly type: string
  readonly reason: string
  readonly exitCode: number
  readonly name?: string
}

export interface Display {
  readonly id: number
  readonly bounds: Rect
  /** Without taskbars and docks. */
  readonly workArea: Rect
}

/** Of the desktop's own kind. */
export interface HostNotification {
  readonly title: string
  readonly body: string
  readonly onClick?: () => void
}

export interface Point {
  readonly x: number
  readonly y: number
}

export interface HostDisplays {
  all(): Display[]
  primary(): Display
  nearest(point: Point): Display
  matching(rect: Rect): Display
  cursor(): Point
  /** One has come, gone or changed. The desktop may still be moving its windows. */
  onChange(listener: () => void): void
}

export interface FileFilter {
  readonly name: string
  readonly extensions: readonly string[]
}

export interface HostDialogs {
  /** Empty: cancelled. */
  openFolder(parent: HostWindow | undefined, options: { title: string }): Promise<string>
  openFile(parent: HostWindow | undefined, options: { title: string; filters?: readonly FileFilter[] }): Promise<string>
  saveFile(
    parent: HostWindow | undefined,
    options: { title: string; defaultPath?: string; filters?: readonly FileFilter[] },
  ): Promise<string>
  /** A short message before there is any window. */
  error(title: string, text: string): Promise<void>
}

/** Texts that only this user on this machine can read again. */
export interface HostSecrets {
  available(): boolean
  /** Base64 text; throws when it can't be protected. */
  protect(text: string): Promise<string>
  /** Throws for a text of another user or machine. */
  unprotect(data: string): Promise<string>
}

export interface HostTray {
  dispose(): void
}

export interface TrayOptions {
  readonly icon: string
  readonly tooltip: string
  onClick(): void
  readonly menu: readonly ({ readonly label: string; onClick(): void } | 'separator')[]
}

export interface SchemeAnswer {
  readonly status: number
  readonly contentType: string
  readonly body: Uint8Array
}

/** Answers a request; what it throws fails the request on the page. */
export type BridgeReceiver = (method: string, args: readonly unknown[], from: HostWindow) => unknown

/** Each page draws its own title bar. */
export interface WindowOptions {
  readonly title: string
  readonly width: number
  readonly height: number
  readonly x?: number
  readonly y?: number
  readonly minWidth?: number
  readonly minHeight?: number
  readonly transparent?: boolean
  readonly backgroundColor?: string
  readonly resizable?: boolean
  readonly shadow?: boolean
  readonly alwaysOnTop?: boolean
  readonly inTaskbar?: boolean
  /** Visible from the start; otherwise `show` makes it so. */
  readonly show: boolean
  /** Path of a PNG. */
  readonly icon?: string
}

export interface WindowEvents {
  readyToShow: []
  show: []
  hide: []
  focus: []
  minimize: []
  restore: []
  maximize: []
  unmaximize: []
  move: []
  resize: []
  /** `veto()` keeps the window. */
  close: [veto: () => void]
  closed: []
  loaded: []
  loadFailed: [failure: LoadFailure]
  pageGone: [gone: { reason: string; exitCode: number }]
  console: [message: ConsoleMessage]
  /** `refuse()` keeps the page where it is. */
  willNavigate: [url: string, refuse: () => void]
  /** The page asked for a new window; none is ever made. */
  openWindow: [url: string]
}

interface LoadFailure {
  readonly code: number
  readonly description: string
  readonly url: string
  readonly topFrame: boolean
}

export interface ConsoleMessage {
  readonly level: 'debug' | 'info' | 'warning' | 'error'
  readonly text: string
  readonly source: string
  readonly line: number
}

export interface HostWindow {
  readonly id: number
  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void

  /** Settles when the page has loaded, or when it failed to: then `loadFailed` says why. */
  load(route: WindowRoute, options?: { localBuild?: boolean }): Promise<void>
  url(): string
  reload(): void
  repaint(): void
  /** Pushes an event to the page; nothing happens when the page is gone or doesn't listen. */
  send(event: string, value: unknown): void
  /**
   * Undefined while the page keeps up with what is sent. Otherwise whoever produces much waits for this: it settles when
   * the page has caught up, or is gone. A page that hangs may take very long.
   */
  catchingUp(): Promise<void> | undefined

  show(): void
  showInactive(): void
  hide(): void
  focus(): void
  isFocused(): boolean
  /** Some desktops answer true for minimised windows; `isShown` in `window-common.ts` knows better. */
  isVisible(): boolean
  minimize(): void
  isMinimized(): boolean
  restore(): void
  maximize(): void
  unmaximize(): void
  isMaximized(): boolean
  bounds(): Rect
  setBounds(bounds: Partial<Rect>): void
  setAlwaysOnTop(on: boolean): void
  moveTop(): void
  /** Runs the `close` event first. */
  close(): void
  destroy(): void
  isDestroyed(): boolean
}
