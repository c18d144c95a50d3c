import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext, runInThisContext } from 'node:vm'
import { gzipSync } from 'node:zlib'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocketServer } from 'ws'
import type { BridgeMessage } from '../relay/bridge-client.ts'
import { SOCKETS_PATH } from './page-socket-script.ts'
import { encodeChunks, PreviewProxy, timeoutOf } from './preview-proxy.ts'

const MEGABYTE = 1024 * 1024

let server: Server
let port: number
let folder: string
let answer: (request: IncomingMessage, response: ServerResponse) => void
let frames: BridgeMessage[]
let proxy: PreviewProxy

beforeEach(async () => {
  server = createServer((request, response) => answer(request, response))
  port = await listen(server, '127.0.0.1')
  folder = mkdtempSync(join(tmpdir(), 'preview-'))
  frames = []
  const relay = { sendBridgeEvent: (frame: BridgeMessage) => void frames.push(frame), catchingUp: () => undefined }
  proxy = new PreviewProxy({ isPortAllowed: (wanted) => wanted === port }, relay, join(folder, 'preview-proxy.log'))
})
afterEach(() => {
  vi.unstubAllGlobals()
  proxy.dispose()
  server.close()
  server.closeAllConnections()
  rmSync(folder, { recursive: true, force: true })
})

async function listen(server: Server, host: string): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, host, resolve))
  return (server.address() as AddressInfo).port
}

const ask = (request: object = {}) =>
  proxy.handleWebProxy({ requestId: 'r1', port, httpMethod: '', path: '/', timeoutMs: 0, ...request })

/** Joined by their numbers, as the cloud does it. */
const received = () => Buffer.from(frames.map(({ data }) => data).join(''), 'base64')

test.each([
  [0, []],
  [4500, [6000]],
  [4501, [6000, 4]],
])('%i bytes travel in pieces that can be decoded alone', (size, lengths) => {
  const pieces = [...encodeChunks(Buffer.alloc(size, 'a'), 6000)]
  expect(pieces.map((piece) => piece.length)).toEqual(lengths)
})

test.each([
  [1000, 5000],
  [400_000, 295_000],
  [0, 285_000],
])('a time limit of %i ms becomes %i ms', (wanted, limit) => expect(timeoutOf(wanted)).toBe(limit))

test.each([
  ['bytes=0-1', 'bytes=0-1'],
  ['bytes=5-', 'bytes=5-2097156'],
  ['bytes=5-8999999', 'bytes=5-2097156'],
])('a player that asks for %s of a film gets %s, and learns of it', async (wanted, given) => {
  answer = ({ headers }, response) => {
    response.writeHead(206, { 'accept-ranges': 'bytes', 'content-range': `${headers.range}/9000000` }).end('film')
  }
  expect(await ask({ headers: { range: wanted } })).toMatchObject({
    status: 206,
    headers: { 'accept-ranges': 'bytes', 'content-range': `${given}/9000000` },
  })
})

test('a page comes whole, and no cookie or login crosses in either direction', async () => {
  let heard: IncomingMessage['headers'] = {}
  answer = (request, response) => {
    heard = request.headers
    response.writeHead(302, { location: '/login', 'set-cookie': 'a=b', 'x-powered-by': 'me', etag: '"1"' })
    response.end('moved'.repeat(2000))
  }
  const headers = { Accept: 'text/html', cookie: 'secret', Authorization: 'Bearer secret', 'X-Other': '1', RSC: '1' }
  const body = await ask({ headers, path: 'old?x=1', bodyBase64: 'aGk=' })
  expect(body).toEqual({
    ok: true,
    done: true,
    status: 302,
    headers: { location: '/login', etag: '"1"' },
    size: 10_000,
  })
  expect(received().toString()).toBe('moved'.repeat(2000))
  expect(frames.map(({ requestId, seq }) => [requestId, seq])).toEqual([0, 1, 2].map((seq) => ['r1', seq]))
  expect(heard).toEqual({
    ...{ host: `127.0.0.1:${port}`, connection: 'close' },
    ...{ accept: 'text/html', 'accept-encoding': 'identity', rsc: '1' },
  })
})

