import { type HostWord, type PageWord, PORT_BINDING, PORT_RECEIVER, unpackArgs } from '../../../bridge/page-port.ts'
import { logOf } from '../../kit/log.ts'
import type { BridgeReceiver, HostWindow, Point } from '../host.ts'
import type { DevTools, DevToolsEvent } from './devtools.ts'

const log = logOf('Bridge')

/**
 * A page that has this many bytes before it is busy; whoever produces more should wait for it. Whatever is said
 * next has to queue behind them, and that may be a letter just typed.
 */
const BEHIND_BYTES = 50_000

/** What fits into a pipe at once; longer deliveries take several times as long. */
const DELIVERY_BYTES = 60_000

/** Longer words travel in parts. Chinese takes three bytes a letter, and some letters have to be escaped. */
const PART_CHARACTERS = 16_000

/** So many deliveries are on their way at a time: enough to keep the page busy while its receipts travel. */
const DELIVERIES = 2

/** A page that hangs while this much piles up is loaded afresh, and reads its state as at any start. */
const LIMIT_BYTES = 64_000_000

/** A page that has taken nothing for this long hangs. A single delivery takes it some milliseconds. */
const HANGS_MS = 5000

/** The words between the main process and one page. A new document starts afresh. */
export class PageLink {
  readonly #devtools: DevTools
  readonly #sessionId: string
  readonly #frameId: string
  readonly #isOwnOrigin: (origin: string) => boolean
  readonly #window: HostWindow
  readonly #bridge: () => BridgeReceiver | undefined
  #contextId: number | undefined
  #listening = new Set<string>()
  #waiting: { readonly text: string; readonly bytes: number }[] = []
  #waitingBytes = 0
  #underway = 0
  /** When the page last took something, or had nothing to take. */
  #tookAt = 0
  #grabbedAt: Point = { x: 0, y: 0 }
  #caughtUp: PromiseWithResolvers<void> | undefined

  constructor(options: {
    devtools: DevTools
    sessionId: string
    frameId: string
    isOwnOrigin: (origin: string) => boolean
    window: HostWindow
    bridge: () => BridgeReceiver | undefined
  }) {
    this.#devtools = options.devtools
    this.#sessionId = options.sessionId
    this.#frameId = options.frameId
    this.#isOwnOrigin = options.isOwnOrigin
    this.#window = options.window
    this.#bridge = options.bridge
  }

