import { X509Certificate } from 'node:crypto'
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { createServer, type IncomingMessage, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import tls from 'node:tls'
import type { AuthUser, LoginPage } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HostSecrets } from '../host/host.ts'
import { testSettings } from '../kit/settings.test-support.ts'
import { accountHandlers } from './account-handlers.ts'
import { AuthSession, type IdentityChange } from './auth-session.ts'
import { CloudApiConfig } from './cloud-api-config.ts'
import { CloudAuth, netErrText } from './cloud-auth.ts'
import { cloudUrl, sendJson } from './cloud-request.ts'
import { DeviceIdentity } from './device-identity.ts'

type Answer = { status?: number; body?: unknown; type?: string } | 'cut'

const user: AuthUser = { id: 'feishu:ou_1', displayName: '小明' }

let home: string
let server: Server
let base: string
/** What the cloud answers, by path; the last answer of a list stays. */
let answers: Record<string, Answer[]>
let asked: { path: string; authorization: string | undefined; body: string }[]
let environment: Record<string, string>
let settings: Map<string, string>
let opened: string[]
let waited: number[]
let now: number

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'cloud-auth-'))
  asked = []
  opened = []
  waited = []
  now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  settings = new Map()
  answers = { '/api/v1/auth/feishu/login': [{ body: { state: 'a b', authUrl: 'https://login.test/?x=1' } }] }
  server = createServer(async (request: IncomingMessage, response) => {
    const body = (await request.setEncoding('utf8').toArray()).join('')
    asked.push({ path: request.url ?? '', authorization: request.headers.authorization, body })
    const list = answers[(request.url ?? '').replace(/\?.*/, '')] ?? [{ status: 404 }]
    const answer = list.length > 1 ? list.shift()! : list[0]!
    if (answer === 'cut') return request.socket.destroy()
    response
      .writeHead(answer.status ?? 200, answer.type === '' ? {} : { 'content-type': answer.type ?? 'application/json' })
      .end(answer.type === '' ? '' : JSON.stringify(answer.body ?? {}))
  }).listen(0, '127.0.0.1')
  await vi.waitFor(() => expect(server.listening).toBe(true))
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  environment = { KELVARON_CLOUD_API_URL: `${base}//`, KELVARON_CLOUD_API_TOKEN: 'service' }
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.restoreAllMocks()
  server.closeAllConnections()
  server.close()
  rmSync(home, { recursive: true, force: true })
})

function newAuth(
  untilDecided?: Promise<void>,
  openExternal = async (url: string): Promise<void> => void opened.push(url),
): CloudAuth {
  return new CloudAuth({
    config: new CloudApiConfig((keys) => keys.map((key) => environment[key]).find(Boolean)),
    openExternal,
    async wait(ms) {
      waited.push(ms)
      now += ms
      await untilDecided
    },
  })
}

const secrets: HostSecrets = {
  available: () => true,
  protect: async (text) => Buffer.from(`sealed:${text}`).toString('base64'),
  async unprotect(data) {
    const text = Buffer.from(data, 'base64').toString()
    if (!text.startsWith('sealed:')) throw new Error('not ours')
    return text.slice('sealed:'.length)
  },
}

function newSession(auth: CloudAuth, hostSecrets = secrets): AuthSession {
  return new AuthSession(auth, testSettings(settings), hostSecrets)
}

test('the login waits through everything that is not yet a decision', async () => {
  answers['/api/v1/auth/poll'] = [
    { body: { status: 'pending' } },
    'cut',
    { status: 502 },
    { body: { status: 'completed', user } },
    { body: { status: 'completed', token: 'mine', user: { displayName: 'no id' } } },
    { body: { status: 'completed', token: 'mine', user: { id: user.id, displayName: '小明' } } },
  ]
  const auth = newAuth()
  expect(await auth.startFeishuLogin('my-pc')).toEqual({ token: 'mine', user })
  expect([auth.getEffectiveToken(), auth.getEffectiveUserId(), auth.isLoggedIn()]).toEqual(['mine', user.id, true])
  expect(opened).toEqual(['https://login.test/?x=1'])
  expect(asked[0]).toMatchObject({ authorization: undefined, body: '{"platform":"desktop","deviceName":"my-pc"}' })
  expect(asked[1]).toMatchObject({ authorization: undefined, path: '/api/v1/auth/poll?state=a%20b' })
  expect(waited).toEqual(Array(6).fill(2000))
})

