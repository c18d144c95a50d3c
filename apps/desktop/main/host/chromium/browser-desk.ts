import type { Rect } from '@kelvaron/shared'
import { logOf } from '../../kit/log.ts'
import type { Display } from '../host.ts'
import type { BrowserProcess } from './browser-process.ts'
import type { DevTools, DevToolsEvent } from './devtools.ts'
import { PAGE_ORIGIN } from './page-server.ts'

const log = logOf('Host')

const DESK_PAGE = `${PAGE_ORIGIN}/desk`
export const DESK_TITLE = 'pelora-desk'
const DESK_BINDING = 'peloraDesk'

/** A browser that opens no window for this long will not do it any more. On a busy machine its start took over 15 s. */
const OPEN_MS = 60_000

type DeskWord = { readonly kind: 'displays' } | { readonly kind: 'clicked'; readonly id: number }

interface ScreenRecord {
  readonly bounds: Rect
  readonly workArea: Rect
  readonly primary: boolean
  readonly scale: number
}

/** Reads all displays; the primary one comes first. */
const READ_DISPLAYS = `(async () => {
  globalThis.screens ??= await getScreenDetails()
  const tell = () => ${DESK_BINDING}('{"kind":"displays"}')
  screens.onscreenschange = tell
  // of a new resolution or panel only the display itself tells
  for (const display of screens.screens) display.onchange = tell
  return screens.screens.map((s) => ({
    primary: s.isPrimary,
    scale: s.devicePixelRatio,
    bounds: { x: s.left, y: s.top, width: s.width, height: s.height },
    workArea: { x: s.availLeft, y: s.availTop, width: s.availWidth, height: s.availHeight },
  }))
})()`

/**
 * The browser's first page. Nobody sees it: it opens the windows, since only those that a page opens come without
 * tabs, knows the displays and shows the notifications.
 */
export class BrowserDesk {
  readonly #browser: BrowserProcess
  readonly #onDisplays: (displays: Display[], scale: number) => void
  readonly #clicks = new Map<number, () => void>()
  #sessionId = ''
  #targetId = ''
  #lastNotification = 0
  #openings: Promise<unknown> = Promise.resolve()
  #attach: ((page: { sessionId: string; targetId: string }) => void) | undefined

  constructor(browser: BrowserProcess, onDisplays: (displays: Display[], scale: number) => void) {
    this.#browser = browser
    this.#onDisplays = onDisplays
  }

  get #devtools(): DevTools {
    return this.#browser.devtools
  }

  async start(): Promise<void> {
    const [{ sessionId, targetId }] = await Promise.all([
      this.#nextPage(),
      this.#devtools.send('Target.setDiscoverTargets', { discover: true }),
      this.#devtools.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }, { exclude: true }],
      }),
    ])
    this.#sessionId = sessionId
    this.#targetId = targetId
    // the browser does them in this order; waiting for each answer would double the time until the first window
    await Promise.all([
      this.#devtools.send('Page.enable', {}, sessionId),
      this.#devtools.send('Fetch.enable', {}, sessionId),
      this.#devtools.send('Runtime.enable', {}, sessionId),
      this.#devtools.send('Runtime.addBinding', { name: DESK_BINDING }, sessionId),
      this.#devtools.send('Browser.grantPermissions', {
        permissions: ['windowManagement', 'notifications', 'clipboardReadWrite', 'clipboardSanitizedWrite'],
      }),
      this.#devtools.send('Page.navigate', { url: DESK_PAGE }, sessionId),
    ])
    await this.#readDisplays()
  }

  /** True when the event was for this page or about opening one. */
  handle(event: DevToolsEvent): boolean {
    const { method, params, sessionId } = event
    if (method === 'Target.attachedToTarget') {
      this.#attached(params.sessionId, params.targetInfo.targetId, params.targetInfo.openerId)
      return true
    }
    if (sessionId === undefined || sessionId !== this.#sessionId) return false
    if (method === 'Fetch.requestPaused') {
      const body = Buffer.from(`<!doctype html><title>${DESK_TITLE}</title>`).toString('base64')
      const responseHeaders = [{ name: 'content-type', value: 'text/html' }]
      const { requestId } = params
      this.#devtools.tell('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body }, sessionId)
    } else if (method === 'Runtime.bindingCalled') {
      this.#hear(JSON.parse(params.payload))
    }
    return true
  }

  /** One after the other, so that it is known which page belongs to which window. */
  openPage({ x, y, width, height }: Rect): Promise<{ sessionId: string; targetId: string }> {
    const features = `popup,noopener,left=${x},top=${y},width=${width},height=${height}`
    const opening = this.#openings.then(async () => {
      const open = `void open('about:blank', '_blank', ${JSON.stringify(features)})`
      const [page] = await Promise.all([this.#nextPage(), this.evaluate(open)])
      return page
    })
    this.#openings = opening.catch(() => {}) // whoever asked for the window hears of it
    return opening
  }

  notify(title: string, body: string, onClick: (() => void) | undefined): void {
    const id = ++this.#lastNotification
    if (onClick) this.#clicks.set(id, onClick)
    const clicked = JSON.stringify(JSON.stringify({ kind: 'clicked', id } satisfies DeskWord))
    const text = JSON.stringify(JSON.stringify({ title, body }))
    this.evaluate(`{
      const { title, body } = JSON.parse(${text})
      new Notification(title, { body }).onclick = () => ${DESK_BINDING}(${clicked})
    }`).catch((error) => log.warn('notification:', error.message))
  }

  async evaluate(expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.#devtools.send<{
      result: { value?: unknown }
      exceptionDetails?: { exception?: { description?: string }; text: string }
    }>('Runtime.evaluate', { expression, awaitPromise: true, returnByValue: true, userGesture: true }, this.#sessionId)
    if (exceptionDetails) throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text)
    return result.value
  }

  #hear(word: DeskWord): void {
    if (word.kind === 'displays') {
      void this.#readDisplays()
    } else {
      const onClick = this.#clicks.get(word.id)
      this.#clicks.delete(word.id)
      onClick?.()
    }
  }

  async #readDisplays(): Promise<void> {
    const screens = (await this.evaluate(READ_DISPLAYS)) as ScreenRecord[]
    const ordered = [...screens].sort((a, b) => Number(b.primary) - Number(a.primary))
    const displays = ordered.map(({ bounds, workArea }, index) => ({ id: index + 1, bounds, workArea }))
    this.#onDisplays(displays, ordered[0]?.scale ?? 1)
  }

  #nextPage(): Promise<{ sessionId: string; targetId: string }> {
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => reject(new Error('The browser opens no window')), OPEN_MS)
      timer.unref()
      this.#attach = (page) => {
        clearTimeout(timer)
        resolve(page)
      }
    })
  }

  #attached(sessionId: string, targetId: string, openerId: string | undefined): void {
    const attach = this.#attach
    // the first page has no opener; every other window is opened by it, and what pages open by themselves is closed
    if (attach && openerId === (this.#targetId || undefined)) {
      this.#attach = undefined
      attach({ sessionId, targetId })
    } else {
      this.#devtools.tell('Runtime.runIfWaitingForDebugger', {}, sessionId)
      this.#devtools.tell('Target.closeTarget', { targetId })
    }
  }
}
