/** The few requests that we send; the package brings no types of its own. */
declare module 'x11' {
  export type Callback<Value> = (error: Error | null, value: Value) => void

  export interface X11Event {
    readonly type: number
    readonly wid: number
    readonly atom?: number
  }

  export interface X11Client {
    on(name: 'event', listener: (event: X11Event) => void): void
    on(name: 'error', listener: (error: Error) => void): void
    terminate(): void
    InternAtom(onlyIfExists: boolean, name: string, callback: Callback<number>): void
    GetProperty(
      remove: 0,
      window: number,
      name: number,
      type: number,
      offset: number,
      length: number,
      callback: Callback<{ data: Buffer }>,
    ): void
    ChangeProperty(mode: 0, window: number, name: number, type: number, unit: 32, data: Buffer): void
    SendEvent(window: number, propagate: boolean, eventMask: number, event: Buffer): void
    ChangeWindowAttributes(window: number, values: { eventMask: number } | { overrideRedirect: 0 | 1 }): void
    GetGeometry(window: number, callback: Callback<{ width: number; height: number }>): void
    TranslateCoordinates(
      source: number,
      target: number,
      x: number,
      y: number,
      callback: Callback<{ destX: number; destY: number }>,
    ): void
    GetWindowAttributes(window: number, callback: Callback<{ mapState: number }>): void
    QueryPointer(window: number, callback: Callback<{ rootX: number; rootY: number }>): void
    QueryTree(window: number, callback: Callback<{ children: number[] }>): void
    MoveResizeWindow(window: number, x: number, y: number, width: number, height: number): void
    MapWindow(window: number): void
    UnmapWindow(window: number): void
  }

  export interface X11Display {
    readonly client: X11Client
    readonly screen: readonly { readonly root: number }[]
    /** Within one program, ids differ only in these bits. */
    readonly resource_mask: number
  }

  const x11: {
    createClient(options: { display: string }, callback: Callback<X11Display>): X11Client
    readonly eventMask: Readonly<Record<'PropertyChange' | 'StructureNotify' | 'SubstructureNotify', number>>
  }
  export default x11
}
