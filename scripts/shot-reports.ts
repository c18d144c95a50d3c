import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { demoReports } from '../apps/desktop/renderer/src/app/demo-reports.ts'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import type { RunningApp } from '../apps/desktop/test/support/launch-app.ts'
import { sendReports } from './send-reports.ts'

const REPORTED_DAYS = 30
const DAY_MS = 24 * 60 * 60_000

/** The statistics with nothing, after one day and after a year, and the dialogs that belong to them. */
export async function shootReports(
  app: RunningApp,
  main: AppWindow,
  shoot: (name: string) => Promise<void>,
): Promise<void> {
  const { deviceId } = await main.evaluate(() => window.kelvaron.deviceGetInfo())
  const record = async (count: number, days: number) => {
    await sendReports(app.cloud, deviceId, demoReports(count, days, app.home))
    await main.click('[aria-label="刷新统计数据"]')
    await main.until(() => document.querySelector('.notice')?.textContent?.includes('统计已刷新') === true)
  }
  await main.click('[data-view="report"]')
  await main.until(() => document.querySelector('.stats--none .empty > p') !== null)
  await shoot('report-none')
  await record(3, 1)
  await shoot('report-day')

  await record(4000, 365)
  await main.click('.range-button')
  await shoot('report-range')
  await main.click('[aria-label="开始时间：日期"]', { count: 3 })
  await main.type(new Date(Date.now() - 364 * DAY_MS).toISOString().slice(0, 10))
  await main.click('确定')
  await main.until(() => document.querySelector('.group__head output') === null)
  await shoot('report-year')

  await main.evaluate(
    async (days) => {
      for (const day of days) await window.kelvaron.reportGenerateNow(day)
    },
    Array.from({ length: REPORTED_DAYS }, (_, ago) =>
      new Date(Date.now() - (ago + 2) * DAY_MS).toISOString().slice(0, 10),
    ),
  )
  await main.click('编程统计')
  await main.until(() => document.querySelector('.day-row') !== null)
  await shoot('report-coding')
  await main.click('[aria-label="报告设置"]')
  await shoot('report-settings')
  await main.press('Escape')

  const folder = join(app.home, 'order-service')
  mkdirSync(folder)
  await main.evaluate(async (cwd) => {
    const options = { kind: 'cli', initialCommand: 'claude', label: '订单服务', meta: { cmd: 'claude' } } as const
    await window.kelvaron.shellSpawn(cwd, options)
  }, folder)
  await main.click('[data-view="terminal"]')
  await main.click('[aria-label="编程报告"]')
  await main.until(() => document.querySelector('.month__days .heat') !== null)
  await shoot('report-dialog')
}
