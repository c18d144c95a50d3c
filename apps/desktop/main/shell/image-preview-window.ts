import type { ImagePreview, Rect } from '@kelvaron/shared'
import { ContentWindow, type ContentWindowDeps } from '../host/content-window.ts'
import { centredIn } from '../host/display-geometry.ts'
import type { Host, HostWindow } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import { isAlive, quietly } from '../host/window-common.ts'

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
      if (isAlive(source) && this.#displayOf(open).id !== this.#displayOf(source).id) this.#place(open, source)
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

  close(): void {
    this.#content.close()
  }

  pageReady(): void {
    this.#content.push()
  }

  #place(window: HostWindow, source: HostWindow): void {
    const rect = imagePreviewRectFor(this.#workAreaFor(source))
    quietly(() => window.setBounds(rect))
    this.#setBoundsLater(window, rect, 160)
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
  return centredIn(work, { width, height })
}
