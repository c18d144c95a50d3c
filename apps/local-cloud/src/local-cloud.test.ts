/*
 * Tests the local cloud from outside, over HTTP and WebSocket, with a new folder and state file
 * for each test. Tokens come either from the steps in the browser or straight from `loginToken`.
 * Some tests close the cloud and start it again on the same file; they must put the new one into
 * `cloud`, because the cleanup closes whatever stands there.
 */
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { connect } from 'node:net'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { findRunningCloud, type LocalCloud, startLocalCloud } from './index.ts'

let folder: string
let stateFile: string
let cloud: LocalCloud

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'local-cloud-'))
  // The folder in between doesn't exist, so the cloud has to create it.
  stateFile = join(folder, 'not there yet', 'cloud.json')
  cloud = await startLocalCloud({ stateFile })
})

afterEach(async () => {
  // The cloud keeps its files in this folder, so it has to end before they are removed.
  await cloud.close()
  rmSync(folder, { recursive: true })
})

/**
 * One loose shape for the answers of all routes: a field named here is there only if the route
 * sends it.
 */
interface CloudAnswer {
  state: string
  authUrl: string
  settings: Record<string, string>
  updatedAt: number
  [field: string]: unknown
}

/**
 * Expects JSON from every route it is used for; the login pages are HTML and are fetched directly.
 * `cloud.url` already holds the secret path.
 */
async function ask(path: string, { token, ...init }: RequestInit & { token?: string } = {}) {
  const headers = { ...init.headers, ...(token && { authorization: `Bearer ${token}` }) }
  const answer = await fetch(cloud.url + path, { ...init, headers })
  return { status: answer.status, body: (await answer.json()) as CloudAnswer }
}

/**
 * The two results carry different secrets: the address is for the browser, and the state, hidden
 * in `poll`, is for the desktop.
 */
async function startLogin(): Promise<{ authUrl: string; poll: () => Promise<CloudAnswer> }> {
  const { body } = await ask('/api/v1/auth/feishu/login', { method: 'POST', body: '{"platform":"desktop"}' })
  return { authUrl: body.authUrl, poll: async () => (await ask(`/api/v1/auth/poll?state=${body.state}`)).body }
}

test('one press in the browser logs in, and the login outlives a restart of the cloud', async () => {
  const { authUrl, poll } = await startLogin()
  expect(await poll()).toEqual({ status: 'pending' })

  // Looking at the page decides nothing; it takes the posted form to log in.
  expect(await (await fetch(authUrl)).text()).toContain('授权登录')
  expect(
    await (await fetch(authUrl, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })).text(),
  ).toContain('已登录')
  const { status, token, user } = await poll()
  expect(status).toBe('completed')
  expect(user).toMatchObject({ id: 'feishu:local' })

  await cloud.close()
  cloud = await startLocalCloud({ stateFile })
  // The new cloud knows the token only through the state file.
  expect(await ask('/api/v1/auth/me', { token: String(token) })).toEqual({ status: 200, body: { user } })
  expect(statSync(stateFile).mode & 0o777).toBe(0o600)
  // The file holds a hash of the token, from which the token can't be read back.
  expect(readFileSync(stateFile, 'utf8')).not.toContain(String(token))
})

test('a cancelled login fails, and an unknown one can neither be pressed nor polled', async () => {
  const { authUrl, poll } = await startLogin()
  await fetch(authUrl, { method: 'POST', body: new URLSearchParams({ answer: 'deny' }) })
  // The first press counts, so this later consent must change nothing.
  await fetch(authUrl, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })
  expect(await poll()).toEqual({ status: 'failed', error: '用户取消了授权' })

  const forged = await fetch(new URL('/login/guess', cloud.url), {
    method: 'POST',
    body: new URLSearchParams({ answer: 'allow' }),
  })
  expect(forged.status).toBe(404)
  expect((await ask('/api/v1/auth/poll?state=guess')).body).toEqual({ status: 'expired' })
})

test('nobody gets in without the secret path or a login', async () => {
  const { origin } = new URL(cloud.url)
  // Without the secret path even an existing route answers 404. With it, a wrong token gets 401.
  expect((await fetch(`${origin}/api/v1/auth/poll?state=x`)).status).toBe(404)
  for (const path of ['/api/v1/auth/me', '/api/v1/user-settings', '/api/v1/presets']) {
    expect((await ask(path, { token: 'guess' })).status, path).toBe(401)
  }
})

