import type { Rect, WindowRoute } from '@kelvaron/shared'
import type { BridgeReceiver, HostWindow, SchemeAnswer, WindowEvents, WindowOptions } from '../host.ts'
import type { PageAddresses } from '../page-address.ts'
import { type FrameEvent, type VirtualDesk, VirtualFrame } from '../virtual-frame.ts'
import { WindowListeners } from '../window-listeners.ts'
import type { DevTools, DevToolsEvent, DevToolsEvents } from './devtools.ts'
import { PageLink } from './page-link.ts'
import { consoleLevelOf, describe, errorCodeOf } from './page-reports.ts'
import { PAGE_ORIGIN } from './page-server.ts'

/** A page that the browser has opened for a window. */
export interface OpenedPage {
  readonly devtools: DevTools
  readonly sessionId: string
  readonly targetId: string
  /** Carries the frame's state to the real window. */
  readonly mirror: FrameMirror
}

export interface FrameMirror {
  apply(event: FrameEvent): void
  focus(): void
  raise(): void
  setAlwaysOnTop(on: boolean): void
  dispose(): void
}

/** What windows need of the desktop that they stand on. */
export interface WindowSurroundings {
  readonly desk: VirtualDesk
  readonly addresses: PageAddresses
  readonly headless: boolean
  openPage(window: ChromiumWindow): Promise<OpenedPage>
  bridge(): BridgeReceiver | undefined
  /** Built pages and attachments; undefined for what the network has. */
  serve(url: string): Promise<SchemeAnswer> | undefined
}

const VISIBILITY_EVENTS: ReadonlySet<FrameEvent> = new Set(['show', 'hide', 'minimize', 'restore'])

let lastWindowId = 0

export class ChromiumWindow implements HostWindow {
  readonly id = ++lastWindowId
  readonly options: WindowOptions
  readonly frame: VirtualFrame
  route: WindowRoute | undefined
  readonly #around: WindowSurroundings
  readonly #listeners = new WindowListeners()
  #page: OpenedPage | undefined
  #link: PageLink | undefined
  #opening: Promise<OpenedPage>
  #url = ''
  /** The main process itself sends the page somewhere, so nobody needs to be asked. */
  #ownNavigation = false
  #isLoaded = false
  #wasReady = false
  #crashed = false
  #destroyed = false

  constructor(options: WindowOptions, around: WindowSurroundings) {
    this.options = options
    this.#around = around
    this.frame = new VirtualFrame(around.desk, options, (event) => {
      this.#page?.mirror.apply(event)
      if (VISIBILITY_EVENTS.has(event)) this.#tellWhetherSeen()
      this.#listeners.emit(event)
    })
    if (options.show) this.frame.showInactive()
    this.#opening = this.#open()
  }

  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void {
    return this.#listeners.on(name, listener)
  }

  get sessionId(): string | undefined {
    return this.#page?.sessionId
  }

  get targetId(): string | undefined {
    return this.#page?.targetId
  }

  async load(route: WindowRoute, { localBuild = false }: { localBuild?: boolean } = {}): Promise<void> {
    const { addresses } = this.#around
    this.route = route
    this.#url = localBuild ? addresses.fileRendererUrl(route) : addresses.rendererUrl(route)
    await this.#navigate()
  }

  url(): string {
    return this.#url
  }

  /** The page has loaded and still stands. */
  isLoaded(): boolean {
    return this.#isLoaded
  }

  /** Speaks to the page's browser directly. */
  async devtools(method: string, params: object): Promise<unknown> {
    const { devtools, sessionId } = await this.#opening
    return devtools.send(method, params, sessionId)
  }

