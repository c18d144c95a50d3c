import type { Rect } from '@kelvaron/shared'
import x11, { type Callback, type X11Client, type X11Display, type X11Event } from 'x11'
import type { Point } from '../host.ts'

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

/** The place of the content, whatever frame is around it. */
const STATIC_GRAVITY = 10
const ALL_FOUR_NUMBERS = 0xf00
const FROM_APPLICATION = 1

const ROOT_EVENTS = 0x180000 // SubstructureRedirect and SubstructureNotify: what window managers listen to
const CREATE_NOTIFY = 16
const UNMAP_NOTIFY = 18
const CLIENT_MESSAGE = 33

/** One connection to the X server: reads and changes windows, and asks the window manager. */
export class X11Connection {
  readonly #client: X11Client
  readonly #root: number
  readonly #idMask: number
  readonly #atoms: ReadonlyMap<AtomName, number>
  /** How many of the display's own pixels make one of the browser's, in which all places here are given. */
  scale = 1
  #cursor: Point = { x: 0, y: 0 }
  /** A bare display, such as a virtual one, has no window manager. */
  #isManaged = true

  private constructor(display: X11Display, root: number, atoms: ReadonlyMap<AtomName, number>) {
    this.#client = display.client
    this.#idMask = display.resource_mask
    this.#root = root
    this.#atoms = atoms
  }

  /** Throws when nothing answers there. */
  static async open(name: string): Promise<X11Connection> {
    const display = await ask<X11Display>((done) => {
      // errors of single requests only say that a window has just gone
      x11.createClient({ display: name }, done).on('error', () => {})
    })
    const root = display.screen[0]?.root
    if (root === undefined) throw new Error('no screen')
    const atoms = new Map<AtomName, number>()
    for (const name of ATOMS) atoms.set(name, await ask((done) => display.client.InternAtom(false, name, done)))
    return new X11Connection(display, root, atoms)
  }

  /** `window` is undefined for what happens to the whole desktop. */
  follow(listener: (window: number | undefined, atom: number | undefined) => void): void {
    this.#client.ChangeWindowAttributes(this.#root, {
      eventMask: x11.eventMask.SubstructureNotify | x11.eventMask.PropertyChange,
    })
    this.#client.on('event', ({ wid, atom }: X11Event) => listener(wid === this.#root ? undefined : wid, atom))
  }

  /** Each window that some program makes; it is not shown yet. */
  followNew(listener: (window: number) => void): void {
    this.#client.on('event', ({ type, wid }: X11Event) => {
      if (type === CREATE_NOTIFY) listener(wid)
    })
  }

  isOfSameProgram(one: number, other: number): boolean {
    return ((one ^ other) & ~this.#idMask) === 0
  }

  followWindow(window: number): void {
    this.#client.ChangeWindowAttributes(window, {
      eventMask: x11.eventMask.StructureNotify | x11.eventMask.PropertyChange,
    })
  }

  /** Where the cursor was when somebody last asked; those who follow it ask again and again. */
  cursor(): Point {
    ask<{ rootX: number; rootY: number }>((done) => this.#client.QueryPointer(this.#root, done)).then(
      ({ rootX, rootY }) => {
        this.#cursor = { x: Math.round(rootX / this.scale), y: Math.round(rootY / this.scale) }
      },
      () => {}, // the display has gone; so will we
    )
    return this.#cursor
  }

  async windows(): Promise<readonly number[]> {
    this.#isManaged = (await this.numbers(this.#root, '_NET_SUPPORTING_WM_CHECK')).length > 0
    if (this.#isManaged) return this.numbers(this.#root, '_NET_CLIENT_LIST')
    return (await ask<{ children: number[] }>((done) => this.#client.QueryTree(this.#root, done))).children
  }

  async title(window: number): Promise<string> {
    return (await this.#property(window, '_NET_WM_NAME')).toString()
  }

  /** The window that has the keyboard. */
  async active(): Promise<number | undefined> {
    return (await this.numbers(this.#root, '_NET_ACTIVE_WINDOW'))[0]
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

  place(window: number, bounds: Rect): void {
    const { x, y, width, height } = scaled(bounds, this.scale)
    if (this.#isManaged) {
      const flags = STATIC_GRAVITY | ALL_FOUR_NUMBERS | (FROM_APPLICATION << 12)
      this.request(window, '_NET_MOVERESIZE_WINDOW', [flags, x, y, width, height])
    } else {
      this.#client.MoveResizeWindow(window, x, y, width, height)
    }
  }

  /** Until `map` the window manager leaves it alone: it gets neither a frame nor the keyboard. */
  keepUnmanaged(window: number): void {
    this.#client.ChangeWindowAttributes(window, { overrideRedirect: 1 })
  }

  map(window: number): void {
    this.#client.ChangeWindowAttributes(window, { overrideRedirect: 0 })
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
    return scaled({ x: destX, y: destY, width, height }, 1 / this.scale)
  }

  async #property(window: number, name: AtomName): Promise<Buffer> {
    const { data } = await ask<{ data: Buffer }>((done) =>
      this.#client.GetProperty(0, window, this.atom(name), 0, 0, 100_000, done),
    )
    return data
  }
}

/** Each number by itself, so that the way there and back changes nothing. */
function scaled({ x, y, width, height }: Rect, scale: number): Rect {
  const by = (value: number) => Math.round(value * scale)
  return { x: by(x), y: by(y), width: by(width), height: by(height) }
}

function ask<Value>(request: (done: Callback<Value>) => void): Promise<Value> {
  return new Promise((resolve, reject) => {
    request((error, value) => (error ? reject(error) : resolve(value)))
  })
}
