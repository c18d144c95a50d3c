import { createHash } from 'node:crypto'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type AppVersionRecord, appVersionRecord, read } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { Installers, installerName } from './installers.ts'

const PACKAGE = Buffer.alloc(300_000, 'installer')
const sha256 = createHash('sha256').update(PACKAGE).digest('hex')

let folder: string
let host: MemoryHost
let base: string
let server: Server
let stranger: Server
let installers: Installers
let answer: (request: IncomingMessage, response: ServerResponse) => void
const tokens: string[] = []
const requestQuit = vi.fn()

const listen = async (given: Server) => {
  await new Promise<void>((resolve) => given.listen(0, '127.0.0.1', resolve))
  return `http://127.0.0.1:${(given.address() as AddressInfo).port}`
}
const whole: typeof answer = (_, response) => response.end(PACKAGE)

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'installers-'))
  tokens.length = 0
  requestQuit.mockClear()
  answer = whole
  const hear = (request: IncomingMessage, name: string) => tokens.push(`${name} ${request.headers.authorization}`)
  server = createServer((request, response) => {
    hear(request, 'cloud')
    answer(request, response)
  })
  stranger = createServer((request, response) => {
    hear(request, 'stranger')
    response.end(PACKAGE)
  })
  base = await listen(server)
  host = new MemoryHost()
  const access = { getCloudApiBase: () => base, getEffectiveToken: () => 'secret' }
  installers = new Installers({ access, host, folder, requestQuit })
})
afterEach(() => {
  installers.dispose()
  server.closeAllConnections()
  server.close()
  stranger.close()
  rmSync(folder, { recursive: true, force: true })
})

const version = (fields: Partial<AppVersionRecord> = {}): AppVersionRecord =>
  read(appVersionRecord, { id: 'v1', version: '1.2.0', fileName: 'a.exe', fileSize: 300_000, sha256, ...fields })!

test('fetches an installer, and starts that one only', async () => {
  writeFileSync(join(folder, 'old.exe'), 'old')
  const progress: number[] = []
  const path = join(folder, 'a.exe')
  expect(
    await installers.downloadUpdate(version({ sha256: sha256.toUpperCase() }), (pct) => progress.push(pct)),
  ).toEqual({ ok: true, path })
  expect(readFileSync(path).equals(PACKAGE)).toBe(true)
  expect(readdirSync(folder)).toEqual(['a.exe'])
  expect(progress.at(-1)).toBe(100)
  expect(Math.max(...progress.slice(0, -1))).toBeLessThan(100)

  writeFileSync(join(folder, 'other.exe'), PACKAGE)
  for (const other of [join(folder, 'other.exe'), '/bin/sh', '']) {
    expect(await installers.installUpdate(other)).toMatchObject({ ok: false, error: '安装包不存在' })
  }
  expect(host.openedPaths).toEqual([])

  vi.spyOn(host, 'openPath').mockResolvedValueOnce('没有权限')
  expect(await installers.installUpdate(path)).toEqual({ ok: false, error: '没有权限' })
  expect(await installers.installUpdate(path)).toEqual({ ok: true })
  await vi.waitFor(() => expect(requestQuit).toHaveBeenCalledOnce())
  expect(host.openedPaths).toEqual([path])
})

test.each<[string, typeof answer, Partial<AppVersionRecord>, RegExp]>([
  [
    'breaks off',
    (_, response) => {
      response.writeHead(200, { 'content-length': PACKAGE.length })
      response.write(PACKAGE.subarray(0, 200_000), () => response.destroy())
    },
    {},
    /^下载中断/,
  ],
  [
    'never ends',
    (_, response) => {
      const timer = setInterval(() => response.write(PACKAGE), 1)
      response.on('close', () => clearInterval(timer))
    },
    {},
    /不符/,
  ],
  ['is another file', (_, response) => response.end(Buffer.alloc(300_000, 'x')), {}, /未通过校验/],
  ['has no digest', whole, { sha256: '' }, /缺少校验码/],
  ['is refused', (_, response) => response.writeHead(503).end('later'), {}, /^下载失败（HTTP 503），请稍后重试$/],
  ['lies on another server', whole, { downloadUrl: '@127.0.0.1:1/a.exe' }, /不是云服务的地址/],
  ['has an address of its own', whole, { downloadUrl: 'http://127.0.0.1:1/a.exe' }, /不是云服务的地址/],
])('leaves nothing to start when the download %s', async (_, given, fields, error) => {
  const earlier = await installers.downloadUpdate(version(), () => {})
  answer = given
  const outcome = await installers.downloadUpdate(version(fields), () => {})
  expect(outcome).toEqual({ ok: false, error: expect.stringMatching(error) })
  expect(await installers.installUpdate(earlier.path ?? '')).toMatchObject({ ok: false, isGone: true })
  expect(host.openedPaths).toEqual([])
  expect(readdirSync(folder)).toEqual([])
})

