import type { Rect } from '@kelvaron/shared'
import type { HostDisplays, HostWindow } from '../host/host.ts'
import { isAlive, isShown, quietly } from '../host/window-common.ts'
import { restoreFloatingBounds } from './floating-window-move.ts'
import { fallbackMainRect, nearRect } from './task-window-geometry.ts'

/** Bounds written to a window need this long to settle before they can be compared. */
const LEAN_SETTLE_MS = 140
const LEAN_TOLERANCE = 8

/**
 * The main window's place on the screen. It gives up some of it while the task window is docked, and gets it back
 * afterwards. Nothing here moves the task window.
 */
export class MainWindowPlace {
  readonly #mainWindow: () => HostWindow | undefined
  readonly #displays: HostDisplays
  /** Where the main window stands when it is neither maximised nor narrowed. */
  #normal: Rect | undefined
  /** What the displays had room for when it was put there. */
  #normalAreas: readonly Rect[] = []
  /** It was made narrower so that the panel fits beside it. */
  #narrowed: { original: Rect; fitted: Rect } | undefined
  #isLean = false
  /** Every lean layout has a number, so that a late correction never touches a newer one. */
  #leanLayout = 0
  /** Maximising would bring a hidden main window back on the screen; it waits for the next showing. */
  #maximizeWhenShown = false
  /** What the natively maximised main window returns to, where the desktop remembered the lean rectangle instead. */
  #restoreAfterMaximize: { lean: Rect; normal: Rect } | undefined

  constructor(mainWindow: () => HostWindow | undefined, displays: HostDisplays) {
    this.#mainWindow = mainWindow
    this.#displays = displays
  }

  /** It covers the screen but for the panel's strip. */
  get isLean(): boolean {
    return this.#isLean
  }

  /** It covers the screen, with or without the strip, or will do so when it is shown. */
  get isFull(): boolean {
    return this.#maximizeWhenShown || this.#isLean || this.#mainWindow()?.isMaximized() === true
  }

  /** None while the main window is in the tray; a minimised one still counts. */
  rect(): Rect | undefined {
    const main = this.#mainWindow()
    return isAlive(main) && (main.isVisible() || main.isMinimized()) ? main.bounds() : undefined
  }

  /** Also for a main window in the tray, or none at all. */
  lastRect(): Rect {
    const main = this.#mainWindow()
    return isAlive(main) ? main.bounds() : fallbackMainRect()
  }

  /** Called whenever the main window may have been moved. */
  noteNormal(): void {
    const main = this.#mainWindow()
    if (!isAlive(main) || this.#isLean || main.isMaximized()) return
    const bounds = main.bounds()
    if (this.#narrowed && nearRect(bounds, this.#narrowed.fitted)) return
    this.#normal = bounds
    this.#normalAreas = this.#workAreas()
  }

  /**
   * When a display goes or shrinks, some desktops leave only a part of its windows in sight, and of hidden or maximised
   * ones nothing. Answers the new place, if it needs one.
   */
  bringBack(): Rect | undefined {
    const main = this.#mainWindow()
    if (!isShown(main) || main.isMaximized()) return undefined
    const bounds = main.bounds()
    return this.#onDisplay(bounds) === bounds ? undefined : this.#putBack(main, bounds)
  }

  /** Answers where it stands now: the display on which it stood may have gone. */
  #putBack(main: HostWindow, rect: Rect): Rect {
    const place = this.#onDisplay(rect)
    quietly(() => main.setBounds(place))
    return place
  }

  #onDisplay(rect: Rect): Rect {
    // only its user puts it partly out of sight
    const wasWhole = restoreFloatingBounds(rect, this.#normalAreas, Number.POSITIVE_INFINITY) === rect
    const needed = wasWhole ? Number.POSITIVE_INFINITY : Math.min(rect.width, rect.height) / 2
    return restoreFloatingBounds(rect, this.#workAreas(), needed)
  }

  #workAreas(): readonly Rect[] {
    return this.#displays.all().map(({ workArea }) => workArea)
  }

  narrow(from: Rect, fitted: Rect): void {
    const earlier = this.#narrowed
    const original = earlier && nearRect(from, earlier.fitted) ? earlier.original : from
    this.#narrowed = { original, fitted }
    this.#normal = original
    quietly(() => this.#mainWindow()?.setBounds(fitted))
  }

  /** `settled` runs when the desktop has had its time to carry it out, unless another layout came in between. */
  makeLean(lean: Rect, settled: () => void): void {
    const main = this.#mainWindow()
    if (!isAlive(main)) return
    this.#narrowed = undefined
    this.#maximizeWhenShown = false
    // not lean for this moment, so that the place to which it returns is noted
    this.#isLean = false
    if (main.isMaximized()) quietly(() => main.unmaximize())
    this.#isLean = true
    quietly(() => main.setBounds(lean))

    const layout = ++this.#leanLayout
    setTimeout(() => {
      if (layout !== this.#leanLayout || !isAlive(main) || main !== this.#mainWindow()) return
      if (!nearRect(main.bounds(), lean, LEAN_TOLERANCE)) {
        if (main.isMaximized()) quietly(() => main.unmaximize())
        quietly(() => main.setBounds(lean))
      }
      settled()
    }, LEAN_SETTLE_MS)
  }

  /** Answers the rectangle to which the main window returned; nothing when it stays where it is. */
  leaveLean(): Rect | undefined {
    this.#endLean()
    const main = this.#mainWindow()
    return isAlive(main) && this.#normal ? this.#putBack(main, this.#normal) : undefined
  }

  /** The panel is gone: the main window gets its room back. */
  release(): void {
    const main = this.#mainWindow()
    if (this.#isLean) {
      this.#endLean()
      if (isAlive(main)) this.#maximizeFromLean(main)
      return
    }
    const narrowed = this.#narrowed
    this.#narrowed = undefined
    if (narrowed && isAlive(main) && !main.isMaximized() && nearRect(main.bounds(), narrowed.fitted)) {
      this.#normal = this.#putBack(main, narrowed.original)
    }
  }

  #endLean(): void {
    this.#isLean = false
    this.#leanLayout++
  }

  #maximizeFromLean(main: HostWindow): void {
    const normal = this.#normal
    if (normal) {
      // first the normal rectangle, or the lean one would become the size to restore to
      const lean = main.bounds()
      this.#restoreAfterMaximize = { lean, normal: this.#putBack(main, normal) }
    }
    if (isShown(main)) quietly(() => main.maximize())
    else this.#maximizeWhenShown = true
  }

  /** The main window was shown, without a panel beside it. */
  maximizeIfDue(): void {
    if (this.#maximizeWhenShown) quietly(() => this.#mainWindow()?.maximize())
    this.#maximizeWhenShown = false
  }

  /** The user or the desktop has ended the native maximise. */
  unmaximized(): void {
    const main = this.#mainWindow()
    const restore = this.#restoreAfterMaximize
    this.#restoreAfterMaximize = undefined
    if (this.#isLean || !isAlive(main)) return
    if (restore && nearRect(main.bounds(), restore.lean)) this.#normal = this.#putBack(main, restore.normal)
    else this.bringBack()
  }
}
