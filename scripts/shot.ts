import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { PageBridge, RequestMethod, WindowRoute } from '@kelvaron/shared'
import { THEMES } from '../apps/desktop/renderer/src/base/themes.ts'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from '../apps/desktop/test/support/launch-app.ts'
import { TestServer } from '../apps/desktop/test/support/ssh-server.ts'
import { waitFor } from '../apps/desktop/test/support/wait-for.ts'
import { build } from './build.ts'
import { shootDeploy } from './shot-deploy.ts'
import { shootDesktop } from './shot-desktop.ts'
import { addManyPlans, addReminders, shootSchedule, writePlans } from './shot-plans.ts'
import { addProviders, shootModels } from './shot-providers.ts'
import { shootReports } from './shot-reports.ts'
import { shootUpdates } from './shot-updates.ts'
import { useTemporaryFolder } from './temporary-folder.ts'
import { provideBrowser } from './window-program.ts'

const root = join(import.meta.dirname, '..')

const SIZES: readonly Size[] = [
  { width: 1260, height: 720 },
  { width: 600, height: 560 },
]

interface Size {
  readonly width: number
  readonly height: number
}

/** A small laptop, where everything is tight, and a large screen. */
const SCREENS = ['1280x720', '1920x1080']

interface Look {
  readonly name: string
  readonly theme: string
  readonly wallpaper?: string
}

const LOOKS: readonly Look[] = [
  ...THEMES.map(({ id }) => ({ name: id, theme: id })),
  { name: 'dark-wallpaper', theme: 'dark', wallpaper: './wallpapers/bg-05.jpg' },
  { name: 'light-wallpaper', theme: 'light', wallpaper: './wallpapers/bg-02.jpg' },
]

/** Enough of the wallpaper to see what it does to the text. */
const FROST = '60'

export async function run(): Promise<void> {
  const folder = join(root, 'shots')
  provideBrowser()
  if (!(await build())) process.exit(1)
  useTemporaryFolder()
  rmSync(folder, { recursive: true, force: true })
  const photographer = new Photographer(folder)
  await takeTurns([...photographer.series(), ...SCREENS.map((screen) => () => shootDesktop(screen, folder))])
  console.log(`The pictures are in ${folder}`)
}

/** Each series has an application of its own, with its browser: all at once they would wait for each other too long. */
const AT_A_TIME = 3

export async function takeTurns(series: readonly (() => Promise<void>)[]): Promise<void> {
  const waiting = series.values()
  const failures: unknown[] = []
  const shoot = async () => {
    // what fails takes no other pictures with it
    for (const next of waiting) await next().catch((error) => failures.push(error))
  }
  await Promise.all(Array.from({ length: AT_A_TIME }, shoot))
  if (failures.length > 0) throw new AggregateError(failures, 'Some pictures are missing')
}

/** Saves a picture of every window and view in every look and size, with agents at work in them. */
export class Photographer {
  readonly #folder: string
  readonly #looks: readonly Look[]
  readonly #sizes: readonly Size[]

  constructor(folder: string, looks = LOOKS, sizes = SIZES) {
    this.#folder = folder
    this.#looks = looks
    this.#sizes = sizes
  }

  /** The longest come first. */
  series(): readonly (() => Promise<void>)[] {
    return [
      () => this.#shootWork(),
      () => this.#shootDeployments(),
      () => this.#shootStatistics(),
      () => this.#shootPlans(),
      () => this.#shootLogin(),
      () => this.#shootReleases(),
    ]
  }

