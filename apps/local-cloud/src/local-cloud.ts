import { createReadStream, statSync } from 'node:fs'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname } from 'node:path'
import type { Duplex } from 'node:stream'
import { finished } from 'node:stream/promises'
import { Accounts, localUser } from './accounts.ts'
import { deploySection } from './deploy.ts'
import { type AskedModel, modelSection } from './language-model.ts'
import { LOGIN_PAGES, loginSection } from './login.ts'
import { Phones } from './phones.ts'
import { plansSection } from './plans.ts'
import { Relay } from './relay.ts'
import { remindersSection } from './reminders.ts'
import { reportsSection } from './reports.ts'
import { cloudUrl } from './running-cloud.ts'
import { type Answer, type CloudRequest, failure, type Ground, Refusal, type Section } from './sections.ts'
import { settingsSection } from './settings.ts'
import type { CloudUser } from './state.ts'
import { StateFile } from './state-file.ts'
import { versionsSection } from './versions.ts'

export interface LocalCloudOptions {
  /** Larger things lie beside it. Without it, everything is forgotten when the cloud closes. */
  readonly stateFile?: string
  /** Stands for the user `local-default`, without a login. */
  readonly serviceToken?: string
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
  /** The language model at `<url>/llm`. */
  readonly model: AskedModel
  /** Logs a user in at once, without a browser. Another id is another account. */
  loginToken(id?: string): string
  user(id?: string): CloudUser
  /** The presets that the cloud holds for a user. */
  setPresets(groups: readonly unknown[], id?: string): void
  /**
   * Makes a route such as `GET /api/v1/auth/me`, `DELETE /api/v1/planner/tasks/:id` or `GET /api/bridge` misbehave until
   * the answered function is called.
   */
  disturb(route: string, fault: Fault): () => void
  close(): Promise<void>
}

/**
 * `refuse` cuts the connection at once, `hang` never answers, `drop` does what was asked and loses the answer. A
 * number, or a record with a body, is answered as that status; one with a page as a gateway on the way would.
 */
export type Fault =
  | ('refuse' | 'hang' | 'drop' | number)
  | { readonly status: number; readonly body: unknown }
  | { readonly status: number; readonly html: string }

/** Reports carry whole conversations. */
const MAX_BODY_BYTES = 32 * 1024 * 1024

interface Address {
  /** As in the table of the section, for example `DELETE /api/v1/planner/tasks/:id`. */
  readonly name: string
  readonly pattern: RegExp
  answer(request: CloudRequest): Answer | Promise<Answer>
}