test.each<[string, string, Answer[], string]>([
  ['no answer at all', 'feishu/login', ['cut'], '无法连接登录服务（网络连接失败（ECONNRESET））'],
  ['a refusal with its reason', 'feishu/login', [{ status: 503, body: { error: '维护中' } }], '维护中'],
  ['a refusal without', 'feishu/login', [{ status: 500 }], '登录发起失败 (HTTP 500)'],
  [
    'an address that starts a program',
    'feishu/login',
    [{ body: { state: 's', authUrl: 'file:///bin/x' } }],
    '地址无效',
  ],
  ['the user said no', 'poll', [{ body: { status: 'failed' } }], '用户取消了授权'],
  ['the page was left open', 'poll', [{ body: { status: 'expired' } }], '登录已过期，请重新发起'],
  ['nobody decides', 'poll', [{ body: { status: 'pending' } }], '登录超时（授权未完成或网络不稳定），请重试'],
])('a login fails with a text for the user: %s', async (_case, path, answer, text) => {
  answers[`/api/v1/auth/${path}`] = answer
  const auth = newAuth()
  await expect(auth.startFeishuLogin('my-pc')).rejects.toThrow(text)
  expect(auth.isLoggedIn()).toBe(false)
  expect(opened).toHaveLength(path === 'poll' ? 1 : 0)
})

test('whoever has closed the login page gets it again, for the same login', async () => {
  answers['/api/v1/auth/poll'] = [{ body: { status: 'completed', token: 'mine', user } }]
  const { promise: decision, resolve: decide } = Promise.withResolvers<void>()
  const session = newSession(newAuth(decision))
  const first = session.login('my-pc')
  await vi.waitFor(() => expect(waited).toHaveLength(1))
  const second = session.login('my-pc')
  decide()
  expect(await Promise.all([first, second])).toEqual([user, user])
  expect(opened).toEqual(['https://login.test/?x=1', 'https://login.test/?x=1'])
  expect(asked.filter(({ path }) => path.endsWith('/login'))).toHaveLength(1)
})

test('where no browser starts, the user gets the address, and the login waits all the same', async () => {
  answers['/api/v1/auth/poll'] = [{ body: { status: 'completed', token: 'mine', user } }]
  const auth = newAuth(undefined, () => Promise.reject(new Error('no browser')))
  const pages: LoginPage[] = []
  auth.loginPageShown.add((page) => pages.push(page))
  expect(await auth.startFeishuLogin('my-pc')).toEqual({ token: 'mine', user })
  expect(pages).toEqual([{ url: 'https://login.test/?x=1', isOpened: false }])
})

test('only a start without any answer is tried again', async () => {
  answers['/api/v1/auth/feishu/login'] = ['cut']
  await newAuth()
    .startFeishuLogin('')
    .catch(() => {})
  expect(waited).toEqual([700, 1400])
  expect(asked).toHaveLength(3)
})

test.each([
  [new DOMException('The operation was aborted due to timeout', 'TimeoutError'), '连接超时'],
  [failure('ENOTFOUND', 'getaddrinfo ENOTFOUND cloud'), '域名解析失败（DNS）'],
  [failure('ECONNREFUSED', ''), '网络连接失败（ECONNREFUSED）'],
  [new Error('read ECONNRESET'), '网络连接失败（ECONNRESET）'],
  [failure('DEPTH_ZERO_SELF_SIGNED_CERT', 'self-signed certificate'), 'HTTPS 证书/握手失败'],
  [
    Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' }),
    '磁盘已满，请腾出空间后重试',
  ],
  [new Error('x'.repeat(200)), 'x'.repeat(120)],
  [new Error(''), '网络错误'],
  [new TypeError('fetch failed', { cause: new Error('bad port') }), '网络错误'],
])('%s is said as %s', (error, text) => {
  expect(netErrText(error)).toBe(text)
})

