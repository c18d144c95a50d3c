import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import type { TerminalSessionStats } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { ReportApi } from './report-api.ts'
import { reportHandlers } from './report-handlers.ts'
import { ReportPages } from './report-html.ts'

let folder: string
let cloud: LocalCloud
let opened: string[]
let handlers: ReturnType<typeof reportHandlers>
let sendMissing: () => Promise<void>
const page = {} as HostWindow
/** The cloud knows it without its key. */
const COMMAND = 'ANTHROPIC_API_KEY=geheim1 claude'

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  folder = mkdtempSync(join(tmpdir(), 'report-handlers-'))
  cloud = await startLocalCloud()
  opened = []
  sendMissing = async () => {}
  const host = {
    openPath: async (path: string) => {
      opened.push(path)
      return ''
    },
    openExternal: async (url: string) => void opened.push(url),
  }
  const access = { getCloudApiBase: () => cloud.url, getEffectiveToken: () => cloud.loginToken() }
  const stats = { cwd: '/code/shop', meta: { cmd: COMMAND } } as TerminalSessionStats
  handlers = reportHandlers({
    api: new ReportApi({
      access,
      getUserId: () => 'anna',
      getDeviceId: () => 'desktop-here',
      enrich: async (records) => records,
    }),
    pages: new ReportPages({ folder, host, fileOfAttachment: () => undefined, getUserId: () => 'anna' }),
    host,
    terminals: { shellStreamGetStats: (id) => (id === 'tsh_a' ? stats : null) },
    queue: { taskQueuePeek: () => null },
    sendMissing: () => sendMissing(),
    hasOwnWork: () => true,
    pushLiveSessionRecord: async (id) => id,
    withWaiting: (config) => config,
    roundsTodayFor: () => 0,
  })
})
afterEach(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

test.each([
  ['https://team.feishu.cn/docx/1', true],
  ['https://larksuite.com/docx/1', true],
  ['http://team.feishu.cn/docx/1', false],
  ['https://evilfeishu.cn/', false],
  ['https://feishu.cn.evil.com/', false],
  ['https://feishu.cn@evil.com/', false],
  ['file:///usr/bin/xterm', false],
])('of links, only those to documents open: %s', async (link, isOpened) => {
  expect(await handlers.reportOpenLink(link, page)).toMatchObject({ ok: isOpened })
  expect(opened).toEqual(isOpened ? [link] : [])
})

test.each([
  ['https://docs/1', true],
  ['file:///usr/bin/xterm', false],
  ['ms-msdt:/id', false],
])('the cloud can have %s opened: %s', async (url, isOpened) => {
  cloud.disturb('POST /api/v1/report/session-doc', { status: 200, body: { ok: true, url } })
  expect(await handlers.reportSessionDoc('tsh_a', undefined, page)).toMatchObject({ ok: isOpened })
  expect(opened).toEqual(isOpened ? [url] : [])
})

test('a day opens also while the cloud is away, and says so', async () => {
  const day = { cwd: ' /code/shop ', cliCmd: COMMAND, date: '2026-03-09' }
  cloud.disturb('POST /api/v1/report/session-doc', {
    status: 200,
    body: { ok: true, html: '<p>a day', date: day.date },
  })
  expect(await handlers.reportOpenDay({ ...day, date: '2026/03/09' }, page)).toEqual({
    ok: false,
    error: '缺少或非法的日期',
  })
  expect(await handlers.reportOpenDay({ ...day, cwd: ' ' }, page)).toEqual({ ok: false, error: '缺少项目目录' })

  const { filePath } = await handlers.reportSessionDoc('tsh_a', { open: false }, page)
  expect(opened).toEqual([])
  cloud.disturb('POST /api/v1/report/day-html', 502)
  const warning = '云端生成失败（fault 502），已打开本机上次保存的版本'
  expect(await handlers.reportOpenDay(day, page)).toEqual({ ok: true, filePath, cached: true, warning })
  expect(opened).toEqual([filePath])
  expect(await handlers.reportOpenDay({ ...day, cwd: '/other' }, page)).toEqual({ ok: false, error: 'fault 502' })
  expect(await handlers.reportSessionDoc('tsh_gone', undefined, page)).toMatchObject({ ok: false })
})

test('a report is made also where the cloud takes for ever to take what it has missed', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  sendMissing = () => new Promise(() => {})
  const answer = handlers.reportGenerateNow(undefined, page)
  await vi.advanceTimersByTimeAsync(60_000)
  vi.useRealTimers()
  expect(await answer).toEqual({ ok: false, error: '今天还没有编程记录' })
})
