import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DAY_MS, type ScheduledPlan } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp } from './support/launch-app.ts'
import { Phone } from './support/phone.ts'
import { waitFor } from './support/wait-for.ts'

/** Agents start and work side by side. */
const PATIENCE_MS = 90_000

const planIn = async (main: AppWindow, id: string) =>
  (await main.evaluate(() => window.kelvaron.planList())).plans.find((plan) => plan.id === id)!

/** The list as it is read: each group with its plans and what is said of them. */
const rowsOf = (main: AppWindow) =>
  main.evaluate(() =>
    [...document.querySelectorAll('.group')].map((group) => [
      group.querySelector('h2')?.textContent,
      ...[...group.querySelectorAll('.plan')].map(
        (row) => `${row.querySelector('.plan__open')?.textContent}: ${row.querySelector('.badge')?.textContent}`,
      ),
    ]),
  )

test('a night of plans, and what the user finds in the morning', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'night-'))
  await using cleanup = new AsyncDisposableStack()
  cleanup.defer(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }))
  const dataFolder = join(folder, 'data')
  const now = Date.now()
  const plan = (name: string, titles: readonly string[], more: Partial<ScheduledPlan> = {}) => {
    const cwd = join(folder, name)
    mkdirSync(cwd)
    const usual = { enabled: true, kind: 'cli_run', trigger: { kind: 'daily', time: '23:00' }, cli: { cmd: 'claude' } }
    return { id: name, name, cwd, tasks: titles.map((title) => ({ title })), ...usual, nextFireAt: now, ...more }
  }
  const once = { kind: 'once', time: '00:00', date: '2026-01-01' } as const
  const plans = [
    plan('good', ['one', 'two']),
    plan('fails', ['three [fail]', 'four'], { cli: { cmd: 'kimi', label: '' } }),
    plan('asks', ['five', 'six [question]', 'seven'], { trigger: once }),
    plan('not installed', ['eight'], { cli: { cmd: 'claude.later', label: '' } }),
    plan('missed', ['nine'], { nextFireAt: now - 3 * DAY_MS }),
  ]
  mkdirSync(dataFolder)
  writeFileSync(join(dataFolder, 'scheduled-plans.json'), JSON.stringify({ version: 1, plans }))

  await using app = await launchApp({ home: folder, dataFolder, path: [FAKE_AGENTS, join(folder, 'installed')] })
  const main = await app.window('/main')
  await main.evaluate(() => window.kelvaron.hideMainWindow())
  const ends = (name: string, summary: string) =>
    waitFor(
      async () => (await planIn(main, name)).lastRun?.summary.startsWith(summary),
      `${name}: ${summary}`,
      PATIENCE_MS,
    )
  await ends('good', '完成 2/2')
  await ends('fails', 'CLI 执行出错')
  await ends('asks', '在等你回答')
  await ends('not installed', '启动命令找不到')

  await main.click('[data-view="schedule"]')
  const morning = [
    ['等你回答', 'asks: 等你回答'],
    ['今天', 'good: 待执行', 'fails: 上次失败', 'not installed: 上次失败', 'missed: 上次错过'],
  ]
  await expect.poll(() => rowsOf(main)).toEqual(morning)
  // one for each plan: the desktop keeps them for whoever comes hours later
  expect((await app.notifications()).map(({ title }) => title).sort()).toEqual([
    '定时任务在等你回答：asks',
    '定时任务失败：fails',
    '定时任务失败：not installed',
    '定时任务完成：good',
    '错过的定时计划',
  ])

  // the phone reads of the question, and where it waits
  const token = app.cloud.loginToken()
  const headers = { authorization: `Bearer ${token}` }
  const isAsking = ({ lastRun }: ScheduledPlan) => lastRun?.summary === '在等你回答'
  const asking = await waitFor(async () => {
    const answer = await fetch(`${app.cloud.url}/api/v1/planner/tasks`, { headers })
    return ((await answer.json()).plans as ScheduledPlan[]).find(isAsking)
  }, 'the question in the cloud')
  const { pairCode } = await app.cloud.relay.desktop()
  const phone = await Phone.pair(app.cloud, token, pairCode)
  const { sessionId } = asking.lastRun!
  await phone.ask('term:input', { sessionId, data: '\r' })
  await ends('asks', '完成 3/3')

  // what was mended meanwhile counts in the next night, and no terminal of the last one stays behind
  const terminals = async () => (await main.evaluate(() => window.kelvaron.shellList())).sessions.length
  const before = await terminals()
  mkdirSync(join(folder, 'installed'))
  symlinkSync(join(FAKE_AGENTS, 'claude'), join(folder, 'installed', 'claude.later'))
  await main.evaluate(() => window.kelvaron.planRunNow('not installed'))
  await ends('not installed', '完成 1/1')
  expect(await terminals()).toBe(before)
  phone.socket.close()
})
