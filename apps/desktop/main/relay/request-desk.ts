import { cutText, type ReadBy, type Reader, read, textOrEmpty, tryRead } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'

const log = logOf('BridgeClient')

/** A page alone loads dozens of files at a time; this many requests in progress is a phone gone wild. */
const MOST_REQUESTS = 200
/** Names of methods come from outside, and go into the log. */
const LOGGED_LENGTH = 60

type PhoneRequest = Readonly<Record<string, unknown>>

/** Finds the one who answers each kind of phone request. */
export class RequestDesk {
  readonly #handlers = new Map<string, (request: PhoneRequest) => unknown>()
  #inProgress = 0

  serve<Some extends Reader>(method: string, reader: Some, handler: (request: ReadBy<Some>) => unknown): void {
    this.#handlers.set(method, (request) => {
      const { value, fault } = tryRead(reader, request)
      if (fault) throw new Error(`${method}: ${fault}`)
      return handler(value as ReadBy<Some>)
    })
  }

  /** The body for the phone. `isFlooded`: it reads none of its answers. */
  async answer(request: PhoneRequest, isFlooded: boolean): Promise<unknown> {
    const method = read(textOrEmpty, request.method) ?? ''
    log.info(`Request [${cutText(String(request.requestId), LOGGED_LENGTH)}]: ${cutText(method, LOGGED_LENGTH)}`)
    this.#inProgress++
    try {
      if (isFlooded || this.#inProgress > MOST_REQUESTS) throw new Error('请求太多，请稍后再试')
      const handler = this.#handlers.get(method)
      if (!handler) throw new Error(`Unknown method: ${method}`)
      return await handler(request)
    } catch (error) {
      return { ok: false, error: (error instanceof Error && error.message) || 'unknown error' }
    } finally {
      this.#inProgress--
    }
  }
}
