import { chownSync, mkdirSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { launchApp, type RunningApp } from './support/launch-app.ts'
import { type Account, canMakeUsers, canServe, RealServer } from './support/real-server/real-server.ts'
import { lostSince, type Snapshot, snapshot } from './support/real-server/snapshot.ts'

/** A shop that is live already gets a new version, then a broken one, on a server as people have them. */

const isPossible = canServe('rhel') && canMakeUsers

/** Ends the old service and starts the new one in the background, as most such scripts do. */
const START = `cd "$(dirname "$0")"
[ ! -f pid ] || kill "$(cat pid)" 2>/dev/null
rm -f status
sh service.sh > service.log 2>&1 &
echo $! > pid
`
const service = (version: string) => `echo '{"status":"UP","version":"${version}"}' > status; exec sleep 1000\n`

let server: RealServer | undefined
let account: Account
let app: RunningApp
let page: AppWindow
let before: Snapshot
let project: string

beforeAll(async () => {
  if (!isPossible) return
  server = await RealServer.start()
  account = await server.account('rhel')
  const live = join(account.home, 'site')
  write(live, { '.env': 'production', 'index.html': 'live', 'service.sh': service('live'), 'start.sh': START })
  write(live, { 'data/orders': 'all orders' })
  const { uid, gid } = statSync(account.home)
  for (const name of readdirSync(live, { recursive: true, encoding: 'utf8' })) chownSync(join(live, name), uid, gid)
  server.giveAway(join(live, 'uploads'))
  before = snapshot(account.home)
  app = await launchApp({ path: [account.clientPath().split(':')[0] ?? ''], args: ['--show'] })
  project = join(app.home, 'shop')
  write(project, { '.env': 'key of this computer', '.git/HEAD': 'x', 'index.html': 'new', 'start.sh': START })
  page = await app.window('/main')
  await page.click('[data-view="deploy"]')
})

afterAll(async () => {
  await app?.dispose()
  server?.stop()
})

function write(folder: string, files: Readonly<Record<string, string>>): void {
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), text)
  }
}

const reads = (text: string) => page.until((wanted) => document.body.textContent.includes(wanted), text)

async function fill(label: string, text: string, card = ''): Promise<void> {
  await page.until(
    (label, card) => {
      const place = card ? document.querySelector(`[aria-label="${card}"].stepcard`) : document
      const named = [...(place?.querySelectorAll('label') ?? [])].find(({ textContent }) =>
        textContent.startsWith(label),
      )
      named?.control?.focus()
      return named?.control && document.activeElement === named.control
    },
    label,
    card,
  )
  await page.press('Control+a')
  await page.type(text)
}

const onServer = () =>
  ['status', 'index.html', '.env', 'data/orders', 'uploads/customer.jpg'].map((name) =>
    readFileSync(join(account.home, 'site', name), 'utf8').trim(),
  )
const rest = ['production', 'all orders', 'a photo that exists only here']

test.skipIf(!isPossible)(
  'a live service gets a new version, and keeps its data, its settings and its uploads',
  async () => {
    await page.click('新建配置')
    await page.click('新建服务器')
    await fill('服务器名称', '生产机')
    await fill('主机 / IP', '127.0.0.1')
    await fill('SSH 端口', String(account.port))
    await fill('账号', account.user)
    await fill('密码', account.password ?? '')
    await page.click('保存')
    await fill('名称', '商店')
    await fill('本地项目目录', project, '本地编译')
    await fill('目标目录', '~/site', '云端备份')
    await fill('备份目录', '~/old', '云端备份')
    // the same folder, as the picker writes it: this home is at no usual place
    await fill('上传目标', join(account.home, 'site'), '上传文件')
    await fill('工作目录', '~/site', '启动服务')
    await fill('启动命令', 'sh start.sh', '启动服务')
    await fill('检查链接', `file://${account.home}/site/status`, '健康检查')
    await page.click('保存')

    write(project, { 'service.sh': service('new') })
    await page.click('一键发布')
    await reads('里原来的内容先复制到')
    await page.click('确认发布', { count: 2 })
    await reads('已完成 · ')
    expect(onServer()).toEqual(['{"status":"UP","version":"new"}', 'new', ...rest])
    expect(lostSince(before, account.home)).toEqual([])
  },
)

test.skipIf(!isPossible)(
  'a version that falls over says why, also to whoever is elsewhere, and the one before comes back',
  async () => {
    write(project, { 'index.html': 'broken', 'service.sh': 'sleep 8; echo "no database" >&2; exit 1\n' })
    await page.click('一键发布')
    await page.click('确认发布')
    await reads('发布进行中')
    await page.click('[title="关闭"]')
    await reads('启动的进程已经退出')
    await reads('no database')
    await (await app.window('/perm-popup')).until(() => document.body.textContent.includes('发布停下来等你：商店'))

    await page.click('中止发布')
    await page.click('还原')
    await page.click('确认回滚')
    await reads('回滚至 v')
    expect(onServer()).toEqual(['{"status":"UP","version":"new"}', 'new', ...rest])
    expect(lostSince(before, account.home)).toEqual([])
  },
)
