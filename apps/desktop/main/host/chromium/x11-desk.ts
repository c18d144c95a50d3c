import { setTimeout as wait } from 'node:timers/promises'
import type { Rect } from '@kelvaron/shared'
import x11, { type Callback, type X11Client, type X11Display, type X11Event } from 'x11'
import { logOf } from '../../kit/log.ts'
import type { Point, WindowOptions } from '../host.ts'
import type { VirtualFrame } from '../virtual-frame.ts'
import type { FrameMirror } from './chromium-window.ts'
import type { DevTools } from './devtools.ts'
import { X11Mirror } from './x11-mirror.ts'

const log = logOf('Host')

const ATOMS = [
  'ATOM',
  'CARDINAL',
  'WM_CHANGE_STATE',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CLIENT_LIST',
  '_NET_MOVERESIZE_WINDOW',
  '_NET_RESTACK_WINDOW',
  '_NET_SUPPORTING_WM_CHECK',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_ABOVE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
  '_NET_WM_STATE_SKIP_PAGER',
  '_NET_WM_STATE_SKIP_TASKBAR',
  '_NET_WM_USER_TIME',
] as const
export type AtomName = (typeof ATOMS)[number]

/** A new window is there within some milliseconds; on a busy machine that can be seconds. */
const FIND_MS = 15_000
const FIND_PAUSE_MS = 10

/** The place of the content, whatever frame is around it. */
const STATIC_GRAVITY = 10
const ALL_FOUR_NUMBERS = 0xf00
const FROM_APPLICATION = 1

const ROOT_EVENTS = 0x180000 // SubstructureRedirect and SubstructureNotify: what window managers listen to
const CLIENT_MESSAGE = 33
const UNMAP_NOTIFY = 18

/** The window manager, over one connection of our own. It does what a browser can't do to its windows. */
export class X11Desk {
  readonly #client: X11Client
  readonly #root: number
  readonly #atoms: ReadonlyMap<AtomName, number>
  readonly #mirrors = new Map<number, X11Mirror>()
  readonly #hidden = new Map<string, number>()
  #cursor: Point = { x: 0, y: 0 }
  /** A bare display, such as a virtual one, has no window manager. */
  #isManaged = true

  private constructor(display: X11Display, root: number, atoms: ReadonlyMap<AtomName, number>) {
    this.#client = display.client
    this.#root = root
    this.#atoms = atoms
    this.#client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.PropertyChange })
    this.#client.on('event', (event) => this.#handle(event))
  }

  /** Undefined when nothing answers there: then there is no display. */
  static async connect(display: string): Promise<X11Desk | undefined> {
    try {
      const opened = await ask<X11Display>((done) => {
        // errors of single requests only say that a window has just gone
        x11.createClient({ display }, done).on('error', () => {})
      })
      const root = opened.screen[0]?.root
      if (root === undefined) return undefined
      const atoms = new Map<AtomName, number>()
      for (const name of ATOMS) atoms.set(name, await ask((done) => opened.client.InternAtom(false, name, done)))
      return new X11Desk(opened, root, atoms)
    } catch (error) {
      log.warn(`no display at ${display}:`, error instanceof Error ? error.message : error)
      return undefined
    }
  }

  /** Where the cursor was when somebody last asked; those who follow it ask again and again. */
  cursor(): Point {
    ask<{ rootX: number; rootY: number }>((done) => this.#client.QueryPointer(this.#root, done)).then(
      ({ rootX, rootY }) => {
        this.#cursor = { x: rootX, y: rootY }
      },
      () => {}, // the display has gone; so will we
    )
    return this.#cursor
  }

