import { setTimeout as wait } from 'node:timers/promises'
import { logOf } from '../../kit/log.ts'
import type { Point, WindowOptions } from '../host.ts'
import type { VirtualFrame } from '../virtual-frame.ts'
import { DESK_TITLE } from './browser-desk.ts'
import type { FrameMirror } from './chromium-window.ts'
import type { DevTools } from './devtools.ts'
import { X11Connection } from './x11-connection.ts'
import { X11Mirror } from './x11-mirror.ts'

const log = logOf('Host')

/** A new window is there within some milliseconds; on a busy machine that can be seconds. */
const FIND_MS = 15_000
const FIND_PAUSE_MS = 10

/** The browser's windows on an X11 display: there the window manager does for us what a browser can't do to them. */
export class X11Desk {
  readonly #x11: X11Connection
  readonly #mirrors = new Map<number, X11Mirror>()
  /** The browser has made them while pages are being opened; which one belongs to which page is not known yet. */
  readonly #newWindows = new Set<number>()
  #openings = 0
  #hiddenDesk: number | undefined

  private constructor(x11: X11Connection) {
    this.#x11 = x11
    x11.follow((window, atom) => {
      if (window !== undefined && this.#newWindows.has(window)) x11.unmap(window)
      else if (window !== undefined) this.#mirrors.get(window)?.observeSoon()
      else if (atom === x11.atom('_NET_ACTIVE_WINDOW')) void this.#observeFocus()
    })
    x11.followNew((window) => {
      if (this.#openings === 0 || !this.#hiddenDesk || !x11.isOfSameProgram(window, this.#hiddenDesk)) return
      this.#newWindows.add(window)
      x11.keepUnmanaged(window)
    })
  }

  /** Undefined when nothing answers there: then there is no display. */
  static async connect(display: string): Promise<X11Desk | undefined> {
    try {
      return new X11Desk(await X11Connection.open(display))
    } catch (error) {
      log.warn(`no display at ${display}:`, error instanceof Error ? error.message : error)
      return undefined
    }
  }

  setScale(scale: number): void {
    this.#x11.scale = scale
  }

  cursor(): Point {
    return this.#x11.cursor()
  }

  /**
   * The browser shows each new window at once, still empty, and with the keyboard: a word that somebody is composing would
   * be cut off. So nobody sees it before `adopt`.
   */
  async whileOpening<Value>(open: () => Promise<Value>): Promise<Value> {
    this.#openings++
    try {
      return await open()
    } finally {
      this.#openings--
      if (this.#openings === 0) this.#newWindows.clear()
    }
  }

  /** Finds the window of a new page by a title that only it has. */
  async adopt(
    page: { devtools: DevTools; sessionId: string; targetId: string; frame: VirtualFrame },
    options: WindowOptions,
  ): Promise<FrameMirror> {
    const title = `pelora-${page.targetId}`
    await page.devtools.send('Runtime.evaluate', { expression: `document.title = '${title}'` }, page.sessionId)
    const id = await this.#find(title)
    this.#newWindows.delete(id)
    const mirror = new X11Mirror(this.#x11, id, page.frame, options, () => this.#mirrors.delete(id))
    this.#mirrors.set(id, mirror)
    this.#x11.followWindow(id)
    return mirror
  }

  /** For the browser's first page, which has no frame of ours. */
  async hideDesk(): Promise<void> {
    this.#hiddenDesk = await this.#find(DESK_TITLE)
    this.#x11.unmap(this.#hiddenDesk)
  }

  showDesk(): void {
    if (this.#hiddenDesk === undefined) return
    this.#x11.map(this.#hiddenDesk)
    this.#x11.request(this.#hiddenDesk, '_NET_ACTIVE_WINDOW', [2])
  }

  async #find(title: string): Promise<number> {
    const end = performance.now() + FIND_MS
    while (performance.now() < end) {
      for (const window of [...this.#newWindows, ...(await this.#x11.windows())]) {
        const found = await this.#x11.title(window).catch(() => undefined) // it has just gone
        if (found === title) return window
      }
      await wait(FIND_PAUSE_MS)
    }
    throw new Error('The display does not show the new window')
  }

  async #observeFocus(): Promise<void> {
    try {
      const active = await this.#x11.active()
      for (const [id, mirror] of this.#mirrors) mirror.observeFocus(id === active)
    } catch {
      // the display has gone; so will we
    }
  }
}
