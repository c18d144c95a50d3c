import type { Rect } from '@kelvaron/shared'
import type { HostDisplays, HostWindow, Point } from '../host/host.ts'
import { isAlive, isShown, quietly } from '../host/window-common.ts'
import type { WindowStateFile } from '../kit/window-state.ts'
import type { MainWindowPlace } from './main-window-place.ts'
import {
  clampTaskWidth,
  type DockSide,
  dockPushFor,
  fillsWorkArea,
  fitDockPair,
  fitDockWidths,
  leanMaxRect,
  MIN_MAIN_WIDTH_WITH_PANEL,
  MIN_TASK_WINDOW_WIDTH,
  mainOutOfScreen,
  resolveDockRect,
  snapBounds,
  TASK_WINDOW_WIDTH,
} from './task-window-geometry.ts'

interface TaskWindowPlaceDeps {
  readonly displays: HostDisplays
  readonly windowState: WindowStateFile
  readonly mainWindow: () => HostWindow | undefined
  readonly mainPlace: MainWindowPlace
  readonly taskWindow: () => HostWindow | undefined
  readonly onDockChanged: () => void
}

/**
 * Where the task window stands: docked to the main window like a magnet, or floating. Only this class moves it, always
 * from its own record of the rectangle: sizes read back from a desktop include invisible borders, and writing those
 * again would make the window grow.
 */
export class TaskWindowPlace {
  readonly #deps: TaskWindowPlaceDeps
  readonly #mainPlace: MainWindowPlace
  #dock: DockSide | null = 'right'
  #rect: Rect = { x: 0, y: 0, width: TASK_WINDOW_WIDTH, height: 720 }
  /** How far the docked panel is pushed back inwards to stay on the screen. */
  #push = 0
  #dragOrigin: Point | undefined
  #resizeOrigin: { x: number; width: number } | undefined

  constructor(deps: TaskWindowPlaceDeps) {
    this.#deps = deps
    this.#mainPlace = deps.mainPlace
  }

  /** null: it floats. */
  get dock(): DockSide | null {
    return this.#dock
  }

  get isLeanMax(): boolean {
    return this.#mainPlace.isLean
  }

  /** Every opening docks it on the right, as wide as the user chose last. */
  reset(): void {
    this.#dock = 'right'
    const stored = this.#deps.windowState.readWindowState().taskqW
    if (stored === undefined) return
    const width = clampTaskWidth(stored, this.#workArea(this.#mainPlace.lastRect()))
    this.#rect = { ...this.#rect, width }
  }

  /** For a window that is about to be made. */
  startRect(): Rect {
    this.#dropLegacyPlacement()
    const main = this.#mainPlace.lastRect()
    const push = dockPushFor(main, 'right', this.#rect.width, this.#workArea(main))
    this.#rect = resolveDockRect(main, 'right', this.#rect.width, push)
    return this.#rect
  }

  #dropLegacyPlacement(): void {
    quietly(() => {
      const { taskq, ...rest } = this.#deps.windowState.readWindowState()
      if (taskq !== undefined) this.#deps.windowState.writeWindowState(rest)
    })
  }

  /** The desktop reports a move; it may be one of ours. */
  moved({ x, y }: Rect): void {
    const isOwnWrite = Math.abs(x - this.#rect.x) <= 2 && Math.abs(y - this.#rect.y) <= 2
    if (!isOwnWrite) this.#rect = { ...this.#rect, x, y }
  }

  #workArea(rect: Rect): Rect {
    const centre = { x: Math.round(rect.x + rect.width / 2), y: Math.round(rect.y + rect.height / 2) }
    return this.#deps.displays.nearest(centre).workArea
  }

  #setRect(rect: Rect): void {
    this.#rect = {
      x: Math.round(rect.x),
      y: Math.round(rect.y),
      width: Math.round(rect.width),
      height: Math.round(rect.height),
    }
    quietly(() => this.#deps.taskWindow()?.setBounds(this.#rect))
  }

  // Beside the main window

  /** Puts both windows side by side, and makes the main window narrower where the screen is too small for them. */
  layoutDocked(written?: Rect): void {
    const side = this.#dock
    if (!side) return
    const main = this.#deps.mainWindow()
    const mainRect = written ?? this.#mainPlace.rect()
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
    if (isShown(main) && !mainOutOfScreen(mainRect, side, work)) this.#standBeside(mainRect, side, work)
    else {
      this.#push = dockPushFor(mainRect, side, this.#rect.width, work)
      this.#position()
    }
  }

  #standBeside(mainRect: Rect, side: DockSide, work: Rect): void {
    const fit = fitDockPair(mainRect, side, this.#rect.width, work)
    this.#rect = { ...this.#rect, width: fit.panelWidth }
    if (fit.main.x !== mainRect.x || fit.main.width !== mainRect.width) this.#mainPlace.narrow(mainRect, fit.main)
    this.#push = dockPushFor(fit.main, side, fit.panelWidth, work)
    this.#position(fit.main)
  }

  /** The main window was moved or resized. */
  followMain(): void {
    this.#mainPlace.noteNormal()
    this.#position()
  }