test('a server that names its own address in a redirect sends the phone to the same page', async () => {
  answer = ({ url }, response) => response.writeHead(302, { location: url?.slice(1).replace('PORT', `${port}`) }).end()
  const redirects = [
    ['http://localhost:PORT/login?to=/', '/login?to=/'],
    ['https://127.0.0.1:PORT', '/'],
    ['http://localhost:PORT0/', `http://localhost:${port}0/`],
    ['https://example.com/', 'https://example.com/'],
  ] as const
  for (const [from, location] of redirects) {
    expect(await ask({ path: `/${from}` })).toMatchObject({ status: 302, headers: { location } })
  }
})

test('what the phone sends arrives, and what was compressed all the same is unpacked', async () => {
  answer = async (request, response) => {
    const text = `${request.method} ${request.url} ${Buffer.concat(await request.toArray())}`
    response.writeHead(200, { 'content-encoding': 'gzip' }).end(gzipSync(text))
  }
  await ask({ httpMethod: 'post', path: '/say?to=you', bodyBase64: Buffer.from('你好').toString('base64') })
  expect(received().toString()).toBe('POST /say?to=you 你好')
})

test("a page's WebSocket works, though only requests reach its server", async () => {
  answer = (_request, response) => {
    response
      .writeHead(200, { 'content-type': 'text/html' })
      .end(Buffer.from('<!doctype html><head><title>\xc4\xe3', 'latin1'))
  }
  expect(await ask()).toMatchObject({ ok: true, size: received().length })
  const [, src = ''] =
    /^<!doctype html><head><script src="(.+)"><\/script><title>\xc4\xe3$/.exec(received().toString('latin1')) ?? []
  frames = []
  await ask({ path: src })
  const script = received().toString()

  new WebSocketServer({ server }).on('connection', (socket, { url, headers }) => {
    socket.send(`${url} ${headers.origin === `http://localhost:${port}`}`)
    socket.on('message', (data, binary) => (binary ? socket.send(data) : socket.close(4000, String(data))))
  })
  let requests = 0
  const fetchThroughCloud = async (path: string, { method: httpMethod, body }: RequestInit) => {
    const requestId = `page${++requests}`
    const sent = new Request('http://phone', { method: 'POST', body })
    const bodyBase64 = Buffer.from(await sent.arrayBuffer()).toString('base64')
    await ask({ requestId, path, httpMethod, bodyBase64, headers: Object.fromEntries(sent.headers) })
    const data = frames.filter((frame) => frame.requestId === requestId).map((frame) => frame.data)
    return new Response(Buffer.from(data.join(''), 'base64'))
  }
  const page: { WebSocket?: typeof WebSocket } = {}
  vi.stubGlobal('window', page)
  vi.stubGlobal('document', { currentScript: { remove() {} } })
  vi.stubGlobal('location', new URL('https://preview.example.com/shop'))
  vi.stubGlobal('fetch', fetchThroughCloud)
  runInThisContext(script)

  const socket = new page.WebSocket!('wss://preview.example.com/news?a=1')
  socket.binaryType = 'arraybuffer'
  const heard: unknown[] = []
  const closed = new Promise<CloseEvent>((resolve) => socket.addEventListener('close', resolve))
  socket.onmessage = ({ data }) => {
    heard.push(typeof data === 'string' ? data : [...new Uint8Array(data)])
    socket.send(heard.length === 1 ? new Uint8Array([0, 255]) : 'bye')
  }
  expect(await closed).toMatchObject({ code: 4000, reason: 'bye', wasClean: true })
  expect(heard).toEqual(['/news?a=1 true', [0, 255]])
  expect([socket.readyState, socket instanceof WebSocket]).toEqual([socket.CLOSED, true])
  // its own server hears this as well, and no other
  expect(await ask({ path: `${src}?open=@127.0.0.1:1/` })).toMatchObject({ ok: true })
})

test('a server that sends more than its page can fetch has to wait', async () => {
  new WebSocketServer({ server }).on('connection', (socket) => {
    for (let frame = 0; frame < 300; frame++) socket.send('x'.repeat(100_000))
  })
  await ask({ path: `${SOCKETS_PATH}?open=` })
  const { id } = JSON.parse(received().toString())
  await wait(500)
  frames = []
  expect(await ask({ path: `${SOCKETS_PATH}?id=${id}&listen=` })).toMatchObject({ ok: true })
})

test('of a huge answer nothing is kept or sent, and its real size is told', async () => {
  const allButItsEnd = Promise.withResolvers<ServerResponse>()
  answer = async (_request, response) => {
    for (let sent = 0; sent < 60; sent++) {
      if (!response.write(Buffer.alloc(MEGABYTE))) await new Promise((resolve) => response.once('drain', resolve))
    }
    allButItsEnd.resolve(response)
  }
  setFlagsFromString('--expose-gc')
  const collectGarbage: () => void = runInNewContext('gc')
  const held = () => {
    collectGarbage()
    return process.memoryUsage().arrayBuffers
  }
  const before = held()
  const answered = ask()
  const response = await allButItsEnd.promise
  // what is garbage is freed beside the program, a little later
  await expect.poll(held).toBeLessThan(before + 5 * MEGABYTE)
  response.end('!')
  const error = `响应体 ${60 * MEGABYTE + 1} 字节，超过预览上限 10485760`
  expect(await answered).toEqual({ ok: false, status: 502, error })
  expect(frames).toEqual([])
})

test('a server that takes only HTTPS, with a certificate of its own, gets each request once', async () => {
  const pem = readFileSync(join(import.meta.dirname, '../../test/fixtures/self-signed.pem'))
  const heard: string[] = []
  server.close()
  server = createSecureServer({ key: pem, cert: pem }, async (request, response) => {
    heard.push(Buffer.concat(await request.toArray()).toString())
    response.end('safe')
  })
  port = await listen(server, '127.0.0.1')
  expect(await ask({ httpMethod: 'POST', bodyBase64: 'aGk=' })).toMatchObject({ ok: true, status: 200 })
  expect([received().toString(), heard]).toEqual(['safe', ['hi']])
})

test('a server on the other loopback address is found; one that is gone, refused or broken says so', async () => {
  let orders = 0
  answer = (request, response) => {
    orders++
    if (request.url === '/cut') response.writeHead(200, { 'content-length': 10 }).write('half')
    request.socket.resetAndDestroy()
  }
  for (const path of ['/cut', '/order']) {
    expect(await ask({ path, httpMethod: 'POST' })).toMatchObject({ ok: false, status: 502 })
  }
  expect(orders).toBe(2)
  server.close()
  server.closeAllConnections()
  expect(await ask({ path: '/a\nb?code=secret' })).toMatchObject({
    status: 502,
    error: expect.stringMatching(`^连不上本机端口 ${port}（已试 127.0.0.1 / ::1 / localhost）：.*ECONNREFUSED`),
  })
  expect(await ask({ port: 22 })).toMatchObject({ ok: false, status: 403 })
  const log = readFileSync(join(folder, 'preview-proxy.log'), 'utf8').trimEnd().split('\n')
  expect(log.map((line) => line.replace(/^\[.+?\] /, '').replaceAll(String(port), 'PORT'))).toEqual([
    expect.stringMatching(/^ERR {3}POST :PORT\/cut → /),
    expect.stringMatching(/^ERR {3}POST :PORT\/order → /),
    expect.stringMatching(/^ERR {3}GET :PORT\/a b\?… → 连不上/),
    'DENY  :22/ 端口不在白名单',
  ])

  server = createServer((_request, response) => response.end('six'))
  port = await listen(server, '::1')
  expect(await ask()).toMatchObject({ ok: true, size: 3 })
})
