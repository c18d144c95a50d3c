import type { PaneInfo, Rect, TaskWindowSession, TaskWindowState } from '@kelvaron/shared'
import type { Host, HostWindow } from '../host/host.ts'
import type { WindowStateFile } from '../kit/window-state.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { AppState } from './app-state.ts'
import {
  clampTaskWidth,
  type DockSide,
  dockPushFor,
  fallbackMainRect,
  fillsWorkArea,
  fitDockPair,
  fitDockWidths,
  leanMaxRect,
  MIN_MAIN_WIDTH_WITH_PANEL,
  MIN_TASK_WINDOW_WIDTH,
  mainOutOfScreen,
  nearRect,
  resolveDockRect,
  snapBounds,
  TASK_WINDOW_WIDTH,
} from './task-window-geometry.ts'
import {
  hardenWindowNavigation,
  isAlive,
  isShown,
  loadLocalBuildSoon,
  onLoadFailed,
  quietly,
  sendTo,
  sendToAll,
} from './window-common.ts'

/** Bounds written to a window need this long to settle before they can be compared. */
const LEAN_SETTLE_MS = 140
const LEAN_TOLERANCE = 8

export interface TaskWindowDeps {
  readonly host: Host
  readonly state: AppState
  readonly mainWindow: () => HostWindow | undefined
  readonly terminals: Pick<Terminals, 'shellStreamList' | 'sessionIdentity'>
  readonly windowState: WindowStateFile
  readonly lifecycleLog: (message: string) => void
  readonly devServer: boolean
  readonly icon: string
}

/**
 * The task window beside the main window. It docks like a magnet, follows the main window as one block, and makes room
 * for itself on a full screen. Only this class moves it, always from its own record of the panel's rectangle: sizes read
 * back from a desktop include invisible borders, and writing those again would make the window grow.
 */
export class TaskWindow {
  readonly #deps: TaskWindowDeps
  #window: HostWindow | undefined
  #open = false
  #dock: DockSide | null = 'right'
  #sessionId: string | null = null
  #paneInfo: PaneInfo | undefined

  #rect: Rect = { x: 0, y: 0, width: TASK_WINDOW_WIDTH, height: 720 }
  /** How far the docked panel is pushed back inwards to stay on the screen. */
  #push = 0
  #dragOrigin: { x: number; y: number } | undefined
  #resizeOrigin: { x: number; width: number } | undefined

  #minimizedByFollow = false
  #hiddenByFollow = false
  #minimizedByUser = false

  /** The main window covers the screen but for the panel's strip. */
  #leanMax = false
  /** Every lean layout has a number, so that a late correction never touches a newer one. */
  #leanSeq = 0
  /** Maximising would bring a hidden main window back on the screen; it waits for the next showing. */
  #maximizeWhenShown = false
  #mainNormalBounds: Rect | undefined
  /** What the natively maximised main window returns to, where the desktop remembered the lean rectangle instead. */
  #restoreAfterMaximize: { lean: Rect; normal: Rect } | undefined
  #fitRestore: { original: Rect; fitted: Rect } | undefined

  constructor(deps: TaskWindowDeps) {
    this.#deps = deps
  }

