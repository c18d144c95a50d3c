import { execFileSync } from 'node:child_process'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** For the application its disk is full: it can't write one more byte, as long as this holds. */
const setRoom = ({ pid }: RunningApp, room: 'none' | 'enough') =>
  execFileSync('prlimit', [`--pid=${pid}`, `--fsize=${room === 'none' ? 0 : 'unlimited'}:unlimited`])

test.skipIf(process.platform !== 'linux')(
  'a full disk, a lost cloud and a hard end cost no work, and no task is done twice',
  async () => {
    const folder = mkdtempSync(join(tmpdir(), 'trouble-'))
    const home = join(folder, 'home')
    const dataFolder = join(home, 'data')
    mkdirSync(dataFolder, { recursive: true })
    const stateFile = join(folder, 'cloud', 'state.json')
    const agentLog = join(home, 'agent.log')
    let cloud: LocalCloud = await startLocalCloud({ stateFile })
    const start = (loggedIn: boolean) =>
      launchApp({ home, dataFolder, cloud, loggedIn, path: [FAKE_AGENTS], env: { FAKE_AGENT_LOG: agentLog } })
    const open = (main: AppWindow) =>
      main.evaluate(async (cwd) => {
        const meta = { cmd: 'claude' }
        const options = { kind: 'cli', presetId: 'preset-1', initialCommand: 'claude', label: 'api', meta } as const
        return (await window.kelvaron.shellSpawn(cwd, options)).sessionId
      }, home)
    const add = (main: AppWindow, id: string, ...titles: string[]) =>
      main.evaluate(
        (id, titles) =>
          window.kelvaron.taskAddBulk(
            id,
            titles.map((title) => ({ title })),
          ),
        id,
        titles,
      )
    const reaches = (main: AppWindow, id: string, ...wanted: string[]) =>
      waitFor(
        async () => {
          const { items } = await main.evaluate((id) => window.kelvaron.taskGet(id), id)
          return items.map(({ title, status }) => `${title}: ${status}`).join() === wanted.join()
        },
        () => wanted.join(),
      )
    const took = () =>
      readFileSync(agentLog, 'utf8')
        .split('\n')
        .flatMap((line) => /"took".*【任务内容】([a-z]+)/.exec(line)?.[1] ?? [])
    /** The newest of a database stands in its journal. */
    const isOnDisk = (file: string, text: string) =>
      waitFor(
        () =>
          [file, `${file}-wal`]
            .map((name) => join(dataFolder, name))
            .some((path) => existsSync(path) && readFileSync(path).includes(text)),
        () => `${text} in ${file}`,
      )

    try {
      {
        await using app = await start(true)
        const main = await app.window('/main')
        const id = await open(main)
        await add(main, id, 'before')
        await reaches(main, id, 'before: done')
        await isOnDisk('task-queues.sqlite3', 'before')

        await cloud.close()
        setRoom(app, 'none')
        await add(main, id, 'meanwhile')
        await main.evaluate(async (cwd) => {
          await window.kelvaron.setSetting('ui.theme', 'paper')
          await window.kelvaron.planCreate({
            name: 'nightly',
            kind: 'cli_run',
            trigger: { kind: 'daily', time: '04:00' },
            cli: { cmd: 'claude' },
            cwd,
            tasks: [{ title: 'x', detail: 'x' }],
          })
          const provider = { cli: 'claude', name: 'refused', baseUrl: 'https://model.test', model: 'm' } as const
          const { ok } = await window.kelvaron.cliProviderSave(provider)
          if (ok) throw new Error('saved, without room')
        }, home)
        // all goes on, and the user hears of it once
        await reaches(main, id, 'before: done', 'meanwhile: done')
        const told = async () => (await app.notifications()).filter(({ title }) => title === '改动暂时无法保存')
        await waitFor(async () => (await told()).length > 0, 'the notice')
        await isOnDisk('task-queues.sqlite3', 'before')

        setRoom(app, 'enough')
        await isOnDisk('task-queues.sqlite3', 'meanwhile')
        await isOnDisk('scheduled-plans.json', 'nightly')
        await isOnDisk('kelvaron-memory.sqlite', 'paper')
        expect(await told()).toHaveLength(1)

        await add(main, id, 'long [slow 600]', 'afterwards')
        await waitFor(() => took().includes('long'), 'the agent at its long task')
        await isOnDisk('task-queues.sqlite3', 'afterwards')
        await app.kill()
      }

      cloud = await startLocalCloud({ stateFile })
      await using app = await start(false)
      const main = await app.window('/main')
      const id = await open(main)
      await waitFor(() => took().filter((title) => title === 'long').length === 2, 'the long task once more')
      await reaches(main, id, 'before: done', 'meanwhile: done', 'long [slow 600]: executing', 'afterwards: queued')
      expect(took()).toEqual(['before', 'meanwhile', 'long', 'long'])
      expect(await main.evaluate(() => window.kelvaron.getSetting('ui.theme'))).toBe('paper')
      const { plans } = await main.evaluate(() => window.kelvaron.planList())
      expect(plans.map(({ name }) => name)).toEqual(['nightly'])
      const { providers } = await main.evaluate(() => window.kelvaron.cliProviderList())
      expect(providers).toEqual([])
      // what the cloud has missed reaches it now
      const headers = { authorization: `Bearer ${cloud.loginToken()}` }
      await waitFor(
        async () => (await (await fetch(`${cloud.url}/api/v1/planner/tasks`, { headers })).text()).includes('nightly'),
        'the plan in the cloud',
      )
    } finally {
      await cloud.close()
      rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 })
    }
  },
  240_000,
)
