import { existsSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { type AddressInfo, createServer, type Server } from 'node:net'
import { join } from 'node:path'
import { type LocalCloud, type Registration, startLocalCloud } from '@kelvaron/local-cloud'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import { WebSocket } from 'ws'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { Phone } from './support/phone.ts'
import { waitFor } from './support/wait-for.ts'

let cloud: LocalCloud
let app: RunningApp
let main: AppWindow
/** The user's, on another computer. */
let token: string
/** Lets other programs of this computer in. */
const endpointToken = 'endpoint-token'
/** Whatever must never be written down readably. */
const secrets = ['service-token', endpointToken]
/** Holds the port that the endpoint for other programs wants. */
let neighbour: Server
let phone: Phone

beforeAll(async () => {
  cloud = await startLocalCloud()
  token = cloud.loginToken()
  await accountSettings(token, { method: 'PUT', body: '{"settings": {"ui.theme": "paper"}, "baseUpdatedAt": 0}' })
  neighbour = createServer()
  await new Promise<void>((resolve) => neighbour.listen(0, '127.0.0.1', resolve))
  const { port } = neighbour.address() as AddressInfo
  const env = {
    KELVARON_CLOUD_API_TOKEN: 'service-token',
    KELVARON_AGENT_BRIDGE_TOKEN: endpointToken,
    KELVARON_AGENT_BRIDGE_PORT: String(port),
  }
  app = await launchApp({ cloud, env, path: [FAKE_AGENTS] })
  main = await app.window('/main')
})
afterAll(async () => {
  await app.dispose()
  await cloud.close()
  neighbour.close()
})

async function accountSettings(userToken: string, init: RequestInit = {}): Promise<Record<string, string>> {
  const headers = { Authorization: `Bearer ${userToken}` }
  const answer = await fetch(`${cloud.url}/api/v1/user-settings`, { headers, ...init })
  return (await answer.json()).settings
}

function registered(wanted: Partial<Registration>): Promise<Registration> {
  const fits = (registration: Registration) =>
    Object.entries(wanted).every(([field, value]) => registration[field as keyof Registration] === value)
  return waitFor(() => cloud.relay.registrations.findLast(fits), `a registration with ${JSON.stringify(wanted)}`)
}

/** One day of one running application, in order. */
describe('the link to cloud and phone', () => {
  test("the settings of the user's other computer arrive", async () => {
    await main.until(async () => (await window.kelvaron.getSetting('ui.theme')) === 'paper')
  })

  test('a new name and id are known at once', async () => {
    const first = await cloud.relay.desktop()
    secrets.push(first.token, first.pairCode)
    await main.evaluate(() => window.kelvaron.deviceSetName(' 工作台 '))
    await registered({ name: '工作台', deviceId: first.deviceId, pairCode: first.pairCode })
    await main.evaluate(() => window.kelvaron.deviceSetId('work.1'))
    await registered({ name: '工作台', deviceId: 'desktop-work.1', pairCode: first.pairCode })
  })

  test('the phone gets its answers after nonsense, and after a lost line', async () => {
    await cloud.relay.send({ type: 'request' })
    await cloud.relay.send(null as never)
    expect(await cloud.relay.request('foo')).toEqual({ ok: false, error: 'Unknown method: foo' })

    const before = cloud.relay.registrations.length
    cloud.relay.disconnect()
    await waitFor(() => cloud.relay.registrations.length > before, 'the way back')
    expect(await cloud.relay.request('foo')).toMatchObject({ ok: false })
  })

  test('a phone pairs and opens terminals, plain ones and agents with their project', async () => {
    const { pairCode } = await cloud.relay.desktop()
    await expect(Phone.pair(cloud, token, 'guessed')).rejects.toThrow('没有找到')
    phone = await Phone.pair(cloud, token, pairCode)

    const missing = await phone.ask('term:create', { cwd: '/no/such/folder', kind: 'cli' })
    expect(missing).toMatchObject({ ok: false, error: expect.stringMatching(/^目录不存在：\/no\/such\/folder/) })
    expect(await phone.ask('term:create', { kind: 'ssh', meta: { host: '-oProxyCommand=x' } })).toMatchObject({
      ok: false,
    })
    expect(await phone.ask('term:list')).toEqual({ sessions: [] })

    const plain = await phone.ask<{ sessionId: string }>('term:create', { cwd: app.home, label: '后端' })
    await phone.ask('term:input', { sessionId: plain.sessionId, data: 'echo $((6*7))\r' })
    await waitFor(() => phone.output(plain.sessionId).includes('\r42\r\n'), 'the output on the phone')

    const folder = join(app.home, 'shop')
    mkdirSync(folder)
    const wanted = { cwd: folder, kind: 'cli', meta: { cmd: 'claude' }, initialCommand: 'claude', presetId: 'p1' }
    const agent = await phone.ask<{ sessionId: string; projectId: string }>('term:create', wanted)
    const { projects } = await phone.ask<{ projects: object[] }>('project:list')
    expect(projects).toMatchObject([{ id: agent.projectId, root: folder }])
    const list = () => phone.ask<{ sessions: { sessionId: string; cliState: string }[] }>('term:list')
    await waitFor(async () => (await list()).sessions.some(({ cliState }) => cliState === 'idle'), 'the idle agent')
    expect(await list()).toMatchObject({
      sessions: [
        { sessionId: plain.sessionId, label: '后端', kind: 'local', trusted: false },
        { sessionId: agent.sessionId, label: 'claude', kind: 'cli', cliCmd: 'claude', permMode: 'confirm' },
      ],
    })
    await main.until(
      (id) => window.kelvaron.shellList().then(({ sessions }) => sessions.at(-1)?.sessionId === id),
      agent.sessionId,
    )
  })

  test('a key in a start command stays on this computer, and the phone opens the terminal all the same', async () => {
    const command = 'API_KEY=my-own-key sh -c \'echo "$API_KEY" | tr a-z A-Z; cat\''
    const preset = { id: 'k', name: 'k', type: 'cli', cwd: app.home, cliCmd: command } as const
    const groups = [{ id: 'g', name: 'g', sessions: [preset] }]
    await main.evaluate((saved) => window.kelvaron.presetReplace(saved), groups)
    const list = await phone.ask<{ groups: { sessions: { cliCmd: string }[] }[] }>('preset:list')
    const told = list.groups[0]!.sessions[0]!.cliCmd
    const wanted = { cwd: app.home, kind: 'cli', meta: { cmd: told }, initialCommand: told }
    expect(await phone.ask('term:create', wanted)).toMatchObject({ ok: false, error: expect.stringContaining('密钥') })
    const { sessionId } = await phone.ask<{ sessionId: string }>('term:create', {
      ...wanted,
      presetId: 'k',
      label: command,
    })
    await waitFor(() => phone.output(sessionId).includes('MY-OWN-KEY'), 'the key in the terminal')
    expect(phone.output(sessionId)).toContain('API_KEY=**********')
    const lists = await Promise.all(['term:list', 'preset:list', 'project:list'].map((method) => phone.ask(method)))
    expect(JSON.stringify(lists)).toContain('API_KEY=***')
    expect(JSON.stringify([lists, app.cloud.relay.frames])).not.toContain('my-own-key')
    await phone.ask('term:kill', { sessionId })
    await main.evaluate(() => window.kelvaron.presetReplace([]))
  })

  test('the phone gives an agent tasks and follows them; a command never joins what stands in the input box', async () => {
    const { sessions } = await phone.ask<{ sessions: { sessionId: string }[] }>('term:list')
    const sessionId = sessions.at(-1)!.sessionId
    const secretFile = join(app.home, 'secret.txt')
    const images = [{ name: 'a.png', fileUrl: 'kelvaron-file://attachments/a.png', filePath: secretFile }]
    const added = await phone.ask('task:add', { sessionId, title: ' 写测试 ', detail: '详'.repeat(500), images })
    expect(added).toMatchObject({ status: 'running', items: [{ title: '写测试', detail: '详'.repeat(120) }] })
    expect(JSON.stringify(added)).not.toContain(secretFile)
    const isDone = ({ type, state }: Record<string, unknown>) =>
      type === 'task:state' && JSON.stringify(state).includes('"status":"done"')
    const { state } = await phone.hear(isDone, 'the finished task')
    const [{ id: taskId }] = (state as { items: [{ id: string }] }).items
    expect(await phone.ask('task:detail', { sessionId, taskId })).toMatchObject({ ok: true, item: { status: 'done' } })

    // the line breaks while the agent asks: the question comes again, and takes one answer
    const allowed = join(app.home, 'allowed')
    await phone.ask('task:add', { sessionId, title: `[run touch ${allowed}]` })
    const questions = () => phone.frames.filter(({ type }) => type === 'perm:request')
    await waitFor(() => questions().length === 1, 'the question')
    cloud.relay.disconnect()
    const { promptId, options } = await waitFor(() => questions()[1], 'the question after the way back')
    const other = await Phone.pair(cloud, token, (await cloud.relay.desktop()).pairCode)
    await other.ask('term:list')
    await other.hear((frame) => frame.promptId === promptId, 'the question on a phone that comes later')
    other.socket.close()
    const yes = { sessionId, promptId, key: (options as [{ key: string }])[0].key }
    expect(await phone.ask('cli:perm:decide', yes)).toEqual({ ok: true })
    expect(await phone.ask('cli:perm:decide', yes)).toMatchObject({ ok: false })
    await waitFor(() => existsSync(allowed), 'the allowed command')
    await phone.hear(
      ({ type, state }) => type === 'task:state' && JSON.stringify(state).split('"status":"done"').length > 2,
      'the second finished task',
    )

    await phone.ask('term:input', { sessionId, data: 'half-written' })
    await waitFor(() => phone.output(sessionId).includes('half-written'), 'the typed text')
    expect(await phone.ask('term:exec', { sessionId, command: '/compact' })).toMatchObject({ ok: false, output: '' })
  })

  test('a command never joins a line that was begun in a shell, and never reaches an agent there', async () => {
    const shell = await phone.ask<{ sessionId: string }>('term:create', { kind: 'local', cwd: app.home })
    const { sessionId } = shell
    const run = (command: string) => phone.ask('term:exec', { sessionId, command })
    const shows = (text: string) => waitFor(() => phone.output(sessionId).includes(text), text)
    await phone.ask('term:resize', { sessionId, cols: 80, rows: 30 })
    expect(await run('echo $((40+1))')).toMatchObject({ ok: true })
    await shows('41')
    await phone.ask('term:input', { sessionId, data: 'touch ' })
    expect(await run('joined')).toMatchObject({ ok: false, error: expect.stringContaining('还没发出') })
    // what comes right behind it would be dropped as well
    await phone.ask('term:input', { sessionId, data: '\x03' })
    await shows('^C')
    await phone.ask('term:input', { sessionId, data: 'claude\r' })
    await shows('Claude')
    expect(await run('/compact')).toMatchObject({ ok: false, error: expect.stringContaining('CLI') })
    await phone.ask('term:kill', { sessionId })
  })

  test('a phone that comes later sees what stands in a terminal once it has given its size', async () => {
    const later = await Phone.pair(cloud, token, (await cloud.relay.desktop()).pairCode)
    const { sessions } = await later.ask<{ sessions: { sessionId: string }[] }>('term:list')
    const { sessionId } = sessions[0]!
    expect(await later.ask('term:resize', sessions[0])).toEqual({ ok: true })
    await waitFor(() => later.output(sessionId).includes('42'), 'the earlier output')
    later.socket.close()
  })

  test('the phone hears of a new name', async () => {
    const { sessions } = await phone.ask<{ sessions: { sessionId: string }[] }>('term:list')
    await main.evaluate((id) => window.kelvaron.shellRename(id, '网关'), sessions[0]!.sessionId)
    await phone.hear(({ type, label }) => type === 'term:created' && label === '网关', 'the changed list')
  })

  /** What the phone asks, and what comes back. The application is as before after each. */
  test.each<[method: string, request: object, answer: object]>([
    ['agent:exec', { command: 'cd /; pwd' }, { ok: true, output: '/' }],
    ['agent:exec', { command: 'pwd' }, { ok: true, output: '/' }],
    ['agent:exec', { command: 'ls /nowhere' }, { ok: false, output: expect.stringContaining('/nowhere') }],
    ['agent:exec', { command: 'yes' }, { ok: false, output: expect.stringMatching(/^y\n.+省略 \d+ 字.+已结束\]$/s) }],
    ['agent:exec', {}, { ok: false, error: '未提供命令' }],
    ['agent:chat', { prompt: 'hi' }, { ok: false, error: '手机对话功能已下线，请在电脑端操作' }],
    ['term:exec', { sessionId: 'sh_0', command: 'pwd' }, { ok: false, error: expect.stringContaining('不存在') }],
    ['term:input', { sessionId: 'tsh_0', data: 'x' }, { ok: false }],
    ['term:rename', { sessionId: 'FIRST', label: '  ' }, { ok: false }],
    ['term:rename', { sessionId: 'FIRST', label: ' api ' }, { ok: true }],
    ['term:resize', { sessionId: 'FIRST', cols: 1001, rows: 30 }, { ok: false, error: 'invalid size' }],
    ['term:resize', { sessionId: 'FIRST', cols: '80', rows: 30 }, { ok: false, error: 'invalid size' }],
    ['term:resize', { sessionId: 'FIRST', cols: 80, rows: 30 }, { ok: true }],
    ['term:set-perm-mode', { sessionId: 'FIRST', mode: 'auto' }, { ok: true }],
    ['term:set-perm-mode', { sessionId: 'FIRST', mode: 'off' }, { ok: true }],
    ['term:set-idle-timeout', { sessionId: 'FIRST', idleTimeoutMs: 0 }, { ok: true }],
    ['term:kill', { sessionId: 'no such' }, { ok: true }],
    ['fs:dirs', { path: '/no/such' }, { error: 'path not found' }],
    ['fs:dirs', { path: ['x'] }, { path: '/' }],
    ['task:list', { sessionId: 'FIRST' }, { status: 'idle', items: [] }],
    ['task:list', { sessionId: 'no such' }, { ok: false }],
    ['task:add', { sessionId: 'FIRST', title: ' ' }, { items: [] }],
    ['task:addBulk', { sessionId: 'FIRST', items: 'x' }, { items: [] }],
    ['task:detail', { sessionId: 'FIRST', taskId: 'x' }, { ok: false, error: '任务不存在或已被删除' }],
    ['attach:save', {}, { ok: false }],
    ['attach:read', { name: '../../kelvaron-memory.sqlite' }, { ok: false }],
    ['preset:list', {}, { groups: [], serverTime: expect.stringMatching(/Z$/) }],
    ['provider:list', {}, { providers: [], liveProviderId: { claude: null } }],
    ['provider:apply', {}, { ok: false, detail: '关闭时必须指定 cli' }],
    ['provider:apply', { id: 7, cli: 'claude' }, { ok: false, detail: expect.stringContaining('供应商不存在') }],
    ['provider:apply', { id: null, cli: 'claude' }, { ok: true, status: 'off' }],
    ['provider:apply', { cli: 'vim' }, { ok: false, detail: '未知的 CLI 类型：vim' }],
    ['deploy:run', { targetId: 7 }, { ok: false, error: '缺少 targetId' }],
    ['web:addPort', { port: '80' }, { ok: false, error: '端口号不合法' }],
    ['web:removePort', { port: 9 }, { ok: true }],
    ['web:proxy', { port: 22 }, { ok: false, status: 403 }],
    ['cli:perm:decide', { sessionId: 'FIRST', key: 'rm -rf /\r' }, { ok: false }],
  ])('%s %j', async (method, request, answer) => {
    const { sessions } = await phone.ask<{ sessions: { sessionId: string }[] }>('term:list')
    const asked = JSON.parse(JSON.stringify(request).replace('FIRST', sessions[0]!.sessionId))
    expect(await phone.ask(method, asked)).toMatchObject(answer)
  })

  test('a picture from the phone comes back smaller', async () => {
    const { default: sharp } = await import('sharp')
    const picture = await sharp({ create: { width: 800, height: 400, channels: 3, background: 'red' } })
      .png()
      .toBuffer()
    const saved = await phone.ask<{ url: string }>('attach:save', {
      base64: picture.toString('base64'),
      name: '图.png',
    })
    expect(await phone.ask('attach:read', { url: saved.url, maxSide: 400 })).toMatchObject({
      ok: true,
      width: 400,
      height: 200,
    })

    const { sessions } = await phone.ask<{ sessions: { sessionId: string; kind: string }[] }>('term:list')
    const { sessionId } = sessions.find(({ kind }) => kind === 'cli')!
    const task = { sessionId, title: '看图', images: [saved] }
    const { items } = await phone.ask<{ items: { id: string }[] }>('task:add', task)
    const added = { sessionId, taskId: items.at(-1)!.id }
    await phone.ask('task:update', { ...added, images: ['what an old phone calls a picture'] })
    await phone.ask('task:setPaused', { ...added, paused: true })
    expect(await phone.ask('task:setPaused', { ...added, paused: 'true' })).toMatchObject({ ok: false })
    expect(await phone.ask('task:detail', added)).toMatchObject({
      item: { title: '看图', status: 'paused', images: [{ fileUrl: saved.url }] },
    })
    await phone.ask('task:remove', added)
  })

  test('a phone that asks a thousand things at once gets a thousand answers', async () => {
    const asked = Array.from({ length: 1000 }, (_, index) => phone.ask(index % 2 ? 'term:list' : 'fs:dirs'))
    expect(await Promise.all(asked)).toHaveLength(1000)
  })

  test('a phone on a slow line holds up no terminal, and sees the present screen in the end', async () => {
    const { sessions } = await phone.ask<{ sessions: { sessionId: string }[] }>('term:list')
    const { sessionId } = sessions[0]!
    writeFileSync(join(app.home, 'lines'), 'a line of what a build prints\n'.repeat(30_000))
    phone.socket.pause()
    // the cloud gives up a phone that has read nothing for half a minute
    const command = 'for i in {1..10}; do cat lines; done; touch printed; echo the-$((40+2))-end\r'
    await main.evaluate((id, text) => window.kelvaron.shellStdin(id, text), sessionId, command)
    await waitFor(() => existsSync(join(app.home, 'printed')), 'the program to end')
    phone.socket.resume()
    await waitFor(() => phone.output(sessionId).includes('the-42-end'), 'the last line on the phone')
  })

  test('a page of a development server is seen on the phone, also after the line broke in the middle of it', async () => {
    const { sessions } = await phone.ask<{ sessions: { sessionId: string }[] }>('term:list')
    const big = 'x'.repeat(5_000_000)
    writeFileSync(
      join(app.home, 'serve.mjs'),
      `import { createServer } from 'node:http'
      const server = createServer((request, response) => response.end(request.url === '/big' ? 'x'.repeat(5e6) : 'hello'))
      server.listen(0, '127.0.0.1', () => console.log('vite  Local: http://localhost:' + server.address().port + '/'))`,
    )
    await phone.ask('term:input', { sessionId: sessions[0]!.sessionId, data: `'${process.execPath}' serve.mjs\r` })
    const { url, label } = await phone.hear(
      ({ type, online }) => type === 'preview:port' && online === true,
      'the port',
    )
    expect(label).toBe('api')
    const open = async (path: string) => (await fetch(new URL(path, String(url)))).text()
    expect(await open('/')).toBe('hello')

    const registrations = cloud.relay.registrations.length
    const isFirstPiece = ({ type }: { type: string }) => type === 'web:proxy:chunk'
    const broken = open('/big')
    await cloud.relay.waitForFrame(isFirstPiece)
    cloud.relay.disconnect()
    expect(await broken).toContain('电脑断开了')
    await waitFor(() => cloud.relay.registrations.length > registrations, 'the way back')
    expect((await open('/big')) === big).toBe(true)
  })

  test('other programs get in with the token only, whatever they call themselves', async () => {
    expect(app.log()).toMatch(/BRIDGE_PORT_IN_USE port=\d+ fallback=ephemeral/)
    const address = /listening on ws:\/\/(\S+)/.exec(app.output())?.[1]
    const ask = (path: string, body?: object, headers: Record<string, string> = {}) =>
      fetch(`http://${address}${path}`, { headers, ...(body && { method: 'POST', body: JSON.stringify(body) }) })
    const login = { Authorization: `Bearer ${endpointToken}` }
    const marker = join(app.home, 'got-in')

    expect(await (await ask('/')).json()).toEqual({ status: 'agent-bridge', online: true })
    expect((await fetch(`http://${address}/api/exec`, { method: 'OPTIONS' })).status).toBe(204)
    const strangers: Record<string, string>[] = [
      {},
      { Authorization: 'Bearer x' },
      { Authorization: endpointToken },
      { Origin: `http://${address}` },
    ]
    const routes = ['exec', 'chat', 'term/create', 'term/rename', 'term/exec', 'term/kill'].map(
      (name) => `/api/${name}`,
    )
    const { sessions } = await phone.ask<{ sessions: { sessionId: string }[] }>('term:list')
    const { sessionId } = sessions[0]!
    for (const headers of strangers) {
      const asked = routes.map((path) => ask(path, { command: `touch ${marker}`, sessionId, label: 'x' }, headers))
      const read = ['fs/dirs', 'term/list', `term/stream?sessionId=${sessionId}`].map((name) =>
        ask(`/api/${name}`, undefined, headers),
      )
      for (const answer of await Promise.all([...asked, ...read])) {
        expect([answer.status, await answer.json()]).toEqual([401, { ok: false, error: 'unauthorized' }])
      }
      const socket = new WebSocket(`ws://${address}`, { headers })
      await expect(new Promise((_, reject) => socket.once('error', reject))).rejects.toThrow('401')
    }
    expect(existsSync(marker)).toBe(false)
    expect(await phone.ask('term:list')).toEqual({ sessions })

    expect(await (await ask('/api/exec', { command: 'echo hi' }, login)).json()).toEqual({ ok: true, output: 'hi' })
  })

  test('a plan that the phone makes belongs to this desktop, until the phone deletes it', async () => {
    const { deviceId } = await cloud.relay.desktop()
    const address = `${cloud.url}/api/v1/planner/tasks`
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    const body = JSON.stringify({ id: 'sp_1', name: '晨检', trigger: { kind: 'daily', time: '09:00' } })
    await fetch(address, { method: 'POST', headers, body })
    const ownerInCloud = async () => (await (await fetch(address, { headers })).json()).plans[0]?.deviceId
    await waitFor(async () => (await ownerInCloud()) === deviceId, 'the desktop to claim the plan')
    await main.until(async () => (await window.kelvaron.planList()).plans[0]?.name === '晨检')
    await fetch(`${address}/sp_1`, { method: 'DELETE', headers })
    await main.until(async () => (await window.kelvaron.planList()).plans.length === 0)
  })

  test('another user is connected at once and keeps settings of their own', async () => {
    await main.evaluate(() => window.kelvaron.authLogout())
    // the next try would come a minute after this refusal
    await waitFor(() => app.log().includes('Reconnecting in 60s...'), 'the refusal without a login')

    const otherToken = cloud.loginToken('hong')
    secrets.push(otherToken)
    const body = { status: 'completed', token: otherToken, user: cloud.user('hong') }
    cloud.disturb('GET /api/v1/auth/poll', { status: 200, body })
    expect(await main.evaluate(() => window.kelvaron.authLogin())).toMatchObject({ user: { id: 'feishu:hong' } })
    await registered({ token: otherToken })

    await main.evaluate(() => window.kelvaron.setSetting('ui.theme', 'cyber'))
    await waitFor(async () => (await accountSettings(otherToken))['ui.theme'] === 'cyber', "the other user's copy")
    expect(await accountSettings(token)).toEqual({ 'ui.theme': 'paper' })
  })

  test('no token and no pairing code stands in a log or file', async () => {
    await app.quit()
    const files = readdirSync(app.dataFolder, { recursive: true, encoding: 'utf8' })
      .map((name) => join(app.dataFolder, name))
      .filter((file) => statSync(file).isFile())
    const written = [['the console', app.output()], ...files.map((file) => [file, readFileSync(file, 'latin1')])]
    const leaks = written.filter(([, text = '']) => secrets.some((secret) => text.includes(secret)))
    expect(leaks.map(([place]) => place)).toEqual([])
  })
})
