/*
 * Takes one release through its life in a single running app: an administrator uploads an
 * installer, the same window is offered it, downloads it and starts it. The steps share one
 * window, one local cloud and one cache folder, so each needs what the former left on the screen
 * and on the disk. Faults are laid on single cloud routes and lifted again before the attempt that
 * has to succeed.
 */
import { existsSync, mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { launchApp } from './support/launch-app.ts'
import { firstUpdateChecks } from './support/update-checks.ts'

const DOWNLOAD = 'GET /api/v1/app-versions/:id/download'

const shows = (page: AppWindow, text: string) => page.until((words) => document.body.textContent.includes(words), text)

test('a version is published, offered, fetched and installed, whatever goes wrong on the way', async () => {
  await using app = await launchApp({ args: ['--show'] })
  const { cloud } = app
  const main = await app.window('/main')
  const cache = join(app.dataFolder, 'update-cache')
  const file = join(app.home, 'Pelora-Setup-9.1.0-code5.exe')
  mkdirSync(app.home, { recursive: true })
  // 3,000,000 bytes divided by 1,048,576 are 2.86, which the page shows as 2.9 MB.
  writeFileSync(file, Buffer.alloc(3_000_000, 'installer'))

  await firstUpdateChecks(app)

  // an administrator publishes
  await main.click('[data-view="settings"]')
  await shows(main, '关闭窗口')
  expect(await main.text()).not.toContain('更新')
  await main.click('[data-view="terminal"]')
  // The settings are closed while the list changes, so that they open anew with it. The user's id
  // stands second, behind a comma and a space, and has to be found there.
  await main.evaluate((id) => {
    document.querySelector('meta[name="administrators"]')?.setAttribute('content', `feishu:other, ${id}`)
  }, cloud.user().id)
  await main.click('[data-view="settings"]')
  await main.click('更新')
  await shows(main, '还没有发布过版本')
  await main.click('上传新版本')
  await app.answerDialogs(file)
  await main.click('选择文件')
  await shows(main, 'Pelora-Setup-9.1.0-code5.exe · 2.9 MB')
  await main.click('强制更新')
  await main.click('textarea')
  await main.type('更快')
  const mendUpload = cloud.disturb('POST /api/v1/app-versions', { status: 507, body: { error: '云端空间不足' } })
  await main.click('.editor__head .btn--primary')
  await shows(main, '云端空间不足')
  mendUpload()
  // The form has survived the failed upload: the second press sends it without anything being
  // filled in again.
  await main.click('.editor__head .btn--primary')
  await main.click('桌面版 v9.1.0')
  await shows(main, '必须更新后才能继续使用')
  await main.click('返回')

  // a user is offered it, and can't go on without it
  await main.click('更多')
  await main.click('检查更新')
  await shows(main, '该版本为强制更新')
  const buttons = () =>
    main.evaluate(() => [...document.querySelectorAll('[role="dialog"] button')].map((button) => button.textContent))
  // A drag that ends where it began is a plain press on this point.
  const ground = { x: 300, y: 20 }
  await main.drag(ground, ground)
  // Enter may have been meant for an agent: the offer comes by itself
  for (const key of ['Escape', 'Enter']) await main.press(key)
  expect(await buttons()).toEqual(['立即更新'])
  await main.press('Shift+Tab')
  expect(await main.evaluate(() => document.activeElement?.closest('[role="dialog"]') !== null)).toBe(true)

  for (const [fault, message] of [
    [503, '下载失败（HTTP 503），请稍后重试'],
    ['refuse', '网络连接失败'],
    [{ status: 200, body: 'a part' }, '安装包没有下载完整'],
    // another file, as long as the right one with the quotes of JSON
    [{ status: 200, body: 'x'.repeat(2_999_998) }, '安装包未通过校验'],
  ] as const) {
    const mend = cloud.disturb(DOWNLOAD, fault)
    await main.click('立即更新')
    await shows(main, message)
    // No failed download may leave a part behind. The folder itself may not exist yet.
    expect(existsSync(cache) ? readdirSync(cache) : []).toEqual([])
    mend()
  }

  await main.click('立即更新')
  await shows(main, '安装包已下载完成')
  // With the file gone between download and installation, the dialog has to fall back to offering
  // the download.
  rmSync(cache, { recursive: true })
  await main.click('安装并重启')
  await shows(main, '安装包不存在')
  await main.click('立即更新')
  await shows(main, '安装包已下载完成')
  expect(await buttons()).toEqual(['安装并重启'])
  expect(app.opened()).toEqual([])
  // Reports unsaved work, so that the installation must ask first; until that is answered, no
  // installer may be opened.
  await main.evaluate(() => window.kelvaron.hasOpenForm(true))
  await main.click('安装并重启')
  await shows(main, '有未保存的修改，重启会丢失')
  expect(app.opened()).toEqual([])
  await main.click('.btn--danger').catch(() => {}) // it may end before it answers
  expect(await app.ended).toEqual({ code: 0, signal: null })
  expect(app.opened()).toEqual([join(cache, 'Pelora-Setup-9.1.0-code5.exe')])
})
