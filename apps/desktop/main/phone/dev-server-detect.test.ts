import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type Server } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freePort } from '../../test/support/free-port.ts'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { readBanner, readPages } from './dev-server-banner.ts'
import { DevServerDetect } from './dev-server-detect.ts'

let folder: string
let file: string
let detect: DevServerDetect
let told: string[]
let servers: Server[]
/** What stands in each agent's terminal, and the ports that its programs listen on. */
let agents: Record<string, { screen: string; serves: number[] }>

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'ports-'))
  file = join(folder, 'preview-ports.json')
  servers = []
  agents = {}
  detect = open()
})
afterEach(() => {
  detect.dispose()
  for (const server of servers) server.close()
  rmSync(folder, { recursive: true, force: true })
})

function open(): DevServerDetect {
  const terminal = (id: string) => {
    const agent = agents[id]
    return agent
      ? { ...NO_TERMINAL, kind: 'cli' as const, servesPort: async (port: number) => agent.serves.includes(port) }
      : NO_TERMINAL
  }
  const agent = (id: string) => agentReading({ tail: () => agents[id]?.screen ?? '' })
  const opened = new DevServerDetect(file, { terminal }, { agent })
  told = []
  opened.changed.add(({ port, label, online }, gone) => told.push(`${port} ${label} ${online}${gone ? ' gone' : ''}`))
  return opened
}

async function serve(host = '127.0.0.1'): Promise<number> {
  const server = createServer((socket) => socket.destroy())
  servers.push(server)
  const port = await freePort()
  await new Promise<void>((resolve) => server.listen(port, host, resolve))
  return port
}

async function stopServers(): Promise<void> {
  for (const server of servers.splice(0)) await new Promise((resolve) => server.close(resolve))
}

test.each([
  ['  \x1b[32m➜\x1b[39m  \x1b[1mLocal\x1b[22m:   \x1b[36mhttp://localhost:\x1b[1m5173\x1b[22m/\x1b[39m', [5173]],
  ['LOCAL: HTTPS://[::1]:3000\n', [3000]],
  ['App running at 0.0.0.0:8080\nProject is running at http://127.0.0.1:9000/', [8080, 9000]],
  ['┃ Local    http://localhost:4321/\n┃ Network  use --host to expose', [4321]],
  [' * Running on http://127.0.0.1:5000\nPress CTRL+C to quit', [5000]],
  ['Available on:\n  http://127.0.0.1:8080\n  http://192.168.1.5:8080', [8080]],
  ['Serving HTTP on 0.0.0.0 port 8000 (http://0.0.0.0:8000/) ...', [8000]],
  ['Network: http://192.168.1.5:5173/', []],
  ['Local: http://localhost:7/ Local: http://localhost:70000/ Local: http://localhost:123456/', []],
  ['Local: http://localhost:517', []],
  ['see http://localhost:5173/', []],
])('%j names the ports %j', (output, ports) => expect(readBanner(output).ports).toEqual(ports))

test('a banner counts when something listens, however it was cut', async () => {
  const port = await serve('::1')
  const banner = `VITE v8 ready\r\n  Local:   http://localhost:\x1b[1m${port}\x1b[22m/\r\n`
  const cut = banner.indexOf('\x1b[1m') + 3
  expect(await detect.feedTerminalOutput('a', banner.slice(0, cut))).toEqual([])
  expect(detect.isPortAllowed(port)).toBe(false)
  expect(await detect.feedTerminalOutput('a', banner.slice(cut))).toMatchObject([
    { port, label: 'vite', source: 'auto' },
  ])
  expect(detect.isPortAllowed(port)).toBe(true)

  await stopServers()
  const silent = `Local: http://localhost:${port}/\n`
  expect(await open().feedTerminalOutput('a', silent)).toEqual([])
})

test.each([
  ['The dev server runs at http://localhost:5173.', [5173]],
  ['已启动（http://127.0.0.1:3000/），或 localhost:8080 ', [3000, 8080]],
  ['postgres://me@localhost:5432/shop, Debugger listening on ws://127.0.0.1:9229/1', []],
])('an agent that says %j names the pages %j', (said, ports) => expect(readPages(said)).toEqual(ports))

test('what an agent names counts once a program from its own terminal listens there', async () => {
  const [own, foreign] = [await serve(), await serve()]
  const screen = `Running at http://localhost:${own}/, beside http://localhost:${foreign}/ \n`
  agents = { a: { screen, serves: [] }, b: { screen: '', serves: [foreign] } }
  detect.noteOutput('a', screen)
  // it needs a moment to start, and its agent says nothing more
  await new Promise((resolve) => setTimeout(resolve, 500))
  agents.a!.serves.push(own)
  await vi.waitFor(() => expect(told).toEqual([`${own} dev server true`]), 5000)
  expect(detect.isPortAllowed(foreign)).toBe(false)
})

test('a server that was started again elsewhere outlives its first terminal', async () => {
  const port = await serve()
  const banner = `Local: http://localhost:${port}/\n`
  await detect.feedTerminalOutput('a', banner)
  expect(await detect.feedTerminalOutput('b', banner)).toMatchObject([{ sessionId: 'b' }])
  await stopServers()
  await detect.onTerminalSessionEnded('a')
  await detect.onTerminalSessionEnded('b')
  expect(told).toEqual([`${port} dev server true`, `${port} dev server true`, `${port} dev server false gone`])
  expect(detect.isPortAllowed(port)).toBe(true)
})

test('a port that the user adds is kept, and only such a one can be removed', async () => {
  const [own, found] = [await serve(), await serve()]
  await detect.feedTerminalOutput('a', `Local: http://localhost:${found}/\n`)
  expect(await detect.addManualPort(own)).toEqual({ ok: true, listening: true })
  expect(detect.removeManualPort(found)).toMatchObject({ ok: false, error: expect.stringContaining('自动发现') })
  detect.dispose()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toMatchObject([{ port: own, source: 'manual' }])

  detect = open()
  await detect.initDevServerDetect()
  expect(told).toEqual([`${own} 手动添加 true`])
  expect(detect.removeManualPort(own)).toEqual({ ok: true })
  expect(detect.removeManualPort(own)).toEqual({ ok: true })
  expect(detect.isPortAllowed(own)).toBe(false)
})

test('ports of this application itself, silent ones and nonsense are never listed', async () => {
  const port = await serve()
  detect.addInternalPortToBlocklist(port)
  expect(await detect.feedTerminalOutput('a', `Local: http://localhost:${port}/\n`)).toEqual([])
  expect(await detect.addManualPort(port)).toMatchObject({ ok: false, error: expect.stringContaining('内部端口') })
  expect(await detect.addManualPort(17_001)).toMatchObject({ ok: false, error: expect.stringContaining('内部端口') })
  await stopServers()
  expect(await detect.addManualPort(port + 1)).toMatchObject({ ok: false, listening: false })
  for (const nonsense of [0, -1, 1.5, 65_536, Number.NaN]) {
    expect(await detect.addManualPort(nonsense)).toMatchObject({ error: '端口号不合法' })
  }
  expect(told).toEqual([])
})
