import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** What the dot of the only terminal says. */
const terminalIs = (main: AppWindow, state: string) =>
  main.until((wanted) => document.querySelector('[role="tab"] .dot')?.getAttribute('aria-label') === wanted, state)

test('whoever starts for the first time comes from the login to a finished task and its figures', async () => {
  await using app = await launchApp({ loggedIn: false, path: [FAKE_AGENTS], args: ['--show'] })
  const folder = join(app.home, 'shop')
  mkdirSync(folder)
  writeFileSync(join(folder, 'fake-agent.txt'), 'start [trust]\n')

  const main = await app.window('/main')
  await main.until(() => document.querySelector('.login')?.textContent?.includes('没有飞书账号也能登录'))
  await main.click('使用飞书登录')
  const page = await waitFor(() => app.opened()[0], 'the login page in the browser')
  await main.until(() => document.querySelector('.login')?.textContent?.includes('请在浏览器里完成授权'))
  await fetch(page, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })

  await app.answerDialogs(folder)
  await main.click('新建')
  await main.click('Claude Code')
  await main.click('浏览选择目录')
  await main.until((path) => document.querySelector<HTMLInputElement>('.dialog input')?.value === path, folder)
  await main.press('Enter')

  // the agent wants to know whether it may trust the folder, and gets no task for an answer
  await terminalIs(main, '等待确认')
  await main.click('打开编程任务面板')
  const tasks = await app.window('/taskq-window')
  await tasks.until(() => document.activeElement?.matches('.compose__text'))
  // longer than its conversation file may rest before it would count as complete
  for (const task of ['写一段介绍 [slow 6]', '选一个颜色 [question]']) {
    await tasks.type(task)
    await tasks.press('Enter')
    await tasks.until((title) => document.querySelector('.tasks__list')?.textContent?.includes(title), task)
  }
  await tasks.until(() => document.querySelector('.notice')?.textContent?.includes('请到终端处理'))
  await main.click('.term')
  await main.press('ArrowDown')
  await main.press('Enter')

  await tasks.until(() => document.querySelectorAll('.task--done').length === 1)
  await terminalIs(main, '等待确认')
  await main.press('Enter')
  await tasks.until(() => document.querySelectorAll('.task--done').length === 2)

  await main.click('[aria-label="编程报告"]')
  await main.click('刷新生成今日日报')
  await main.until(() => document.querySelector('.legend__message')?.textContent?.includes('已生成'))
  await main.click('.report-row__text')
  await waitFor(() => app.opened()[1]?.endsWith('.html'), 'the report in the browser')
  await main.click('[aria-label^="打开统计页"]')
  const figures = await main.until(() => {
    const found = [...document.querySelectorAll('.figures dd')].map((figure) => figure.textContent)
    if (found[3] === '240') return found
    // the agent tells what a turn took a moment after its end
    document.querySelector<HTMLButtonElement>('[aria-label="刷新统计数据"]:enabled')?.click()
    return false
  })
  // two turns, counted whole
  expect(figures.slice(0, 2)).toEqual(['1', '1'])
})
