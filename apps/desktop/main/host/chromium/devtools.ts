import type { Readable, Writable } from 'node:stream'
import { Listeners } from '../../kit/listeners.ts'

interface TargetInfo {
  readonly targetId: string
  readonly openerId?: string
}

interface ExecutionContext {
  readonly id: number
  readonly origin: string
  readonly auxData: { readonly frameId: string; readonly isDefault: boolean }
}

export interface RemoteObject {
  readonly type: string
  readonly value?: unknown
  readonly unserializableValue?: string
  readonly description?: string
}

/** The browser's events that we listen to. */
export interface DevToolsEvents {
  'Target.attachedToTarget': { sessionId: string; targetInfo: TargetInfo }
  'Target.detachedFromTarget': { sessionId: string }
  'Target.targetCrashed': { targetId: string; errorCode: number }
  'Runtime.executionContextCreated': { context: ExecutionContext }
  'Runtime.executionContextDestroyed': { executionContextId: number }
  'Runtime.executionContextsCleared': Record<string, never>
  'Runtime.bindingCalled': { name: string; payload: string; executionContextId: number }
  'Runtime.consoleAPICalled': {
    type: string
    args: readonly RemoteObject[]
    stackTrace?: { callFrames: readonly { url: string; lineNumber: number }[] }
  }
  'Runtime.exceptionThrown': {
    exceptionDetails: { text: string; url?: string; lineNumber: number; exception?: RemoteObject }
  }
  'Log.entryAdded': { entry: { level: string; text: string; url?: string; lineNumber?: number } }
  'Page.loadEventFired': Record<string, never>
  'Page.windowOpen': { url: string }
  'Page.javascriptDialogOpening': { type: string }
  'Fetch.requestPaused': {
    requestId: string
    request: { url: string }
    frameId: string
    resourceType: string
  }
}

/** One event, with the session of the page that it comes from. */
export type DevToolsEvent = {
  [Method in keyof DevToolsEvents]: { method: Method; params: DevToolsEvents[Method]; sessionId?: string }
}[keyof DevToolsEvents]

interface Answer {
  readonly id: number
  readonly result?: unknown
  readonly error?: { readonly message: string }
}

interface Waiting {
  readonly method: string
  resolve(result: unknown): void
  reject(error: Error): void
}

/** The browser's debugging protocol over its pipe: JSON texts that end with a zero byte. No port, so nobody else gets in. */
export class DevTools {
  readonly events = new Listeners<[DevToolsEvent]>('[Browser] event')
  readonly #output: Writable
  readonly #waiting = new Map<number, Waiting>()
  #lastId = 0
  #parts: Buffer[] = []
  #closed = false

  constructor(output: Writable, input: Readable) {
    this.#output = output
    input.on('data', (chunk: Buffer) => this.#read(chunk))
    input.on('close', () => this.close())
    // both ends break when the browser ends; `close` tells everybody who still waits
    input.on('error', () => this.close())
    output.on('error', () => this.close())
  }

  send<Result = unknown>(method: string, params: object = {}, sessionId?: string): Promise<Result> {
    return new Promise((resolve, reject) => {
      if (this.#closed) {
        reject(new Error(`${method}: the browser has ended`))
        return
      }
      const id = ++this.#lastId
      this.#waiting.set(id, { method, resolve: (result) => resolve(result as Result), reject })
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`)
    })
  }

  /** For requests whose failure only means that the page has gone. */
  tell(method: string, params?: object, sessionId?: string): void {
    this.send(method, params, sessionId).catch(() => {})
  }

  close(): void {
    if (this.#closed) return
    this.#closed = true
    for (const { method, reject } of this.#waiting.values()) reject(new Error(`${method}: the browser has ended`))
    this.#waiting.clear()
  }

  #read(chunk: Buffer): void {
    let start = 0
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      this.#parts.push(chunk.subarray(start, end))
      start = end + 1
      const text = Buffer.concat(this.#parts).toString()
      this.#parts = []
      this.#receive(JSON.parse(text))
    }
    if (start < chunk.length) this.#parts.push(chunk.subarray(start))
  }

  #receive(message: Answer | DevToolsEvent): void {
    if (!('id' in message)) {
      this.events.emit(message)
      return
    }
    const request = this.#waiting.get(message.id)
    this.#waiting.delete(message.id)
    if (message.error) request?.reject(new Error(`${request.method}: ${message.error.message}`))
    else request?.resolve(message.result)
  }
}
