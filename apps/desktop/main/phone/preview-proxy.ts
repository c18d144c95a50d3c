import { type IncomingHttpHeaders, type IncomingMessage, request } from 'node:http'
import { request as secureRequest } from 'node:https'
import type { Readable, Transform } from 'node:stream'
import { createBrotliDecompress, createUnzip, createZstdDecompress } from 'node:zlib'
import { cutText, messageOf, type PhoneRequest } from '@kelvaron/shared'
import { appendLogLine, timed } from '../kit/log-file.ts'
import type { BridgeClient } from '../relay/bridge-client.ts'
import { WS_SAFE_TEXT_BYTES } from './byte-pieces.ts'
import { type DevServerDetect, LOOPBACK_HOSTS } from './dev-server-detect.ts'
import { PAGE_SOCKET_SCRIPT, SOCKETS_PATH } from './page-socket-script.ts'
import { PageSockets, withPageSockets } from './page-sockets.ts'

/** The cloud holds a whole body in memory before it answers the phone. */
const MAX_PROXY_BODY_BYTES = 10 * 1024 * 1024
/** Of all bodies that are on their way. A browser loads six files at a time from one address. */
const MOST_HELD_BYTES = 64 * 1024 * 1024
/** A first compilation can take minutes; the cloud waits for 300 s, and this side must be the first to give up. */
const PAGE_TIMEOUT_MS = 285_000
const SHORTEST_TIMEOUT_MS = 5000
const LONGEST_TIMEOUT_MS = 295_000
const LOGGED_LENGTH = 500

/** Next.js refuses a form that its own script sends without these. */
const NEXT_HEADERS = /^(?:rsc$|next-|x-nextjs-|x-action-)/

/** No cookies and no login cross in either direction. */
const REQUEST_HEADERS = ['accept', 'accept-language', 'content-type', 'referer', 'range', 'user-agent']
const RESPONSE_HEADERS = [
  ...['content-type', 'cache-control', 'etag', 'last-modified', 'location', 'vary'],
  // without them no film or sound plays
  ...['accept-ranges', 'content-range'],
]
/** A player asks for most of a film at once, and goes on asking when it gets less. */
const FILM_PIECE_BYTES = 2 * 1024 * 1024

/**
 * Nothing listens there: perhaps it does on another address of this computer. A server that breaks off has got the request,
 * and must not get it twice.
 */
const NO_CONNECTION = /ECONNREFUSED|ENOTFOUND|EADDRNOTAVAIL/i

type PageRequest = PhoneRequest<'preview', 'web:proxy'>

type Headers = Record<string, string>

interface LocalPage {
  readonly status: number
  readonly headers: Headers
  /** Also counts what was too much to keep. */
  readonly size: number
  readonly body: Buffer
}

/** Shows the phone what development servers on this computer answer, and nothing else of it. */
export class PreviewProxy {
  readonly #ports: Pick<DevServerDetect, 'isPortAllowed'>
  readonly #relay: Pick<BridgeClient, 'sendBridgeEvent' | 'catchingUp'>
  readonly #logFile: string
  readonly #sockets = new PageSockets()
  #heldBytes = 0

  constructor(
    ports: Pick<DevServerDetect, 'isPortAllowed'>,
    relay: Pick<BridgeClient, 'sendBridgeEvent' | 'catchingUp'>,
    logFile: string,
  ) {
    this.#ports = ports
    this.#relay = relay
    this.#logFile = logFile
  }

  dispose(): void {
    this.#sockets.dispose()
  }

