import type { PaneInfo, TaskWindowSession, TaskWindowState } from '@kelvaron/shared'
import { appIcon } from '../host/app-folder.ts'
import type { Host, HostWindow } from '../host/host.ts'
import { sendTo, sendToAll } from '../host/send.ts'
import {
  hardenWindowNavigation,
  isAlive,
  isShown,
  loadLocalBuildSoon,
  onLoadFailed,
  quietly,
  reloadSoon,
  tellWhetherShown,
} from '../host/window-common.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import type { WindowStateFile } from '../kit/window-state.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { AppState } from './app-state.ts'
import { MainWindowPlace } from './main-window-place.ts'
import { MIN_TASK_WINDOW_WIDTH } from './task-window-geometry.ts'
import { TaskWindowPlace } from './task-window-place.ts'

const log = logOf('TaskWindow')

/** When a display has gone, the desktop needs this long to put its windows on the others. */
const DESKTOP_MOVES_MS = 1000

interface TaskWindowDeps {
  readonly host: Host
  readonly state: AppState
  readonly settings: SettingAccess
  readonly mainWindow: () => HostWindow | undefined
  readonly terminals: Pick<Terminals, 'terminal' | 'sessionIdentity'>
  readonly windowState: WindowStateFile
  /** It has come, gone or moved, or a display has. */
  readonly onPlaced: () => void
  readonly lifecycleLog: (message: string) => void
  readonly devServer: boolean
}

/**
 * The task window beside the main window: its life, what it shows, and how it comes and goes with the main window. Where
 * it stands is decided by its place.
 */
export class TaskWindow {
  /** The list that was on the screen may be out of sight now. */
  readonly turnedAway = new Listeners<[]>('[TaskWindow] turned away')
  readonly #deps: TaskWindowDeps
  readonly #mainPlace: MainWindowPlace
  readonly place: TaskWindowPlace
  #window: HostWindow | undefined
  #open = false
  #sessionId: string | null = null
  #paneInfo: PaneInfo | undefined

  #minimizedByFollow = false
  #hiddenByFollow = false
  #minimizedByUser = false

  constructor(deps: TaskWindowDeps) {
    this.#deps = deps
    this.#mainPlace = new MainWindowPlace(deps.mainWindow, deps.host.displays)
    this.place = new TaskWindowPlace({
      displays: deps.host.displays,
      windowState: deps.windowState,
      mainWindow: deps.mainWindow,
      mainPlace: this.#mainPlace,
      taskWindow: () => this.window,
      onDockChanged: () => this.broadcastTaskqState(),
    })
    let timer: NodeJS.Timeout | undefined
    deps.host.displays.onChange(() => {
      clearTimeout(timer)
      timer = setTimeout(() => {
        this.place.displaysChanged()
        deps.onPlaced()
      }, DESKTOP_MOVES_MS).unref()
    })
  }

