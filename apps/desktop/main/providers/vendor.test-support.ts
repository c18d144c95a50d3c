import { once } from 'node:events'
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'

interface VendorQuestion {
  readonly method: string
  readonly path: string
  readonly headers: IncomingHttpHeaders
  readonly body: string
}

export interface VendorReply {
  readonly status?: number
  readonly body?: string
  readonly location?: string
  /** More seems to come, and never does. */
  readonly isEndless?: boolean
}

/** For tests: a model vendor on the loopback address. `reply` says what it answers; undefined: never anything. */
export class TestVendor {
  readonly #server: Server
  readonly asked: VendorQuestion[] = []
  reply: (question: VendorQuestion) => VendorReply | undefined = () => ({ status: 404 })

  constructor() {
    this.#server = createServer(async (request, response) => {
      const { method = '', url: path = '', headers } = request
      const question = { method, path, headers, body: await text(request) }
      this.asked.push(question)
      const reply = this.reply(question)
      if (!reply) return
      const { status = 200, body = '', location, isEndless = false } = reply
      response.writeHead(status, location === undefined ? {} : { location }).write(body)
      if (!isEndless) response.end()
    })
  }

  async open(): Promise<this> {
    this.#server.listen(0, '127.0.0.1')
    await once(this.#server, 'listening')
    return this
  }

  get url(): string {
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`
  }

  get paths(): string[] {
    return this.asked.map(({ method, path }) => `${method} ${path}`)
  }

  close(): void {
    this.#server.close()
    this.#server.closeAllConnections()
  }
}
