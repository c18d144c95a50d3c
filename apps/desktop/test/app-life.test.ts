import { existsSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, type LaunchOptions, launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** Starting and ending, with everything that has to survive it. */

let folder: string
let cloud: LocalCloud

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'app-life-'))
  cloud = await startLocalCloud()
})
afterAll(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
})

/** The same user on the same computer, start after start. */
function computer(name: string) {
  const home = join(folder, name)
  const dataFolder = join(home, 'data')
  mkdirSync(dataFolder, { recursive: true })
  const start = (options: Pick<LaunchOptions, 'loggedIn' | 'path'> = {}) =>
    launchApp({ home, dataFolder, cloud, loggedIn: false, ...options })
  return { home, dataFolder, start }
}

const showsFrame = (main: AppWindow) => main.until(() => document.querySelector('nav') !== null)

/** The messages of the lifecycle log since the last start. */
function messagesOf(log: string): string[] {
  const messages = log.trimEnd().split('\n')
  return messages.slice(messages.findLastIndex((line) => line.includes('] START '))).map((line) => line.slice(27))
}

/** An agent terminal of one preset; its tasks wait, since no agent was started in it. */
const openTerminal = (main: AppWindow, cwd: string) =>
  main.evaluate(async (folder) => {
    const options = { kind: 'cli', presetId: 'preset-1', label: 'api', meta: { cmd: 'claude' } } as const
    return (await window.kelvaron.shellSpawn(folder, options)).sessionId
  }, cwd)

const titles = async (main: AppWindow, sessionId: string) => {
  const { items } = await main.evaluate((id) => window.kelvaron.taskGet(id), sessionId)
  return items.map(({ title }) => title)
}