export async function startLocalCloud({
  stateFile,
  serviceToken,
  keepsRecords = true,
}: LocalCloudOptions = {}): Promise<LocalCloud> {
  const file = new StateFile(stateFile)
  const { state } = file
  const accounts = new Accounts(file, serviceToken)
  const relay = new Relay({ userOf: (token) => accounts.userOf(token)?.id, keepsRecords })
  const phones = new Phones(relay, file)
  const requests: CloudRequest[] = []
  const faults = new Map<string, Fault>()
  /** The server itself forgets connections that became WebSockets. */
  const upgraded = new Set<Duplex>()
  const base = `/${state.address.path}`

  const ground: Ground = {
    accounts,
    relay,
    phones,
    file,
    folder: stateFile && dirname(stateFile),
    url: () => cloudUrl(state.address),
    timeZoneOf: (userId) => state.reportConfigs[userId]?.tz ?? Intl.DateTimeFormat().resolvedOptions().timeZone,
  }
  const alive: Section = { open: { 'GET /alive': () => ({ json: { ok: true } }) } }
  const model: AskedModel = { questions: [] }
  const sections = [
    alive,
    loginSection(ground),
    settingsSection(ground),
    plansSection(ground),
    remindersSection(ground),
    reportsSection(ground),
    versionsSection(ground),
    modelSection(model),
    deploySection(ground),
  ]
  const addresses = sections.flatMap(addressesOf)

  function addressesOf({ open = {}, users = {} }: Section): Address[] {
    return [
      ...Object.entries(open).map(([name, answer]) => ({ name, pattern: patternOf(name), answer })),
      ...Object.entries(users).map(([name, answer]) => ({
        name,
        pattern: patternOf(name),
        answer: (request: CloudRequest) => {
          const user = accounts.userOf(request.headers.authorization?.replace(/^Bearer /, '') ?? '')
          return user ? answer(user, request) : failure(401, '登录已失效')
        },
      })),
    ]
  }

  /** Nothing for whoever does not know the secret path, but for the page of a login. */
  function parseRequest(incoming: IncomingMessage): Omit<CloudRequest, 'body'> | undefined {
    const url = URL.parse(incoming.url ?? '/', 'http://127.0.0.1')
    if (!url) return undefined
    const { method = 'GET', headers } = incoming
    const isWithin = url.pathname.startsWith(`${base}/`)
    if (!isWithin && !url.pathname.startsWith(LOGIN_PAGES)) return undefined
    const path = isWithin ? url.pathname.slice(base.length) : url.pathname
    return { method, path, parameters: {}, query: url.searchParams, headers }
  }

  async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
    const head = parseRequest(incoming)
    if (!head) return reply(response, { status: 404 })
    const hasFiles = head.headers['content-type']?.startsWith('multipart/form-data')
    const body = hasFiles ? { files: incoming, body: undefined } : { body: await readBody(incoming) }

    const asked = `${head.method} ${head.path}`
    const address = addresses.find(({ pattern }) => pattern.test(asked))
    const request = { ...head, ...body, parameters: parametersOf(address, asked) }
    if (keepsRecords) requests.push(request)

    const fault = faults.get(address?.name ?? asked)
    if (fault === 'refuse') return void incoming.socket.destroy()
    if (fault === 'hang') return
    // who is still sending a file would lose an early answer with the connection
    const isEarly = typeof fault === 'number' || typeof fault === 'object'
    if (hasFiles && isEarly) await finished(incoming.resume()).catch(() => {})
    if (typeof fault === 'number') return reply(response, failure(fault, `fault ${fault}`))
    if (typeof fault === 'object') return reply(response, 'html' in fault ? fault : { ...fault, json: fault.body })

    const answer = (await address?.answer(request)) ?? failure(404, `${asked} is unknown`)
    if (fault === 'drop') return void incoming.socket.destroy()
    reply(response, answer)
  }

  function upgrade(incoming: IncomingMessage, connection: Duplex, head: Buffer): void {
    upgraded.add(connection)
    connection.on('close', () => upgraded.delete(connection))
    connection.on('error', () => connection.destroy())
    const request = parseRequest(incoming)
    if (request && keepsRecords) requests.push({ ...request, body: undefined })

    const fault = faults.get(`GET ${request?.path}`)
    const user = accounts.userOf(request?.query.get('token') ?? '')
    if (request?.path !== '/api/bridge' && request?.path !== '/api/phone') refuseUpgrade(connection, 404)
    else if (fault === 'refuse' || fault === 'drop') connection.destroy()
    else if (typeof fault === 'number') refuseUpgrade(connection, fault)
    else if (typeof fault === 'object') refuseUpgrade(connection, fault.status)
    else if (!user) refuseUpgrade(connection, 401)
    else if (fault === 'hang') return
    else if (request.path === '/api/phone') phones.accept(user, incoming, connection, head)
    else relay.accept(incoming, connection, head)
  }

  const server = createServer((incoming, response) => {
    serve(incoming, response).catch((error: unknown) => reply(response, answerOf(error)))
  })
  server.on('upgrade', upgrade)
  state.address.port = await listen(server, state.address.port)
  file.save()

  return {
    url: ground.url(),
    requests,
    relay,
    model,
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
      for (const section of sections) section.close?.()
      await phones.close()
    },
  }
}

function patternOf(name: string): RegExp {
  return new RegExp(`^${name.replace(/:(\w+)/g, '(?<$1>[^/]+)')}$`)
}

function parametersOf(address: Address | undefined, asked: string): Record<string, string> {
  const found = Object.entries(address?.pattern.exec(asked)?.groups ?? {})
  return Object.fromEntries(found.map(([name, text]) => [name, decodeURIComponent(text)]))
}

function answerOf(error: unknown): Answer {
  if (error instanceof Refusal) return failure(error.status, error.message)
  // a body that is no JSON, or an address with a broken escape
  const isUnreadable = error instanceof SyntaxError || error instanceof URIError
  return failure(isUnreadable ? 400 : 500, String(error))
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
    if (size > MAX_BODY_BYTES) throw new Refusal(413, '请求内容过大')
    chunks.push(chunk)
  }
  if (!size) return undefined
  const text = Buffer.concat(chunks).toString('utf8')
  const isForm = incoming.headers['content-type']?.startsWith('application/x-www-form-urlencoded')
  return isForm ? Object.fromEntries(new URLSearchParams(text)) : JSON.parse(text)
}

function reply(response: ServerResponse, { status = 200, json, writtenJson, html, file }: Answer): void {
  const type = html === undefined ? 'application/json; charset=utf-8' : 'text/html; charset=utf-8'
  response.writeHead(status, {
    'content-type': file ? 'application/octet-stream' : type,
    'cache-control': 'no-store',
    // A kept connection would be dead after a restart of the cloud, and a client notices only when it asks again.
    connection: 'close',
    'content-security-policy':
      "default-src 'none'; style-src 'unsafe-inline'; img-src data:; form-action 'self'; frame-ancestors 'none'",
    'referrer-policy': 'no-referrer',
    ...(file && {
      'content-length': statSync(file.path).size,
      'content-disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`,
    }),
  })
  if (file)
    createReadStream(file.path)
      .on('error', () => response.destroy())
      .pipe(response)
  else response.end(html ?? writtenJson ?? (json === undefined ? undefined : JSON.stringify(json)))
}

function refuseUpgrade(connection: Duplex, status: number): void {
  connection.end(`HTTP/1.1 ${status} Refused\r\nConnection: close\r\nContent-Length: 0\r\n\r\n`)
}
