import type { EventMethod, ImagePreview, Rect, ValueOf, WindowRoute } from '@kelvaron/shared'
import type { Host, HostWindow, WindowOptions } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import { attachRendererFallback, hardenWindowNavigation, isAlive, quietly } from './window-common.ts'

export interface ContentWindowDeps {
  readonly host: Host
  readonly lifecycleLog: (message: string) => void
  readonly devServer: boolean
  readonly icon: string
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
class ContentWindow<Event extends EventMethod> {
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
    const { host, lifecycleLog, devServer, icon } = this.#deps
    const { route, tag, options, repeats } = this.#kind
    const window = host.createWindow({
      ...options,
      ...size,
      frame: false,
      backgroundColor: '#14181f',
      inTaskbar: true,
      show: true,
      icon,
      throttled: false,
    })
    this.#window = window
    this.#record = record
    hardenWindowNavigation(host, window)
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

export class TaskDetailWindow {
  readonly #content: ContentWindow<'onTaskDetailData'>

  constructor(deps: ContentWindowDeps) {
    this.#content = new ContentWindow(deps, {
      route: '/task-detail-window',
      event: 'onTaskDetailData',
      tag: '[TaskDetail]',
      repeats: [300, 1000, 2500],
      options: { title: '任务详情', minWidth: 560, minHeight: 420 },
    })
  }

  openTaskDetailWindow(payload: ValueOf<'onTaskDetailData'>): void {
    if (!this.#content.showInPlace(payload)) this.#content.create(payload, { width: 780, height: 720 })
  }

  pageReady(): void {
    this.#content.push()
  }
}

export class ImagePreviewWindow {
  readonly #host: Host
  readonly #content: ContentWindow<'onImagePreviewData'>

  constructor(deps: ContentWindowDeps) {
    this.#host = deps.host
    this.#content = new ContentWindow(deps, {
      route: '/image-preview',
      event: 'onImagePreviewData',
      tag: '[ImagePreview]',
      repeats: [200, 800, 2000],
      options: { title: '图片预览', minWidth: 480, minHeight: 360 },
    })
  }

  openImagePreviewWindow(image: ImagePreview, source: HostWindow | undefined): void {
    const open = this.#content.window
    if (open) {
      if (isAlive(source) && this.#displayOf(open).id !== this.#displayOf(source).id) this.#place(open, source, 160)
      this.#content.showInPlace(image)
      return
    }
    const rect = imagePreviewRectFor(this.#workAreaFor(source))
    const window = this.#content.create(image, rect)
    // a window made for a display of other scaling first gets its size in the primary display's scale
    window.on('readyToShow', () => {
      quietly(() => window.setBounds(rect))
      sendTo(window, 'onWindowMaximized', window.isMaximized())
    })
    this.#setBoundsLater(window, rect, 220)
    window.on('maximize', () => sendTo(window, 'onWindowMaximized', true))
    window.on('unmaximize', () => sendTo(window, 'onWindowMaximized', false))
  }

  pageReady(): void {
    this.#content.push()
  }

  #place(window: HostWindow, source: HostWindow, repeatAfter: number): void {
    const rect = imagePreviewRectFor(this.#workAreaFor(source))
    quietly(() => window.setBounds(rect))
    this.#setBoundsLater(window, rect, repeatAfter)
  }

  #setBoundsLater(window: HostWindow, rect: Rect, delay: number): void {
    setTimeout(() => {
      if (isAlive(window) && !window.isMaximized()) quietly(() => window.setBounds(rect))
    }, delay)
  }

  #displayOf(window: HostWindow) {
    return this.#host.displays.matching(window.bounds())
  }

  #workAreaFor(source: HostWindow | undefined): Rect {
    try {
      if (isAlive(source)) return this.#displayOf(source).workArea
    } catch {
      // the source is closing: the primary display serves as well
    }
    return this.#host.displays.primary().workArea
  }
}

/** Large, centred, and never larger than a picture needs. */
export function imagePreviewRectFor(work: Rect): Rect {
  const width = Math.round(Math.min(Math.max(work.width * 0.72, 480), 1080))
  const height = Math.round(Math.min(Math.max(work.height * 0.78, 360), 820))
  return {
    x: Math.round(work.x + (work.width - width) / 2),
    y: Math.round(work.y + (work.height - height) / 2),
    width,
    height,
  }
}
