import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { Accounts, type CloudUser, localUser } from './accounts.ts'
import { loginPage } from './login-page.ts'
import { Relay } from './relay.ts'
import { cloudUrl } from './running-cloud.ts'
import { StateFile } from './state-file.ts'

export interface LocalCloudOptions {
  /** Without it, everything is forgotten when the cloud closes. */
  readonly stateFile?: string
  /** Remembers every request and frame for tests to look at; off in a cloud that runs all day. */
  readonly keepsRecords?: boolean
}

export interface LocalCloud {
  /** The base address. Everything lies under a random path, so nobody else on this machine can use it. */
  readonly url: string
  /** What was asked so far, oldest first. */
  readonly requests: readonly CloudRequest[]
  /** The phone's side. */
  readonly relay: Relay
  /** Logs a user in at once, without a browser. Another id is another account. */
  loginToken(id?: string): string
  user(id?: string): CloudUser
  /** The presets that the cloud holds for a user. */
  setPresets(groups: readonly unknown[], id?: string): void
  /** Makes a route such as `GET /api/v1/auth/me` or `GET /api/bridge` misbehave until the answered function is called. */
  disturb(route: string, fault: Fault): () => void
  close(): Promise<void>
}

export interface CloudRequest {
  readonly method: string
  readonly path: string
  readonly query: URLSearchParams
  readonly headers: IncomingMessage['headers']
  /** The parsed JSON or form; nothing for a request without a body. */
  readonly body: unknown
}

/**
 * `refuse` cuts the connection at once, `hang` never answers, `drop` does what was asked and loses the answer. A
 * number, or a record with a body, is answered as that status.
 */
export type Fault = 'refuse' | 'hang' | 'drop' | number | { readonly status: number; readonly body: unknown }

/** Reports carry whole conversations. */
const MAX_BODY_BYTES = 32 * 1024 * 1024

interface Answer {
  readonly status?: number
  readonly json?: unknown
  readonly html?: string
}

type Route = (request: CloudRequest) => Answer

