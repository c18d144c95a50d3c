import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { DeployStep, DeployStepParams } from '@kelvaron/shared'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { makeDeployStep, stepParamsToCommands } from '../renderer/src/deploy/deploy-model.ts'
import type { AppWindow } from './support/app-window.ts'
import { launchApp, type RunningApp } from './support/launch-app.ts'
import { TestServer } from './support/ssh-server.ts'
import { waitFor } from './support/wait-for.ts'

/** From the page to a real server and back, as a person does it. */

let app: RunningApp
/** Their home, data and cloud are those of the one after them. */
const ended: RunningApp[] = []
let page: AppWindow
let server: TestServer

beforeAll(async () => {
  server = await TestServer.start()
  app = await launchApp({ path: [server.clientFolder()], args: ['--show'] })
  page = await app.window('/main')
  await page.click('[data-view="deploy"]')
})

afterAll(async () => {
  for (const run of [app, ...ended.toReversed()]) await run?.dispose()
  await server?.close()
})

async function startAgain(): Promise<void> {
  const { home, dataFolder, cloud } = app
  ended.push(app)
  app = await launchApp({ home, dataFolder, cloud, path: [server.clientFolder()], args: ['--show'] })
  page = await app.window('/main')
  await page.click('[data-view="deploy"]')
}

const reads = (text: string) => page.until((wanted) => document.body.textContent.includes(wanted), text)

async function fill(label: string, text: string): Promise<void> {
  await page.click(label)
  await page.press('Control+a')
  await page.type(text)
}

function card(kind: DeployStep['kind'], params: DeployStepParams): DeployStep {
  const step = { ...makeDeployStep(kind), params }
  return { ...step, ...stepParamsToCommands(step) }
}

/** Changes the one configuration, as if the page had stored it so. What a page still stores of its own is overwritten. */
async function configure(change: { readonly serverId?: string; readonly [field: string]: unknown }): Promise<void> {
  await waitFor(async () => {
    await page.evaluate((change) => {
      const store = JSON.parse(localStorage.getItem('kelvaron-deploy-v1') ?? '')
      const before = 'id' in change ? { serverId: store.servers[0].id } : store.targets[0]
      store.targets = [{ ...before, ...change }]
      localStorage.setItem('kelvaron-deploy-v1', JSON.stringify(store))
    }, change)
    await page.reload()
    await page.click('[data-view="deploy"]')
    return page.evaluate((change) => {
      const [stored] = JSON.parse(localStorage.getItem('kelvaron-deploy-v1') ?? '').targets
      return ['id', 'serverId'].every((field) => !(field in change) || stored[field] === change[field])
    }, change)
  }, 'the changed configuration')
}

test('a server is tried before it is saved, with what is typed in the form', async () => {
  await page.click('新建配置')
  await reads('先选服务器')
  await page.click('新建服务器')
  await fill('服务器名称', '试验机')
  await fill('主机 / IP', '127.0.0.1')
  await fill('SSH 端口', String(server.port))
  await fill('密码', 'wrong')
  await page.click('测试连接')
  await page.until(() => document.querySelector('.server__test .dot--fail') !== null)
  await page.click('[type="password"]')
  await page.press('Control+a')
  await page.type(server.password)
  // that was the other password
  await page.until(() => document.querySelector('.server__test') === null)
  await page.click('测试连接')
  await page.until(() => document.querySelector('.server__test .dot--idle') !== null)
  await page.click('保存')
  // the configuration for which it was made has it now
  await reads(`试验机 · root@127.0.0.1:${server.port}`)
  const stored = await page.evaluate(() => localStorage.getItem('kelvaron-deploy-v1') ?? '')
  expect(stored).toContain('试验机')
  expect(stored).not.toContain(server.password)
})

test('a configuration is made by picking folders and by doing a step once, and no password gets into it', async () => {
  const service = join(server.home, 'my service')
  for (const folder of [service, join(server.home, 'www')]) mkdirSync(folder)
  writeFileSync(join(server.home, 'www/app.jar'), '')
  writeFileSync(
    join(service, 'unlock.sh'),
    "printf '[sudo] password for me: '; stty -echo; read word; stty echo; echo\n",
  )
  const fieldOf = (card: string) => `[aria-label="${card}"].stepcard`

  await fill('名称', '订单服务')
  await page.click(`${fieldOf('上传文件')} .fieldbox input`)
  await page.type(join(server.home, 'www/app.jar'))
  await page.click(`${fieldOf('上传文件')} [aria-label="浏览服务器目录"]`)
  await reads('app.jar（文件）')
  await page.click('选择')

  await page.click(`${fieldOf('启动服务')} [title^="模仿命令"]`)
  await reads('命令记录中')
  await page.until(() => document.querySelector('.coach__term :focus') !== null)
  const enter = async (line: string) => {
    await page.type(line)
    await page.press('Enter')
  }
  await enter(`cd '${service}'`)
  await enter('ls')
  await enter('sh unlock.sh')
  await reads('password for me:')
  await enter('hunter2')
  await enter('echo started > log')
  await page.until(() => document.querySelector<HTMLTextAreaElement>('.coach__notes textarea')?.value.includes('> log'))
  await page.click('确认保存')
  // each page gives the keyboard back
  await page.until(() => document.activeElement?.closest('[aria-label="启动服务"].stepcard') !== null)

  await page.click('保存')
  await reads('一键发布')
  await page.until(() => document.activeElement !== document.body)
  const stored = await page.evaluate(() => localStorage.getItem('kelvaron-deploy-v1') ?? '')
  const target = JSON.parse(stored).targets[0]
  expect(target).toMatchObject({ name: '订单服务', uploadPath: join(server.home, 'www/app.jar') })
  const restart = target.steps.find(({ kind }: DeployStep) => kind === 'restart')
  expect(restart.commands).toEqual([`cd '${service}'`, 'sh unlock.sh', 'echo started > log'])
  expect(stored).not.toContain('hunter2')
})

