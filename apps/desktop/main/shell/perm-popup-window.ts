import type { CliPermRequest, Rect, TaskDoneNotice } from '@kelvaron/shared'
import type { Host, HostWindow } from '../host/host.ts'
import { hardenWindowNavigation, isAlive, isShown, quietly } from '../host/window-common.ts'
import { logOf } from '../kit/log.ts'
import { cornerPlace } from './screen-corner.ts'

const log = logOf('CliPerm')
const rendererLog = logOf('Renderer')

const PERM_POPUP_WIDTH = 400
const PERM_POPUP_MIN_HEIGHT = 120
const PERM_POPUP_DEFAULT_HEIGHT = 280
const PERM_POPUP_MAX_HEIGHT = 560
const MARGIN = 16

type Delivery =
  | { readonly kind: 'permission'; readonly card: CliPermRequest }
  | { readonly kind: 'done'; readonly card: TaskDoneNotice }

interface PermPopupDeps {
  readonly host: Host
  readonly mainWindow: () => HostWindow | undefined
  readonly taskWindow: () => HostWindow | undefined
}

/**
 * The cards at the bottom right of the screen. The window is made for the first card and then kept; the page shows it
 * once a card is drawn, so that nobody ever sees an empty strip.
 */
export class PermPopupWindow {
  readonly #deps: PermPopupDeps
  #window: HostWindow | undefined
  #ready = false
  #queue: Delivery[] = []
  #height = PERM_POPUP_DEFAULT_HEIGHT
  #isOver = false

  constructor(deps: PermPopupDeps) {
    this.#deps = deps
    log.info('popup window support initialized')
  }

  sendPermRequestToPopup(card: CliPermRequest): void {
    this.#deliver({ kind: 'permission', card })
  }

  sendTaskDoneToPopup(card: TaskDoneNotice): void {
    this.#deliver({ kind: 'done', card })
  }

  /** That terminal's request was decided or dismissed before anybody saw it. */
  dropPermRequests(sessionId: string): void {
    this.#queue = this.#queue.filter((item) => item.kind !== 'permission' || item.card.sessionId !== sessionId)
  }

  pageReady(): void {
    const waiting = this.#queue
    this.#queue = []
    this.#ready = true
    const flushing = waiting.length > 0 ? `, flushing ${waiting.length} queued request(s)` : ''
    log.info(`popup window DOM ready${flushing}`)
    for (const item of waiting) quietly(() => this.#push(item))
  }

  setVisible(visible: boolean): void {
    const window = this.#window
    if (!isAlive(window)) return
    if (!visible) {
      window.hide()
      return
    }
    window.setBounds(this.#anchored(this.#height))
    window.showInactive()
    // the pet may lie in the same corner, and would take the clicks
    quietly(() => window.moveTop())
  }

  resize(contentHeight: number): void {
    const window = this.#window
    if (!isAlive(window)) return
    // where nobody sees through the window, what is more than its cards covers the work below
    const least = this.#deps.host.capabilities.transparency ? PERM_POPUP_MIN_HEIGHT : 0
    const height = Math.min(Math.max(Math.ceil(contentHeight), least), PERM_POPUP_MAX_HEIGHT)
    if (height === this.#height) return
    this.#height = height
    window.setBounds(this.#anchored(height))
  }

  /** The work area of the display with the main window, or of the primary one while that is hidden. */
  permPopupAnchor(): Rect {
    const { displays } = this.#deps.host
    try {
      const main = this.#deps.mainWindow()
      if (isShown(main)) return displays.matching(main.bounds()).workArea
    } catch {
      // the main window is closing: the primary display serves as well
    }
    return displays.primary().workArea
  }

  #anchored(height: number): Rect {
    const taskWindow = this.#deps.taskWindow()
    const size = { width: PERM_POPUP_WIDTH, height, margin: MARGIN }
    return cornerPlace(this.permPopupAnchor(), size, isShown(taskWindow) ? taskWindow.bounds() : undefined)
  }

  /** The task window has come, gone or moved. */
  makeRoom(): void {
    const window = this.#window
    if (!isShown(window)) return
    quietly(() => {
      const place = this.#anchored(this.#height)
      if (place.x !== window.bounds().x) window.setBounds(place)
    })
  }

  /** What ends with the application still tells of its end: a window made for that would hold up the quit. */
  dispose(): void {
    this.#isOver = true
    this.#queue = []
  }

  #deliver(item: Delivery): void {
    if (this.#isOver) return
    this.getPermPopupWindow()
    if (this.#ready) this.#push(item)
    else this.#queue.push(item)
  }

  #push(item: Delivery): void {
    if (item.kind === 'permission') this.#window?.send('onCliPermRequest', item.card)
    else this.#window?.send('onTaskDoneShow', item.card)
  }

  getPermPopupWindow(): HostWindow {
    if (isAlive(this.#window)) return this.#window
    const { host } = this.#deps
    this.#ready = false
    this.#height = PERM_POPUP_DEFAULT_HEIGHT
    const window = host.createWindow({
      ...this.#anchored(PERM_POPUP_DEFAULT_HEIGHT),
      title: 'Pelora',
      transparent: true,
      resizable: false,
      alwaysOnTop: true,
      inTaskbar: false,
      show: false,
    })
    this.#window = window
    hardenWindowNavigation(host, window)

    let failures = 0
    window.on('loadFailed', ({ code, description, topFrame }) => {
      if (!topFrame) return
      failures++
      if (failures === 1) {
        log.warn(`popup load failed (${code} ${description}), retrying once…`)
        setTimeout(() => {
          if (isAlive(window)) window.load('/perm-popup').catch(() => undefined)
        }, 400)
        return
      }
      log.error(`popup load failed twice (${code} ${description}), dropping window`)
      this.#drop(window, 800)
    })
    window.on('pageGone', ({ reason, exitCode }) => {
      rendererLog.error('perm-popup render-process-gone:', reason, exitCode)
      this.#drop(window, 300)
    })
    window.on('closed', () => this.#forget(window))
    void window.load('/perm-popup').catch(() => undefined)
    return window
  }

  #forget(window: HostWindow): void {
    if (this.#window !== window) return
    this.#window = undefined
    this.#ready = false
  }

  /** Waiting cards get a new window; without any, the next card makes it. */
  #drop(window: HostWindow, rebuildAfter: number): void {
    this.#forget(window)
    quietly(() => window.destroy())
    if (this.#queue.length === 0) return
    setTimeout(() => quietly(() => this.getPermPopupWindow()), rebuildAfter)
  }
}