  async #shootLogin(): Promise<void> {
    await using app = await launchApp({ loggedIn: false, args: ['--show'] })
    const main = await app.window('/main')
    await main.until(() => document.querySelector('.login__card') !== null)
    for (const look of this.#looks) {
      await dress(main, [main], look)
      await this.#shootSizes(main, `login-${look.name}`)
    }
  }

  async #shootPlans(): Promise<void> {
    const dataFolder = mkdtempSync(join(tmpdir(), 'pelora-shot-'))
    writePlans(dataFolder)
    {
      await using app = await launchApp({ dataFolder, args: ['--show'] })
      await addReminders(app)
      const main = await app.window('/main')
      for (const look of this.#looks) {
        await dress(main, [main], look)
        await shootSchedule(main, (name) => this.#shootSizes(main, `${name}-${look.name}`))
      }
      await addManyPlans(main)
      await this.#shootSizes(main, 'plans-many')
    }
    rmSync(dataFolder, { recursive: true, force: true })
  }

  async #shootStatistics(): Promise<void> {
    await using app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'] })
    const main = await app.window('/main')
    await shootReports(app, main, (name) => this.#shootLooks(main, name))
  }

  async #shootDeployments(): Promise<void> {
    const server = await TestServer.start()
    {
      await using app = await launchApp({ path: [server.clientFolder()], args: ['--show'] })
      const main = await app.window('/main')
      await shootDeploy(main, server, (name) => this.#shootLooks(main, name))
    }
    await server.close()
  }

  async #shootReleases(): Promise<void> {
    await using app = await launchApp({ args: ['--show'] })
    const installer = join(app.home, 'Pelora-Setup-1.9.1-code43.exe')
    writeFileSync(installer, Buffer.alloc(20_000_000))
    const main = await app.window('/main')
    await shootUpdates(app, main, installer, (name) => this.#shootLooks(main, name))
  }

  async #shootWork(): Promise<void> {
    await using app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'] })
    app.cloud.disturb('GET /api/v1/app-versions/latest', {
      status: 200,
      // the desktop asks at the same address: a newer one would be offered
      body: { id: 'phone', version: '0.1.0', fileName: 'pelora.apk', fileSize: 48_000_000 },
    })
    const main = await app.window('/main')
    const agentsAtWork = await openTerminals(app, main)
    await this.#shootCards(main, await app.window('/perm-popup'), agentsAtWork.quick)
    const windows = await openWindows(app, main, agentsAtWork.weather)

    await addProviders(main)

    const views = await main.evaluate(() =>
      [...document.querySelectorAll<HTMLElement>('[data-view]')].map((button) => button.dataset.view),
    )

    for (const look of this.#looks) {
      await dress(main, [main, ...windows.values()], look)
      for (const view of views) {
        await main.click(`[data-view="${view}"]`)
        await this.#shootSizes(main, `${view}-${look.name}`)
      }
      await shootModels(main, (name) => this.#shootSizes(main, `${name}-${look.name}`))
      for (const [name, window] of windows) await this.#shoot(window, `${name}-${look.name}`)
    }
  }

  /** Cards go by themselves, the question after two minutes: their pictures come first, each with a newly finished task. */
  async #shootCards(main: AppWindow, popup: AppWindow, sessionId: string): Promise<void> {
    for (const look of this.#looks) {
      await dress(main, [popup], look)
      await call(main, 'taskAddBulk', sessionId, [{ title: '写好本周的发布说明' }])
      await popup.until(() => {
        const cards = document.querySelector('#perm-popup-cards')
        return cards?.querySelector('.popup--done') && cards.getBoundingClientRect().bottom <= innerHeight
      })
      await this.#shoot(popup, `popup-${look.name}`)
      await popup.evaluate(() => document.querySelector<HTMLElement>('.popup--done [aria-label="关闭"]')?.click())
    }
  }

  async #shootLooks(main: AppWindow, name: string): Promise<void> {
    for (const look of this.#looks) {
      await dress(main, [main], look)
      await this.#shootSizes(main, `${name}-${look.name}`)
    }
  }

  async #shootSizes(window: AppWindow, name: string): Promise<void> {
    for (const size of this.#sizes) {
      await window.place(size)
      await window.until((width) => innerWidth === width, size.width)
      await this.#shoot(window, `${name}-${size.width}`)
    }
  }

  async #shoot(window: AppWindow, name: string): Promise<void> {
    // A view is loaded when it is first shown.
    await window.until(() => {
      const view = document.querySelector('.view:not([hidden])')
      return !view || view.childElementCount > 0
    })
    await window.evaluate(async () => {
      const wallpaper = new Image()
      wallpaper.src = getComputedStyle(document.documentElement).getPropertyValue('--app-bg-image').slice(5, -2)
      await Promise.allSettled([wallpaper, ...document.images].map((image) => image.src && image.decode()))
      // What fades in or slides is finished first; what never ends, such as a busy dot, is not waited for.
      const ending = document
        .getAnimations()
        .filter((animation) => Number.isFinite(animation.effect?.getComputedTiming().endTime))
      await Promise.allSettled(ending.map((animation) => animation.finished))
    })
    await window.screenshot(join(this.#folder, `${name}.png`))
  }
}

