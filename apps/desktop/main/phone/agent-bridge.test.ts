import { once } from 'node:events'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { WebSocket } from 'ws'
import { Listeners } from '../kit/listeners.ts'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { type AgentInFront, NO_TERMINAL, type Terminals } from '../terminals/terminals.ts'
import { AgentBridge } from './agent-bridge.ts'
import { CommandShells } from './command-shells.ts'
import { OneCommands } from './one-command.ts'

const login = { Authorization: 'Bearer right' }

let environment: Record<string, string>
let output: Listeners<[sessionId: string, data: string]>
let shells: CommandShells
let commands: OneCommands
let bridge: AgentBridge
let lines: string[]
/** In the terminal `t1`. */
let inFront: AgentInFront
let asks: boolean
let port: number

beforeEach(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  const neighbour = createServer()
  await new Promise<void>((resolve) => neighbour.listen(0, '127.0.0.1', resolve))
  const taken = (neighbour.address() as AddressInfo).port
  environment = { KELVARON_AGENT_BRIDGE_TOKEN: 'right', KELVARON_AGENT_BRIDGE_PORT: String(taken) }
  output = new Listeners('output')
  shells = new CommandShells(process.env)
  commands = new OneCommands(process.env)
  lines = []
  const terminals: Partial<Terminals> = {
    sseSubscribers: output,
    terminal: (sessionId) => {
      return sessionId === 't1' ? { ...NO_TERMINAL, kind: 'local', agentInFront: () => inFront } : NO_TERMINAL
    },
    shellStreamRunCommand: () => true,
    shellStreamList: () => [],
    shellStreamRename: () => false,
  }
  bridge = new AgentBridge({
    ...{ shells, commands, terminals: terminals as Terminals },
    queue: { taskQueueRunCommand: async () => ({ ok: false }), taskQueueMarkMachineSession: () => {} },
    sensing: { agent: () => agentReading({ hasPrompt: asks }) },
    window: () => undefined,
    readEnv: ([key = '']) => environment[key],
    lifecycleLog: (line) => lines.push(line),
  })
  port = (await bridge.start()) ?? 0
  neighbour.close()
  expect(lines).toEqual([`BRIDGE_PORT_IN_USE port=${taken} fallback=ephemeral`])
})
afterEach(() => {
  bridge.dispose()
  commands.dispose()
  shells.dispose()
  vi.restoreAllMocks()
})

async function ask(path: string, body?: string | object, headers: Record<string, string> = login) {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  const request = body === undefined ? { headers } : { headers, method: 'POST', body: text }
  const answer = await fetch(`http://127.0.0.1:${port}/api/${path}`, request)
  return { status: answer.status, body: await answer.json() }
}

test.each<[path: string, body: string | object | undefined, status: number, answer: object]>([
  ['exec', { command: 'echo hi; echo there >&2' }, 200, { ok: true, output: 'hi\n\nthere' }],
  ['exec', { command: 'true' }, 200, { ok: true, output: '(no output)' }],
  ['exec', { command: 'echo so; exit 3' }, 200, { ok: false, output: 'so', error: '命令失败（退出码 3）' }],
  ['exec', {}, 200, { ok: false, output: '', error: '未提供命令' }],
  ['exec', '{"command":', 500, { ok: false, error: expect.stringContaining('JSON') }],
  ['chat', { prompt: 'hi' }, 200, { ok: false, error: '对话功能已下线，请在电脑端操作' }],
  ['fs/dirs?path=/no/such', undefined, 404, { error: 'path not found' }],
  ['fs/dirs?path=/a/../b', undefined, 400, { error: 'invalid path' }],
  ['term/list', undefined, 200, { sessions: [] }],
  ['term/stream', undefined, 400, { error: 'sessionId required' }],
  ['term/rename', { sessionId: 'x', label: '' }, 404, { ok: false }],
  ['term/kill', { sessionId: 'x' }, 200, { ok: true }],
  ['term/kill', 'null', 500, { error: '请求内容应为 JSON 对象' }],
  ['term/create', { cwd: '/no/such' }, 500, { error: '目录不存在：/no/such' }],
  ['constructor', undefined, 200, { status: 'agent-bridge', online: true }],
])('%s %j is answered with %i', async (path, body, status, answer) => {
  expect(await ask(path, body)).toEqual({ status, body: answer })
})

test('without a configured token nobody gets in, not even with an empty one', async () => {
  delete environment.KELVARON_AGENT_BRIDGE_TOKEN
  for (const Authorization of ['', 'Bearer', 'Bearer ', 'Bearer undefined']) {
    expect(await ask('exec', { command: 'true' }, { Authorization })).toMatchObject({ status: 401 })
  }
})

test('a command that prints without end is ended, with all that it started', async () => {
  const { body } = await ask('exec', { command: 'sleep 600 & echo $!; yes' })
  expect(body).toMatchObject({ ok: false, error: '命令输出超过 10 MB，已结束' })
  const pid = Number(body.output.slice(0, body.output.indexOf('\n')))
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow('ESRCH'))
})

test.each<[AgentInFront, boolean, boolean]>([
  ['no', false, true],
  ['claude', false, false],
  // Windows names no program
  ['unknown', false, true],
  ['unknown', true, false],
])('a line for a shell answers no agent: %s in front, which asks: %s', async (agent, isAsking, ok) => {
  inFront = agent
  asks = isAsking
  expect(await ask('term/exec', { sessionId: 't1', command: 'git push' })).toMatchObject({ status: 200, body: { ok } })
})

test('a shell that was made keeps its folder between commands', async () => {
  const { body: shell } = await ask('term/create', { cwd: tmpdir(), nickname: '工具' })
  expect(shell).toEqual({ sessionId: expect.stringMatching(/^sh_/), cwd: tmpdir(), label: '工具' })
  const run = (command: string) => ask('term/exec', { sessionId: shell.sessionId, command })
  await run('cd /')
  expect(await run('pwd')).toEqual({ status: 200, body: { ok: true, sessionId: shell.sessionId, output: '/' } })
})

test('a terminal is followed as events, until the reader leaves', async () => {
  const leaving = new AbortController()
  const address = `http://127.0.0.1:${port}/api/term/stream?sessionId=t1`
  const answer = await fetch(address, { headers: login, signal: leaving.signal })
  expect(answer.headers.get('content-type')).toBe('text/event-stream')
  output.emit('t2', 'not this one')
  output.emit('t1', 'line\r\n"two"')
  let heard = ''
  const reader = answer.body!.pipeThrough(new TextDecoderStream()).getReader()
  while (!heard.includes('two')) heard += (await reader.read()).value
  expect(heard).toBe(':ok\n\ndata: "line\\r\\n\\"two\\""\n\n')
  leaving.abort()
})

test('commands also run over a WebSocket, in a shell that comes back when it has ended', async () => {
  const socket = new WebSocket(`ws://127.0.0.1:${port}`, { headers: login })
  await once(socket, 'open')
  const heard: object[] = []
  socket.on('message', (data) => heard.push(JSON.parse(String(data))))
  for (const message of ['nonsense', '{"type":"exec"}', '{"type":"chat","prompt":"hi"}']) socket.send(message)
  await vi.waitFor(() => expect(heard).toHaveLength(2))
  for (const command of ['exit', 'echo back']) {
    heard.length = 0
    socket.send(JSON.stringify({ type: 'exec', command }))
    await vi.waitFor(() => expect(heard).toMatchObject([{ type: 'status' }, { type: 'exec_result', success: true }]))
  }
  expect(heard.at(-1)).toMatchObject({ output: 'back' })
  socket.close()
})
