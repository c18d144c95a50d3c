import type { EventMethod, Rect, ValueOf, WindowRoute } from '@kelvaron/shared'
import { appIcon } from './app-folder.ts'
import type { Host, HostWindow, WindowOptions } from './host.ts'
import { sendTo } from './send.ts'
import { attachRendererFallback, hardenWindowNavigation, isAlive, quietly, tellWhetherShown } from './window-common.ts'

/** What every window that opens on request stands on; the whole run has it. */
export interface ContentWindowDeps {
  readonly host: Host
  readonly lifecycleLog: (message: string) => void
  readonly devServer: boolean
}

interface ContentWindowKind<Event extends EventMethod> {
  readonly route: WindowRoute
  readonly event: Event
  readonly tag: string
  /** After each load the record goes out again at these times: the page may subscribe late. */
  readonly repeats: readonly number[]
  readonly options: Pick<WindowOptions, 'title' | 'minWidth' | 'minHeight'>
}

/** A window that shows one record: made on request, reused while open, gone with its record when closed. */
export class ContentWindow<Event extends EventMethod> {
  readonly #deps: ContentWindowDeps
  readonly #kind: ContentWindowKind<Event>
  #window: HostWindow | undefined
  #record: ValueOf<Event> | undefined

  constructor(deps: ContentWindowDeps, kind: ContentWindowKind<Event>) {
    this.#deps = deps
    this.#kind = kind
  }

  get window(): HostWindow | undefined {
    return isAlive(this.#window) ? this.#window : undefined
  }

  show(record: ValueOf<Event>, size: Partial<Rect> & Pick<Rect, 'width' | 'height'>): void {
    if (!this.showInPlace(record)) this.create(record, size)
  }

  close(): void {
    this.window?.close()
  }

  /** Shows the record in the open window; false when there is none. */
  showInPlace(record: ValueOf<Event>): boolean {
    const window = this.window
    if (!window) return false
    this.#record = record
    this.push()
    quietly(() => {
      if (window.isMinimized()) window.restore()
      if (!window.isVisible()) window.show()
      window.focus()
    })
    return true
  }

  create(record: ValueOf<Event>, size: Partial<Rect> & Pick<Rect, 'width' | 'height'>): HostWindow {
    const { host, lifecycleLog, devServer } = this.#deps
    const { route, tag, options, repeats } = this.#kind
    const window = host.createWindow({
      ...options,
      ...size,
      backgroundColor: '#14181f',
      show: true,
      icon: appIcon,
    })
    this.#window = window
    this.#record = record
    window.focus() // or some window managers lay it below the one that was just clicked
    hardenWindowNavigation(host, window)
    tellWhetherShown(window)
    attachRendererFallback(window, { tag, route, lifecycleLog, devServer })
    let timers: NodeJS.Timeout[] = []
    const stopTimers = () => timers.forEach(clearTimeout)
    window.on('loaded', () => {
      stopTimers()
      this.push()
      timers = repeats.map((delay) => setTimeout(() => this.push(), delay))
    })
    window.on('closed', () => {
      stopTimers()
      this.#window = undefined
      this.#record = undefined
    })
    void window.load(route).catch(() => undefined)
    return window
  }

  push(): void {
    if (this.#record !== undefined) sendTo(this.#window, this.#kind.event, this.#record)
  }
}
