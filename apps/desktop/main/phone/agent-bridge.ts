import { createHash, timingSafeEqual } from 'node:crypto'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { messageOf, record, textOrEmpty } from '@kelvaron/shared'
import { type WebSocket, WebSocketServer } from 'ws'
import type { EnvReader } from '../kit/env-utils.ts'
import { logOf } from '../kit/log.ts'
import { type AgentRouteDeps, agentRoutes, CHAT_IS_GONE, type Route, readBody } from './agent-routes.ts'
import { AGENT_SHELL } from './command-shells.ts'
import { isPort } from './dev-server-banner.ts'

const log = logOf('AgentBridge')

const DEFAULT_HOST = '127.0.0.1'
const DEFAULT_PORT = 17_001
const MAX_BODY_BYTES = 10 * 1024 * 1024
/** A program that follows a terminal and doesn't read is cut off once this much waits for it. */
const MOST_UNREAD_BYTES = 32 * 1024 * 1024

/** Any page may ask: without the token it gets nothing. */
const HEADERS = {
  'Content-Type': 'application/json',
  'Access-Control-Allow-Origin': '*',
  'Access-Control-Allow-Methods': 'GET, POST, OPTIONS',
  'Access-Control-Allow-Headers': 'Content-Type, Authorization',
}
const REFUSAL = JSON.stringify({ ok: false, error: 'unauthorized' })
const STREAM = 'GET /api/term/stream'

/** Windows keeps whole ranges of ports for itself, and calls that a lack of rights. */
const TAKEN = new Set(['EADDRINUSE', 'EACCES'])

const wsMessage = record({ type: textOrEmpty, command: textOrEmpty, sessionId: textOrEmpty, prompt: textOrEmpty })

interface AgentBridgeOptions extends AgentRouteDeps {
  readonly readEnv: EnvReader
  readonly lifecycleLog: (line: string) => void
}

/** The server through which other programs on this computer reach terminals, commands and folders. */
export class AgentBridge {
  readonly #options: AgentBridgeOptions
  readonly #routes: Readonly<Record<string, Route>>
  readonly #server: Server
  readonly #sockets = new WebSocketServer({ noServer: true, maxPayload: MAX_BODY_BYTES })

  constructor(options: AgentBridgeOptions) {
    this.#options = options
    this.#routes = agentRoutes(options)
    this.#server = createServer((request, response) => void this.#serve(request, response))
    this.#server.on('upgrade', (request, socket, head) => this.#upgrade(request, socket, head))
  }