test('a double click leaves one page and removes one card, also where the next one lies under the pointer', async () => {
  const bounds = await page.bounds()
  await page.place({ width: 700, height: 700 })
  await page.click('新建配置')
  await page.type('半成品')
  await page.click('模仿选定')
  await reads('设置上传目标')
  await page.click('返回', { count: 2 })
  await page.click('[aria-label="更新部署"].stepcard [aria-label="删除该卡片"]', { count: 2 })
  const cards = await page.evaluate(() =>
    [...document.querySelectorAll('.stepcard')].map((card) => card.getAttribute('aria-label')),
  )
  expect(cards).toEqual(['本地编译', '云端备份', '上传文件', '启动服务', '健康检查', '删除历史'])
  await page.click('取消')
  await page.click('放弃保存')
  await page.place(bounds)
})

test('nothing that was filled in is lost at one press', async () => {
  const dialog = () => page.evaluate(() => document.querySelector('[role="dialog"] h2')?.textContent)
  const deletes = '[aria-label="上传文件"].stepcard [aria-label="删除该卡片"]'
  await page.click('新建配置')
  await page.click('[aria-label="上传文件"].stepcard .fieldbox input')
  await page.type('/srv/app')
  await page.click(deletes)
  expect(await dialog()).toBe('删除「上传文件」？')
  await page.press('Escape')
  await page.click('返回')
  expect(await dialog()).toBe('有未保存的修改')
  await page.press('Escape')
  await page.click(deletes)
  await page.click('[role="dialog"] .btn--danger')
  await page.until(() => document.querySelector('[aria-label="上传文件"].stepcard') === null)
  await page.click('返回')
  await page.click('放弃保存')
  await reads('一键发布')
})

test('a page that is loaded anew in the middle of a rehearsal leaves no login behind', async () => {
  const rehearsals = () =>
    page.evaluate(async () => {
      const { sessions } = await window.kelvaron.shellList()
      return sessions.filter(({ label }) => label?.startsWith('发布演练')).length
    })
  await page.click('新建配置')
  await page.click('模仿选定')
  await reads('命令记录中')
  expect(await rehearsals()).toBe(1)
  await page.reload()
  await waitFor(
    async () => (await rehearsals()) === 0,
    () => 'the end of the login',
  )
  await page.click('[data-view="deploy"]')
})

test('a configuration whose server was deleted is given no other one by itself', async () => {
  await configure({ serverId: '' })
  await page.click('.hero [title="编辑"]')
  await reads('选择服务器')
  expect(await page.evaluate(() => document.querySelector('[title^="正式保存需填齐"]:disabled') !== null)).toBe(true)
  await page.click('取消')
})

