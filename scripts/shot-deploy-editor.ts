/*
 * Drives the deploy view through the editor of a configuration and takes a picture at each stop.
 * It puts a made-up configuration into the page's local storage, opens it, walks through its
 * dialogs and has commands typed into a terminal on the test server. The clicks build on each
 * other, so a step left out or moved changes what the next one finds. At the end the configuration
 * is taken out of the store again.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DeployStep, DeployStepParams } from '@kelvaron/shared'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import type { TestServer } from '../apps/desktop/test/support/ssh-server.ts'

/** The editor of a configuration, empty and filled in, and all that opens over it, on the first server of the store. */
export async function shootDeployEditor(
  main: AppWindow,
  server: TestServer,
  shoot: (name: string) => Promise<void>,
): Promise<void> {
  await main.click('新建配置')
  await shoot('deploy-new')
  await main.click('取消')

  await addTarget(main, server)
  await main.click('.target__name > button')
  await main.click('.hero [title="编辑"]')
  await shoot('deploy-editor')
  await main.click('添加自定义步骤')
  await shoot('deploy-adder')
  await main.press('Escape')
  await main.click('AI模拟检查')
  // The check works for a while; its result is opened only when no line is marked busy any more.
  await main.until(() => document.querySelector('.check-line--busy') === null)
  await main.click('[aria-label="检查结果"]')
  await shoot('deploy-check')

  await main.click('[aria-label="云端备份"].stepcard [aria-label="浏览服务器目录"]')
  await main.until(() => document.querySelector('.entry') !== null)
  await main.click('新建文件夹')
  await shoot('deploy-folders')
  // Twice, because the new folder was opened from within the folder browser.
  await main.press('Escape')
  await main.press('Escape')

  await main.click('[aria-label="启动服务"].stepcard [title^="模仿命令"]')
  // These are really typed into the terminal, which is why `addTarget` has put both scripts into
  // this folder. They only print a line.
  await rehearse(main, [`cd '${server.home}/service'`, 'ls', 'sh stop.sh --wait', 'sh restart.sh'])
  await shoot('deploy-coach')
  await main.click('返回')
  await main.click('放弃保存')
  await main.click('模仿选定')
  await rehearse(main, [`cd '${server.home}/service'`])
  await shoot('deploy-upload')
  await changeTargets(main, 'drop')
}

async function rehearse(main: AppWindow, commands: readonly string[]): Promise<void> {
  // The function runs inside the page and can't see variables from here, so the text is handed
  // over as an argument.
  const reads = (text: string) => main.until((wanted) => document.body.textContent.includes(wanted), text)
  await reads('命令记录中')
  // Keys go to whatever has the focus; typed any earlier, the commands would miss the terminal.
  await main.until(() => document.querySelector('.coach__term :focus') !== null)
  for (const command of commands) {
    await main.type(command)
    await main.press('Enter')
  }
  await main.until(() => document.querySelector('.coach__state')?.textContent.includes('当前目录'))
}

async function addTarget(main: AppWindow, { home }: TestServer): Promise<void> {
  const service = join(home, 'service')
  // `recursive` creates `service` as well and accepts folders that exist already. The last name is
  // very long, so the pictures show how the folder list copes with one.
  for (const folder of ['app', 'conf', 'logs', 'settlement-platform-history-migration-2024-2026']) {
    mkdirSync(join(service, folder), { recursive: true })
  }
  writeFileSync(join(service, 'stop.sh'), 'echo " order-api  stopped"\n')
  writeFileSync(join(service, 'restart.sh'), 'echo " order-api  started, pid 20418"\n')
  const card = (id: string, kind: DeployStep['kind'], name: string, params: DeployStepParams): DeployStep => ({
    id: `st_editor_${id}`,
    kind,
    name,
    commands: [],
    notes: [],
    params,
  })
  const steps = [
    card('1', 'backup', '云端备份', { srcDir: service, backupRoot: '/data/backup/order', scope: 'all', mode: 'move' }),
    card('2', 'upload', '上传文件', { dest: '/srv/order/app/site.zip' }),
    card('3', 'update', '更新部署', { dir: '/srv/order/app' }),
    card('4', 'restart', '启动服务', { dir: '/srv/order', cmdsText: 'sh stop.sh --wait\nsh restart.sh' }),
    card('5', 'health', '健康检查', { url: '', expect: '返回包含 ok:true' }),
    card('6', 'gc', '删除历史', { root: '/data/backup/order', mode: 'count', count: 5 }),
  ]
  await changeTargets(main, steps)
}

/** Puts a configuration with these cards first, or takes it away again. */
async function changeTargets(main: AppWindow, steps: readonly DeployStep[] | 'drop'): Promise<void> {
  // Runs in the page, where local storage is; the cards come in as an argument. The store must
  // already hold a server, since the configuration takes the id of the first one.
  await main.evaluate((cards) => {
    const store = JSON.parse(localStorage.getItem('kelvaron-deploy-v1') ?? '')
    const target = { id: 't-editor', name: '订单服务', serverId: store.servers[0].id, source: 'local', draft: true }
    const added = { ...target, group: '生产', localArtifactDir: 'D:\\work\\order-service', steps: cards }
    // An entry with the same id is taken out first in either case, so adding twice leaves one.
    const others = store.targets.filter(({ id }: { id: string }) => id !== target.id)
    store.targets = cards === 'drop' ? others : [added, ...others]
    localStorage.setItem('kelvaron-deploy-v1', JSON.stringify(store))
  }, steps)
  // The change was made behind the back of the running page, which has to load again to start from
  // it. After that the view must be opened anew.
  await main.reload()
  await main.click('[data-view="deploy"]')
}