describe.concurrent('the application', () => {
  test('asks for a login once, and keeps it', async () => {
    const { start } = computer('login')
    {
      await using app = await start()
      const main = await app.window('/main')
      await main.click('使用飞书登录')
      const address = await waitFor(() => app.opened()[0], 'the login page in the browser')
      expect(await (await fetch(address)).text()).toContain('授权登录')
      // the page learns of the login all the same
      await main.reload()
      await fetch(address, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })
      await showsFrame(main)
    }
    await using app = await start()
    await showsFrame(await app.window('/main'))
    expect(app.opened()).toEqual([])
  })

  test('runs once: a second start shows the first window', async () => {
    const { start } = computer('twice')
    await using first = await start({ loggedIn: true })
    const main = await first.window('/main')
    await main.evaluate(() => window.kelvaron.hideMainWindow())
    expect(await main.state()).toMatchObject({ visible: false })

    await using second = await start()
    expect(await second.ended).toEqual({ code: 0, signal: null })
    await waitFor(async () => (await main.state()).focused, 'the first window in front')
    expect(first.log()).toContain(`SECOND_INSTANCE exit pid=${second.pid} — 已有实例在运行\n`)
    expect(messagesOf(first.log())).toContain('second-instance → reveal main')
    expect(first.log().match(/START pid/g)).toHaveLength(1)
  })

  test('ends by itself at a termination signal and loses nothing', async () => {
    const { home, start } = computer('signal')
    {
      await using app = await start({ loggedIn: true })
      const main = await app.window('/main')
      const sessionId = await openTerminal(main, home)
      await main.evaluate((id) => window.kelvaron.taskAdd(id, { title: '最后一刻的任务' }), sessionId)
      // a program that doesn't care for the hang-up
      await main.evaluate(async (folder) => {
        const { sessionId } = await window.kelvaron.shellSpawn(folder, {})
        const command = `(trap '' HUP; echo $BASHPID > pid; while :; do sleep 0.1; done) &`
        await window.kelvaron.shellStdin(sessionId, `${command}\r`)
      }, home)
      const started = join(home, 'pid')
      const pid = await waitFor(() => existsSync(started) && Number(readFileSync(started)), 'the program')
      expect(await app.terminate()).toEqual({ code: 0, signal: null })
      await waitFor(() => !existsSync(`/proc/${pid}`), 'the end of the program')
      expect(messagesOf(app.log()).slice(-4)).toEqual([
        expect.stringMatching(/^before-quit trace=.+ \| .+/),
        'will-quit',
        'quit code=0',
        'process exit code=0',
      ])
    }
    await using app = await start()
    const main = await app.window('/main')
    expect(await titles(main, await openTerminal(main, home))).toEqual(['最后一刻的任务'])
  })

  test('finds a half-written correction again after a hard end, and sends its task only when it is saved', async () => {
    const { home, start } = computer('correction')
    const openAgent = (main: AppWindow) =>
      main.evaluate(async (folder) => {
        const options = { kind: 'cli', initialCommand: 'claude', meta: { cmd: 'claude' } } as const
        return (await window.kelvaron.shellSpawn(folder, options)).sessionId
      }, home)
    const showTasks = async (app: RunningApp, main: AppWindow, sessionId: string) => {
      await main.evaluate((id) => window.kelvaron.openTaskWindow({ sessionId: id }), sessionId)
      return app.window('/taskq-window')
    }
    const waitsForEdit = (main: AppWindow, sessionId: string) =>
      main.until(async (id) => (await window.kelvaron.taskGet(id)).waitsFor === 'edit', sessionId)
    const words = '只列出表'
    {
      await using app = await start({ loggedIn: true, path: [FAKE_AGENTS] })
      const main = await app.window('/main')
      const sessionId = await openAgent(main)
      await main.evaluate(
        (id) =>
          window.kelvaron.taskAddBulk(id, [
            { title: '先做 [run true]' },
            { title: '清空数据库', detail: '清空数据库' },
          ]),
        sessionId,
      )
      const tasks = await showTasks(app, main, sessionId)
      // until the agent asks, the list moves: the press could meet the first task, which can't be edited
      await tasks.until(() => document.querySelector('.badge')?.textContent === '需确认')
      await tasks.click('li:last-child .task__more')
      await tasks.click('编辑')
      await tasks.until(() => document.activeElement?.matches('.task-edit'))
      await tasks.press('Control+a')
      await tasks.type(words)
      await tasks.reload()
      await tasks.until((text) => document.querySelector('.task-edit')?.textContent === text, words)
      await main.evaluate((id) => window.kelvaron.shellStdin(id, '1'), sessionId)
      await waitsForEdit(main, sessionId)
      await app.kill()
    }
    await using app = await start({ path: [FAKE_AGENTS] })
    const main = await app.window('/main')
    const sessionId = await openAgent(main)
    await waitsForEdit(main, sessionId)
    const tasks = await showTasks(app, main, sessionId)
    await tasks.until((text) => document.querySelector('.task-edit')?.textContent === text, words)
    await tasks.until(() => document.activeElement?.matches('.compose .compose__text:not(.task-edit)'))
    await tasks.click('保存')
    await tasks.until(() => document.querySelectorAll('.task--done').length === 2)
    expect(await titles(main, sessionId)).toEqual(['先做 [run true]', words])
  })

  test('runs a plan that is due, and says how it went, also after a hard end', async () => {
    const { home, dataFolder, start } = computer('plans')
    // the agent writes its log beside this
    writeFileSync(join(home, 'fake-agent.txt'), '')
    const told = () => {
      const log = readFileSync(join(home, 'fake-agent.txt.log'), 'utf8').split('\n')
      return log.flatMap((line) => /"took".*【任务内容】(\w+)/.exec(line)?.[1] ?? [])
    }
    const plan = {
      id: 'sp_1',
      name: 'nightly',
      enabled: true,
      kind: 'cli_run',
      trigger: { kind: 'daily', time: '00:00' },
      cli: { cmd: 'claude' },
      cwd: home,
      tasks: [{ title: 'first' }, { title: 'second' }],
      nextFireAt: Date.now(),
    }
    writeFileSync(join(dataFolder, 'scheduled-plans.json'), JSON.stringify({ version: 1, plans: [plan] }))
    const planIn = async (main: AppWindow) => (await main.evaluate(() => window.kelvaron.planList())).plans[0]
    const ends = (main: AppWindow, summary: string) =>
      waitFor(async () => (await planIn(main))?.lastRun?.summary === summary, `the plan: ${summary}`)
    const runNow = (main: AppWindow, title: string) =>
      main.evaluate(async (title) => {
        await window.kelvaron.planUpdate('sp_1', { tasks: [{ title, detail: '' }] })
        return window.kelvaron.planRunNow('sp_1')
      }, title)
    {
      await using app = await start({ path: [FAKE_AGENTS] })
      const main = await app.window('/main')
      await ends(main, '完成 2/2')
      expect((await planIn(main))?.nextFireAt).toBeGreaterThan(Date.now())
      // whoever looks at the desktop's notices in the morning reads how it ended
      expect((await app.notifications()).map(({ title }) => title)).toEqual(['定时任务完成：nightly'])
      await runNow(main, 'third [slow 60]')
      await waitFor(() => told().includes('third'), 'the agent at its work')
      await app.kill()
    }
    await using app = await start({ path: [FAKE_AGENTS] })
    const main = await app.window('/main')
    await ends(main, '中断（应用重启），完成 0/1')
    await runNow(main, 'fourth')
    await ends(main, '完成 1/1')
    expect((await app.notifications()).map(({ title }) => title)).toEqual([
      '定时任务已停止：nightly',
      '定时任务完成：nightly',
    ])
    expect(told()).toEqual(['first', 'second', 'third', 'fourth'])
  })

  test('keeps damaged settings aside, begins with new ones and says so', async () => {
    const { dataFolder, start } = computer('damaged')
    const file = join(dataFolder, 'kelvaron-memory.sqlite')
    writeFileSync(file, 'this is no database, but somebody may rescue it')
    writeFileSync(join(dataFolder, 'scheduled-plans.json'), '{"version": 1, "pl')
    await using app = await start()
    await app.window('/main')
    const [kept = ''] = readdirSync(dataFolder).filter((name) => name.includes('.sqlite.broken-'))
    expect(readFileSync(join(dataFolder, kept), 'utf8')).toBe('this is no database, but somebody may rescue it')
    const told = (await app.notifications()).map(({ title }) => title)
    expect(told).toEqual(expect.arrayContaining(['设置已恢复默认', '部分数据已损坏']))
  })
})
