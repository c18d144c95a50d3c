/*
 * Checks that choices about day reports survive a cloud that is away, and that they reach it under
 * the right user. Each test has its own cloud and its own file for what waits; disturb cuts the
 * route off and the function it returns opens it again. After that flushPendingReportConfig has to
 * deliver what is left, and the file has to be gone.
 */
import { existsSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { ReportConfigPush } from './report-config.ts'

const ROUTE = 'PUT /api/v1/report/config'

let folder: string
let file: string
let cloud: LocalCloud
let user: string
let config: ReportConfigPush

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), 'report-config-'))
  file = join(folder, 'pending.json')
  cloud = await startLocalCloud()
  user = 'anna'
  // The token follows user, so a change of user changes the account in the cloud too.
  const access = { getCloudApiBase: () => cloud.url, getEffectiveToken: () => cloud.loginToken(user) }
  config = new ReportConfigPush({ file, access, getUserId: () => user })
})
afterEach(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true })
})

async function inCloud(): Promise<object> {
  const headers = { authorization: `Bearer ${cloud.loginToken(user)}` }
  const { secLabelResolved: _label, ...stored } = await (
    await fetch(`${cloud.url}/api/v1/report/config`, { headers })
  ).json()
  return stored
}

test('a choice made while the cloud is away waits for it, and for its user', async () => {
  const comeBack = cloud.disturb(ROUTE, 'refuse')
  await config.pushReportConfig({ enabled: false })
  await config.pushReportConfig({ autoTime: '18:30' })
  // The waiting choices lie over the cloud's older answer: enabled turns false, secLabelResolved
  // stays.
  expect(config.withWaiting({ enabled: true, secLabelResolved: true })).toEqual({
    enabled: false,
    autoTime: '18:30',
    secLabelResolved: true,
  })
  user = 'bert'
  await config.pushReportConfig({ enabled: true })
  comeBack()
  await config.flushPendingReportConfig()
  // Only bert's choice has gone out; anna's two still wait in the file until she is back.
  expect(await inCloud()).toEqual({ enabled: true })
  user = 'anna'
  await config.flushPendingReportConfig()
  expect(await inCloud()).toEqual({ enabled: false, autoTime: '18:30' })
  expect(existsSync(file)).toBe(false)
})

test('of quick choices the last one holds, also where only an earlier one arrives', async () => {
  const first = config.pushReportConfig({ autoTime: '08:00' })
  const second = config.pushReportConfig({ autoTime: '09:00' })
  await first
  const comeBack = cloud.disturb(ROUTE, 'refuse')
  const third = config.pushReportConfig({ autoTime: '10:00' })
  // The file holds 10:00 from the start of the third push, so the end of the second, with 09:00,
  // must not clear it.
  await Promise.all([second, third])
  comeBack()
  await config.flushPendingReportConfig()
  expect(await inCloud()).toEqual({ autoTime: '10:00' })
  expect(existsSync(file)).toBe(false)
})