test('a server may close the connection before the disk has caught up', async () => {
  const large = Buffer.alloc(5_000_000, 'installer')
  answer = (_, response) => response.writeHead(200, { connection: 'close', 'content-length': large.length }).end(large)
  const record = version({ fileSize: large.length, sha256: createHash('sha256').update(large).digest('hex') })
  for (let turn = 0; turn < 10; turn++) {
    expect(await installers.downloadUpdate(record, () => {})).toMatchObject({ ok: true })
  }
})

test('a download that stands still ends after a minute', async () => {
  const begun = new Promise<void>((resolve) => {
    answer = (_, response) => {
      response.write(PACKAGE.subarray(0, 1000))
      resolve()
    }
  })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const outcome = installers.downloadUpdate(version(), () => {})
    await begun
    vi.advanceTimersByTime(61_000)
    expect(await outcome).toEqual({ ok: false, error: '一分钟没有收到数据，请检查网络后重试' })
    expect(readdirSync(folder)).toEqual([])
  } finally {
    vi.useRealTimers()
  }
})

test('shows the login to nobody but the cloud, also when that sends the download elsewhere', async () => {
  const elsewhere = await listen(stranger)
  answer = (_, response) => response.writeHead(302, { location: `${elsewhere}/a.exe` }).end()
  expect(await installers.downloadUpdate(version(), () => {})).toMatchObject({ ok: true })
  expect(tokens).toEqual(['cloud Bearer secret', 'stranger undefined'])
})

test('does not start an installer that was changed after its download', async () => {
  const { path = '' } = await installers.downloadUpdate(version(), () => {})
  writeFileSync(path, 'something else')
  expect(await installers.installUpdate(path)).toMatchObject({ ok: false, isGone: true })
  expect([host.openedPaths, existsSync(path)]).toEqual([[], false])
})

test('a second download ends the first', async () => {
  const first = new Promise<void>((resolve) => {
    answer = (_, response) => {
      response.write(PACKAGE.subarray(0, 1000))
      resolve()
    }
  })
  const stuck = installers.downloadUpdate(version(), () => {})
  await first
  answer = whole
  const later = await installers.downloadUpdate(version({ version: '1.3.0' }), () => {})
  expect([(await stuck).ok, later.ok]).toEqual([false, true])
  expect(await installers.installUpdate(later.path ?? '')).toEqual({ ok: true })
})

test.each([
  ['..\\..\\x.exe', 'x.exe'],
  ['/etc/x.exe', 'x.exe'],
  ['..', 'update-1.2.0.exe'],
  ['', 'update-1.2.0.exe'],
  ['a.exe:hidden.exe', 'a.exe-hidden.exe'],
])('the file %j gets the name %s', (fileName, name) => {
  expect(installerName({ fileName, version: '1.2.0' })).toBe(name)
})

test('removes installers of the day before, and what a crash has left of a download', async () => {
  const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000)
  mkdirSync(join(folder, 'sub.exe'))
  for (const [name, hours] of [
    ['a.exe', 48],
    ['b.exe', 1],
    ['c.apk', 48],
    ['d.EXE.pelora-part', 48],
  ] as const) {
    writeFileSync(join(folder, name), '')
    utimesSync(join(folder, name), hoursAgo(hours), hoursAgo(hours))
  }
  await installers.cleanupUpdateCache()
  expect(readdirSync(folder).sort()).toEqual(['b.exe', 'c.apk', 'sub.exe'])
})
