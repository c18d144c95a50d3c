import type { Host, HostWindow, Point } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import {
  hardenWindowNavigation,
  isAlive,
  isShown,
  quietly,
  reloadSoon,
  tellWhetherShown,
} from '../host/window-common.ts'
import { logOf } from '../kit/log.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import type { WindowStateFile } from '../kit/window-state.ts'
import type { AppState } from './app-state.ts'
import { nextFloatingBounds, restoreFloatingBounds } from './floating-window-move.ts'
import { cornerPlace } from './screen-corner.ts'

const log = logOf('main')

const ICON_SIZE = 96
const MARGIN = 24
/** To keep its place waits for the disk, and a drag has many steps. */
const KEEP_PLACE_MS = 500
/** The pet's eyes follow the cursor; a page sees it only over its own window. */
const CURSOR_BROADCAST_MS = 80
/** A cursor that has rested for two seconds is looked at less often: Pelora runs all day. */
const RESTING_CURSOR_MS = 320
const LOOKS_BEFORE_REST = 25

interface FloatingWindowDeps {
  readonly host: Host
  readonly state: AppState
  readonly settings: SettingAccess
  readonly windowState: WindowStateFile
  readonly taskWindow: () => HostWindow | undefined
}

/** The window of the pet. Once made, it lives until the application quits. */
export class FloatingWindow {
  readonly #deps: FloatingWindowDeps
  #window: HostWindow | undefined
  #cursorTimer: NodeJS.Timeout | undefined
  /** The user has chosen its place. */
  #isPlaced = false
  /** Where it was put, as long as that isn't kept. */
  #newPlace: Point | undefined
  #keepTimer: NodeJS.Timeout | undefined

  constructor(deps: FloatingWindowDeps) {
    this.#deps = deps
  }

  createFloatingWindow(): void {
    if (isAlive(this.#window)) return
    const { host, state } = this.#deps
    const window = host.createWindow({
      ...this.#position(),
      title: 'Pelora',
      width: ICON_SIZE,
      height: ICON_SIZE,
      transparent: true,
      shadow: false,
      resizable: false,
      alwaysOnTop: true,
      inTaskbar: false,
      show: false,
    })
    this.#window = window
    hardenWindowNavigation(host, window)
    tellWhetherShown(window)
    // not before: while it loads its page, a browser asks for the keyboard
    window.on('readyToShow', () => this.showIfEnabled())
    window.on('close', (veto) => {
      if (state.isQuitting) return
      veto()
      window.hide()
    })
    window.on('pageGone', ({ reason, exitCode }) => {
      log.error('pet render-process-gone:', reason, exitCode)
      reloadSoon(window)
    })
    window.on('closed', () => {
      this.#window = undefined
      this.#keepPlace()
    })
    void window.load('/floating').catch((error) => log.error('pet page failed to load:', error))
  }

  /** The setting was written. */
  setEnabled(enabled: boolean): void {
    if (!enabled) this.hide()
    else if (isAlive(this.#window)) this.show()
    else this.createFloatingWindow()
  }

  showIfEnabled(): void {
    if (this.#deps.settings.getSetting('ui.showFloatingPet')) this.show()
  }

  /** Never takes the focus from what the user is doing. */
  show(): void {
    if (isAlive(this.#window)) this.#window.showInactive()
  }

  hide(): void {
    if (isAlive(this.#window)) this.#window.hide()
  }

  isVisible(): boolean {
    return isAlive(this.#window) && this.#window.isVisible()
  }

  /** One step of a drag; unlike the task window's, the steps add up. */
  move(deltaX: number, deltaY: number): void {
    const window = this.#window
    if (!isAlive(window)) return
    // not from what the desktop answers in between: a scaled display rounds place and size, and each step would add to that
    const { x, y } = this.#newPlace ?? window.bounds()
    const current = { x, y, width: ICON_SIZE, height: ICON_SIZE }
    const next = nextFloatingBounds(current, deltaX, deltaY, this.#workAreas())
    window.setBounds(next)
    this.#isPlaced = true
    this.#newPlace = { x: next.x, y: next.y }
    clearTimeout(this.#keepTimer)
    this.#keepTimer = setTimeout(() => this.#keepPlace(), KEEP_PLACE_MS)
  }

  #keepPlace(): void {
    clearTimeout(this.#keepTimer)
    const { windowState } = this.#deps
    const floating = this.#newPlace
    this.#newPlace = undefined
    if (floating) quietly(() => windowState.writeWindowState({ ...windowState.readWindowState(), floating }))
  }

  /** Tells every page where the cursor is, while it moves and the pet can look. */
  startCursorBroadcast(): void {
    const { host } = this.#deps
    let last = { x: Number.NaN, y: Number.NaN }
    let restingLooks = 0
    const look = () => {
      quietly(() => {
        if (!this.isVisible()) return
        const { x, y } = host.displays.cursor()
        restingLooks++
        if (x === last.x && y === last.y) return
        restingLooks = 0
        last = { x, y }
        sendToAll(host, 'onGlobalMousePosition', last)
      })
      const pause = restingLooks < LOOKS_BEFORE_REST ? CURSOR_BROADCAST_MS : RESTING_CURSOR_MS
      this.#cursorTimer = setTimeout(look, pause).unref()
    }
    look()
  }

  stopCursorBroadcast(): void {
    clearTimeout(this.#cursorTimer)
  }

  #workAreas() {
    return this.#deps.host.displays.all().map((display) => display.workArea)
  }

  /** The task window or a display has come, gone or moved. A pet that the user has put somewhere stays there while it is seen. */
  makeRoom(): void {
    const window = this.#window
    if (!isAlive(window)) return
    quietly(() => {
      const bounds = window.bounds()
      const { x, y } = this.#isPlaced ? restoreFloatingBounds(bounds, this.#workAreas()) : this.#firstPlace()
      if (x !== bounds.x || y !== bounds.y) window.setBounds({ x, y })
    })
  }

  #position(): Point {
    const saved = this.#deps.windowState.readWindowState().floating
    this.#isPlaced = saved !== undefined
    if (saved) {
      const rect = { ...saved, width: ICON_SIZE, height: ICON_SIZE }
      const { x, y } = restoreFloatingBounds(rect, this.#workAreas())
      return { x, y }
    }
    return this.#firstPlace()
  }

  #firstPlace(): Point {
    const { host, taskWindow } = this.#deps
    const panel = taskWindow()
    const size = { width: ICON_SIZE, height: ICON_SIZE, margin: MARGIN }
    const { x, y } = cornerPlace(host.displays.primary().workArea, size, isShown(panel) ? panel.bounds() : undefined)
    return { x, y }
  }
}