function failure(code: string, message: string): Error {
  return new TypeError('fetch failed', { cause: Object.assign(new Error(message), { code }) })
}

test('a login lasts across restarts, protected on the disk, until the logout', async () => {
  const session = newSession(newAuth())
  const changes: IdentityChange[] = []
  session.identityChanged.add((change) => changes.push(change))
  await session.applyAuthSession({ token: 'mine', user })
  expect([...settings.values()].join()).not.toContain('mine')

  const auth = newAuth()
  const later = newSession(auth)
  expect(await later.restoreAuthSession()).toBe(true)
  expect([auth.getEffectiveToken(), auth.getCurrentUser()]).toEqual(['mine', user])
  later.identityChanged.add((change) => changes.push(change))
  await later.applyAuthSession({ token: 'newer', user })
  later.clearAuthSession()
  expect(changes).toEqual([
    { token: 'mine', userId: user.id, isOtherUser: true },
    { token: 'newer', userId: user.id, isOtherUser: false },
    { token: 'service', userId: 'local-default', isOtherUser: true },
  ])
  expect(await newSession(newAuth()).restoreAuthSession()).toBe(false)
})

test('a login never reaches another cloud, and holds again once its own is back', async () => {
  const other = 'http://127.0.0.1:1'
  const auth = newAuth()
  await newSession(auth).applyAuthSession({ token: 'mine', user })
  environment.KELVARON_CLOUD_API_URL = other
  expect([auth.getCloudApiBase(), auth.getEffectiveToken()]).toEqual([base, 'mine'])

  const later = newAuth()
  expect(await newSession(later).restoreAuthSession()).toBe(false)
  expect([later.getCloudApiBase(), later.getEffectiveToken()]).toEqual([other, 'service'])
  environment.KELVARON_CLOUD_API_URL = base
  expect(await newSession(later).restoreAuthSession()).toBe(true)
})

test.each([
  ['in the clear', 'plain'],
  ['protected, without a mark', Buffer.from('sealed:plain').toString('base64')],
])('a token that an older version kept %s is used, and protected from then on', async (_case, stored) => {
  settings.set('cloud.auth.token', stored).set('cloud.auth.user', JSON.stringify(user))
  const auth = newAuth()
  await newSession(auth).restoreAuthSession()
  expect(auth.getEffectiveToken()).toBe('plain')
  const later = newAuth()
  expect([...settings.values()].join()).not.toContain('plain')
  await newSession(later).restoreAuthSession()
  expect(later.getEffectiveToken()).toBe('plain')
})

test('a login that a locked keyring hides for one start is there again at the next', async () => {
  await newSession(newAuth()).applyAuthSession({ token: 'mine', user })
  for (const stored of [settings.get('cloud.auth.token')!, Buffer.from('sealed:mine').toString('base64')]) {
    settings.set('cloud.auth.token', stored)
    const locked = { ...secrets, unprotect: () => Promise.reject(new Error('temporarily unavailable')) }
    expect(await newSession(newAuth(), locked).restoreAuthSession()).toBe(false)
    const auth = newAuth()
    await newSession(auth).restoreAuthSession()
    expect(auth.getEffectiveToken()).toBe('mine')
  }
})

test('where nothing can be protected the login lasts for this run only', async () => {
  const auth = newAuth()
  await newSession(auth, { ...secrets, available: () => false }).applyAuthSession({ token: 'mine', user })
  expect(auth.isLoggedIn()).toBe(true)
  expect(settings.get('cloud.auth.token')).toBe('')
})

test.each<[string, string | undefined, string | undefined]>([
  ['only a token', 'plain', undefined],
  ['only a user', undefined, JSON.stringify(user)],
  ['a damaged user', 'plain', '{"id":'],
])('%s is no login', async (_case, token, storedUser) => {
  if (token) settings.set('cloud.auth.token', token)
  if (storedUser) settings.set('cloud.auth.user', storedUser)
  const auth = newAuth()
  expect(await newSession(auth).restoreAuthSession()).toBe(false)
  expect(auth.getEffectiveToken()).toBe('service')
})