  /** When the main window comes back, the two stand together again, whatever happened to the panel meanwhile. */
  redock(): void {
    this.#mainPlace.noteNormal()
    if (isShown(this.#deps.taskWindow()) && this.#dock === null) {
      this.#dock = 'right'
      this.#deps.onDockChanged()
    }
    if (this.#mainPlace.isLean) this.#position()
    else this.#positionInSight()
  }

  /** The desktop has had its time to move the windows; they may still stand where no display is. */
  displaysChanged(): void {
    if (!isShown(this.#deps.mainWindow())) return
    const place = this.#mainPlace.bringBack()
    if (this.#mainPlace.isLean) this.enterLeanMax()
    else {
      this.#positionInSight(place)
      if (this.#push > 0) this.layoutDocked(place)
    }
  }

  /**
   * Puts the docked panel beside the main window, or beside a rectangle that was just written to it. While following,
   * the push only shrinks: the panel closes up when there is room again and otherwise moves with the main window.
   */
  #position(written?: Rect): void {
    const side = this.#dock
    const rect = written ?? this.#mainPlace.rect()
    if (!this.#deps.taskWindow() || !side || !rect) return
    const work = this.#workArea(rect)
    const isMaximized = !written && (this.#deps.mainWindow()?.isMaximized() === true || fillsWorkArea(rect, work))
    const beside = isMaximized ? work : rect
    const needed = dockPushFor(beside, side, this.#rect.width, work)
    if (isMaximized) this.#push = needed
    else if (mainOutOfScreen(beside, side, work)) this.#push = 0
    else this.#push = Math.min(this.#push, needed)
    this.#setRect(resolveDockRect(beside, side, this.#rect.width, this.#push))
  }

  /** For a main window that jumped instead of moving: the panel may stand on the display beside it, but not on none. */
  #positionInSight(written?: Rect): void {
    const side = this.#dock
    const main = written ?? this.#mainPlace.rect()
    if (!this.#deps.taskWindow() || !side || !main) return
    const { width } = this.#rect
    const { workArea } = this.#deps.displays.matching(resolveDockRect(main, side, width, 0))
    this.#push = dockPushFor(main, side, width, workArea)
    this.#setRect(resolveDockRect(main, side, width, this.#push))
  }

  /** The main window fills the screen but for a strip on the right, where the panel stands. */
  enterLeanMax(): void {
    if (!isAlive(this.#deps.mainWindow())) return
    // before the maximise is undone: the normal rectangle may lie on another display
    const work = this.#workArea(this.#mainPlace.lastRect())
    const { panelWidth } = fitDockWidths(work.width, MIN_MAIN_WIDTH_WITH_PANEL, this.#rect.width)
    this.#rect = { ...this.#rect, width: panelWidth }
    if (this.#dock !== 'right') {
      this.#dock = 'right'
      this.#deps.onDockChanged()
    }
    const lean = leanMaxRect(work, panelWidth)
    this.#mainPlace.makeLean(lean, () => this.#position())
    this.#position(lean)
  }

  exitLeanMax(): void {
    const normal = this.#mainPlace.leaveLean()
    if (normal && this.#dock) this.#standBeside(normal, this.#dock, this.#workArea(normal))
    else this.#position()
  }

  // Dragging and resizing by the page; offsets count from where the pointer went down

  dragStart(): { ok: true } | null {
    if (!this.#deps.taskWindow()) return null
    this.#dragOrigin = { x: this.#rect.x, y: this.#rect.y }
    return { ok: true }
  }

  drag(dx: number, dy: number): { dock: DockSide | null; bounds: Rect } | null {
    if (!this.#deps.taskWindow()) return null
    this.#dragOrigin ??= { x: this.#rect.x, y: this.#rect.y }
    const target = {
      ...this.#rect,
      x: this.#dragOrigin.x + Math.round(dx),
      y: this.#dragOrigin.y + Math.round(dy),
    }
    const work = this.#workArea(target)
    const main = this.#mainPlace.rect()
    const { rect, dock } = snapBounds(target, main, work)
    const dockChanged = dock !== this.#dock
    this.#dock = dock
    if (dock && main) this.#push = dockPushFor(main, dock, this.#rect.width, work)
    if (rect.x !== this.#rect.x || rect.y !== this.#rect.y || rect.height !== this.#rect.height) this.#setRect(rect)
    if (dockChanged) this.#deps.onDockChanged()
    return { dock, bounds: this.#rect }
  }

  dragEnd(): { ok: true } {
    this.#dragOrigin = undefined
    return { ok: true }
  }

  resizeStart(): { width: number; min: number } | null {
    if (!this.#deps.taskWindow()) return null
    this.#resizeOrigin = { x: this.#rect.x, width: this.#rect.width }
    return { width: this.#rect.width, min: MIN_TASK_WINDOW_WIDTH }
  }

  resize(edge: DockSide, dx: number): { width: number; x: number } | null {
    if (!this.#deps.taskWindow()) return null
    this.#resizeOrigin ??= { x: this.#rect.x, width: this.#rect.width }
    const origin = this.#resizeOrigin
    const byLeftEdge = edge === 'left'
    const wanted = origin.width + (byLeftEdge ? -Math.round(dx) : Math.round(dx))
    const width = clampTaskWidth(wanted, this.#workArea(this.#rect))
    const main = this.#mainPlace.rect()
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
    if (this.#mainPlace.isLean && isShown(this.#deps.mainWindow())) this.enterLeanMax()
    return { ok: true }
  }
}
