import type { Rect } from '@kelvaron/shared'
import { centredIn, matchingDisplay, sameRect } from './display-geometry.ts'
import type { Display, WindowEvents, WindowOptions } from './host.ts'

/** What a window reports about its place on the desktop. */
export type FrameEvent = {
  [Name in keyof WindowEvents]: WindowEvents[Name] extends [] ? Name : never
}[keyof WindowEvents]

export interface FrameQuirks {
  /** New bounds hold after this many milliseconds; 0: at once. */
  readonly settleMs: number
  /** How far the settled bounds are off, in turn. */
  readonly noise: readonly number[]
  /** A minimised window still says that it is visible. */
  readonly minimizedIsVisible: boolean
}

const NO_QUIRKS: FrameQuirks = { settleMs: 0, noise: [0], minimizedIsVisible: false }

/** What the frames of one desktop share. */
export interface VirtualDesk {
  displays: readonly Display[]
  focused?: VirtualFrame | undefined
  /** From the bottom to the top. */
  stack: VirtualFrame[]
}

/** Place and state of a window where no window manager keeps them. */
export class VirtualFrame {
  readonly #desk: VirtualDesk
  readonly #emit: (event: FrameEvent) => void
  readonly #quirks: FrameQuirks
  readonly #minimum: { readonly width: number; readonly height: number }
  #bounds: Rect
  #normalBounds: Rect
  #visible = false
  #minimized = false
  #maximized = false
  #writes = 0
  #closed = false
  alwaysOnTop: boolean

  constructor(desk: VirtualDesk, options: WindowOptions, emit: (event: FrameEvent) => void, quirks = NO_QUIRKS) {
    this.#desk = desk
    this.#emit = emit
    this.#quirks = quirks
    this.#minimum = { width: options.minWidth ?? 1, height: options.minHeight ?? 1 }
    this.#bounds = initialBounds(options, desk.displays)
    this.#normalBounds = this.#bounds
    this.alwaysOnTop = options.alwaysOnTop ?? false
    desk.stack.push(this)
  }

  bounds(): Rect {
    return this.#bounds
  }

  setBounds(change: Partial<Rect>): void {
    const target = { ...this.#bounds, ...change }
    const noise = () => this.#quirks.noise[this.#writes++ % this.#quirks.noise.length] ?? 0
    const settled = {
      x: Math.round(target.x) + noise(),
      y: Math.round(target.y) + noise(),
      width: Math.max(Math.round(target.width), this.#minimum.width) + noise(),
      height: Math.max(Math.round(target.height), this.#minimum.height) + noise(),
    }
    if (this.#quirks.settleMs === 0) this.#place(settled)
    else setTimeout(() => this.#place(settled), this.#quirks.settleMs)
  }

  show(): void {
    this.showInactive()
    this.focus()
  }

  showInactive(): void {
    if (this.#visible || this.#closed) return
    this.#visible = true
    this.#emit('show')
  }

  hide(): void {
    if (!this.#visible) return
    this.#visible = false
    this.blur()
    this.#emit('hide')
  }

  focus(): void {
    if (!this.#visible || this.#minimized || this.#desk.focused === this) return
    this.moveTop()
    this.#desk.focused = this
    this.#emit('focus')
  }

  /** Another program has the focus now. */
  blur(): void {
    if (this.#desk.focused === this) this.#desk.focused = undefined
  }

  isFocused(): boolean {
    return this.#desk.focused === this
  }

  isVisible(): boolean {
    return this.#visible && (!this.#minimized || this.#quirks.minimizedIsVisible)
  }

  minimize(): void {
    if (this.#minimized || this.#closed) return
    this.#minimized = true
    this.#visible = true
    this.blur()
    this.#emit('minimize')
  }

  isMinimized(): boolean {
    return this.#minimized
  }

  restore(): void {
    if (this.#minimized) {
      this.#minimized = false
      this.#emit('restore')
      this.focus()
    } else if (this.#maximized) {
      this.unmaximize()
    }
  }

  /** Shows a hidden window too, as real desktops do. */
  maximize(): void {
    if (this.#closed) return
    if (this.#minimized) this.restore()
    this.showInactive()
    if (this.#maximized) return
    this.#maximized = true
    this.#place(matchingDisplay(this.#desk.displays, this.#bounds).workArea)
    this.#emit('maximize')
  }

  unmaximize(): void {
    if (!this.#maximized) return
    this.#maximized = false
    this.#place(this.#normalBounds)
    this.#emit('unmaximize')
  }

  isMaximized(): boolean {
    return this.#maximized
  }

  moveTop(): void {
    this.#leaveStack()
    if (!this.#closed) this.#desk.stack.push(this)
  }

  close(): void {
    this.#closed = true
    this.#visible = false
    this.blur()
    this.#leaveStack()
  }

  #place(bounds: Rect): void {
    if (this.#closed || sameRect(bounds, this.#bounds)) return
    const moved = bounds.x !== this.#bounds.x || bounds.y !== this.#bounds.y
    const resized = bounds.width !== this.#bounds.width || bounds.height !== this.#bounds.height
    this.#bounds = bounds
    if (!this.#maximized) this.#normalBounds = bounds
    if (moved) this.#emit('move')
    if (resized) this.#emit('resize')
  }

  #leaveStack(): void {
    this.#desk.stack = this.#desk.stack.filter((frame) => frame !== this)
  }
}

/** In the middle of the first display unless a place is given. */
function initialBounds(options: WindowOptions, displays: readonly Display[]): Rect {
  const { width, height } = options
  const area = displays[0]?.workArea ?? { x: 0, y: 0, width, height }
  const { x, y } = centredIn(area, options)
  return { x: options.x ?? x, y: options.y ?? y, width, height }
}
