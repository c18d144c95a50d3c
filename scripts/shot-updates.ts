import { createHash } from 'node:crypto'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import type { RunningApp } from '../apps/desktop/test/support/launch-app.ts'
import { firstUpdateChecks } from '../apps/desktop/test/support/update-checks.ts'

const LATEST = 'GET /api/v1/app-versions/latest'
const DOWNLOAD = 'GET /api/v1/app-versions/:id/download'
const UPLOAD = 'POST /api/v1/app-versions'

/** With the quotes of JSON as long as the newest release says. */
const PACKAGE = 'installer'.padEnd(59_081_998)
const NOTES = `新增
· 定时任务可以从任务清单里直接转过来
· 发布前先列出将要执行的命令，确认后再开始
· 任务清单可以按天查看，历史日只读
修复
· 窗口很窄时，最后一个标签点不到
· 从手机打断任务后，队列没有接着往下跑
· 部分中文输入法下，空格会提前提交候选词
· 壁纸上的浅色文字偶尔看不清`

const release = (platform: 'desktop' | 'android', version: string, versionCode: number, force = false) => ({
  id: `v_${platform}_${versionCode}`,
  platform,
  version,
  versionCode,
  force,
  notes: NOTES,
  fileName: `${platform === 'desktop' ? 'Pelora-Setup' : 'pelora-mobile'}-${version}-code${versionCode}.${platform === 'desktop' ? 'exe' : 'apk'}`,
  fileSize: 101_082_000 - versionCode * 1_000_000,
  sha256: createHash('sha256').update(JSON.stringify(PACKAGE)).digest('hex'),
  createdAt: Date.UTC(2026, 6, 29, 11, 20, 36) - (50 - versionCode) * 86_000_000,
  createdBy: '林知远',
})

const NEWEST = release('desktop', '1.9.0', 42)
const RELEASES = [
  NEWEST,
  release('android', '1.8.2', 37),
  release('desktop', '1.8.2', 41, true),
  release('desktop', '1.8.1', 40),
  { ...release('android', '1.8.0', 36, true), fileName: 'pelora-mobile-1.8.0-hotfix-push-notifications-code36.apk' },
]

/** Every phase of an update, then the screens of those who publish them. */
export async function shootUpdates(
  app: RunningApp,
  main: AppWindow,
  /** Must be the path of a file called like an installer. */
  installer: string,
  shoot: (name: string) => Promise<void>,
): Promise<void> {
  const { cloud } = app
  const shows = (text: string) => main.until((words) => document.body.textContent.includes(words), text)
  const check = async () => {
    await main.click('更多')
    await main.click('检查更新')
  }

  await firstUpdateChecks(app)
  cloud.disturb(LATEST, 502)
  await check()
  await shows('检查更新失败')
  await shoot('update-check')
  await main.press('Escape')
  cloud.disturb(LATEST, { status: 200, body: { ...NEWEST, version: '0.0.1' } })
  await check()
  await shows('当前已是最新版本')
  await shoot('update-latest')
  await main.click('确定')

  cloud.disturb(LATEST, { status: 200, body: NEWEST })
  await check()
  await shows('发现新版本')
  await shoot('update-offer')
  cloud.disturb(DOWNLOAD, 503)
  await main.click('立即更新')
  await shows('下载失败')
  await shoot('update-failed')
  cloud.disturb(DOWNLOAD, { status: 200, body: PACKAGE })
  await main.click('立即更新')
  await shows('安装包已下载完成')
  await shoot('update-ready')
  await main.click('[aria-label="稍后"]')

  cloud.disturb(LATEST, { status: 200, body: { ...NEWEST, force: true } })
  await check()
  await shows('强制更新')
  await shoot('update-forced')
  cloud.disturb(DOWNLOAD, 'hang')
  await main.click('立即更新')
  await shows('下载中')
  await shoot('update-download')

  cloud.disturb(LATEST, { status: 200, body: {} })
  await main.reload()
  await main.until(() => document.querySelector('nav') !== null)
  await main.evaluate((id) => {
    document.querySelector('meta[name="administrators"]')?.setAttribute('content', id)
  }, cloud.user().id)
  await main.click('[data-view="settings"]')
  await main.click('更新')
  await shows('还没有发布过版本')
  await shoot('releases-empty')
  cloud.disturb('GET /api/v1/app-versions', { status: 200, body: { versions: RELEASES } })
  await main.click('基础')
  await main.click('更新')
  await main.click('桌面版 v1.8.2')
  await shows('SHA-256')
  await shoot('releases-edit')
  await main.click('删除')
  await shoot('releases-delete')
  await main.click('取消')
  await main.click('返回')
  await shoot('releases')

  await main.click('上传新版本')
  await app.answerDialogs(installer)
  await main.click('选择文件')
  await shows('重新选择')
  await main.click('[placeholder="如 0.2.0"]')
  await main.type('0')
  await shoot('releases-upload')
  await main.press('Backspace')
  cloud.disturb(UPLOAD, 'hang')
  await main.click('.editor__head .btn--primary')
  await shows('大文件请稍候')
  await shoot('releases-uploading')
}
