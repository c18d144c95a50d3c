import type { FrameEvent, VirtualFrame } from '../virtual-frame.ts'
import type { FrameMirror } from './chromium-window.ts'
import type { DevTools } from './devtools.ts'

/**
 * Moves the browser's window after its frame where no window system can be asked. Without a display only its place and
 * size matter; on a display a hidden window is at least a minimised one.
 */
export class DevToolsMirror implements FrameMirror {
  readonly #devtools: DevTools
  readonly #targetId: string
  readonly #sessionId: string
  readonly #frame: VirtualFrame
  readonly #headless: boolean
  readonly #browserWindow: Promise<number>

  constructor(page: {
    devtools: DevTools
    sessionId: string
    targetId: string
    frame: VirtualFrame
    headless: boolean
  }) {
    this.#devtools = page.devtools
    this.#targetId = page.targetId
    this.#sessionId = page.sessionId
    this.#frame = page.frame
    this.#headless = page.headless
    this.#browserWindow = this.#devtools
      .send<{ windowId: number }>('Browser.getWindowForTarget', { targetId: this.#targetId })
      .then(({ windowId }) => windowId)
    this.#browserWindow.catch(() => {}) // the window is gone already
    this.#place()
    if (!this.#headless) this.#setState()
  }

  apply(event: FrameEvent): void {
    if (event === 'move' || event === 'resize') this.#place()
    else if (!this.#headless && event !== 'focus') this.#setState()
  }

  focus(): void {
    if (!this.#headless) this.#devtools.tell('Page.bringToFront', {}, this.#sessionId)
  }

  raise(): void {
    this.focus()
  }

  setAlwaysOnTop(): void {}

  dispose(): void {}

  #place(): void {
    const { x, y, width, height } = this.#frame.bounds()
    this.#setBounds({ left: x, top: y, width, height })
    // the browser takes its own title bar off the page, though nobody sees one here
    if (this.#headless) {
      const metrics = { width, height, deviceScaleFactor: 0, mobile: false }
      this.#devtools.tell('Emulation.setDeviceMetricsOverride', metrics, this.#sessionId)
    }
  }

  #setState(): void {
    const away = !this.#frame.isVisible() || this.#frame.isMinimized()
    this.#setBounds({ windowState: away ? 'minimized' : this.#frame.isMaximized() ? 'maximized' : 'normal' })
  }

  #setBounds(bounds: object): void {
    this.#browserWindow.then(
      (windowId) => this.#devtools.tell('Browser.setWindowBounds', { windowId, bounds }),
      () => {}, // the window is gone already
    )
  }
}