test('a site is published, repaired by an answer, published again, and the first version comes back', async () => {
  const site = join(app.home, 'site')
  const live = join(server.home, 'www site')
  const write = (files: Readonly<Record<string, string>>) => {
    mkdirSync(join(site, 'css'), { recursive: true })
    for (const [name, text] of Object.entries(files)) writeFileSync(join(site, name), text)
  }
  const filesOnServer = () =>
    Object.fromEntries(
      readdirSync(live, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => [name, readFileSync(join(parentPath, name), 'utf8')]),
    )
  const steps = [
    card('backup', { srcDir: live, backupRoot: join(server.home, 'old'), scope: 'all', note: '移动备份' }),
    card('upload', { dest: live }),
    card('update', { dir: live, cmdsText: 'test -f index.html && cat mark.txt' }),
  ]
  await configure({ id: 't-1', name: '官网', source: 'local', localArtifactDir: site, remoteDir: live, steps })

  write({ 'index.html': 'one', 'css/site.css': 'red' })
  await page.click('一键发布', { count: 2 })
  await page.click('确认发布')
  // the file that the last command shows isn't there
  await page.until(() => document.querySelector('.question input') === document.activeElement)
  // it begins with the command that has failed
  await page.until(() => document.querySelector<HTMLInputElement>('.question input')?.value.endsWith('cat mark.txt'))
  await page.press('Control+a')
  await page.type('echo fine')
  // it takes no Enter that may have been meant for another question
  await page.until(() => document.querySelector('.question .btn--primary:enabled') !== null)
  await page.press('Enter')
  await reads('已完成')
  expect(filesOnServer()).toEqual({ 'index.html': 'one', 'site.css': 'red' })

  write({ 'index.html': 'two', 'css/site.css': 'blue', 'new.html': 'new' })
  await page.click('[title="立即发布「官网」"] button')
  await page.until(() => document.querySelectorAll('.version').length === 2)
  expect(filesOnServer()).toEqual({ 'index.html': 'two', 'site.css': 'blue', 'new.html': 'new' })

  await page.click('回滚上一版')
  await page.click('确认回滚')
  await reads('回滚至 v')
  expect(filesOnServer()).toEqual({ 'index.html': 'one', 'site.css': 'red', 'new.html': 'new' })
  expect(existsSync(join(app.dataFolder, 'deploy-runs.json'))).toBe(true)
})

test('a crash in the middle of a first publish leaves the way back, and the next start says so', async () => {
  const live = join(server.home, 'first site')
  mkdirSync(live)
  writeFileSync(join(live, 'index.html'), 'customers')
  const steps = [
    card('backup', { srcDir: live, backupRoot: join(server.home, 'first'), scope: 'all', note: '移动备份' }),
    card('upload', { dest: live }),
    card('update', { dir: live, cmdsText: 'sleep 60' }),
  ]
  const localArtifactDir = join(app.home, 'site')
  await configure({ id: 't-3', name: '新站', source: 'local', localArtifactDir, remoteDir: live, steps })
  // an Enter that is held down asks, and doesn't answer as well
  await page.until(() => {
    document.querySelector<HTMLElement>('.hero .btn--primary')?.focus()
    return document.activeElement?.textContent === '一键发布'
  })
  for (const autoRepeat of [false, true, true]) {
    const key = { key: 'Enter', code: 'Enter', windowsVirtualKeyCode: 13, text: '\r', autoRepeat }
    await page.devtools('Input.dispatchKeyEvent', { type: 'keyDown', ...key })
  }
  await page.click('确认发布')
  await reads('sleep 60')
  await app.kill()

  await startAgain()
  await reads('没有完成')
  await (await app.window('/perm-popup')).until(() => document.body.textContent.includes('发布中断：新站'))
  await page.click('还原')
  await page.click('确认回滚')
  // what was cut off here still runs on the server
  await reads('上次中断后还在执行的命令')
  await page.click('跳过继续')
  await reads('回滚至 v')
  expect(readFileSync(join(live, 'index.html'), 'utf8')).toBe('customers')
})

/** Answers the process of a script on the server that the first Ctrl-C doesn't end, only the program in front of it. */
async function publishSlowly(id: string): Promise<number> {
  const live = join(server.home, id)
  mkdirSync(live)
  const script = "echo $$ > begun; bash -c 'trap exit INT; sleep 60 & wait'; sleep 60; touch late"
  writeFileSync(join(live, 'update.sh'), script)
  const steps = [{ ...makeDeployStep('update'), commands: [`cd '${live}'`, 'bash update.sh'] }]
  await configure({ id, name: '服务', source: 'none', steps })
  await page.click('一键发布')
  await page.click('确认发布')
  const begun = join(live, 'begun')
  return waitFor(() => existsSync(begun) && Number(readFileSync(begun)), 'the command')
}

async function hasEnded(shell: number, id: string): Promise<void> {
  await vi.waitFor(() => expect(() => process.kill(shell, 0)).toThrow())
  expect(existsSync(join(server.home, id, 'late'))).toBe(false)
}

test('a logout in the middle of a publish ends the command on the server', async () => {
  const shell = await publishSlowly('logout')
  process.kill(app.pid, 'SIGTERM')
  await app.ended
  await hasEnded(shell, 'logout')
  await startAgain()
})

test('quitting in the middle of a publish asks, and ends the command on the server', async () => {
  const shell = await publishSlowly('quit')
  await page.evaluate(() => window.kelvaron?.setSetting('ui.closeBehavior', 'quit'))
  await page.click('[title="关闭"]')
  await reads('发布进行中，退出会终止：服务')
  await page.click('退出')
  await app.ended
  await hasEnded(shell, 'quit')
  const [run] = JSON.parse(readFileSync(join(app.dataFolder, 'deploy-runs.json'), 'utf8')).recent
  const error = expect.stringMatching(/^Pelora 中途退出，做到「更新部署」时中断。服务器上的文件可能不全/)
  expect(run).toMatchObject({ targetName: '服务', ok: false, error })
})
