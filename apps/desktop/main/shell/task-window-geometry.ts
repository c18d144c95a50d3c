import type { Rect } from '@kelvaron/shared'

export type DockSide = 'left' | 'right'

export const TASK_WINDOW_WIDTH = 460
export const MIN_TASK_WINDOW_WIDTH = 320
const MAX_TASK_WINDOW_WIDTH = 900
/** The panel leaves at least this much of the screen to others. */
const WORK_AREA_MARGIN = 80
/** Horizontal reach of the magnet; vertically it reaches twice as far. */
const SNAP_DISTANCE = 28
/** What the main window keeps beside a docked panel. */
export const MIN_MAIN_WIDTH_WITH_PANEL = 640
const MIN_PAIR_WIDTH = MIN_MAIN_WIDTH_WITH_PANEL + MIN_TASK_WINDOW_WIDTH

const right = (rect: Rect) => rect.x + rect.width
const bottom = (rect: Rect) => rect.y + rect.height

/** A value too large for its room goes to the near edge. */
function clampInto(value: number, low: number, high: number): number {
  return Math.min(Math.max(value, low), Math.max(low, high))
}

export function clampTaskWidth(width: number, work: Rect): number {
  const widest = Math.max(MIN_TASK_WINDOW_WIDTH, Math.min(MAX_TASK_WINDOW_WIDTH, work.width - WORK_AREA_MARGIN))
  return Math.round(Math.min(Math.max(width, MIN_TASK_WINDOW_WIDTH), widest))
}

/** Shares a width between the two windows: the panel keeps its width first, the main window is never enlarged. */
export function fitDockWidths(
  room: number,
  preferredMain: number,
  preferredPanel: number,
): { mainWidth: number; panelWidth: number } {
  const width = Math.max(0, Math.round(room))
  const main = Math.round(preferredMain)
  const panel = Math.round(preferredPanel)
  if (main + panel <= width) return { mainWidth: main, panelWidth: panel }
  const widestPanel = Math.max(MIN_TASK_WINDOW_WIDTH, width - MIN_MAIN_WIDTH_WITH_PANEL)
  const panelWidth = Math.max(MIN_TASK_WINDOW_WIDTH, Math.min(panel, widestPanel))
  return { mainWidth: Math.min(main, Math.max(0, width - panelWidth)), panelWidth }
}

/** Narrows the main window from the docking side so that both stand side by side. */
export function fitDockPair(
  main: Rect,
  side: DockSide,
  panelWidth: number,
  work: Rect,
): { main: Rect; panelWidth: number } {
  const pairFits = work.width >= MIN_PAIR_WIDTH
  if (side === 'right') {
    let x = main.x
    if (pairFits && right(work) - x < MIN_PAIR_WIDTH) x = Math.max(work.x, right(work) - MIN_PAIR_WIDTH)
    const fit = fitDockWidths(right(work) - x, main.width, panelWidth)
    return { main: { ...main, x, width: fit.mainWidth }, panelWidth: fit.panelWidth }
  }
  let edge = right(main)
  if (pairFits && edge - work.x < MIN_PAIR_WIDTH) edge = Math.min(work.x + MIN_PAIR_WIDTH, right(work))
  const fit = fitDockWidths(edge - work.x, main.width, panelWidth)
  return { main: { ...main, x: edge - fit.mainWidth, width: fit.mainWidth }, panelWidth: fit.panelWidth }
}

/** The whole work area less a strip for the panel on its right. */
export function leanMaxRect(work: Rect, panelWidth: number): Rect {
  return {
    x: work.x,
    y: work.y,
    width: Math.max(MIN_MAIN_WIDTH_WITH_PANEL, Math.round(work.width - panelWidth)),
    height: work.height,
  }
}

/** How far a docked panel has to move inwards to stay on the screen. */
export function dockPushFor(main: Rect, side: DockSide, panelWidth: number, work: Rect): number {
  const overhang = side === 'right' ? right(main) + panelWidth - right(work) : work.x - (main.x - panelWidth)
  return Math.max(0, Math.round(overhang))
}

/** The main window itself sticks out on that side; the panel then leaves the screen with it. */
export function mainOutOfScreen(main: Rect, side: DockSide, work: Rect): boolean {
  return side === 'right' ? right(main) > right(work) : main.x < work.x
}

/** Beside the main window and as high as it is, but for what `push` moves it back inwards. */
export function resolveDockRect(main: Rect, side: DockSide, panelWidth: number, push: number): Rect {
  const inwards = Math.max(0, Math.round(push))
  const x = side === 'right' ? right(main) - inwards : main.x - panelWidth + inwards
  return { x, y: main.y, width: panelWidth, height: main.height }
}

/**
 * One step of dragging the panel. The target is where the pointer wants it, not yet held on the screen: holding it first
 * would pull a panel dragged off the edge back onto the docked place.
 */
export function snapBounds(target: Rect, main: Rect | undefined, work: Rect): { rect: Rect; dock: DockSide | null } {
  if (main) {
    const docked = (side: DockSide) =>
      resolveDockRect(main, side, target.width, dockPushFor(main, side, target.width, work))
    const toRight = Math.abs(target.x - docked('right').x)
    const toLeft = Math.abs(target.x - docked('left').x)
    if (Math.min(toRight, toLeft) <= SNAP_DISTANCE && Math.abs(target.y - main.y) <= 2 * SNAP_DISTANCE) {
      const side = toRight <= toLeft ? 'right' : 'left'
      return { rect: docked(side), dock: side }
    }
  }
  const rect = {
    ...target,
    x: clampInto(target.x, work.x, right(work) - target.width),
    y: clampInto(target.y, work.y, bottom(work) - target.height),
  }
  return { rect, dock: null }
}

/** Maximised, whatever the desktop says. */
export function fillsWorkArea(rect: Rect, work: Rect): boolean {
  // invisible borders and mixed scaling can hide this much
  const tolerance = 28
  return (
    rect.x <= work.x + tolerance &&
    rect.y <= work.y + tolerance &&
    right(rect) >= right(work) - tolerance &&
    bottom(rect) >= bottom(work) - tolerance
  )
}

export function fallbackMainRect(): Rect {
  return { x: 120, y: 80, width: 1260, height: 720 }
}

/** The same place, but for the few pixels that reading and writing bounds may lose. */
export function nearRect(a: Rect, b: Rect, tolerance = 12): boolean {
  return (['x', 'y', 'width', 'height'] as const).every((side) => Math.abs(a[side] - b[side]) <= tolerance)
}