  /** Sends the body in chunks, and answers what follows them. */
  async handleWebProxy(asked: PageRequest): Promise<object> {
    const { port, requestId } = asked
    const method = forLog(asked.httpMethod) || 'GET'
    const place = `:${port}${forLog(asked.path)}`
    if (!this.#ports.isPortAllowed(port)) {
      this.#log(`DENY  ${place} 端口不在白名单`)
      return { ok: false, status: 403, error: `端口 ${port} 不在可预览白名单里（未在终端里发现，也没手动添加过）` }
    }
    const startedAt = performance.now()
    let held = 0
    const hold = (bytes: number) => {
      if (this.#heldBytes + bytes > MOST_HELD_BYTES) throw new Error('同时预览的内容太多，请稍后刷新')
      this.#heldBytes += bytes
      held += bytes
    }
    try {
      const { status, headers, size, body } = await this.#fetch(asked, hold)
      if (size > MAX_PROXY_BODY_BYTES) {
        this.#log(`TOOBIG ${place} ${size}B`)
        return { ok: false, status: 502, error: `响应体 ${size} 字节，超过预览上限 ${MAX_PROXY_BODY_BYTES}` }
      }
      // bodies go out whole, so each waits until the one before it has left
      for (let busy = this.#relay.catchingUp(); busy; busy = this.#relay.catchingUp()) await busy
      let seq = 0
      for (const data of encodeChunks(body, WS_SAFE_TEXT_BYTES)) {
        this.#relay.sendBridgeEvent({ type: 'web:proxy:chunk', requestId, seq: seq++, data })
      }
      const ms = Math.round(performance.now() - startedAt)
      this.#log(`OK    ${method} ${place} → ${status} ${size}B ${seq}片 ${ms}ms`)
      return { ok: true, done: true, status, headers, size }
    } catch (error) {
      this.#log(`ERR   ${method} ${place} → ${messageOf(error)}`)
      return { ok: false, status: 502, error: messageOf(error) }
    } finally {
      this.#heldBytes -= held
    }
  }

  async #fetch(asked: PageRequest, hold: (bytes: number) => void): Promise<LocalPage> {
    const [path, query] = asked.path.split('?')
    if (path !== SOCKETS_PATH) {
      const page = await fetchLocal(asked, timeoutOf(asked.timeoutMs), hold)
      if (!page.headers['content-type']?.startsWith('text/html')) return page
      const body = withPageSockets(page.body)
      return { ...page, size: page.size + body.length - page.body.length, body }
    }
    if (!query) return ownAnswer('text/javascript', PAGE_SOCKET_SCRIPT)
    const isText = filterRequestHeaders(asked.headers)['content-type']?.startsWith('text/')
    const message = Buffer.from(asked.bodyBase64 ?? '', 'base64')
    const answer = await this.#sockets.answer(asked.port, new URLSearchParams(query), message, !isText)
    return ownAnswer('application/json', JSON.stringify(answer))
  }

  #log(line: string): void {
    appendLogLine(this.#logFile, timed(line))
  }
}

function ownAnswer(type: string, text: string): LocalPage {
  const body = Buffer.from(text)
  return { status: 200, headers: { 'content-type': type }, size: body.length, body }
}

/** Without what follows the path, which may hold a login, and on one line. */
function forLog(text: string): string {
  return cutText(text.replace(/\?.*$/s, '?…'), LOGGED_LENGTH).replace(/[\x00-\x1f]/g, ' ')
}

export function timeoutOf(wanted: number): number {
  return Math.min(LONGEST_TIMEOUT_MS, Math.max(SHORTEST_TIMEOUT_MS, wanted || PAGE_TIMEOUT_MS))
}

/** The body as base64 text in pieces, each of which can be decoded by itself. */
export function* encodeChunks(body: Buffer, maxChars: number): Generator<string> {
  const step = Math.max(1, Math.floor(maxChars / 4)) * 3
  for (let start = 0; start < body.length; start += step) yield body.toString('base64', start, start + step)
}

function filterRequestHeaders(headers: Readonly<Record<string, unknown>> = {}): Headers {
  const kept = allowed(headers, REQUEST_HEADERS)
  const [, from, to] = /^bytes=(\d+)-(\d*)$/.exec(kept.range ?? '') ?? []
  if (from === undefined) return kept
  const end = Number(from) + FILM_PIECE_BYTES - 1
  return { ...kept, range: `bytes=${from}-${to ? Math.min(Number(to), end) : end}` }
}

function filterResponseHeaders(headers: IncomingHttpHeaders, port: number): Headers {
  const kept = allowed(headers, RESPONSE_HEADERS)
  if (!kept.location) return kept
  // some servers name their own address, which leads nowhere on a phone
  const own = new RegExp(`^https?://(?:127\\.0\\.0\\.1|\\[::1\\]|localhost):${port}(?=/|$)`, 'i')
  return { ...kept, location: kept.location.replace(own, '') || '/' }
}

function allowed(headers: Readonly<Record<string, unknown>>, names: readonly string[]): Headers {
  const entries = Object.entries(headers).map(([name, value]) => [name.toLowerCase(), String(value)] as const)
  return Object.fromEntries(entries.filter(([name]) => names.includes(name) || NEXT_HEADERS.test(name)))
}

/** One file from a server on this computer. `hold` is told of each piece that stays in memory, and may refuse it. */
async function fetchLocal(asked: PageRequest, timeoutMs: number, hold: (bytes: number) => void): Promise<LocalPage> {
  const signal = AbortSignal.timeout(timeoutMs)
  let fault = ''
  for (const host of LOOPBACK_HOSTS) {
    try {
      return await fetchFrom(host, asked, signal, hold)
    } catch (error) {
      if (signal.aborted) throw new Error(`本机端口 ${asked.port} 在 ${Math.round(timeoutMs / 1000)} 秒内没有响应完`)
      fault = faultOf(error)
      if (!NO_CONNECTION.test(fault)) throw error
    }
  }
  throw new Error(`连不上本机端口 ${asked.port}（已试 ${LOOPBACK_HOSTS.join(' / ')}）：${fault}`)
}

async function fetchFrom(
  host: string,
  { port, httpMethod, path, headers, bodyBase64 }: PageRequest,
  signal: AbortSignal,
  hold: (bytes: number) => void,
): Promise<LocalPage> {
  const method = httpMethod.toUpperCase() || 'GET'
  const address = new URL(`http://localhost${path.startsWith('/') ? path : `/${path}`}`)
  const body = bodyBase64 && method !== 'GET' && method !== 'HEAD' ? Buffer.from(bodyBase64, 'base64') : undefined
  const send = (through: typeof request) =>
    new Promise<IncomingMessage>((resolve, reject) => {
      const outgoing = through({
        ...{ host, port, method, signal, agent: false, path: address.pathname + address.search },
        headers: { ...filterRequestHeaders(headers), 'accept-encoding': 'identity' },
        ...{ rejectUnauthorized: false }, // a development server signs for itself
      })
      outgoing.on('response', resolve).on('error', reject).end(body)
    })
  const response = await send(request).catch((error) => {
    if (!/ECONNRESET/.test(faultOf(error))) throw error
    // one that takes only HTTPS hangs up before it has read anything; any other reads nothing of this
    return send(secureRequest).catch(() => Promise.reject(error))
  })
  const { statusCode: status = 0 } = response
  const hasBody = method !== 'HEAD' && status !== 204 && status !== 304
  return {
    status,
    headers: filterResponseHeaders(response.headers, port),
    ...(await readBody(hasBody ? plain(response) : response, hold)),
  }
}

/** Beyond the limit bytes are only counted: an endless answer must not fill the memory. */
async function readBody(
  body: Readable,
  hold: (bytes: number) => void,
): Promise<{ readonly size: number; readonly body: Buffer }> {
  let chunks: Buffer[] = []
  let size = 0
  for await (const chunk of body as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_PROXY_BODY_BYTES) {
      chunks = []
      continue
    }
    hold(chunk.length)
    chunks.push(chunk)
  }
  return { size, body: Buffer.concat(chunks) }
}

/** Some servers compress though they were asked not to, and the phone never learns of it. */
function plain(response: IncomingMessage): Readable {
  const decoder = decoderOf(response.headers['content-encoding'])
  if (!decoder) return response
  response.on('error', (error) => decoder.destroy(error))
  return response.pipe(decoder)
}

function decoderOf(encoding: string | undefined): Transform | undefined {
  switch (encoding?.toLowerCase()) {
    case 'gzip':
    case 'deflate':
      return createUnzip()
    case 'br':
      return createBrotliDecompress()
    case 'zstd':
      return createZstdDecompress()
    default:
      return undefined
  }
}

/** A host with several addresses fails with several errors, whose own text is empty. */
function faultOf(error: unknown): string {
  const code = error instanceof Error && 'code' in error ? String(error.code) : ''
  const message = messageOf(error)
  return message.includes(code) ? message : `${code} ${message}`.trim()
}
