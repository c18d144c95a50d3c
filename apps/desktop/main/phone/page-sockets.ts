import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import { setTimeout as wait } from 'node:timers/promises'
import { WebSocket } from 'ws'
import { SOCKETS_PATH } from './page-socket-script.ts'

/** So long a page waits for the next message before it asks again. */
const LISTEN_MS = 20_000
/** A page that hasn't asked for so long is closed, or its phone asleep. */
const LEFT_MS = 60_000
/** A phone is slower than its server, which then has to wait. */
const MOST_MESSAGES = 50

interface PageSocket {
  readonly port: number
  readonly socket: WebSocket
  /** Not yet fetched; bytes as base64, in a list of their own. */
  messages: (string | [base64: string])[]
  end?: { readonly code: number; readonly reason: string }
  /** Settles with the next message, or the end. */
  news: PromiseWithResolvers<void>
  leftAlone?: NodeJS.Timeout
}

/** The WebSockets of previewed pages. Only requests come from the phone, so a script in the page turns them into some. */
export class PageSockets {
  readonly #sockets = new Map<string, PageSocket>()

  dispose(): void {
    for (const id of this.#sockets.keys()) this.#drop(id)
  }

  /** `message` is what the page sends; text, unless it is `binary`. */
  async answer(port: number, query: URLSearchParams, message: Buffer, binary: boolean): Promise<object> {
    const address = query.get('open')
    if (address !== null) return this.#open(port, address, query.get('protocols') ?? '')
    const id = query.get('id') ?? ''
    const opened = this.#sockets.get(id)
    if (opened?.port !== port) throw new Error('这个连接已经关闭')
    this.#keep(id, opened)
    if (query.has('listen')) return this.#listen(id, opened)
    if (query.has('close')) opened.socket.close()
    else opened.socket.send(message, { binary })
    return {}
  }

  async #open(port: number, address: string, protocols: string): Promise<object> {
    const connect = async (scheme: string) => {
      // without this slash, an address such as `@example.com` would lead to another server
      const socket = new WebSocket(`${scheme}://localhost:${port}/${address}`, protocols.split(',').filter(Boolean), {
        // servers ask whose page it is, and sign for themselves
        ...{ origin: `http://localhost:${port}`, rejectUnauthorized: false, handshakeTimeout: LISTEN_MS },
      })
      const opened: PageSocket = { port, socket, messages: [], news: Promise.withResolvers() }
      socket.on('message', (data: Buffer, isBinary) => {
        opened.messages.push(isBinary ? [data.toString('base64')] : String(data))
        if (opened.messages.length >= MOST_MESSAGES) socket.pause()
        opened.news.resolve()
      })
      socket.on('close', (code, reason) => {
        opened.end = { code, reason: String(reason) }
        opened.news.resolve()
      })
      socket.on('error', () => {}) // its end follows
      await once(socket, 'open')
      return opened
    }
    const opened = await connect('ws').catch((error) => connect('wss').catch(() => Promise.reject(error)))
    const id = randomUUID()
    this.#sockets.set(id, opened)
    this.#keep(id, opened)
    return { id, protocol: opened.socket.protocol }
  }

  async #listen(id: string, opened: PageSocket): Promise<object> {
    await Promise.race([opened.news.promise, wait(LISTEN_MS, undefined, { ref: false })])
    const { messages, end } = opened
    opened.messages = []
    opened.news = Promise.withResolvers()
    opened.socket.resume()
    if (end) this.#drop(id)
    return { messages, end }
  }

  #keep(id: string, opened: PageSocket): void {
    clearTimeout(opened.leftAlone)
    opened.leftAlone = setTimeout(() => this.#drop(id), LEFT_MS).unref()
  }

  #drop(id: string): void {
    const opened = this.#sockets.get(id)
    clearTimeout(opened?.leftAlone)
    opened?.socket.terminate()
    this.#sockets.delete(id)
  }
}

/** The page loads its script before any other, which may open a socket at once. Whatever it is written in, its bytes stay. */
export function withPageSockets(page: Buffer): Buffer {
  const script = `<script src="${SOCKETS_PATH}"></script>`
  return Buffer.from(page.toString('latin1').replace(/<head(?:\s[^>]*)?>/i, `$&${script}`), 'latin1')
}
