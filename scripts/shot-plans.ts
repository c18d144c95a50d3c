import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { ScheduledPlan } from '@kelvaron/shared'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import type { RunningApp } from '../apps/desktop/test/support/launch-app.ts'

const HOUR = 3_600_000
const MANY = 60

const failed = { summary: '完成 3/5，中止 2', done: 3, aborted: 2, total: 5 }
const missed = { summary: '错过（应用未运行，不补跑）', done: 0, aborted: 0, total: 2, missed: true }
const stopped = { summary: '已停止（1/3 完成，中止 1）', done: 1, aborted: 1, total: 3, stopped: true }
const good = { summary: '完成 4/4', done: 4, aborted: 0, total: 4 }

interface Sketch {
  readonly name: string
  /** Hours from now; missing when it is over. */
  readonly next?: number
  readonly trigger?: ScheduledPlan['trigger']
  readonly run?: typeof good
  readonly rest?: Partial<ScheduledPlan>
}

const once = (date: string) => ({ kind: 'once', time: '09:00', date }) as const

const FEW: readonly Sketch[] = [
  { name: '夜间自动修 bug', next: 0.6 },
  { name: '依赖升级与回归', next: 6, run: failed, rest: { cli: { cmd: 'codex', label: 'Codex' } } },
  { name: '凌晨汇总各仓库的漏洞扫描结果，按严重程度排好发给值班同学', next: 8, run: missed },
  { name: '整理昨天的接口文档', next: 26, trigger: once('2030-01-02'), rest: { source: 'mobile' } },
  { name: '清理过期的特性开关', next: 80, trigger: { kind: 'weekly', time: '18:30', days: [1, 4] } },
  { name: '压测报告汇总', run: good, rest: { enabled: false, cwd: undefined } },
  { name: '发布前跑一遍回归', trigger: once('2026-01-02'), run: missed, rest: { enabled: false } },
  { name: '把历史单据批量冲正', trigger: once('2026-01-03'), run: stopped, rest: { enabled: false } },
]

/** Plans with a past, which only their file can bring along. */
export function writePlans(dataFolder: string): void {
  const now = Date.now()
  const plans = FEW.map(({ name, next, trigger = { kind: 'daily', time: '22:00' }, run, rest }, at) => ({
    id: `sp_${at}`,
    name,
    enabled: true,
    kind: 'cli_run',
    trigger,
    cli: { cmd: 'claude', label: 'Claude Code' },
    cwd: '/code/order-service',
    tasks: [
      { title: '跑一遍全部测试', detail: '跑一遍全部测试，把失败的用例按模块列出来' },
      { title: '并发退款偶尔会重复入账', detail: '并发退款偶尔会重复入账。查原因，\n修掉并补一个能复现的测试' },
    ],
    nextFireAt: next && now + next * HOUR,
    lastRun: run && { at: now - 14 * HOUR, ...run },
    ...rest,
  }))
  mkdirSync(dataFolder, { recursive: true })
  writeFileSync(join(dataFolder, 'scheduled-plans.json'), JSON.stringify({ version: 1, plans }))
}

export async function addReminders({ cloud }: RunningApp): Promise<void> {
  const headers = { 'content-type': 'application/json', authorization: `Bearer ${cloud.loginToken()}` }
  for (const [cron, prompt] of [
    ['0 17 * * 3,5', '提交周报前把未合并的分支过一遍'],
    ['*/20 9-18 * * *', '喝水，站起来走两步'],
  ]) {
    const body = JSON.stringify({ cron, prompt, recurring: true })
    await fetch(`${cloud.url}/api/v1/scheduler/tasks`, { method: 'POST', headers, body })
  }
}

/** The list from above and from below, what opens over it, and a plan being written. */
export async function shootSchedule(main: AppWindow, shoot: (name: string) => Promise<void>): Promise<void> {
  const scroll = (to: number) =>
    main.evaluate((top) => document.querySelector('.view:not([hidden]) .sheet')?.scrollTo({ top }), to)
  await main.click('[data-view="schedule"]')
  await main.until(() => document.querySelectorAll('.group').length > 5)
  await scroll(0)
  await shoot('plans')
  await main.evaluate(() => document.querySelector<HTMLElement>('.fold--form[aria-expanded="false"]')?.click())
  await scroll(9_999)
  await shoot('plans-end')
  await main.click('提交周报前把未合并的分支过一遍')
  await shoot('plans-reminder')
  await main.press('Escape')

  await main.click('夜间自动修 bug')
  await main.click('[title="点击编辑这条任务"]')
  await main.type('，')
  await shoot('plans-editor')
  await main.press('Escape')
  await main.press('Escape')
  await shoot('plans-leave')
  await main.click('放弃保存')

  await main.click('新建任务')
  await main.click('[aria-label="时"]')
  await shoot('plans-time')
  await main.press('Escape')
  await main.press('Escape')
  await main.evaluate(() => localStorage.clear())
}

export async function addManyPlans(main: AppWindow): Promise<void> {
  await main.evaluate(async (count) => {
    const [plan] = (await window.kelvaron.planList()).plans
    for (let at = 1; at <= count; at++) {
      const time = `${String(at % 24).padStart(2, '0')}:${at % 6}0`
      const trigger = { kind: 'weekly', time, days: [at % 7] } as const
      await window.kelvaron.planCreate({ ...plan, name: `例行检查 ${at}`, trigger })
    }
  }, MANY)
}
