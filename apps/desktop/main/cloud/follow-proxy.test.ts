import { createServer, type Server } from 'node:http'
import { get } from 'node:https'
import { type AddressInfo, connect, createServer as createTcpServer } from 'node:net'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { readEnvValue } from '../kit/env-utils.ts'
import { netErrText } from './cloud-auth.ts'
import { followProxy } from './follow-proxy.ts'

/** Stands for everything on the network, also for names that only the proxy knows. */
let world: Server
let proxy: Server
/** Who was asked for through the proxy. */
let passed: string[]
let refusal = ''

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  vi.spyOn(console, 'log').mockImplementation(() => {})
  passed = []
  refusal = ''
  world = createServer((_request, response) => response.end('here')).listen(0, '127.0.0.1')
  proxy = createServer().on('connect', ({ url }, socket) => {
    if (refusal) return socket.end(`HTTP/1.1 ${refusal}\r\n\r\n`)
    passed.push(String(url))
    const there = connect(portOf(world), '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'))
    there.pipe(socket).pipe(there)
    socket.on('error', () => there.destroy())
  })
  await new Promise<void>((done) => proxy.listen(0, '127.0.0.1', done))
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  for (const server of [world, proxy]) {
    server.closeAllConnections()
    server.close()
  }
})

const portOf = (server: Pick<Server, 'address'>) => (server.address() as AddressInfo).port

const ask = (host: string) => fetch(`http://${host}/`).then((answer) => answer.text(), netErrText)

test('requests take the proxy while it is there, and the cloud only where nothing else leads to it', async () => {
  // leads to this computer, but isn't one of its usual names
  const near = `0.0.0.0:${portOf(world)}`
  let cloud = `http://${near}`
  const environment = { HTTP_PROXY: `127.0.0.1:${portOf(proxy)}`, NO_PROXY: 'own.test' }
  const following = followProxy(
    { resolveProxy: async () => 'DIRECT' },
    (names) => readEnvValue(import.meta.dirname, names, environment),
    () => cloud,
  )
  await vi.waitFor(async () => expect(await ask('vendor.test')).toBe('here'))
  expect([await ask(near), await ask(`localhost:${portOf(world)}`)]).toEqual(['here', 'here'])
  expect(await ask('own.test')).toBe('域名解析失败（DNS）')
  // the phone's connection is no `fetch`
  await new Promise((failed) => get('https://phone.test').on('error', failed))
  expect(new Set(passed)).toEqual(new Set(['vendor.test:80', 'phone.test:443']))

  // a firewall forbids it
  const firewall = createTcpServer((socket) => socket.once('data', () => socket.resetAndDestroy()))
  await new Promise<void>((done) => firewall.listen(0, '127.0.0.1', done))
  cloud = `https://0.0.0.0:${portOf(firewall)}`
  vi.advanceTimersByTime(15_000)
  await vi.waitFor(async () => {
    await fetch(cloud).catch(() => undefined)
    expect(passed).toContain(new URL(cloud).host)
  })
  firewall.close()

  cloud = 'http://cloud.test'
  vi.advanceTimersByTime(15_000)
  await vi.waitFor(async () => expect(await ask('cloud.test')).toBe('here'))
  refusal = '407 Proxy Authentication Required'
  expect(await ask('other.test')).toBe('代理要求账号和密码，或密码已改')

  world.closeAllConnections()
  await new Promise((done) => proxy.close(done))
  vi.advanceTimersByTime(15_000)
  await vi.waitFor(async () => expect(await ask('vendor.test')).toBe('域名解析失败（DNS）'))
  expect(await ask(near)).toBe('here')
  following.dispose()
})

test('a proxy of the system’s settings leads to the cloud alone, while nothing else does', async () => {
  let settings = ''
  let cloud = 'http://cloud.test'
  const following = followProxy(
    { resolveProxy: async (url) => (url === cloud ? settings : 'DIRECT') },
    () => undefined,
    () => cloud,
  )
  const usable = `PROXY 127.0.0.1:${portOf(proxy)}`
  const away = '域名解析失败（DNS）'
  for (const [answer, expected] of [
    [`${usable};DIRECT`, 'here'],
    ['SOCKS5 127.0.0.1:1;DIRECT', away],
    [`SOCKS5 127.0.0.1:1;${usable}`, 'here'],
    [`DIRECT;${usable}`, away],
    [usable, 'here'],
  ] as const) {
    settings = answer
    vi.advanceTimersByTime(15_000)
    await vi.waitFor(async () => expect(await ask('cloud.test')).toBe(expected))
  }
  cloud = `http://0.0.0.0:${portOf(world)}`
  vi.advanceTimersByTime(15_000)
  await vi.waitFor(async () => expect(await ask('vendor.test')).toBe(away))
  following.dispose()
})
