import { mkdtempSync, rmSync } from 'node:fs'
import { createServer, setGlobalProxyFromEnv } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { anything, record, textOrEmpty } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { DeviceIdentity } from '../cloud/device-identity.ts'
import { BridgeClient } from './bridge-client.ts'

let home: string
let cloud: LocalCloud
let token: string
let base: string
let device: DeviceIdentity
let relay: BridgeClient
let log: string[]

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'bridge-'))
  cloud = await startLocalCloud()
  token = cloud.loginToken()
  base = cloud.url
  const access = { getCloudApiBase: () => base, getEffectiveToken: () => token }
  device = new DeviceIdentity(home, 'my.host')
  relay = new BridgeClient(access, device)
  log = []
  relay.setBridgeLogger((line) => log.push(line))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(async () => {
  relay.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
  await cloud.close()
  rmSync(home, { recursive: true, force: true })
})

/** Sockets go on in real time; only this program's own waiting is skipped. */
function holdTimers(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] })
}

async function connected(): Promise<void> {
  relay.startBridgeClient()
  await vi.waitFor(() => expect(log).toContain(`[BridgeClient] Registered as ${device.getDeviceId()}`))
}

test('registers as this desktop and never writes the token into the log', async () => {
  await connected()
  expect(cloud.relay.registrations).toMatchObject([{ deviceId: device.getDeviceId(), name: 'my.host', token }])
  expect(cloud.relay.registrations[0]?.pairCode).toMatch(/^[0-9A-F]{8}$/)
  expect(log.join('\n')).not.toContain(token)
})

test('an address that is none is said without the token', async () => {
  base = 'http://my cloud'
  relay.startBridgeClient()
  expect(log).toEqual([
    '[BridgeClient] Connecting to an address that is none',
    '[BridgeClient] WS create failed: Invalid URL',
    '[BridgeClient] Reconnecting in 5s...',
  ])
})