  /** Finds the window of a new page by a title that only it has. */
  async adopt(
    page: { devtools: DevTools; sessionId: string; targetId: string; frame: VirtualFrame },
    options: WindowOptions,
  ): Promise<FrameMirror> {
    const title = `pelora-${page.targetId}`
    await page.devtools.send('Runtime.evaluate', { expression: `document.title = '${title}'` }, page.sessionId)
    const id = await this.#find(title)
    const mirror = new X11Mirror(this, id, page.frame, options, () => this.#mirrors.delete(id))
    this.#mirrors.set(id, mirror)
    this.#client.ChangeWindowAttributes(id, {
      eventMask: x11.eventMask.StructureNotify | x11.eventMask.PropertyChange,
    })
    return mirror
  }

  /** For a window that has no frame of ours. */
  async hide(title: string): Promise<void> {
    const window = this.#hidden.get(title) ?? (await this.#find(title))
    this.#hidden.set(title, window)
    this.unmap(window)
  }

  async show(title: string): Promise<void> {
    const window = this.#hidden.get(title)
    if (window === undefined) return
    this.map(window)
    this.request(window, '_NET_ACTIVE_WINDOW', [2])
  }

  async #allWindows(): Promise<readonly number[]> {
    this.#isManaged = (await this.numbers(this.#root, '_NET_SUPPORTING_WM_CHECK')).length > 0
    if (this.#isManaged) return this.numbers(this.#root, '_NET_CLIENT_LIST')
    return (await ask<{ children: number[] }>((done) => this.#client.QueryTree(this.#root, done))).children
  }

  async #find(title: string): Promise<number> {
    const end = performance.now() + FIND_MS
    while (performance.now() < end) {
      for (const window of await this.#allWindows()) {
        const name = await this.#property(window, '_NET_WM_NAME').catch(() => undefined) // it has just gone
        if (name?.toString() === title) return window
      }
      await wait(FIND_PAUSE_MS)
    }
    throw new Error('The display does not show the new window')
  }

  atom(name: AtomName): number {
    return this.#atoms.get(name) ?? 0
  }

  async numbers(window: number, name: AtomName): Promise<number[]> {
    const data = await this.#property(window, name)
    return Array.from({ length: data.length >> 2 }, (_, index) => data.readUInt32LE(index * 4))
  }

  write(window: number, name: AtomName, type: AtomName, values: readonly number[]): void {
    const data = Buffer.alloc(values.length * 4)
    for (const [index, value] of values.entries()) data.writeUInt32LE(value >>> 0, index * 4)
    this.#client.ChangeProperty(0, window, this.atom(name), this.atom(type), 32, data)
  }

  /** Asks the window manager for something. */
  request(window: number, name: AtomName, values: readonly number[]): void {
    const event = Buffer.alloc(32)
    event.writeUInt8(CLIENT_MESSAGE, 0)
    event.writeUInt8(32, 1)
    event.writeUInt32LE(window, 4)
    event.writeUInt32LE(this.atom(name), 8)
    for (const [index, value] of values.entries()) event.writeInt32LE(value | 0, 12 + index * 4)
    this.#client.SendEvent(this.#root, false, ROOT_EVENTS, event)
  }

  place(window: number, { x, y, width, height }: Rect): void {
    if (this.#isManaged) {
      const flags = STATIC_GRAVITY | ALL_FOUR_NUMBERS | (FROM_APPLICATION << 12)
      this.request(window, '_NET_MOVERESIZE_WINDOW', [flags, x, y, width, height])
    } else {
      this.#client.MoveResizeWindow(window, x, y, width, height)
    }
  }

  map(window: number): void {
    this.#client.MapWindow(window)
  }

  /** The notice is what tells a window manager that the window is hidden and not minimised. */
  unmap(window: number): void {
    this.#client.UnmapWindow(window)
    const event = Buffer.alloc(32)
    event.writeUInt8(UNMAP_NOTIFY, 0)
    event.writeUInt32LE(this.#root, 4)
    event.writeUInt32LE(window, 8)
    this.#client.SendEvent(this.#root, false, ROOT_EVENTS, event)
  }

  async bounds(window: number): Promise<Rect> {
    const { width, height } = await ask<{ width: number; height: number }>((done) =>
      this.#client.GetGeometry(window, done),
    )
    const { destX, destY } = await ask<{ destX: number; destY: number }>((done) =>
      this.#client.TranslateCoordinates(window, this.#root, 0, 0, done),
    )
    return { x: destX, y: destY, width, height }
  }

  close(): void {
    this.#client.terminate()
  }

  async #property(window: number, name: AtomName): Promise<Buffer> {
    const { data } = await ask<{ data: Buffer }>((done) =>
      this.#client.GetProperty(0, window, this.atom(name), 0, 0, 100_000, done),
    )
    return data
  }

  #handle(event: X11Event): void {
    if (event.wid !== this.#root) {
      this.#mirrors.get(event.wid)?.observeSoon()
    } else if (event.atom === this.atom('_NET_ACTIVE_WINDOW')) {
      this.numbers(this.#root, '_NET_ACTIVE_WINDOW').then(
        ([active]) => {
          for (const [id, mirror] of this.#mirrors) mirror.observeFocus(id === active)
        },
        () => {}, // the display has gone; so will we
      )
    }
  }
}

function ask<Value>(request: (done: Callback<Value>) => void): Promise<Value> {
  return new Promise((resolve, reject) => {
    request((error, value) => (error ? reject(error) : resolve(value)))
  })
}
