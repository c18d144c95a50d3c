/*
 * Serves each previewed port on a local HTTP server of its own and passes what the browser asks on
 * through the relay. A request is read whole, sent as one frame with a fresh id, and answered from
 * the frames that come back with that id. The answer too is gathered whole before the browser gets
 * its first byte. When the desktop is away, leaves or stays silent, the waiting promise rejects
 * and the browser gets a 502.
 */
import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Frame, Relay } from './relay.ts'

/** What the desktop allows a page, and some more for the way. */
const PAGE_TIMEOUT_MS = 295_000

interface PreviewedPort {
  readonly userId: string
  readonly deviceId: string
  readonly port: number
}

/**
 * Shows the phone's browser what a desktop lets it look at. Each port gets a loopback address of its own: absolute paths
 * work, and a page there never shares its origin with anything else.
 */
export class Previews {
  readonly #relay: Relay
  readonly #servers = new Map<string, Promise<Server>>()

  constructor(relay: Relay) {
    this.#relay = relay
  }

  /** It stays the same, also while the desktop is away. */
  async addressOf(previewed: PreviewedPort): Promise<string> {
    // The key follows the order of the properties, so callers must build the object the same way
    // to get the same server.
    const key = JSON.stringify(previewed)
    const opened = this.#servers.get(key) ?? this.#open(previewed)
    // The promise is stored before it is awaited, so two calls at once share one server.
    this.#servers.set(key, opened)
    return `http://127.0.0.1:${((await opened).address() as AddressInfo).port}/`
  }

  async close(): Promise<void> {
    for (const opened of this.#servers.values()) {
      const server = await opened
      server.close()
      server.closeAllConnections()
    }
  }

  async #open(previewed: PreviewedPort): Promise<Server> {
    const server = createServer((request, response) => {
      this.#show(previewed, request, response).catch((error: unknown) => {
        response.writeHead(502, { 'content-type': 'text/plain; charset=utf-8' }).end(String(error))
      })
    })
    // Port 0 lets the system choose a free one, which `addressOf` reads back.
    server.listen(0, '127.0.0.1')
    await once(server, 'listening')
    return server
  }

  async #show(
    { userId, deviceId, port }: PreviewedPort,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const body = Buffer.concat(await request.toArray())
    const requestId = randomUUID()
    // Listening starts before the request is sent, so no answer can arrive unheard.
    const answered = this.#collect(requestId, () => this.#isOnline(userId, deviceId))
    const asked = {
      ...{ type: 'request', requestId, method: 'web:proxy', port },
      ...{ httpMethod: request.method, path: request.url, headers: request.headers },
      ...(body.length > 0 && { bodyBase64: body.toString('base64') }),
    }
    const isThere = this.#relay.sendToUser(userId, asked, deviceId)
    if (!isThere) answered.giveUp('电脑不在线')
    const { status, headers, error = '', chunks } = await answered.page
    response.writeHead(status, headers ?? { 'content-type': 'text/plain; charset=utf-8' })
    // The joined text is decoded once, so a piece may end in the middle of a base64 group. Without
    // headers the error text is the body.
    response.end(headers ? Buffer.from(chunks.join(''), 'base64') : error)
  }

  #isOnline(userId: string, deviceId: string): boolean {
    return this.#relay.desktopsOf(userId).some(({ registration }) => registration.deviceId === deviceId)
  }

  /** The body comes in numbered pieces before the answer. */
  #collect(requestId: string, isOnline: () => boolean) {
    type Page = { status: number; headers?: Record<string, string>; error?: string; chunks: string[] }
    const { promise: page, resolve, reject } = Promise.withResolvers<Page>()
    const chunks: string[] = []
    const giveUp = (reason: string) => reject(new Error(reason))
    const timer = setTimeout(() => giveUp('电脑没有回应'), PAGE_TIMEOUT_MS)
    const stop = this.#relay.onFrame((frame: Frame) => {
      if (frame.requestId !== requestId) return
      // `seq` is the place in the array: piece 1 may come before piece 0 and still joins behind
      // it.
      if (frame.type === 'web:proxy:chunk') chunks[Number(frame.seq)] = String(frame.data)
      else resolve({ ...(frame.body as Omit<Page, 'chunks'>), chunks })
    })
    const stopWatching = this.#relay.onChange(() => {
      if (!isOnline()) giveUp('电脑断开了')
    })
    const tidy = () => {
      clearTimeout(timer)
      stop()
      stopWatching()
    }
    // Success and failure both remove the timer and the two listeners.
    page.then(tidy, tidy)
    return { page, giveUp }
  }
}
