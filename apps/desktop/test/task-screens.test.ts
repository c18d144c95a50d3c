import { mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** The task windows as a person uses them, beside a working agent. */

let app: RunningApp
let main: AppWindow
let tasks: AppWindow
let sessionId: string

beforeAll(async () => {
  app = await launchApp({ path: [FAKE_AGENTS] })
  main = await app.window('/main')
}, 60_000)

afterAll(() => app?.dispose())

beforeEach(async () => {
  const folder = join(app.home, 'weather')
  mkdirSync(folder, { recursive: true })
  sessionId = await main.evaluate(async (cwd) => {
    const meta = { cmd: 'claude' }
    const options = { kind: 'cli', initialCommand: 'claude', label: '天气服务', meta } as const
    const terminal = await window.kelvaron.shellSpawn(cwd, options)
    await window.kelvaron.openTaskWindow({ sessionId: terminal.sessionId })
    return terminal.sessionId
  }, folder)
  tasks = await app.window('/taskq-window')
  await tasks.until(
    () => document.activeElement?.matches('.compose__text') && document.querySelector('li.empty') !== null,
  )
}, 60_000)

const titles = () => tasks.evaluate(() => [...document.querySelectorAll('.task__open')].map((row) => row.textContent))

async function storedTitles(): Promise<string[]> {
  const { items } = await main.evaluate((id) => window.kelvaron.taskGet(id), sessionId)
  return items.map(({ title }) => title)
}

test('a task is written across a reload, done by the agent, and its result read', { timeout: 90_000 }, async () => {
  await tasks.type('修复时区')
  await tasks.reload()
  await tasks.until(() => document.querySelector('.compose__text')?.textContent === '修复时区')
  await tasks.type('错误 [slow 1]')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelector('.badge--busy') !== null)
  await tasks.type('看一下 <b>索引</b>')
  await tasks.press('Enter')
  await tasks.until(() => document.querySelectorAll('.task--done').length === 2)
  expect(await titles()).toEqual(['修复时区错误 [slow 1]', '看一下 <b>索引</b>'])

  await tasks.click('.task__open')
  const detail = await app.window('/task-detail-window')
  const shows = (text: string) =>
    detail.until((wanted) => document.querySelector('.detail__text')?.textContent === wanted, text)
  await shows('修复时区错误 [slow 1]')
  expect(await detail.text()).toMatch(/执行总结\s+everything asked for is done\s+执行结果/)
  await detail.click('下一个任务')
  await shows('看一下 <b>索引</b>')
  await detail.pressButton('close')
})

test('waiting tasks change places by mouse and by keyboard', { timeout: 60_000 }, async () => {
  await main.evaluate(async (id) => {
    const items = ['忙 [slow 60]', '一', '二', '三'].map((title) => ({ title }))
    await window.kelvaron.taskAddBulk(id, items)
  }, sessionId)
  await tasks.until(
    () => document.querySelector('.badge--busy') !== null && document.querySelectorAll('.task').length === 4,
  )

  const middleOf = (row: number) =>
    tasks.evaluate((at) => {
      const box = document.querySelectorAll('.task')[at]?.getBoundingClientRect()
      return box ? { x: box.left + 120, y: box.top + box.height / 2 } : { x: 0, y: 0 }
    }, row)
  const mouse = (type: string, point: { x: number; y: number }) =>
    tasks.devtools('Input.dispatchMouseEvent', { type, ...point, button: 'left', buttons: 1, clickCount: 1 })
  const [from, to] = [await middleOf(3), await middleOf(1)]
  await mouse('mousePressed', from)
  await wait(600) // a short press is a click
  await mouse('mouseMoved', { x: from.x, y: (from.y + to.y) / 2 })
  await mouse('mouseMoved', { x: to.x, y: to.y - 4 })
  await mouse('mouseReleased', { x: to.x, y: to.y - 4 })
  await waitFor(async () => (await storedTitles()).join() === '忙 [slow 60],三,一,二', 'the dragged order')
  // The click that ends a drag opens nothing.
  expect((await app.windows()).map(({ route }) => route)).not.toContain('/task-detail-window')

  await tasks.until(() => {
    const row = [...document.querySelectorAll<HTMLElement>('.task__open')].at(-1)
    row?.focus()
    return row !== undefined
  })
  await tasks.press('Alt+ArrowUp')
  await tasks.press('Alt+ArrowUp')
  await waitFor(async () => (await storedTitles()).join() === '忙 [slow 60],二,三,一', 'the order from the keyboard')
  await tasks.until(() => document.activeElement?.textContent === '二')
  expect(await titles()).toEqual(await storedTitles())
})
