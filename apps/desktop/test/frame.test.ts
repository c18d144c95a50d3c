import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { launchApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

let home: string
let cloud: LocalCloud

beforeAll(async () => {
  home = mkdtempSync(join(tmpdir(), 'frame-'))
  cloud = await startLocalCloud()
})
afterAll(async () => {
  await cloud.close()
  rmSync(home, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

const start = () => launchApp({ home, dataFolder: join(home, 'data'), cloud, loggedIn: false, args: ['--show'] })

/** What the control with the keyboard is called; nothing where none shows that it has it. */
const focused = (window: AppWindow) =>
  window.evaluate(() => {
    const control = document.querySelector(':focus-visible')
    return control?.getAttribute('aria-label') ?? control?.textContent
  })

async function tabTo(window: AppWindow, name: string): Promise<void> {
  const isThere = (label: string) =>
    [...document.querySelectorAll('button')].some(
      (button) => (button.getAttribute('aria-label') ?? button.textContent) === label,
    )
  await window.until(isThere, name)
  for (let step = 0; step < 60; step++) {
    if ((await focused(window)) === name) return
    await window.press('Tab')
  }
  throw new Error(`The Tab key never comes to ${name}`)
}

async function choose(window: AppWindow, name: string): Promise<void> {
  await tabTo(window, name)
  await window.press('Enter')
}

/** The paper theme with the first wallpaper, three steps clearer than usual. */
const isDressed = (window: AppWindow) =>
  window.until(() => {
    const { classList, style } = document.documentElement
    return (
      classList.contains('theme-paper') &&
      classList.contains('has-bg-image') &&
      style.getPropertyValue('--app-bg-image').includes('bg-01') &&
      style.getPropertyValue('--wall-frost') === '0.97'
    )
  })

test('the keyboard alone logs in and dresses every window, and a restart keeps it all', async () => {
  {
    await using app = await start()
    const main = await app.window('/main')
    await main.until(() => document.querySelector('.login__card') !== null)

    const mend = cloud.disturb('POST /api/v1/auth/feishu/login', { status: 502, body: {} })
    const isRefused = () => document.body.textContent.includes('登录发起失败 (HTTP 502)')
    // no control has the keyboard yet
    await main.press('Enter')
    await main.until(isRefused)
    await choose(main, '使用飞书登录')
    await main.until(isRefused)
    mend()
    // the button was off meanwhile, and has the keyboard again
    await waitFor(async () => (await focused(main)) === '使用飞书登录', 'the focus at the login button')
    await main.press('Enter')
    await waitFor(() => app.opened().length === 1, 'the login page in the browser')
    await main.click('重新打开授权页面')
    const address = await waitFor(() => app.opened()[1], 'the same page again')
    expect(address).toBe(app.opened()[0])
    const body = { settings: { 'ui.theme': 'light' }, updatedAt: 5 }
    cloud.disturb('GET /api/v1/user-settings', { status: 200, body })
    await fetch(address, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })
    await main.until(() => document.querySelector('nav') !== null)
    // the user's own choice on another computer
    await main.until(() => document.documentElement.classList.contains('theme-light'))

    await choose(main, '定时任务')
    expect(await main.evaluate(() => document.querySelector('h1')?.textContent)).toBe('定时任务')
    // that button goes with the first press, and the second one hits the title bar
    await main.click('新建任务', { count: 2 })
    await main.until(() => document.querySelector('.editor__head') !== null)
    expect((await main.state()).maximized).toBe(false)
    await main.press('Escape')

    await main.click('[data-view="settings"]', { count: 2 })
    expect(await main.evaluate(() => document.querySelector('h1')?.textContent)).toBe('设置')
    await main.click('更多', { count: 2 })
    expect(await main.evaluate(() => document.querySelector('[role="menu"]') !== null)).toBe(true)
    await main.press('Escape')

    await choose(main, '编程')
    await choose(main, '会话')
    await choose(main, '新建分组')
    await main.until(() => document.querySelector('input:focus') !== null)
    await main.type('后端')
    await main.press('Enter')
    // the same Enter must not open the next one
    await waitFor(async () => (await focused(main)) === '新建分组', 'the focus back at the button')
    expect(await main.evaluate(() => document.querySelectorAll('[role="dialog"]').length)).toBe(1)
    await choose(main, '关闭')

    await choose(main, '更多')
    await waitFor(async () => (await focused(main)) === '最小化', 'the menu')
    // past 意见反馈, which isn't available
    for (let step = 0; step < 2; step++) await main.press('ArrowUp')
    await main.press('Enter')
    await main.until(() => document.querySelector('[role="dialog"] :focus') !== null)
    await main.press('Escape')
    await waitFor(async () => (await focused(main)) === '更多', 'the focus back at the menu')

    await choose(main, '设置')
    await choose(main, '退出应用')
    await choose(main, '纸墨亮色系')
    await choose(main, '背景图片 1')
    await main.press('Shift+Tab')
    await main.press('Shift+Tab')
    for (let step = 0; step < 3; step++) await main.press('ArrowLeft')
    await isDressed(main)
    await isDressed(await app.window('/floating'))
    await waitFor(
      () => main.evaluate(async () => (await window.kelvaron.getSetting('ui.bgFrost')) === '97'),
      'the frost',
    )
  }

  await using app = await start()
  const main = await app.window('/main')
  await main.until(() => document.querySelector('nav') !== null)
  await isDressed(main)
  await isDressed(await app.window('/floating'))
  await choose(main, '设置')
  await main.until(() => {
    const chosen = [...document.querySelectorAll('[aria-pressed="true"]')].map((button) => button.textContent)
    return chosen.includes('退出应用') && chosen.includes('纸墨亮色系')
  })
  expect(app.opened()).toEqual([])

  // a contrast theme of the system paints all grounds in one colour, and no shadow
  await main.devtools('Emulation.setEmulatedMedia', { features: [{ name: 'forced-colors', value: 'active' }] })
  const grounds = (selector: string) =>
    main.evaluate(
      (name) => [...document.querySelectorAll(name)].map((control) => getComputedStyle(control).backgroundColor),
      selector,
    )
  for (const chosen of ['.seg > [aria-pressed="true"]', '.tile[aria-pressed="true"]', '.rail [aria-current]']) {
    // colours fade over
    await waitFor(async () => {
      const others = await grounds(chosen.replace(/\[.*/, 'button:not([aria-pressed="true"], [aria-current])'))
      return !others.includes((await grounds(chosen))[0] ?? '')
    }, `another ground for ${chosen}`)
  }
})