test.each<[string, Answer, boolean]>([
  ['accepts it', {}, true],
  ['refuses it', { status: 401 }, false],
  ['forbids it', { status: 403 }, false],
  ['refuses it without a word', { status: 401, type: '' }, false],
  ['is hidden behind the page of a gateway', { status: 403, type: 'text/html; charset=utf-8' }, true],
  ['is hidden behind a gateway of few words', { status: 403, type: 'text/plain' }, true],
  ['has trouble of its own', { status: 502 }, true],
  ['has too much to do', { status: 429 }, true],
  ['cannot be reached', 'cut', true],
])('the login after the cloud %s', async (_case, answer, loggedIn) => {
  answers['/api/v1/auth/me'] = [answer]
  const session = newSession(newAuth())
  await session.applyAuthSession({ token: 'mine', user })
  expect(await session.checkAuthState()).toEqual({ loggedIn, user: loggedIn ? user : null })
  expect(asked[0]?.authorization).toBe('Bearer mine')
})

test('the device answers to its new name and number', () => {
  const auth = newAuth()
  const onDeviceChanged = vi.fn()
  writeFileSync(join(home, 'device-name.json'), '{"color": "blue", "id": "  "}')
  const device = new DeviceIdentity(home, 'DESKTOP-AB_12.local')
  const pages = accountHandlers({
    auth,
    session: newSession(auth),
    device,
    beforeLogout() {},
    onDeviceChanged,
    hostName: 'pc',
  })
  const from = {} as never
  expect(pages.deviceGetInfo(from)).toEqual({
    deviceId: expect.stringMatching(/^desktop-DESKTOP-AB-12-local-[0-9a-f]{6}$/),
    name: 'DESKTOP-AB_12.local',
    pairCode: device.pairCode,
  })

  expect(pages.deviceSetName('  ', from)).toEqual({ ok: false, error: '名称不能为空' })
  expect(pages.deviceSetName('n'.repeat(40), from)).toEqual({ ok: true, name: 'n'.repeat(32) })
  for (const id of ['my pc', 'x'.repeat(49)]) expect(pages.deviceSetId(id, from)).toMatchObject({ ok: false })
  expect(onDeviceChanged).toHaveBeenCalledTimes(1)
  expect(pages.deviceSetId('my.pc-01', from)).toEqual({ ok: true, id: 'desktop-my.pc-01' })
  expect(onDeviceChanged).toHaveBeenCalledTimes(2)
  expect(JSON.parse(readFileSync(join(home, 'device-name.json'), 'utf8'))).toMatchObject({ color: 'blue' })
  expect(new DeviceIdentity(home, 'other').getDeviceId()).toBe('desktop-my.pc-01')
})

test('a computer stays the same under another host name, and differs from others with the same one', () => {
  const idOf = (folder: string, hostName: string) => new DeviceIdentity(join(home, folder), hostName).getDeviceId()
  const first = idOf('laptop', 'mei.local')
  expect(first).toMatch(/^desktop-mei-local-/)
  expect(idOf('laptop', 'dhcp-10-1.corp')).toBe(first)
  writeFileSync(join(home, 'laptop/device-name.json'), '') // damaged
  expect(idOf('laptop', 'mei.local')).toBe(first)
  expect(idOf('office', '公司电脑')).not.toBe(idOf('home', '家里电脑'))
  expect(idOf('old', 'vm')).not.toBe(idOf('new', 'vm'))
  // from before ids were kept
  mkdirSync(join(home, 'used'))
  writeFileSync(join(home, 'used/pair-code.json'), '{"pairCode": "7C41E09B"}')
  expect(idOf('used', 'vm')).toBe('desktop-vm')
})

test('a folder that was copied to another computer says so once', () => {
  const isCopied = (folder: string, hostName: string) => new DeviceIdentity(join(home, folder), hostName).isCopied
  const starts = [isCopied('old', 'mei'), isCopied('old', 'mei'), isCopied('old', 'dhcp-10-1')]
  expect(new DeviceIdentity(join(home, 'old'), 'dhcp-10-1').pairCode).toMatch(/^[0-9A-F]{8}$/)
  cpSync(join(home, 'old'), join(home, 'restored'), { recursive: true })
  cpSync(join(home, 'old'), join(home, 'new'), { recursive: true })
  starts.push(isCopied('restored', 'dhcp-10-1'), isCopied('new', 'new-mei'), isCopied('new', 'new-mei'))
  expect(starts).toEqual([false, false, false, false, true, false])
  const codes = ['old', 'restored', 'new'].map((folder) => new DeviceIdentity(join(home, folder), 'x').pairCode)
  expect(codes).toEqual([codes[0], codes[0], expect.not.stringMatching(codes[0]!)])
})