test('whoever reads the address of a login page learns nothing else', async () => {
  const { authUrl } = await startLogin()
  const { pathname } = new URL(authUrl)
  expect(authUrl).not.toContain(new URL(cloud.url).pathname)
  await fetch(authUrl, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })
  // The login is completed by now, but the last part of the page's address is not the state that
  // the desktop polls with. It must not lead to the token.
  expect((await ask(`/api/v1/auth/poll?state=${pathname.split('/').at(-1)}`)).body).toEqual({ status: 'expired' })
})

test('a path that others may have read is replaced once', async () => {
  await cloud.close()
  const state = JSON.parse(readFileSync(stateFile, 'utf8'))
  const { port } = state.address
  // Puts a secret of the test's own into the address. The next start must give it up, and the
  // start after that must keep the path chosen instead, or the address would change every time.
  writeFileSync(stateFile, JSON.stringify({ ...state, address: { port, secret: 'read' } }))
  cloud = await startLocalCloud({ stateFile })
  const { url } = cloud
  expect(url).not.toContain('/read')
  await cloud.close()
  cloud = await startLocalCloud({ stateFile })
  expect(cloud.url).toBe(url)
})

test('nonsense at its door does not end it', async () => {
  const { port, hostname } = new URL(cloud.url)
  const stranger = connect(Number(port), hostname)
  // Written to a bare socket, so that the request arrives exactly like this. `//` can't be parsed
  // as a URL, and the upgrade headers make it a WebSocket request.
  stranger.write('GET // HTTP/1.1\r\nHost: x\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n')
  expect(String((await once(stranger, 'data'))[0])).toContain('404')

  // The first text is no JSON. The second one is, but its pair code can't be turned into a string:
  // its `toString` is null, so trying that throws.
  for (const [place, nonsense] of [
    ['bridge', '{"half'],
    ['phone', '{"type": "pair", "pairCode": {"toString": null}}'],
  ]) {
    const socket = new WebSocket(`${cloud.url.replace('http', 'ws')}/api/${place}?token=${cloud.loginToken()}`)
    socket.on('open', () => socket.send(nonsense!))
    // 1007 is the WebSocket close code for a message whose content doesn't fit its type.
    expect((await once(socket, 'close'))[0]).toBe(1007)
  }
})

test('settings belong to one account, and a copy based on an old one is refused', async () => {
  const token = cloud.loginToken()
  const put = (settings: object, baseUpdatedAt: number) =>
    ask('/api/v1/user-settings', { token, method: 'PUT', body: JSON.stringify({ settings, baseUpdatedAt }) })

  // An account without settings stands at 0, which is therefore the base of its first write.
  expect((await ask('/api/v1/user-settings', { token })).body).toEqual({ settings: {}, updatedAt: 0 })
  const first = await put({ 'ui.theme': 'paper' }, 0)
  expect(first.body).toEqual({ ok: true, updatedAt: expect.any(Number) })
  // The first write has moved the time on, so a base of 0 is now out of date. The refused theme
  // must not be stored either.
  expect((await put({ 'ui.theme': 'dark' }, 0)).status).toBe(409)
  // The time has to grow with each write, even if two fall into the same millisecond; otherwise an
  // old copy would pass for the current one.
  expect((await put({ 'ui.theme': 'light' }, first.body.updatedAt)).body.updatedAt).toBeGreaterThan(
    first.body.updatedAt,
  )
  expect((await ask('/api/v1/user-settings', { token })).body.settings).toEqual({ 'ui.theme': 'light' })
  expect((await ask('/api/v1/user-settings', { token: cloud.loginToken('other') })).body.updatedAt).toBe(0)
})