  get window(): HostWindow | undefined {
    return isAlive(this.#window) ? this.#window : undefined
  }

  get sessionId(): string | null {
    return this.#sessionId
  }

  /** Open, docked and on the screen: only then does it claim a strip beside a maximised main window. */
  taskqPanelOpen(): boolean {
    return this.#open && this.place.dock !== null && isAlive(this.#window) && !this.#window.isMinimized()
  }

  /** Also beside the panel's strip. */
  get isMainMaximized(): boolean {
    return this.#mainPlace.isFull
  }

  taskWindowState(): TaskWindowState {
    return { open: this.#open, sessionId: this.#sessionId, dock: this.place.dock }
  }

  // Opening and closing

  openTaskqWindow(sessionId: string, paneInfo?: PaneInfo): void {
    this.#sessionId = sessionId
    this.#paneInfo = paneInfo
    this.#open = true
    this.place.reset()
    const window = this.#createTaskqWindow()
    this.#minimizedByUser = false
    this.place.layoutDocked()
    // first, or who types at once would write to the terminal that it showed before
    this.sendTaskqSession()
    this.#show(window)
    this.broadcastTaskqState()
    this.turnedAway.emit()
  }

  /** Hides it; see-through windows don't stand being made again and again. */
  closeTaskqWindow(): void {
    this.#open = false
    this.place.dragEnd()
    if (isAlive(this.#window)) this.#try((window) => window.hide())
    this.#mainPlace.release()
    this.broadcastTaskqState()
  }

  /** Shows another terminal's tasks. */
  showSession(sessionId: string, paneInfo: PaneInfo | undefined): void {
    this.#sessionId = sessionId
    this.#paneInfo = paneInfo
    this.sendTaskqSession()
    this.broadcastTaskqState()
    this.turnedAway.emit()
  }

  pageReady(): void {
    this.sendTaskqSession()
    this.broadcastTaskqState()
  }

  broadcastTaskqState(): void {
    sendToAll(this.#deps.host, 'onTaskWindowState', this.taskWindowState())
  }

  sendTaskqSession(): void {
    if (!isAlive(this.#window)) return
    sendTo(this.#window, 'onTaskWindowSession', this.#describeSession())
  }

  #describeSession(): TaskWindowSession {
    const sessionId = this.#sessionId
    if (!sessionId) return { sessionId, paneInfo: this.#paneInfo, group: '', name: '' }
    let identity = { group: '', name: '' }
    let paneInfo = this.#paneInfo
    try {
      identity = this.#deps.terminals.sessionIdentity(sessionId)
      const { kind, cwd, meta } = this.#deps.terminals.terminal(sessionId)
      if (kind) paneInfo = { cwd: paneInfo?.cwd || cwd, cliCmd: paneInfo?.cliCmd || meta?.cmd }
    } catch (error) {
      log.warn('sessionIdentity failed:', error)
    }
    return { sessionId, paneInfo, ...identity }
  }

  #createTaskqWindow(): HostWindow {
    if (isAlive(this.#window)) return this.#window
    const { host } = this.#deps
    const window = host.createWindow({
      ...this.place.startRect(),
      title: 'Pelora',
      minWidth: MIN_TASK_WINDOW_WIDTH,
      minHeight: 320,
      transparent: true,
      resizable: false,
      shadow: false,
      show: false,
      icon: appIcon,
    })
    this.#window = window
    hardenWindowNavigation(host, window)
    tellWhetherShown(window)
    this.#listen(window)
    window.on('readyToShow', () => {
      if (this.#open) this.#show(window)
    })
    void window.load('/taskq-window').catch(() => undefined)
    return window
  }

  #listen(window: HostWindow): void {
    const { state, lifecycleLog, devServer } = this.#deps
    window.on('focus', () => this.#raiseMainThenPanel())
    window.on('show', () => {
      this.#hiddenByFollow = false
    })
    window.on('restore', () => {
      this.#minimizedByFollow = false
      if (!this.#minimizedByUser) return
      this.#minimizedByUser = false
      this.#open = true
      this.broadcastTaskqState()
      setTimeout(() => {
        if (isAlive(this.#window)) this.place.layoutDocked()
      }, 0)
    })
    window.on('minimize', () => {
      if (this.#minimizedByFollow) return
      this.#minimizedByUser = true
      this.#open = false
      this.#mainPlace.release()
      this.broadcastTaskqState()
    })
    window.on('move', () => this.place.moved(window.bounds()))
    for (const event of ['move', 'resize', 'show', 'hide', 'minimize', 'restore'] as const) {
      window.on(event, this.#deps.onPlaced)
    }
    for (const event of ['hide', 'minimize'] as const) {
      window.on(event, () => {
        if (!state.isQuitting) this.turnedAway.emit()
      })
    }
    window.on('close', (veto) => {
      if (state.isQuitting) return
      veto()
      setTimeout(() => this.closeTaskqWindow(), 0)
    })
    window.on('closed', () => {
      this.#window = undefined
      this.#open = false
      this.place.dragEnd()
      this.#minimizedByFollow = false
      this.#hiddenByFollow = false
      this.#minimizedByUser = false
      this.broadcastTaskqState()
    })

    let retried = false
    onLoadFailed(window, ({ code, description, url }) => {
      lifecycleLog(`[TaskWindow] LOAD_FAIL code=${code} ${description} url=${url}`)
      if (retried) return
      retried = true
      loadLocalBuildSoon(window, { tag: '[TaskWindow]', route: '/taskq-window', lifecycleLog, devServer })
    })
    window.on('pageGone', ({ reason, exitCode }) => {
      log.error('render-process-gone:', reason, exitCode)
      if (reason !== 'clean-exit') reloadSoon(window)
    })
  }

  #show(window: HostWindow): void {
    if (!isAlive(window)) return
    const wasMinimized = window.isMinimized()
    if (wasMinimized) this.#try(() => window.restore())
    this.#try(() => (window.isVisible() ? window.focus() : window.show()))
    if (wasMinimized) {
      // bounds written while a window is minimised don't always take effect
      setTimeout(() => {
        if (this.#open && isAlive(window)) this.place.layoutDocked()
      }, 0)
    }
    // a see-through window shown again may keep an old or black surface
    setTimeout(() => {
      if (isAlive(window)) quietly(() => window.repaint())
    }, 60)
  }

  // Following the main window

  /** Called once for each main window that is made. */
  followMainWindow(main: HostWindow): void {
    this.#mainPlace.noteNormal()
    const follow = () => {
      // some desktops park a minimised window far outside the screen
      if (!main.isMinimized()) this.place.followMain()
    }
    main.on('focus', () => this.#raisePanel())
    main.on('move', follow)
    main.on('resize', follow)
    main.on('unmaximize', () => {
      this.#mainPlace.unmaximized()
      follow()
    })
    main.on('maximize', () => {
      if (this.taskqPanelOpen()) {
        // the desktop's own maximise settles first
        setTimeout(() => {
          if (this.taskqPanelOpen() && isShown(this.#deps.mainWindow())) this.place.enterLeanMax()
        }, 0)
      }
      follow()
    })
    const reappear = () => {
      this.#mainPlace.bringBack()
      this.#followRestore()
      this.place.redock()
      this.#maximizeAgain()
    }
    main.on('restore', reappear)
    main.on('show', reappear)
    // it may be the desktop's keys, a double click on the title bar, or the panel
    for (const event of ['maximize', 'unmaximize', 'resize'] as const) {
      main.on(event, () => sendTo(main, 'onWindowMaximized', this.isMainMaximized))
    }
    main.on('minimize', () => this.#followMinimize())
    main.on('hide', () => this.#followHide())
    main.on('closed', () => this.closeTaskqWindow())
  }

  #maximizeAgain(): void {
    if (!isShown(this.#deps.mainWindow())) return
    if (this.#mainPlace.isFull && this.taskqPanelOpen()) this.place.enterLeanMax()
    else this.#mainPlace.maximizeIfDue()
  }

  #followMinimize(): void {
    if (!this.#deps.settings.getSetting('ui.taskqFollowMain') || !isShown(this.#window)) return
    this.#minimizedByFollow = true
    this.#try((window) => window.minimize())
  }

  #followHide(): void {
    if (!this.#deps.settings.getSetting('ui.taskqFollowMain') || !isShown(this.#window)) return
    this.#hiddenByFollow = true
    this.#try((window) => window.hide())
  }

  /** Also with the setting off, or a panel put away by following would be lost when it is switched off. */
  #followRestore(): void {
    if (this.#minimizedByFollow) this.#try((window) => window.restore())
    // the main window keeps the focus that it has just got
    if (this.#hiddenByFollow) this.#try((window) => window.showInactive())
    this.#minimizedByFollow = false
    this.#hiddenByFollow = false
  }

  #raisePanel(): void {
    const panel = this.#window
    if (isShown(panel)) quietly(() => panel.moveTop())
  }

  #raiseMainThenPanel(): void {
    const main = this.#deps.mainWindow()
    if (isShown(main)) quietly(() => main.moveTop())
    this.#raisePanel()
  }

  #try(action: (window: HostWindow) => void): void {
    const window = this.#window
    if (isAlive(window)) quietly(() => action(window))
  }
}