test.each([
  ['{"pairCode": "AB"}', /^[0-9A-F]{8}$/],
  ['{"pairCode": "my own"}', /^my own$/],
  ['broken', /^[0-9A-F]{8}$/],
])('the pairing code from %s stays the same across restarts', (content, code) => {
  writeFileSync(join(home, 'pair-code.json'), content)
  const { pairCode } = new DeviceIdentity(home, 'pc')
  expect(pairCode).toMatch(code)
  expect(new DeviceIdentity(home, 'pc').pairCode).toBe(pairCode)
})

test('the token never leaves for another server, whatever path the cloud names', () => {
  expect(cloudUrl('http://cloud.test/secret', '/download/1?x=2')).toBe('http://cloud.test/secret/download/1?x=2')
  for (const path of ['@other.test/x', '.other.test/x', ':81/x', 'https://other.test/']) {
    expect(() => cloudUrl('http://cloud.test', path)).toThrow('不是云服务的地址')
  }
})

test('a cloud that only the system’s certificates vouch for is reached, and each request gets there once', async () => {
  const pem = readFileSync(join(import.meta.dirname, '../../test/fixtures/self-signed.pem'))
  const heard: string[] = []
  const secure = createSecureServer({ key: pem, cert: pem }, async (request, response) => {
    heard.push((await request.setEncoding('utf8').toArray()).join(''))
    response.writeHead(200, { 'content-type': 'application/json' }).end('{}')
  })
  await new Promise<void>((listening) => secure.listen(0, listening))
  const url = `https://localhost:${(secure.address() as AddressInfo).port}/api/v1/report/records`
  const send = () => sendJson(url, { method: 'POST', body: {}, timeoutMs: 5000 }).then(({ ok }) => ok, netErrText)
  const { getCACertificates } = tls
  const usual = getCACertificates('default')
  const inSystem = vi.spyOn(tls, 'getCACertificates').mockImplementation(() => usual)
  expect(await send()).toBe('HTTPS 证书/握手失败')
  const own = String(new X509Certificate(pem))
  inSystem.mockImplementation((type) => (type === 'system' ? [own] : getCACertificates(type)))
  expect(await Promise.all([send(), send()])).toEqual([true, true])
  expect(heard).toEqual(['{}', '{}'])
  tls.setDefaultCACertificates(usual)
  secure.closeAllConnections()
  secure.close()
})

const PAGE = '<!doctype html><h1>Welcome to our hotel</h1>'
test.each<[string, number, Record<string, string>, string, boolean]>([
  ['sends on to another server', 307, { location: '/elsewhere' }, '', false],
  ['shows its page', 200, { 'content-type': 'text/html' }, PAGE, false],
  ['doesn’t say that it shows one', 200, {}, PAGE, false],
  ['lets the cloud’s few words through', 200, {}, 'ok', true],
  ['lets its silence through', 204, {}, '', true],
])('whoever %s is, or isn’t, taken for the cloud', async (_case, status, headers, body, isCloud) => {
  answers['/elsewhere'] = [{ body: {} }]
  const there = { ...headers, ...(headers.location && { location: base + headers.location }) }
  const gateway = createServer((_request, response) => response.writeHead(status, there).end(body))
  await new Promise<void>((listening) => gateway.listen(0, '127.0.0.1', listening))
  const url = `http://127.0.0.1:${(gateway.address() as AddressInfo).port}/api/v1/report/records`
  const sent = sendJson(url, { method: 'POST', body: { detail: 'secret' }, timeoutMs: 5000 })
  const answer = await sent.then(({ ok }) => ok, netErrText)
  expect(answer).toEqual(isCloud || expect.stringContaining('网络可能要先在浏览器里登录'))
  expect(asked).toEqual([])
  gateway.close()
})