test('takes the proxy that this process has', async () => {
  const asked: unknown[] = []
  const proxy = createServer().on('upgrade', ({ url }, socket) => {
    asked.push(url)
    socket.destroy()
  })
  await new Promise<void>((listening) => proxy.listen(0, '127.0.0.1', listening))
  const restore = setGlobalProxyFromEnv({ http_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}` })
  base = 'http://cloud.test'
  relay.startBridgeClient()
  await vi.waitFor(() => expect(asked).toEqual([expect.stringContaining('http://cloud.test/api/bridge?')]))
  restore()
  proxy.close()
})

test("the phone's request reaches its handler as the reader reads it, and every one gets its answer", async () => {
  await connected()
  const asked: unknown[] = []
  relay.onRequest('rename', record({ label: textOrEmpty }), (request) => ({ ok: asked.push(request) === 1 }))
  expect(await cloud.relay.request('rename', { label: 7, more: 'x' })).toEqual({ ok: true })
  expect(asked).toEqual([{ label: '' }])

  expect(await cloud.relay.request('foo')).toEqual({ ok: false, error: 'Unknown method: foo' })
  relay.onRequest('fails', anything, () => Promise.reject(new Error('no such terminal')))
  expect(await cloud.relay.request('fails')).toEqual({ ok: false, error: 'no such terminal' })
})

test('a request that the cloud sends again is done once, and answered again', async () => {
  await connected()
  const type = vi.fn(() => 'typed')
  relay.onRequest('type', anything, type)
  const answers = () => cloud.relay.frames.filter((frame) => frame.requestId === 'r1')
  const ask = (data: string) => cloud.relay.send({ type: 'request', requestId: 'r1', method: 'type', data })
  await ask('make')
  await vi.waitFor(() => expect(answers()).toHaveLength(1))
  await ask('make')
  await vi.waitFor(() => expect(answers()).toMatchObject([{ body: 'typed' }, { body: 'typed' }]))
  expect(type).toHaveBeenCalledTimes(1)
  await ask('make test')
  await vi.waitFor(() => expect(type).toHaveBeenCalledTimes(2))
})

test('whoever logs in meanwhile gets nothing of what another one’s phone has asked', async () => {
  await connected()
  const { promise, resolve: go } = Promise.withResolvers<void>()
  const asked = vi.fn()
  relay.onRequest('read', anything, async () => {
    asked()
    await promise
    relay.sendBridgeEvent({ type: 'web:proxy:chunk', requestId: 'r1', data: 'secret' })
    return 'secret'
  })
  await cloud.relay.send({ type: 'request', requestId: 'r1', method: 'read' })
  await vi.waitFor(() => expect(asked).toHaveBeenCalled())
  token = cloud.loginToken('bert')
  relay.reconnectBridge()
  await vi.waitFor(() => expect(cloud.relay.registrations.at(-1)).toMatchObject({ token }))
  go()
  expect(await cloud.relay.request('foo')).toMatchObject({ ok: false })
  expect(JSON.stringify(cloud.relay.frames)).not.toContain('secret')
})

test('what a phone has asked while the computer slept is not done when it wakes up', async () => {
  await connected()
  const type = vi.fn()
  relay.onRequest('type', anything, type)
  const now = Date.now()
  vi.spyOn(Date, 'now').mockImplementation(() => now + 60_000)
  for (const requestId of ['r1', 'r2']) await cloud.relay.send({ type: 'request', requestId, method: 'type' })
  await vi.waitFor(() => expect(cloud.relay.registrations).toHaveLength(2))
  expect(type).not.toHaveBeenCalled()
  await cloud.relay.request('type')
  expect(type).toHaveBeenCalledTimes(1)
})

test('an answer that would break the connection is replaced by an error', async () => {
  await connected()
  relay.onRequest('big', anything, () => 'x'.repeat(1_000_000 - 2))
  expect(await cloud.relay.request('big')).toEqual({ ok: false, error: '数据过大（977KB），已拒绝发送以免断开连接' })
  expect(relay.isBridgeConnected()).toBe(true)
})

test('whoever has much to tell hears that the line is full, and when it is free again', async () => {
  await connected()
  expect(relay.catchingUp()).toBeUndefined()
  const output = { type: 'term:output', data: 'x'.repeat(500_000) }
  // nobody reads meanwhile, and no system keeps that much for a connection
  for (let sent = 0; sent < 200 && !relay.catchingUp(); sent++) relay.sendBridgeEvent(output)
  expect(relay.catchingUp()).toBeDefined()
  await relay.catchingUp()
  expect(relay.catchingUp()).toBeUndefined()
})

test('frames go to whoever listens for their type, broken ones to nobody', async () => {
  await connected()
  const plans: unknown[] = []
  relay.onFrame('plan:deleted', (frame) => plans.push(frame.planId))
  await cloud.relay.send({ type: 'unheard-of' })
  await cloud.relay.send(null as never)
  await cloud.relay.send({ type: 'plan:deleted', planId: 'p1' })
  await vi.waitFor(() => expect(plans).toEqual(['p1']))
  expect(relay.isBridgeConnected()).toBe(true)
})

test('what follows a registration runs once for each connection, not for the repeated registrations', async () => {
  holdTimers()
  const runs: boolean[] = []
  const reconcile = vi.fn()
  relay.onRegistered(({ isFirstOnConnection }) => runs.push(isFirstOnConnection))
  relay.afterRegistration(3000, reconcile)
  await connected()
  await vi.advanceTimersByTimeAsync(60_000)
  await vi.waitFor(() => expect(runs).toEqual([true, false]))
  expect(reconcile).toHaveBeenCalledTimes(1)

  relay.reconnectBridge()
  await vi.waitFor(() => expect(runs).toEqual([true, false, true]))
  await vi.advanceTimersByTimeAsync(3000)
  expect(reconcile).toHaveBeenCalledTimes(2)
})

test('a lost connection comes back after 5 s, and events meanwhile are dropped quietly', async () => {
  holdTimers()
  await connected()
  cloud.relay.disconnect()
  await vi.waitFor(() => expect(log.at(-1)).toBe('[BridgeClient] Reconnecting in 5s...'))
  relay.sendBridgeEvent({ type: 'task:state' })
  await vi.advanceTimersByTimeAsync(5000)
  await vi.waitFor(() => expect(cloud.relay.registrations).toHaveLength(2))
  expect(cloud.relay.frames).toEqual([])
})

test('a refused token waits 60 s once; after a mere network failure it is 5 s again', async () => {
  holdTimers()
  const mend = cloud.disturb('GET /api/bridge', 401)
  const refused = vi.fn()
  relay.refused.add(refused)
  relay.startBridgeClient()
  await vi.waitFor(() => expect(log.at(-1)).toBe('[BridgeClient] Reconnecting in 60s...'))
  expect(refused).toHaveBeenCalledTimes(1)
  mend()
  cloud.disturb('GET /api/bridge', 'refuse')
  await vi.advanceTimersByTimeAsync(59_000)
  expect(log.filter((line) => line.includes('Connecting to'))).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(1000)
  await vi.waitFor(() => expect(log.at(-1)).toBe('[BridgeClient] Reconnecting in 5s...'))
  expect(log.filter((line) => line.includes('Reconnecting'))).toHaveLength(2)
})

test('a cloud that is away for a day is asked a few times a minute and leaves a few lines', async () => {
  holdTimers()
  await connected()
  const lines = log.length
  const mend = cloud.disturb('GET /api/bridge', 'refuse')
  cloud.relay.disconnect()
  await vi.waitFor(() => expect(log.at(-1)).toBe('[BridgeClient] Reconnecting in 5s...'))
  for (const seconds of [5, 10, 15, 15, 15]) {
    const asked = vi.getTimerCount()
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    await vi.waitFor(() => expect(vi.getTimerCount()).toBe(asked))
  }
  expect(
    log
      .slice(lines)
      .filter((line) => line.includes('Reconnecting'))
      .map((line) => line.slice(31)),
  ).toEqual(['5s...', '10s...', '15s...'])
  expect(log.length - lines).toBeLessThan(12)
  mend()
  await vi.advanceTimersByTimeAsync(60_000)
  await vi.waitFor(() => expect(cloud.relay.registrations).toHaveLength(2))
})

test('without a login there is nothing to connect with, and an address is said without its path', async () => {
  const login = token
  token = ''
  relay.startBridgeClient()
  expect(log).toEqual(['[BridgeClient] Nobody is logged in'])
  token = login
  base = `${cloud.url}/secret`
  relay.reconnectBridge()
  expect(log.slice(1)).toEqual([
    `[BridgeClient] Connecting to ${cloud.url.replace('http', 'ws').split('/', 3).join('/')}`,
  ])
})

test('stopping in the middle of a handshake ends it for good', async () => {
  const heard: string[] = []
  const silent = createServer().listen(0, '127.0.0.1')
  silent.on('upgrade', (_request, socket) => {
    heard.push('asked')
    socket.resume().on('error', () => {})
    socket.on('end', () => socket.end()).on('close', () => heard.push('gone'))
  })
  await vi.waitFor(() => expect(silent.listening).toBe(true))
  base = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
  relay.startBridgeClient()
  await vi.waitFor(() => expect(heard).toEqual(['asked']))
  relay.stopBridgeClient()
  relay.reconnectBridge()
  await vi.waitFor(() => expect(heard).toEqual(['asked', 'gone']))
  expect(log.filter((line) => line.includes('Reconnecting'))).toEqual([])
  silent.close()
})