  get window(): HostWindow | undefined {
    return isAlive(this.#window) ? this.#window : undefined
  }

  get sessionId(): string | null {
    return this.#sessionId
  }

  get isLeanMax(): boolean {
    return this.#leanMax
  }

  /** Open, docked and on the screen: only then does it claim a strip beside a maximised main window. */
  taskqPanelOpen(): boolean {
    return this.#open && this.#dock !== null && isAlive(this.#window) && !this.#window.isMinimized()
  }

  taskWindowState(): TaskWindowState {
    return { open: this.#open, sessionId: this.#sessionId, dock: this.#dock }
  }

  // Opening and closing

  openTaskqWindow(sessionId: string, paneInfo?: PaneInfo): void {
    this.#sessionId = sessionId
    this.#paneInfo = paneInfo
    this.#open = true
    this.#dock = 'right'
    this.#loadWidth()
    const window = this.#createTaskqWindow()
    this.#minimizedByUser = false
    this.#layoutDocked()
    this.#show(window)
    this.sendTaskqSession()
    this.broadcastTaskqState()
  }

  /** Hides it; see-through windows don't stand being made again and again. */
  closeTaskqWindow(): void {
    this.#open = false
    this.#dragOrigin = undefined
    if (isAlive(this.#window)) this.#try((window) => window.hide())
    this.#releaseMain()
    this.broadcastTaskqState()
  }

  /** Shows another terminal's tasks. */
  showSession(sessionId: string, paneInfo: PaneInfo | undefined): void {
    this.#sessionId = sessionId
    this.#paneInfo = paneInfo
    this.sendTaskqSession()
    this.broadcastTaskqState()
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
      const terminal = this.#deps.terminals.shellStreamList().find((entry) => entry.sessionId === sessionId)
      if (terminal) {
        paneInfo = { cwd: paneInfo?.cwd || terminal.cwd, cliCmd: paneInfo?.cliCmd || terminal.meta?.cmd }
      }
    } catch (error) {
      console.warn('[TaskWindow] sessionIdentity failed:', error)
    }
    return { sessionId, paneInfo, ...identity }
  }

  #createTaskqWindow(): HostWindow {
    if (isAlive(this.#window)) return this.#window
    const { host, icon } = this.#deps
    this.#dropLegacyPlacement()
    const main = this.#mainRect() ?? this.#mainRestoreRect()
    const side = this.#dock ?? 'right'
    const push = dockPushFor(main, side, this.#rect.width, this.#workArea(main))
    this.#rect = resolveDockRect(main, side, this.#rect.width, push)

    const window = host.createWindow({
      ...this.#rect,
      title: 'Pelora',
      minWidth: MIN_TASK_WINDOW_WIDTH,
      minHeight: 320,
      frame: false,
      transparent: true,
      resizable: false,
      shadow: false,
      inTaskbar: true,
      show: false,
      icon,
      throttled: false,
    })
    this.#window = window
    hardenWindowNavigation(host, window)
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
        if (isAlive(this.#window)) this.#layoutDocked()
      }, 0)
    })
    window.on('minimize', () => {
      if (this.#minimizedByFollow) return
      this.#minimizedByUser = true
      this.#open = false
      this.#releaseMain()
      this.broadcastTaskqState()
    })
    window.on('move', () => {
      const { x, y } = window.bounds()
      const isOwnWrite = Math.abs(x - this.#rect.x) <= 2 && Math.abs(y - this.#rect.y) <= 2
      if (!isOwnWrite) this.#rect = { ...this.#rect, x, y }
    })
    window.on('close', (veto) => {
      if (state.isQuitting) return
      veto()
      setTimeout(() => this.closeTaskqWindow(), 0)
    })
    window.on('closed', () => {
      this.#window = undefined
      this.#open = false
      this.#dragOrigin = undefined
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
      console.error('[TaskWindow] render-process-gone:', reason, exitCode)
      if (reason === 'clean-exit') return
      setTimeout(() => {
        if (isAlive(window)) quietly(() => window.reload())
      }, 300)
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
        if (this.#open && isAlive(window)) this.#layoutDocked()
      }, 0)
    }
    // a see-through window shown again may keep an old or black surface
    setTimeout(() => {
      if (isAlive(window)) quietly(() => window.repaint())
    }, 60)
  }

  // Where the panel stands

  /** None while the main window is in the tray; a minimised one still counts. */
  #mainRect(): Rect | undefined {
    const main = this.#deps.mainWindow()
    return isAlive(main) && (main.isVisible() || main.isMinimized()) ? main.bounds() : undefined
  }

  #mainRestoreRect(): Rect {
    const main = this.#deps.mainWindow()
    return isAlive(main) ? main.bounds() : fallbackMainRect()
  }

  #workArea(rect: Rect): Rect {
    const centre = { x: Math.round(rect.x + rect.width / 2), y: Math.round(rect.y + rect.height / 2) }
    return this.#deps.host.displays.nearest(centre).workArea
  }

  #setRect(rect: Rect): void {
    this.#rect = {
      x: Math.round(rect.x),
      y: Math.round(rect.y),
      width: Math.round(rect.width),
      height: Math.round(rect.height),
    }
    this.#try((window) => window.setBounds(this.#rect))
  }