  handle({ method, params }: DevToolsEvent): void {
    if (method === 'Runtime.executionContextCreated') {
      const { id, origin, auxData } = params.context
      if (auxData.isDefault && auxData.frameId === this.#frameId)
        this.#reset(this.#isOwnOrigin(origin) ? id : undefined)
    } else if (method === 'Runtime.executionContextsCleared') {
      this.#reset(undefined)
    } else if (method === 'Runtime.executionContextDestroyed') {
      if (params.executionContextId === this.#contextId) this.#reset(undefined)
    } else if (method === 'Runtime.bindingCalled') {
      // frames inside the page and pages of others have the function too, but are not heard
      if (params.name === PORT_BINDING && params.executionContextId === this.#contextId) this.#hear(params.payload)
    }
  }

  /** Nothing happens when the page doesn't listen for the event. */
  push(event: string, value: unknown): void {
    if (this.#listening.has(event)) this.#say({ kind: 'event', event, value })
  }

  setAtRest(isAtRest: boolean): void {
    this.#say({ kind: 'rest', isAtRest })
  }

  /** Undefined while the page keeps up. */
  catchingUp(): Promise<void> | undefined {
    return this.#caughtUp?.promise
  }

  close(): void {
    this.#reset(undefined)
  }

  #reset(contextId: number | undefined): void {
    this.#contextId = contextId
    this.#listening = new Set()
    this.#waiting = []
    this.#waitingBytes = 0
    this.#underway = 0
    this.#release()
  }

  #hear(payload: string): void {
    const word: PageWord = JSON.parse(payload)
    switch (word.kind) {
      case 'listen':
        this.#listening.add(word.event)
        return
      case 'unlisten':
        this.#listening.delete(word.event)
        return
      case 'grabHeader':
        this.#grabbedAt = this.#window.bounds()
        return
      case 'dragHeader':
        if (!this.#window.isMaximized()) {
          this.#window.setBounds({ x: this.#grabbedAt.x + word.dx, y: this.#grabbedAt.y + word.dy })
        }
        return
      case 'doubleClickHeader':
        if (this.#window.isMaximized()) this.#window.unmaximize()
        else this.#window.maximize()
        return
      case 'message':
        this.#call(word.method, unpackArgs(word.args)).catch((error) => log.error(`${word.method}:`, error))
        return
      case 'request': {
        const { id, method, args } = word
        const contextId = this.#contextId
        const reply = (answer: HostWord) => {
          if (this.#contextId === contextId) this.#say(answer)
        }
        this.#call(method, unpackArgs(args)).then(
          (value) => reply({ kind: 'answer', id, value }),
          (error) => reply({ kind: 'failure', id, error: error instanceof Error ? error.message : String(error) }),
        )
      }
    }
  }

  async #call(method: string, args: readonly unknown[]): Promise<unknown> {
    const receive = this.#bridge()
    if (!receive) throw new Error('The main process is not ready')
    return receive(method, args, this.#window)
  }

  #say(word: HostWord): void {
    if (this.#contextId === undefined) return
    const text = JSON.stringify(word)
    if (text.length <= PART_CHARACTERS) this.#queue(text)
    else {
      for (let start = 0; start < text.length; start += PART_CHARACTERS) {
        const end = start + PART_CHARACTERS
        const part: HostWord = { kind: 'part', text: text.slice(start, end), isLast: end >= text.length }
        this.#queue(JSON.stringify(part))
      }
    }
    if (this.#underway === 0) this.#tookAt = performance.now()
    if (this.#waitingBytes > LIMIT_BYTES && performance.now() - this.#tookAt > HANGS_MS) {
      log.warn('A page has stopped taking events and is loaded afresh')
      // leaving words out instead would cost it answers that it waits for
      this.#reset(undefined)
      // a script that goes on for ever would hold the new page up as well
      this.#devtools.tell('Runtime.terminateExecution', {}, this.#sessionId)
      this.#window.reload()
      return
    }
    this.#deliver()
    if (this.#waitingBytes > BEHIND_BYTES) this.#caughtUp ??= Promise.withResolvers()
  }

  #queue(text: string): void {
    const bytes = Buffer.byteLength(text)
    this.#waiting.push({ text, bytes })
    this.#waitingBytes += bytes
  }

  /** The page's receipts say that it keeps up. */
  #deliver(): void {
    const contextId = this.#contextId
    while (this.#waiting.length > 0 && this.#underway < DELIVERIES) {
      this.#underway += 1
      const expression = `${PORT_RECEIVER}([${this.#takeWords()}])`
      this.#devtools
        .send('Runtime.evaluate', { expression, contextId, silent: true }, this.#sessionId)
        .catch(() => {}) // the page has gone
        .then(() => {
          if (this.#contextId === contextId) this.#received()
        })
    }
  }

  #received(): void {
    this.#underway -= 1
    this.#tookAt = performance.now()
    if (this.#waitingBytes < BEHIND_BYTES / 2) this.#release()
    this.#deliver()
  }

  #takeWords(): string {
    const words: string[] = []
    let size = 0
    for (const { text, bytes } of this.#waiting) {
      if (words.length > 0 && size + bytes > DELIVERY_BYTES) break
      words.push(text)
      size += bytes
    }
    this.#waiting = this.#waiting.slice(words.length)
    this.#waitingBytes -= size
    // written as code, this one name would set a record's prototype
    return words.join(',').replaceAll('"__proto__":', '["__proto__"]:')
  }

  #release(): void {
    this.#caughtUp?.resolve()
    this.#caughtUp = undefined
  }
}