test('a desktop registers, answers the phone and tells it what happens', async () => {
  const token = cloud.loginToken()
  // Ends with an empty token, so that a wrong or a right one can be appended.
  const address = `${cloud.url.replace('http', 'ws')}/api/bridge?deviceId=desktop-a&token=`
  const refused = new WebSocket(`${address}guess`)
  // An error event that nobody listens to would be thrown.
  refused.on('error', () => {})
  expect(
    await new Promise((resolve) => refused.on('unexpected-response', (_, { statusCode }) => resolve(statusCode))),
  ).toBe(401)

  const desktop = new WebSocket(address + token)
  const registration = { deviceId: 'desktop-a', name: 'Werkbank', pairCode: 'AB12CD34', token }
  desktop.on('open', () => desktop.send(JSON.stringify({ type: 'register', ...registration })))
  desktop.on('message', (data) => {
    const { type, requestId, method, limit } = JSON.parse(String(data))
    if (type !== 'request') return
    // Sent before the response, so the frame has already arrived when the request below is
    // answered.
    desktop.send(JSON.stringify({ type: 'term:output', sessionId: 's', data: 'hi' }))
    desktop.send(JSON.stringify({ type: 'response', requestId, body: { method, limit } }))
  })

  expect(await cloud.relay.desktop()).toEqual(registration)
  expect(await cloud.relay.request('term:list', { limit: 3 })).toEqual({ method: 'term:list', limit: 3 })
  expect(cloud.relay.frames[0]).toEqual({ type: 'term:output', sessionId: 's', data: 'hi' })

  cloud.relay.disconnect()
  // The relay may only be asked again once the connection is really gone.
  await new Promise((resolve) => desktop.on('close', resolve))
  await expect(cloud.relay.send({ type: 'ping' }, 'desktop-a')).rejects.toThrow('not connected')
})

test('it fails the way a test wants it to, until told otherwise', async () => {
  const me = 'GET /api/v1/auth/me'
  const token = cloud.loginToken()
  const restore = cloud.disturb(me, { status: 502, body: { error: 'bad gateway' } })
  expect(await ask('/api/v1/auth/me', { token })).toEqual({ status: 502, body: { error: 'bad gateway' } })
  // A new fault on the same route takes the place of the former one.
  cloud.disturb(me, 'refuse')
  await expect(ask('/api/v1/auth/me', { token })).rejects.toThrow()
  cloud.disturb(me, 'hang')
  // A hanging route never answers, so the caller has to give up by itself.
  await expect(ask('/api/v1/auth/me', { token, signal: AbortSignal.timeout(100) })).rejects.toThrow()
  // Comes from the first fault, yet lifts the one that is in force now.
  restore()
  expect((await ask('/api/v1/auth/me', { token })).status).toBe(200)

  // The request is carried out and only its answer is lost: the caller sees a failure, but the
  // settings are stored.
  cloud.disturb('PUT /api/v1/user-settings', 'drop')
  const body = JSON.stringify({ settings: { 'ui.theme': 'paper' }, baseUpdatedAt: 0 })
  await expect(ask('/api/v1/user-settings', { token, method: 'PUT', body })).rejects.toThrow()
  expect((await ask('/api/v1/user-settings', { token })).body.settings).toEqual({ 'ui.theme': 'paper' })

  // What hangs must not keep the cloud from closing.
  cloud.disturb('GET /api/bridge', 'hang')
  const desktop = new WebSocket(`${cloud.url.replace('http', 'ws')}/api/bridge?token=${token}`)
  desktop.on('error', () => {})
  // The request must have reached the cloud before the test ends, because the cleanup then closes
  // it with this connection still hanging.
  await vi.waitFor(() => expect(cloud.requests.at(-1)?.path).toBe('/api/bridge'))
})

test('a later start finds the cloud that already runs', async () => {
  expect(await findRunningCloud(stateFile)).toBe(cloud.url)
  await cloud.close()
  // The state file is still there, but no cloud answers at its address any more.
  expect(await findRunningCloud(stateFile)).toBeUndefined()
  // A state file cut short must neither stop the next start nor keep the new cloud from being
  // found.
  writeFileSync(stateFile, '{"half')
  cloud = await startLocalCloud({ stateFile })
  expect(await findRunningCloud(stateFile)).toBe(cloud.url)
})

test('damaged files of an earlier run are no reason not to start', async () => {
  await cloud.close()
  // The reports lie in a database next to the state file, and both are spoiled.
  const records = join(dirname(stateFile), 'reports.sqlite')
  for (const file of [stateFile, records]) writeFileSync(file, 'no longer what it was '.repeat(100))
  cloud = await startLocalCloud({ stateFile })
  // Each damaged file is put aside under another name instead of being deleted.
  expect(readdirSync(dirname(stateFile)).filter((name) => name.includes('.broken'))).toHaveLength(2)
})
