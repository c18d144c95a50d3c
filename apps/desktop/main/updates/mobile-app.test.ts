import { mkdtempSync, readFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { mobileAppHandlers } from './mobile-app.ts'

let server: Server
let base: string
let published: object
const tokens: (string | undefined)[] = []

beforeEach(async () => {
  published = {}
  tokens.length = 0
  server = createServer((request, response) => {
    tokens.push(request.headers.authorization)
    if (request.url?.includes('latest')) response.end(JSON.stringify(published))
    else if (request.url?.includes('gone')) response.writeHead(410).end()
    else if (request.url?.includes('hotel')) response.setHeader('content-type', 'text/html').end('<h1>Welcome')
    else response.end('package')
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  base = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
})
afterEach(() => {
  server.close()
})

function open(cloudBase = base) {
  const host = new MemoryHost()
  const window = host.createWindow({ title: '', width: 9, height: 9, show: true })
  const access = { getCloudApiBase: () => cloudBase, getEffectiveToken: () => 'secret' }
  return { host, window, handlers: mobileAppHandlers({ access, host }) }
}

test('tells the newest package with a code to scan', async () => {
  const { handlers, window } = open()
  expect(await handlers.appMobileLatest(window)).toEqual({ ok: false, error: '云端还没有发布移动端版本' })
  published = { id: 'v 1', version: '2.0.1', fileSize: 7 }
  const latest = await handlers.appMobileLatest(window)
  expect(latest).toMatchObject({ ok: true, version: '2.0.1', url: `${base}/api/v1/app-versions/v%201/download` })
  expect(latest.qr).toMatch(/^data:image\/png;base64,/)
})

test('saves the package where the user says, and shows the login only to the cloud', async () => {
  const { host, handlers, window } = open()
  const path = join(mkdtempSync(join(tmpdir(), 'pelora-apk-')), 'new', 'app.apk')
  host.dialogAnswers.push(path)
  expect(await handlers.appMobileDownload({ url: `${base}/app.apk`, fileSize: 7 }, window)).toEqual({ ok: true, path })
  expect([readFileSync(path, 'utf8'), host.openedPaths]).toEqual(['package', [path]])
  expect(window.sent.at(-1)).toMatchObject({ event: 'onAppMobileDlProgress', value: { pct: 100 } })

  const stranger = open('http://127.0.0.1:1')
  await stranger.handlers.appMobileDownload({ url: `${base}/app.apk`, path }, stranger.window)
  expect(tokens).toEqual(['Bearer secret', undefined])
})

test.each([
  [{ url: 'ftp://x/app.apk' }, { ok: false, error: '缺少下载链接' }],
  [{ url: 'HERE/app.apk' }, { ok: false, canceled: true }],
  [
    { url: 'HERE/gone.apk', path: '/tmp/pelora-never.apk' },
    { ok: false, error: '下载失败（HTTP 410），请稍后重试' },
  ],
  [
    { url: 'HERE/hotel.apk', path: '/tmp/pelora-never.apk' },
    { ok: false, error: '收到的不是安装包，网络可能要先在浏览器里登录' },
  ],
  [
    { url: 'HERE/half.apk', path: '/tmp/pelora-never.apk', fileSize: 14 },
    { ok: false, error: '安装包没有下载完整，请重新下载' },
  ],
])('%o answers %o', async (request, answer) => {
  const { handlers, window } = open()
  const url = request.url.replace('HERE', base)
  expect(await handlers.appMobileDownload({ ...request, url }, window)).toEqual(answer)
})