/** One agent works through its tasks, one asks for permission, one is quickly done with whatever it gets. */
async function openTerminals(app: RunningApp, main: AppWindow): Promise<{ weather: string; quick: string }> {
  const open = async (project: string, cmd: string, script: string, titles: string[]) => {
    const path = join(app.home, project)
    mkdirSync(path)
    writeFileSync(join(path, 'fake-agent.txt'), script)
    const options = { kind: 'cli', initialCommand: cmd, label: project, meta: { cmd } } as const
    const { sessionId } = await call(main, 'shellSpawn', path, options)
    const tasks = titles.map((title) => ({ title }))
    if (tasks.length > 0) await call(main, 'taskAddBulk', sessionId, tasks)
    return sessionId
  }
  const quick = await open('发布说明', 'gemini', '', [])
  await open('前端页面', 'codex', '[run npm install charts]', ['安装图表组件', '把首页的表格换成折线图'])
  const weather = await open('天气服务', 'claude', '[lines 12]\n[slow 900]', [
    '整理接口文档',
    '修复夏令时切换当天每小时预报少一个小时的错误',
    '补充单元测试',
    '更新依赖',
  ])
  await waitFor(
    async () => (await call(main, 'taskGet', weather)).items[1]?.status === 'executing',
    () => 'the second task at work',
  )
  await main.click('天气服务')
  return { weather, quick }
}

async function openWindows(app: RunningApp, main: AppWindow, sessionId: string): Promise<Map<string, AppWindow>> {
  const picture = readFileSync(join(root, 'apps/desktop/renderer/public/wallpapers/bg-05.jpg'))
  const saved = await call(main, 'saveAttachment', {
    name: '设计稿.jpg',
    mimeType: 'image/jpeg',
    base64: picture.toString('base64'),
  })

  await call(main, 'openTaskWindow', { sessionId })
  await call(main, 'taskDetailOpen', {
    sessionId,
    taskId: 't_1',
    title: '整理接口文档',
    index: 1,
    groupName: '后端',
    sessionName: '天气服务',
    typeLabel: '任务',
    statusText: '已完成',
    started: true,
    running: false,
    start: '10:24',
    end: '10:31',
    dur: '7 分钟',
    detail: '把预报接口的参数、返回值和错误码写进 docs/api.md，并附上一个能直接运行的例子。',
    result: '接口文档已整理，三个例子都能直接运行',
    resultDetail: '写好了 docs/api.md：\n- 参数与返回值各一张表\n- 错误码 12 个\n- 例子已在本机跑过',
    hasPrev: false,
    hasNext: true,
  })
  await call(main, 'openImagePreview', { url: saved.url, name: '设计稿.jpg' })

  const routes: Record<string, WindowRoute> = {
    'task-window': '/taskq-window',
    'task-detail': '/task-detail-window',
    'image-preview': '/image-preview',
    pet: '/floating',
  }
  const windows = new Map<string, AppWindow>()
  for (const [name, route] of Object.entries(routes)) windows.set(name, await app.window(route))
  return windows
}

async function dress(main: AppWindow, windows: readonly AppWindow[], look: Look): Promise<void> {
  await call(main, 'setSetting', 'ui.theme', look.theme)
  await call(main, 'setSetting', 'ui.bgFrost', FROST)
  await call(main, 'setSetting', 'ui.bgImage', look.wallpaper ?? '')
  for (const window of windows) {
    await window.until(
      (theme, wallpaper) => {
        const { classList } = document.documentElement
        return classList.contains(theme) && classList.contains('has-bg-image') === wallpaper
      },
      `theme-${look.theme}`,
      Boolean(look.wallpaper),
    )
  }
}

/** Calls the page bridge as the page itself would. */
function call<Method extends RequestMethod>(
  page: AppWindow,
  method: Method,
  ...args: Parameters<PageBridge[Method]>
): Promise<Awaited<ReturnType<PageBridge[Method]>>> {
  return page.evaluate(
    (name, sent) => (window.kelvaron[name] as (...values: unknown[]) => never)(...sent),
    method,
    args as unknown[],
  )
}