export async function startLocalCloud({ stateFile, keepsRecords = true }: LocalCloudOptions = {}): Promise<LocalCloud> {
  const file = new StateFile(stateFile)
  const { state } = file
  const accounts = new Accounts(file)
  const relay = new Relay({ isKnown: (token) => accounts.userOf(token) !== undefined, keepsRecords })
  const requests: CloudRequest[] = []
  const faults = new Map<string, Fault>()
  /** The server itself forgets connections that became WebSockets. */
  const upgraded = new Set<Duplex>()
  const base = `/${state.address.secret}`

  const routes: Record<string, Route> = {
    'GET /alive': () => ({ json: { ok: true } }),

    'POST /api/v1/auth/feishu/login': () => {
      const login = accounts.startLogin()
      return { json: { state: login, authUrl: `${cloudUrl(state.address)}/login?state=${login}` } }
    },
    'GET /login': ({ query }) => showLogin(query.get('state')),
    'POST /login': ({ query, body }) => {
      const login = query.get('state') ?? ''
      accounts.decide(login, isRecord(body) && body.answer === 'allow')
      return showLogin(login)
    },
    'GET /api/v1/auth/poll': ({ query }) => ({ json: accounts.loginOf(query.get('state') ?? '') }),
    'GET /api/v1/auth/me': forUser((user) => ({ json: { user } })),

    'GET /api/v1/user-settings': forUser((user) => ({
      json: state.settings[user.id] ?? { settings: {}, updatedAt: 0 },
    })),
    'PUT /api/v1/user-settings': forUser((user, { body }) => {
      if (!isRecord(body) || !isRecord(body.settings)) return { status: 400, json: { error: 'settings missing' } }
      const current = state.settings[user.id]?.updatedAt ?? 0
      if (body.baseUpdatedAt !== current) return { status: 409, json: { ok: false, updatedAt: current } }
      const settings = Object.fromEntries(
        Object.entries(body.settings).filter((entry): entry is [string, string] => typeof entry[1] === 'string'),
      )
      const updatedAt = Math.max(Date.now(), current + 1)
      state.settings[user.id] = { settings, updatedAt }
      file.save()
      return { json: { ok: true, updatedAt } }
    }),

    // nothing is published here
    'GET /api/v1/app-versions/latest': forUser(() => ({ json: {} })),
    'GET /api/v1/presets': forUser((user) => ({ json: { groups: state.presets[user.id] ?? [] } })),
  }

  function showLogin(login: string | null): Answer {
    const { status } = accounts.loginOf(login ?? '')
    return { status: status === 'expired' ? 404 : 200, html: loginPage(status, localUser().displayName) }
  }

  function forUser(route: (user: CloudUser, request: CloudRequest) => Answer): Route {
    return (request) => {
      const user = accounts.userOf(request.headers.authorization?.replace(/^Bearer /, '') ?? '')
      return user ? route(user, request) : { status: 401, json: { error: '登录已失效' } }
    }
  }

  /** Nothing for whoever does not know the secret path. */
  function parseRequest(incoming: IncomingMessage, body?: unknown): CloudRequest | undefined {
    const url = URL.parse(incoming.url ?? '/', 'http://127.0.0.1')
    if (!url?.pathname.startsWith(`${base}/`)) return undefined
    const { method = 'GET', headers } = incoming
    return { method, path: url.pathname.slice(base.length), query: url.searchParams, headers, body }
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const request = parseRequest(incoming, await readBody(incoming))
    if (!request) return reply(response, { status: 404 })
    const name = `${request.method} ${request.path}`
    if (keepsRecords) requests.push(request)

    const fault = faults.get(name)
    if (fault === 'refuse') return void incoming.socket.destroy()
    if (fault === 'hang') return
    if (typeof fault === 'number') return reply(response, { status: fault, json: {} })
    if (typeof fault === 'object') return reply(response, { status: fault.status, json: fault.body })

    const answer = routes[name]?.(request) ?? { status: 404, json: { error: `${name} is unknown` } }
    if (fault === 'drop') return void incoming.socket.destroy()
    reply(response, answer)
  }

  function upgrade(incoming: IncomingMessage, connection: Duplex, head: Buffer): void {
    upgraded.add(connection)
    connection.on('close', () => upgraded.delete(connection))
    connection.on('error', () => connection.destroy())
    const request = parseRequest(incoming)
    if (request && keepsRecords) requests.push(request)

    const fault = faults.get('GET /api/bridge')
    if (request?.path !== '/api/bridge') refuseUpgrade(connection, 404)
    else if (fault === 'refuse' || fault === 'drop') connection.destroy()
    else if (typeof fault === 'number') refuseUpgrade(connection, fault)
    else if (typeof fault === 'object') refuseUpgrade(connection, fault.status)
    else if (!accounts.userOf(request.query.get('token') ?? '')) refuseUpgrade(connection, 401)
    else if (fault !== 'hang') relay.accept(incoming, connection, head)
  }

  const server = createServer((incoming, response) => {
    serve(incoming, response).catch((error: unknown) =>
      reply(response, { status: 400, json: { error: String(error) } }),
    )
  })
  server.on('upgrade', upgrade)
  state.address.port = await listen(server, state.address.port)
  file.save()

  return {
    url: cloudUrl(state.address),
    requests,
    relay,
    loginToken: (id) => accounts.logIn(localUser(id)),
    user: localUser,
    setPresets(groups, id) {
      state.presets[localUser(id).id] = groups
      file.save()
    },
    disturb(route, fault) {
      faults.set(route, fault)
      return () => faults.delete(route)
    },
    async close() {
      server.closeAllConnections()
      for (const connection of upgraded) connection.destroy()
      await new Promise((resolve) => server.close(resolve))
    },
  }
}

/** Listens on the port of last time, or on any when that is taken. */
async function listen(server: ReturnType<typeof createServer>, port: number): Promise<number> {
  const tryPort = (candidate: number) =>
    new Promise<void>((resolve, reject) => {
      server.once('error', reject)
      server.listen(candidate, '127.0.0.1', () => {
        server.off('error', reject)
        resolve()
      })
    })
  await tryPort(port).catch(() => tryPort(0))
  return (server.address() as AddressInfo).port
}

async function readBody(incoming: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = []
  let size = 0
  for await (const chunk of incoming as AsyncIterable<Buffer>) {
    size += chunk.length
    if (size > MAX_BODY_BYTES) throw new Error('body too large')
    chunks.push(chunk)
  }
  if (!size) return undefined
  const text = Buffer.concat(chunks).toString('utf8')
  const isForm = incoming.headers['content-type']?.startsWith('application/x-www-form-urlencoded')
  return isForm ? Object.fromEntries(new URLSearchParams(text)) : JSON.parse(text)
}

function reply(response: ServerResponse, { status = 200, json, html }: Answer): void {
  response.writeHead(status, {
    'content-type': html === undefined ? 'application/json; charset=utf-8' : 'text/html; charset=utf-8',
    'cache-control': 'no-store',
    // A kept connection would be dead after a restart of the cloud, and a client notices only when it asks again.
    connection: 'close',
    'content-security-policy':
      "default-src 'none'; style-src 'unsafe-inline'; img-src data:; form-action 'self'; frame-ancestors 'none'",
    'referrer-policy': 'no-referrer',
  })
  response.end(html ?? (json === undefined ? undefined : JSON.stringify(json)))
}

function refuseUpgrade(connection: Duplex, status: number): void {
  connection.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}
