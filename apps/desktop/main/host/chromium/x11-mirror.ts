import type { WindowOptions } from '../host.ts'
import type { FrameEvent, VirtualFrame } from '../virtual-frame.ts'
import type { FrameMirror } from './chromium-window.ts'
import type { AtomName, X11Connection } from './x11-connection.ts'

/** Window managers need a moment for our own changes; what they report meanwhile is on its way to somewhere else. */
const SETTLE_MS = 200

/** A window that the user drags reports this often. */
const OBSERVE_MS = 30

const ICONIC_STATE = 3
const FROM_APPLICATION = 1
const FROM_USER = 2

const MOTIF_DECORATIONS = 2
const MOTIF_BORDER_ONLY = 2

/** One window of the browser and its frame, each following the other. */
export class X11Mirror implements FrameMirror {
  readonly #x11: X11Connection
  readonly #id: number
  readonly #frame: VirtualFrame
  readonly #options: WindowOptions
  readonly #onDispose: () => void
  #mapped = true
  /** The frame is learning from the window, so nothing needs to be carried back. */
  #observing = false
  #quietUntil = 0
  #timer: NodeJS.Timeout | undefined
  #disposed = false

  constructor(x11: X11Connection, id: number, frame: VirtualFrame, options: WindowOptions, onDispose: () => void) {
    this.#x11 = x11
    this.#id = id
    this.#frame = frame
    this.#options = options
    this.#onDispose = onDispose
    // resizable windows keep the thin border that the user can pull
    const decorations = options.resizable === false ? 0 : MOTIF_BORDER_ONLY
    x11.write(id, '_MOTIF_WM_HINTS', '_MOTIF_WM_HINTS', [MOTIF_DECORATIONS, 0, decorations, 0, 0])
    // the browser shows every new window; this one may have to wait, and only a hidden one takes its states at once
    this.#hide()
    if (frame.isVisible()) this.#show()
    if (frame.isMinimized()) this.#minimize()
  }

  apply(event: FrameEvent): void {
    if (this.#observing || this.#disposed) return
    this.#quietUntil = performance.now() + SETTLE_MS
    if (event === 'show') this.#show()
    else if (event === 'hide') this.#hide()
    else if (event === 'minimize') this.#minimize()
    else if (event === 'restore') this.focus()
    else if (event === 'move' || event === 'resize') this.#place()
    else if (event === 'maximize' || event === 'unmaximize') {
      this.#setState(event === 'maximize', '_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT')
    }
  }

  focus(): void {
    if (this.#mapped && !this.#frame.isMinimized()) this.#x11.request(this.#id, '_NET_ACTIVE_WINDOW', [FROM_USER])
  }

  raise(): void {
    if (this.#mapped) this.#x11.request(this.#id, '_NET_RESTACK_WINDOW', [FROM_USER, 0, 0])
  }

  setAlwaysOnTop(on: boolean): void {
    this.#setState(on, '_NET_WM_STATE_ABOVE')
  }

  dispose(): void {
    this.#disposed = true
    clearTimeout(this.#timer)
    this.#onDispose()
  }

  observeSoon(): void {
    if (this.#timer || this.#disposed) return
    const pause = Math.max(this.#quietUntil - performance.now(), OBSERVE_MS)
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      if (performance.now() < this.#quietUntil) this.observeSoon()
      else this.#observe().catch(() => {}) // the window has just gone
    }, pause)
    this.#timer.unref()
  }

  observeFocus(focused: boolean): void {
    this.#learn(() => (focused ? this.#frame.focus() : this.#frame.blur()))
  }

  async #observe(): Promise<void> {
    const states = await this.#x11.numbers(this.#id, '_NET_WM_STATE')
    const bounds = await this.#x11.bounds(this.#id)
    if (this.#disposed || !this.#mapped || performance.now() < this.#quietUntil) return
    const has = (name: AtomName) => states.includes(this.#x11.atom(name))
    const minimized = has('_NET_WM_STATE_HIDDEN')
    const maximized = has('_NET_WM_STATE_MAXIMIZED_HORZ') && has('_NET_WM_STATE_MAXIMIZED_VERT')
    this.#learn(() => {
      if (minimized !== this.#frame.isMinimized()) minimized ? this.#frame.minimize() : this.#frame.restore()
      if (maximized !== this.#frame.isMaximized()) maximized ? this.#frame.maximize() : this.#frame.unmaximize()
      if (!minimized) this.#frame.setBounds(bounds)
    })
  }

  #learn(change: () => void): void {
    this.#observing = true
    try {
      change()
    } finally {
      this.#observing = false
    }
  }

  #show(): void {
    this.#mapped = true
    const states = this.#states()
    const atoms = states.map((name) => this.#x11.atom(name))
    this.#x11.write(this.#id, '_NET_WM_STATE', 'ATOM', atoms)
    this.#x11.write(this.#id, '_NET_WM_USER_TIME', 'CARDINAL', [0]) // shown without taking the focus
    this.#x11.map(this.#id)
    // the window manager may only now tidy up after the window that was hidden, and take these with it
    for (const name of states) this.#setState(true, name)
    this.#place()
  }

  #hide(): void {
    this.#mapped = false
    this.#x11.unmap(this.#id)
  }

  #minimize(): void {
    if (!this.#mapped) this.#show()
    this.#x11.request(this.#id, 'WM_CHANGE_STATE', [ICONIC_STATE])
  }

  #place(): void {
    if (!this.#mapped || this.#frame.isMaximized()) return
    this.#x11.place(this.#id, this.#frame.bounds())
  }

  #setState(on: boolean, ...names: readonly AtomName[]): void {
    // a hidden window has no manager that would listen; it gets its states when it is shown
    if (!this.#mapped) return
    const [first = 0, second = 0] = names.map((name) => this.#x11.atom(name))
    this.#x11.request(this.#id, '_NET_WM_STATE', [on ? 1 : 0, first, second, FROM_APPLICATION])
  }

  #states(): AtomName[] {
    const names: AtomName[] = []
    if (this.#frame.alwaysOnTop) names.push('_NET_WM_STATE_ABOVE')
    if (this.#options.inTaskbar === false) names.push('_NET_WM_STATE_SKIP_TASKBAR', '_NET_WM_STATE_SKIP_PAGER')
    if (this.#frame.isMaximized()) names.push('_NET_WM_STATE_MAXIMIZED_HORZ', '_NET_WM_STATE_MAXIMIZED_VERT')
    return names
  }
}