  #layoutDocked(): void {
    const side = this.#dock
    if (!side) return
    const main = this.#deps.mainWindow()
    const mainRect = this.#mainRect()
    if (!isAlive(main) || !mainRect) {
      this.#position()
      return
    }
    const work = this.#workArea(mainRect)
    if (isShown(main) && (main.isMaximized() || fillsWorkArea(mainRect, work))) {
      this.#push = 0
      this.enterLeanMax()
      return
    }
    let written: Rect | undefined
    if (isShown(main) && !mainOutOfScreen(mainRect, side, work)) {
      const fit = fitDockPair(mainRect, side, this.#rect.width, work)
      this.#rect = { ...this.#rect, width: fit.panelWidth }
      if (fit.main.x !== mainRect.x || fit.main.width !== mainRect.width) {
        const earlier = this.#fitRestore
        const original = earlier && nearRect(mainRect, earlier.fitted) ? earlier.original : mainRect
        this.#fitRestore = { original, fitted: fit.main }
        quietly(() => main.setBounds(fit.main))
        written = fit.main
      }
    }
    this.#push = dockPushFor(written ?? mainRect, side, this.#rect.width, work)
    this.#position(written)
  }

  /**
   * Puts the docked panel beside the main window, or beside a rectangle that was just written to it. While following,
   * the push only shrinks: the panel closes up when there is room again and otherwise moves with the main window.
   */
  #position(written?: Rect): void {
    const side = this.#dock
    const rect = written ?? this.#mainRect()
    if (!isAlive(this.#window) || !side || !rect) return
    const work = this.#workArea(rect)
    const isMaximized = !written && (this.#deps.mainWindow()?.isMaximized() === true || fillsWorkArea(rect, work))
    const beside = isMaximized ? work : rect
    const needed = dockPushFor(beside, side, this.#rect.width, work)
    if (isMaximized) this.#push = needed
    else if (mainOutOfScreen(beside, side, work)) this.#push = 0
    else this.#push = Math.min(this.#push, needed)
    this.#setRect(resolveDockRect(beside, side, this.#rect.width, this.#push))
  }

  /** For a main window that jumped instead of moving. */
  #positionAfresh(main: Rect): void {
    if (!this.#dock) return
    const work = this.#workArea(main)
    this.#push = mainOutOfScreen(main, this.#dock, work) ? 0 : dockPushFor(main, this.#dock, this.#rect.width, work)
    this.#position(main)
  }

  // A maximised main window with room for the panel

  enterLeanMax(): void {
    const main = this.#deps.mainWindow()
    if (!isAlive(main)) return
    // before the maximise is undone: the normal rectangle may lie on another display
    const work = this.#workArea(this.#mainRect() ?? fallbackMainRect())
    const { panelWidth } = fitDockWidths(work.width, MIN_MAIN_WIDTH_WITH_PANEL, this.#rect.width)
    this.#rect = { ...this.#rect, width: panelWidth }
    if (this.#fitRestore) {
      this.#mainNormalBounds = this.#fitRestore.original
      this.#fitRestore = undefined
    }
    if (this.#dock !== 'right') {
      // the free strip is on the right
      this.#dock = 'right'
      this.broadcastTaskqState()
    }
    this.#leanMax = false
    if (main.isMaximized()) quietly(() => main.unmaximize())
    const lean = leanMaxRect(work, panelWidth)
    this.#leanMax = true
    quietly(() => main.setBounds(lean))
    this.#position(lean)

    const seq = ++this.#leanSeq
    setTimeout(() => {
      if (seq !== this.#leanSeq || !this.#leanMax || !isAlive(main) || main !== this.#deps.mainWindow()) return
      if (!nearRect(main.bounds(), lean, LEAN_TOLERANCE)) {
        if (main.isMaximized()) quietly(() => main.unmaximize())
        quietly(() => main.setBounds(lean))
      }
      this.#position()
    }, LEAN_SETTLE_MS)
  }

  exitLeanMax(): void {
    this.#leanMax = false
    this.#leanSeq++
    const main = this.#deps.mainWindow()
    if (!isAlive(main)) return
    const normal = this.#mainNormalBounds
    if (!normal) {
      this.#position()
      return
    }
    quietly(() => main.setBounds(normal))
    this.#positionAfresh(normal)
  }

  /** The panel is gone: the main window gets its room back. */
  #releaseMain(): void {
    const main = this.#deps.mainWindow()
    if (this.#leanMax) {
      this.#leanMax = false
      this.#leanSeq++
      if (!isAlive(main)) return
      const normal = this.#mainNormalBounds
      if (normal) {
        // first the normal rectangle, or the lean one would become the size to restore to
        this.#restoreAfterMaximize = { lean: main.bounds(), normal }
        quietly(() => main.setBounds(normal))
      }
      if (isShown(main)) quietly(() => main.maximize())
      else this.#maximizeWhenShown = true
      return
    }
    const fit = this.#fitRestore
    if (!fit) return
    this.#fitRestore = undefined
    if (isAlive(main) && !main.isMaximized() && nearRect(main.bounds(), fit.fitted)) {
      quietly(() => main.setBounds(fit.original))
      this.#mainNormalBounds = fit.original
    }
  }

  #leaveMaximized(main: HostWindow): void {
    const restore = this.#restoreAfterMaximize
    this.#restoreAfterMaximize = undefined
    if (!restore || this.#leanMax || !nearRect(main.bounds(), restore.lean)) return
    this.#mainNormalBounds = restore.normal
    quietly(() => main.setBounds(restore.normal))
  }

  #trackMainNormalBounds(): void {
    const main = this.#deps.mainWindow()
    if (!isAlive(main) || this.#leanMax || main.isMaximized()) return
    const bounds = main.bounds()
    if (this.#fitRestore && nearRect(bounds, this.#fitRestore.fitted)) return
    this.#mainNormalBounds = bounds
  }

  // Following the main window

  /** Called once for each main window that is made. */
  followMainWindow(main: HostWindow): void {
    this.#trackMainNormalBounds()
    const follow = () => {
      // some desktops park a minimised window far outside the screen
      if (main.isMinimized()) return
      this.#trackMainNormalBounds()
      this.#position()
    }
    main.on('focus', () => this.#raisePanel())
    main.on('move', follow)
    main.on('resize', follow)
    main.on('unmaximize', () => {
      this.#leaveMaximized(main)
      follow()
    })
    main.on('maximize', () => {
      if (this.taskqPanelOpen()) {
        // the desktop's own maximise settles first
        setTimeout(() => {
          if (this.taskqPanelOpen() && isShown(this.#deps.mainWindow())) this.enterLeanMax()
        }, 0)
      }
      follow()
    })
    const reappear = () => {
      this.#followRestore()
      this.#redock()
      this.#maximizeAgain(main)
      this.broadcastMainVisibility()
    }
    main.on('restore', reappear)
    main.on('show', reappear)
    main.on('minimize', () => {
      this.broadcastMainVisibility()
      this.#followMinimize()
    })
    main.on('hide', () => {
      this.broadcastMainVisibility()
      this.#followHide()
    })
    main.on('closed', () => {
      this.closeTaskqWindow()
      this.broadcastMainVisibility()
    })
  }

  broadcastMainVisibility(): void {
    sendToAll(this.#deps.host, 'onMainVisibility', { visible: isShown(this.#deps.mainWindow()) })
  }

  #maximizeAgain(main: HostWindow): void {
    if (!isShown(main)) return
    const isFull = this.#maximizeWhenShown || this.#leanMax || main.isMaximized()
    if (isFull && this.taskqPanelOpen()) this.enterLeanMax()
    else if (this.#maximizeWhenShown) quietly(() => main.maximize())
    this.#maximizeWhenShown = false
  }

  /** When the main window comes back, the two stand together again, whatever happened to the panel meanwhile. */
  #redock(): void {
    this.#trackMainNormalBounds()
    if (isShown(this.#window) && this.#dock === null) {
      this.#dock = 'right'
      this.broadcastTaskqState()
      const main = this.#mainRect()
      if (main && !this.#leanMax) {
        this.#positionAfresh(main)
        return
      }
    }
    this.#position()
  }

  #followMinimize(): void {
    if (!this.#deps.state.taskqFollowMain || !isShown(this.#window)) return
    this.#minimizedByFollow = true
    this.#try((window) => window.minimize())
  }

  #followHide(): void {
    if (!this.#deps.state.taskqFollowMain || !isShown(this.#window)) return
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

  // Dragging and resizing by the page; offsets count from where the pointer went down

  dragStart(): { ok: true } | null {
    if (!isAlive(this.#window)) return null
    this.#dragOrigin = { x: this.#rect.x, y: this.#rect.y }
    return { ok: true }
  }

  drag(dx: unknown, dy: unknown): { dock: DockSide | null; bounds: Rect } | null {
    if (!isAlive(this.#window)) return null
    this.#dragOrigin ??= { x: this.#rect.x, y: this.#rect.y }
    const target = {
      ...this.#rect,
      x: this.#dragOrigin.x + wholePixels(dx),
      y: this.#dragOrigin.y + wholePixels(dy),
    }
    const work = this.#workArea(target)
    const main = this.#mainRect()
    const { rect, dock } = snapBounds(target, main, work)
    const dockChanged = dock !== this.#dock
    this.#dock = dock
    if (dock && main) this.#push = dockPushFor(main, dock, this.#rect.width, work)
    if (rect.x !== this.#rect.x || rect.y !== this.#rect.y || rect.height !== this.#rect.height) this.#setRect(rect)
    if (dockChanged) this.broadcastTaskqState()
    return { dock, bounds: this.#rect }
  }

  dragEnd(): { ok: true } {
    this.#dragOrigin = undefined
    return { ok: true }
  }

  resizeStart(): { width: number; min: number } | null {
    if (!isAlive(this.#window)) return null
    this.#resizeOrigin = { x: this.#rect.x, width: this.#rect.width }
    return { width: this.#rect.width, min: MIN_TASK_WINDOW_WIDTH }
  }

  resize(edge: unknown, dx: unknown): { width: number; x: number } | null {
    if (!isAlive(this.#window)) return null
    this.#resizeOrigin ??= { x: this.#rect.x, width: this.#rect.width }
    const origin = this.#resizeOrigin
    const byLeftEdge = edge === 'left'
    const wanted = origin.width + (byLeftEdge ? -wholePixels(dx) : wholePixels(dx))
    const width = clampTaskWidth(wanted, this.#workArea(this.#rect))
    const main = this.#mainRect()
    if (this.#dock && main) {
      this.#push = dockPushFor(main, this.#dock, width, this.#workArea(main))
      this.#setRect(resolveDockRect(main, this.#dock, width, this.#push))
    } else {
      const x = byLeftEdge ? origin.x + origin.width - width : origin.x
      this.#setRect({ ...this.#rect, x, width })
    }
    return { width: this.#rect.width, x: this.#rect.x }
  }

  resizeEnd(): { ok: true } {
    this.#resizeOrigin = undefined
    quietly(() => {
      const { windowState } = this.#deps
      windowState.writeWindowState({ ...windowState.readWindowState(), taskqW: this.#rect.width })
    })
    if (this.#leanMax && isShown(this.#deps.mainWindow())) this.enterLeanMax()
    return { ok: true }
  }

  /** The width is what the user chose last; every opening fits it to the screen at hand. */
  #loadWidth(): void {
    const stored = this.#deps.windowState.readWindowState().taskqW
    if (typeof stored !== 'number' || !Number.isFinite(stored)) return
    const width = clampTaskWidth(stored, this.#workArea(this.#mainRect() ?? this.#mainRestoreRect()))
    this.#rect = { ...this.#rect, width }
  }

  #dropLegacyPlacement(): void {
    quietly(() => {
      const { taskq, ...rest } = this.#deps.windowState.readWindowState()
      if (taskq !== undefined) this.#deps.windowState.writeWindowState(rest)
    })
  }

  #try(action: (window: HostWindow) => void): void {
    const window = this.#window
    if (isAlive(window)) quietly(() => action(window))
  }
}

/** Pointer offsets arrive from a page; whatever is not a number moves nothing. */
function wholePixels(value: unknown): number {
  const pixels = Math.round(Number(value))
  return Number.isFinite(pixels) ? pixels : 0
}