  reload(): void {
    if (this.#url) void this.#navigate()
  }

  /** See-through surfaces that go stale don't exist here. */
  repaint(): void {}

  send(event: string, value: unknown): void {
    this.#link?.push(event, value)
  }

  catchingUp(): Promise<void> | undefined {
    return this.#link?.catchingUp()
  }

  show(): void {
    this.frame.showInactive()
    this.focus()
  }

  showInactive(): void {
    this.frame.showInactive()
  }

  hide(): void {
    this.frame.hide()
  }

  focus(): void {
    this.frame.focus()
    if (this.#page) this.#page.mirror.focus()
    else this.#opening.then(({ mirror }) => mirror.focus()).catch(() => {}) // whoever loads the page hears of it
  }

  isFocused(): boolean {
    return this.frame.isFocused()
  }

  isVisible(): boolean {
    return this.frame.isVisible()
  }

  minimize(): void {
    this.frame.minimize()
  }

  isMinimized(): boolean {
    return this.frame.isMinimized()
  }

  restore(): void {
    this.frame.restore()
  }

  maximize(): void {
    this.frame.maximize()
  }

  unmaximize(): void {
    this.frame.unmaximize()
  }

  isMaximized(): boolean {
    return this.frame.isMaximized()
  }

  bounds(): Rect {
    return this.frame.bounds()
  }

  setBounds(bounds: Partial<Rect>): void {
    this.frame.setBounds(bounds)
  }

  setAlwaysOnTop(on: boolean): void {
    this.frame.alwaysOnTop = on
    this.#page?.mirror.setAlwaysOnTop(on)
  }

  moveTop(): void {
    this.frame.moveTop()
    this.#page?.mirror.raise()
  }

  close(): void {
    if (!this.#destroyed && this.#listeners.mayClose()) this.destroy()
  }

  destroy(): void {
    if (this.#destroyed) return
    this.#destroyed = true
    this.frame.close()
    this.#link?.close()
    this.#page?.mirror.dispose()
    this.#opening.then(
      ({ devtools, targetId }) => devtools.tell('Target.closeTarget', { targetId }),
      () => {}, // it never opened
    )
    this.#listeners.emit('closed')
  }

  isDestroyed(): boolean {
    return this.#destroyed
  }

  /** Events of this window's page. */
  handle(event: DevToolsEvent): void {
    this.#link?.handle(event)
    const { method, params } = event
    if (method === 'Page.loadEventFired') {
      this.#loaded()
    } else if (method === 'Fetch.requestPaused') {
      void this.#answerRequest(params)
    } else if (method === 'Page.windowOpen') {
      this.#listeners.emit('openWindow', params.url)
    } else if (method === 'Page.javascriptDialogOpening') {
      this.#answerDialog(params.type)
    } else if (method === 'Runtime.consoleAPICalled') {
      const origin = params.stackTrace?.callFrames[0]
      this.#console(params.type, params.args.map(describe).join(' '), origin?.url, origin?.lineNumber)
    } else if (method === 'Runtime.exceptionThrown') {
      const { text, exception, url, lineNumber } = params.exceptionDetails
      this.#console('error', exception ? `${text} ${describe(exception)}` : text, url, lineNumber)
    } else if (method === 'Log.entryAdded') {
      const { level, text, url, lineNumber } = params.entry
      this.#console(level, text, url, lineNumber)
    }
  }

  pageCrashed(exitCode: number): void {
    if (this.#destroyed || this.#crashed) return
    this.#crashed = true
    this.#isLoaded = false
    this.#link?.close()
    this.#listeners.emit('pageGone', { reason: 'crashed', exitCode })
  }

  /** The browser itself has ended; the next load opens a page in a new one. */
  browserGone(): void {
    this.#page?.mirror.dispose()
    this.#page = undefined
    this.pageCrashed(1)
  }

  async #open(): Promise<OpenedPage> {
    const page = await this.#around.openPage(this)
    if (this.#destroyed) return page
    this.#page = page
    return page
  }

  /** Called before the page runs its first script. */
  connect(devtools: DevTools, sessionId: string, frameId: string): void {
    this.#link = new PageLink({
      devtools,
      sessionId,
      frameId,
      isOwnOrigin: (origin) => this.#around.addresses.isOwnOrigin(origin),
      window: this,
      bridge: this.#around.bridge,
    })
  }

  async #navigate(): Promise<void> {
    const url = this.#url
    try {
      const { devtools, sessionId } = await this.#reopened()
      if (this.#destroyed) return
      this.#crashed = false
      this.#isLoaded = false
      this.#ownNavigation = true
      const loaded = this.#nextLoad()
      const answer = await devtools.send<{ errorText?: string; loaderId?: string }>('Page.navigate', { url }, sessionId)
      // without a loader the page has only moved within itself: the routes of all windows lie in one document
      const isSameDocument = !answer.errorText && !answer.loaderId
      if (isSameDocument) await devtools.send('Page.reload', {}, sessionId)
      else this.#ownNavigation = false
      if (answer.errorText) this.#loadFailed(answer.errorText, url)
      else await loaded
      this.#ownNavigation = false
    } catch (error) {
      this.#ownNavigation = false
      this.#loadFailed(error instanceof Error ? error.message : String(error), url)
    }
  }

  /** The page, in a new browser when the old one has ended. */
  #reopened(): Promise<OpenedPage> {
    if (this.#crashed && !this.#page) this.#opening = this.#open()
    return this.#opening
  }

  #nextLoad(): Promise<void> {
    const { promise, resolve } = Promise.withResolvers<void>()
    const stops = (['loaded', 'loadFailed', 'pageGone', 'closed'] as const).map((name) =>
      this.on(name, () => resolve()),
    )
    return promise.then(() => {
      for (const stop of stops) stop()
    })
  }

  #loaded(): void {
    const page = this.#page
    if (this.#destroyed || !page || !this.#url) return
    // a browser asks a page before it closes it only after the user has touched it
    page.devtools.tell('Runtime.evaluate', { expression: '0', userGesture: true }, page.sessionId)
    this.#isLoaded = true
    this.#tellWhetherSeen()
    this.#listeners.emit('loaded')
    if (this.#wasReady) return
    this.#wasReady = true
    this.#listeners.emit('readyToShow')
  }

  #tellWhetherSeen(): void {
    this.#link?.setAtRest(!this.frame.isVisible() || this.frame.isMinimized())
  }

  #loadFailed(description: string, url: string): void {
    if (this.#destroyed) return
    const code = errorCodeOf(description)
    this.#listeners.emit('loadFailed', { code, description: description.replace('net::', ''), url, topFrame: true })
  }

  async #answerRequest(paused: DevToolsEvents['Fetch.requestPaused']): Promise<void> {
    const page = await this.#opening
    const { requestId, request, resourceType } = paused
    const answer = (method: string, params: object = {}) =>
      page.devtools.tell(method, { requestId, ...params }, page.sessionId)
    const isNavigation = resourceType === 'Document' && paused.frameId === page.targetId
    if (isNavigation && !this.#ownNavigation && !this.#listeners.mayNavigate(request.url)) {
      return answer('Fetch.failRequest', { errorReason: 'Aborted' })
    }
    const served = this.#around.serve(request.url)
    if (!served) return answer('Fetch.continueRequest')
    const { status, contentType, body } = await served.catch(() => ({
      status: 500,
      contentType: 'text/plain',
      body: new Uint8Array(),
    }))
    answer('Fetch.fulfillRequest', {
      responseCode: status,
      responseHeaders: [
        { name: 'content-type', value: contentType },
        { name: 'access-control-allow-origin', value: PAGE_ORIGIN },
        { name: 'cache-control', value: 'no-cache' },
      ],
      body: Buffer.from(body).toString('base64'),
    })
  }

  /** A browser asks "leave this page?" when the user closes the window, and when we go elsewhere ourselves. */
  #answerDialog(type: string): void {
    const page = this.#page
    if (!page) return
    const answer = (accept: boolean) => page.devtools.tell('Page.handleJavaScriptDialog', { accept }, page.sessionId)
    if (type === 'beforeunload') answer(this.#ownNavigation || this.#destroyed || this.#listeners.mayClose())
    else if (this.#around.headless) answer(false) // nobody is there to press a button
  }

  #console(level: string, text: string, source = '', line = 0): void {
    this.#listeners.emit('console', { level: consoleLevelOf(level), text, source, line: line + 1 })
  }
}
