/*
 * Runs ReportApi against a local cloud that is reached over HTTP, so requests, answers and faults
 * take the same way as in use. Each test starts a new cloud; token and user are plain variables
 * which the client reads through closures, and so a test can log out or change the user between
 * two steps. Records are put in with a bare fetch, then read, made into reports and deleted
 * through the client. Faults set with disturb show what a caller gets when the cloud refuses or
 * answers with something else.
 */
import { type Fault, type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { dayKeyOf } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { ReportApi } from './report-api.ts'

let cloud: LocalCloud
let token: string
let user: string
let api: ReportApi

beforeEach(async () => {
  for (const method of ['log', 'warn'] as const) vi.spyOn(console, method).mockImplementation(() => {})
  cloud = await startLocalCloud()
  token = cloud.loginToken()
  user = 'anna'
  api = new ReportApi({
    access: { getCloudApiBase: () => cloud.url, getEffectiveToken: () => token },
    getUserId: () => user,
    getDeviceId: () => 'desktop-here',
    enrich: async (records) => records,
  })
})
afterEach(async () => {
  await cloud.close()
  vi.restoreAllMocks()
})

/**
 * Written with a capital and a slash at the end, so that the folder filters below have something
 * to overlook.
 */
const shop = { cwd: '/code/Shop/', cliCmd: 'claude' }

/**
 * Uploads one session with a single round. What is in more comes last and replaces the defaults,
 * as startedAt: 0 does below.
 */
async function record(sessionId: string, more: object = {}): Promise<void> {
  const times = { startedAt: Date.now(), endedAt: Date.now(), activeMs: 60_000 }
  const texts = { project: 'Shop', label: '', summary: '' }
  const rounds = [{ roundId: `${sessionId}:1`, at: Date.now(), summary: '', detail: '' }]
  await fetch(`${cloud.url}/api/v1/report/records?deviceId=desktop-here`, {
    method: 'POST',
    headers: { authorization: `Bearer ${token}`, 'content-type': 'application/json' },
    body: JSON.stringify({ sessionId, ...shop, ...times, ...texts, tasks: [], rounds, ...more }),
  })
}

test('a day of work is counted, made into reports and deleted again', async () => {
  const today = dayKeyOf(Date.now())
  expect(await api.generateDayDocsNow()).toEqual({ ok: false, error: '今天还没有编程记录' })
  await record('tsh_a')
  // Without a start the end decides the day, so this one counts for today as well.
  await record('tsh_b', { startedAt: 0 })
  await record('tsh_c', { cliCmd: 'codex' })

  expect(await api.listRoundCountsByDay(90)).toEqual({ [today]: 3 })
  expect(await api.listRoundCountsByDay(90, { cwd: '\\code\\shop' })).toEqual({ [today]: 3 })
  expect(await api.listRoundCountsByDay(90, { cwd: '/code/shop', cliCmd: 'claude' })).toEqual({ [today]: 2 })
  // Empty, not null: the cloud has answered, there just is no report yet.
  expect(await api.listReportDays(shop.cwd, shop.cliCmd)).toEqual([])

  // Two reports from three sessions: tsh_a and tsh_b share folder and command, tsh_c ran codex.
  expect(await api.generateDayDocsNow()).toEqual({ ok: true, count: 2 })
  const days = await api.listReportDays(shop.cwd, shop.cliCmd)
  expect(days).toMatchObject([{ date: today, sessionCount: 2, roundCount: 2 }])
  expect(await api.requestDayHtml(shop.cwd, shop.cliCmd, today)).toMatchObject({ ok: true, project: 'Shop' })
  expect(await api.deleteReportDays(days!.map(({ id }) => id))).toEqual({ ok: true, deleted: 1, failed: 0 })
  expect(await api.deleteReportProject(shop.cwd, 'codex')).toMatchObject({ ok: true, recordsDeleted: 1 })
  expect(await api.listReportProjects()).toMatchObject([{ ...shop, sessionCount: 2 }])
})

test('what one user has asked for isn’t shown to the next', async () => {
  await record('tsh_a')
  // Not awaited on purpose: both calls take down the user id before they first wait, so they
  // belong to anna although bert is there when the answers arrive.
  const asked = [api.listReportRecordsRange(1), api.requestDayHtml(shop.cwd, shop.cliCmd, dayKeyOf(Date.now()))]
  user = 'bert'
  expect(await Promise.all(asked)).toEqual([null, { ok: false, error: '登录的账号已更换，请重新操作' }])
})

const day = 'POST /api/v1/report/day-html'
// With a failed status message wins over error, in a refusal with status 200 it is the other way
// round; the x marks the text that must not be shown.
test.each<[name: string, Fault, error: string]>([
  ['a reason in a failure', { status: 500, body: { message: '磁盘已满', error: 'x' } }, '磁盘已满'],
  [
    'a refusal that looks like success',
    { status: 200, body: { ok: false, error: '没有记录', message: 'x' } },
    '没有记录',
  ],
  ['a failure without a word', { status: 502, body: 'Bad Gateway' }, 'HTTP 502'],
  ['an older cloud', 404, '云服务还不支持日报页面，请联系它的管理员升级。'],
  ['a page without content', { status: 200, body: { ok: true } }, '云服务还不支持日报页面，请联系它的管理员升级。'],
  ['no connection', 'refuse', '网络连接失败（ECONNRESET）'],
])('%s is told in the user’s words', async (_name, fault, error) => {
  cloud.disturb(day, fault)
  expect(await api.requestDayHtml(shop.cwd, shop.cliCmd, '2026-01-31')).toMatchObject({ ok: false, error })
})

test('a cloud that is away is never taken for an empty one', async () => {
  await record('tsh_a')
  const lists = [
    ['GET /api/v1/report/records', () => api.listReportRecordsRange(14)],
    ['GET /api/v1/report/records', () => api.listRoundCountsByDay(14)],
    ['GET /api/v1/report/projects', () => api.listReportProjects()],
    ['GET /api/v1/report/days', () => api.listReportDays(shop.cwd, shop.cliCmd)],
    ['GET /api/v1/report/config', () => api.fetchReportConfig()],
  ] as const
  for (const [route, ask] of lists) {
    // The page with status 200 fails in JSON.parse, not by its status.
    for (const fault of ['refuse', 500, { status: 200, body: '<html>请先登录网络</html>' }] as const) {
      const end = cloud.disturb(route, fault)
      expect(await ask(), `${route} ${JSON.stringify(fault)}`).toBeNull()
      end()
    }
    // With the fault lifted the same call has to answer, or the null above would prove nothing.
    expect(await ask()).not.toBeNull()
  }

  token = ''
  // Counted before the calls without a token; the same number at the end shows that none of them
  // sent a request.
  const asked = cloud.requests.length
  for (const [, ask] of lists) expect(await ask()).toBeNull()
  expect(await api.generateDayDocsNow()).toEqual({ ok: false, error: '未登录云端账号' })
  expect(await api.resolveReportSecLabel()).toEqual({ resolved: false, needLogin: true, reason: '未登录' })
  expect(cloud.requests).toHaveLength(asked)
})