  /** Answers the port on which it listens, or nothing when there is none to be had. */
  async start(): Promise<number | undefined> {
    const { readEnv, lifecycleLog } = this.#options
    const host = readEnv(['KELVARON_AGENT_BRIDGE_HOST']) ?? DEFAULT_HOST
    const wanted = Number(readEnv(['KELVARON_AGENT_BRIDGE_PORT']))
    const port = isPort(wanted) ? wanted : DEFAULT_PORT
    try {
      await this.#listen(host, port).catch(async (error: NodeJS.ErrnoException) => {
        if (!TAKEN.has(error.code ?? '')) throw error
        log.info(`port ${port} in use, falling back to ephemeral port (LAN-direct degraded)`)
        lifecycleLog(`BRIDGE_PORT_IN_USE port=${port} fallback=ephemeral`)
        await this.#listen(host, 0).catch((failure) => {
          lifecycleLog(`BRIDGE_FALLBACK_FAIL ${failure}`)
          throw failure
        })
      })
    } catch (error) {
      this.#report(error)
      return undefined
    }
    this.#server.on('error', (error) => this.#report(error))
    const bound = (this.#server.address() as AddressInfo).port
    log.info(`listening on ws://${host}:${bound}`)
    return bound
  }

  dispose(): void {
    for (const socket of this.#sockets.clients) socket.terminate()
    this.#server.close()
    this.#server.closeAllConnections()
  }

  #listen(host: string, port: number): Promise<void> {
    return new Promise((resolve, reject) => {
      this.#server.once('error', reject)
      this.#server.listen(port, host, () => {
        this.#server.off('error', reject)
        resolve()
      })
    })
  }

  #report(error: unknown): void {
    log.warn('server error:', error)
    this.#options.lifecycleLog(`BRIDGE_SERVER_ERROR ${error instanceof Error ? error.stack : error}`)
  }

  /** Without a configured token nobody gets in. The digests make both sides equally long. */
  #isAllowed({ headers }: IncomingMessage): boolean {
    const token = this.#options.readEnv(['KELVARON_AGENT_BRIDGE_TOKEN'])
    if (!token) return false
    const digest = (text: string) => createHash('sha256').update(text).digest()
    return timingSafeEqual(digest(headers.authorization ?? ''), digest(`Bearer ${token}`))
  }

  async #serve(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const reply = (status: number, body?: string) => response.writeHead(status, HEADERS).end(body)
    const address = URL.parse(request.url ?? '', 'http://localhost')
    const name = `${request.method} ${address?.pathname}`
    const route = Object.hasOwn(this.#routes, name) ? this.#routes[name] : undefined
    if (request.method === 'OPTIONS') return void reply(204)
    if (!address || (!route && name !== STREAM)) {
      return void reply(200, JSON.stringify({ status: 'agent-bridge', online: true }))
    }
    if (!this.#isAllowed(request)) return void reply(401, REFUSAL)
    if (!route) return this.#follow(address.searchParams.get('sessionId') ?? '', response)
    try {
      const { status, body } = await route.answer({
        query: address.searchParams,
        body: async (reader) => readBody(reader, await textOf(request)),
      })
      reply(status, JSON.stringify(body))
    } catch (error) {
      reply(500, JSON.stringify({ ...(route.failsWithOk && { ok: false }), error: messageOf(error) }))
    }
  }

  /** An event for each piece of a terminal's output, until the client leaves. */
  #follow(sessionId: string, response: ServerResponse): void {
    if (!sessionId) return void response.writeHead(400, HEADERS).end(JSON.stringify({ error: 'sessionId required' }))
    const { terminals, shells } = this.#options
    response.writeHead(200, {
      ...HEADERS,
      'Content-Type': 'text/event-stream',
      'Cache-Control': 'no-cache',
      Connection: 'keep-alive',
    })
    response.write(':ok\n\n')
    const send = (data: string) => {
      response.write(`data: ${JSON.stringify(data)}\n\n`)
      if (response.writableLength > MOST_UNREAD_BYTES) response.destroy()
    }
    const unsubscribe = terminals.sseSubscribers.add((id, data) => {
      if (id === sessionId) send(data)
    })
    response.on('close', unsubscribe)
    const shell = shells.list().find(({ id }) => id === sessionId)
    if (shell) send(`终端 ${sessionId} | ${shell.cwd} | ${shell.pending ? '执行中' : '空闲'}`)
  }

  #upgrade(request: IncomingMessage, connection: Duplex, head: Buffer): void {
    connection.on('error', () => connection.destroy())
    if (!this.#isAllowed(request)) {
      const head = 'HTTP/1.1 401 Unauthorized\r\nConnection: close\r\nContent-Type: application/json'
      connection.end(`${head}\r\nContent-Length: ${Buffer.byteLength(REFUSAL)}\r\n\r\n${REFUSAL}`)
      return
    }
    this.#sockets.handleUpgrade(request, connection, head, (socket) => {
      log.info('cloud-api connected')
      socket.on('close', () => log.info('cloud-api disconnected'))
      socket.on('error', () => socket.terminate())
      socket.on('message', (data) => void this.#received(socket, String(data)))
    })
  }

  async #received(socket: WebSocket, json: string): Promise<void> {
    const send = (message: object) => socket.send(JSON.stringify(message))
    let message: ReturnType<typeof readBody<typeof wsMessage>>
    try {
      message = readBody(wsMessage, json)
    } catch (error) {
      return send({ type: 'error', error: messageOf(error) || 'unknown error' })
    }
    const { type, command, sessionId, prompt } = message
    if (type === 'chat' && prompt) send({ type: 'error', error: CHAT_IS_GONE })
    if (type !== 'exec' || !command) return
    const streamId = sessionId || `exec-${Date.now()}`
    send({ type: 'status', streamId, text: '开始执行...' })
    try {
      const { success, output, error } = await this.#options.shells.run(sessionId || AGENT_SHELL, command)
      send({ type: 'exec_result', streamId, success, output, error })
    } catch (error) {
      send({ type: 'exec_result', streamId, success: false, output: '', error: messageOf(error) || 'exec failed' })
    }
  }
}

async function textOf(request: IncomingMessage): Promise<string> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new Error('请求内容过大')
    chunks.push(chunk)
  }
  return Buffer.concat(chunks).toString('utf8')
}
