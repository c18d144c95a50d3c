import { mkdirSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { APP_VIEWS, type PageBridge, type RequestMethod, type WindowRoute } from '@kelvaron/shared'
import { THEMES } from '../apps/desktop/renderer/src/app/themes.ts'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import { launchApp, type RunningApp } from '../apps/desktop/test/support/launch-app.ts'
import { waitFor } from '../apps/desktop/test/support/wait-for.ts'
import { build } from './build.ts'
import { provideBrowser } from './window-program.ts'

const root = join(import.meta.dirname, '..')
const folder = join(root, 'shots')

const SIZES = [
  { width: 1260, height: 720 },
  { width: 600, height: 560 },
]

/** Saves a picture of every window and view in every theme, with agents at work in them. */
export async function run(): Promise<void> {
  provideBrowser()
  if (!(await build())) process.exit(1)
  rmSync(folder, { recursive: true, force: true })
  await Promise.all([shootLogin(), shootWork()])
  console.log(`The pictures are in ${folder}`)
}

async function shootLogin(): Promise<void> {
  await using app = await launchApp({ loggedIn: false, args: ['--show'] })
  const main = await app.window('/main')
  for (const { id } of THEMES) {
    await applyTheme(main, [main], id)
    await shootSizes(main, `login-${id}`)
  }
}

async function shootWork(): Promise<void> {
  const agents = join(root, 'apps/desktop/test/fake-agent/bin')
  await using app = await launchApp({ path: [agents], args: ['--show'] })
  const main = await app.window('/main')
  await openTerminals(app, main)
  const windows = await openWindows(app, main)

  for (const { id } of THEMES) {
    await applyTheme(main, [main, ...windows.values()], id)
    for (const view of APP_VIEWS) {
      await main.click(VIEW_NAMES[view])
      await shootSizes(main, `${view}-${id}`)
    }
    for (const [name, window] of windows) await shoot(window, `${name}-${id}`)
  }
}

/** The names on the rail. */
const VIEW_NAMES = {
  terminal: '编程',
  schedule: '任务',
  deploy: '发布',
  report: '统计',
  model: '模型',
  settings: '设置',
}

/** One agent works through its tasks, one asks for permission. */
async function openTerminals(app: RunningApp, main: AppWindow): Promise<void> {
  const project = join(app.home, 'weather')
  mkdirSync(project)
  const open = async (label: string, cmd: string, titles: string[]) => {
    const { sessionId } = await call(main, 'shellSpawn', project, {
      kind: 'cli',
      initialCommand: cmd,
      label,
      meta: { cmd },
    })
    await call(
      main,
      'taskAddBulk',
      sessionId,
      titles.map((title) => ({ title })),
    )
    return sessionId
  }
  const busy = await open('天气服务', 'claude', ['整理接口文档', '修复时区错误 [slow 600]', '补充单元测试', '更新依赖'])
  await open('前端页面', 'codex', ['安装图表组件 [run npm install charts]'])
  await waitFor(
    async () => (await call(main, 'taskGet', busy)).items.some(({ status }) => status === 'executing'),
    () => 'a task at work',
  )
}

async function openWindows(app: RunningApp, main: AppWindow): Promise<Map<string, AppWindow>> {
  const { sessions } = await call(main, 'shellList')
  const sessionId = sessions[0]?.sessionId ?? ''
  const picture = join(app.home, 'picture.svg')
  writeFileSync(
    picture,
    '<svg xmlns="http://www.w3.org/2000/svg" width="640" height="360"><rect width="640" height="360" fill="#5fb3ff"/></svg>',
  )

  await call(main, 'openTaskWindow', { sessionId })
  await call(main, 'taskDetailOpen', {
    sessionId,
    taskId: 't_1',
    title: '修复时区错误',
    index: 2,
    groupName: '天气',
    sessionName: '天气服务',
    typeLabel: '任务',
    statusText: '执行中',
    started: true,
    running: true,
    start: '10:24',
    dur: null,
    detail: '夏令时切换当天，每小时预报会少一个小时。请找出原因并补上测试。',
    hasPrev: true,
    hasNext: true,
  })
  await call(main, 'openImagePreview', { url: `file://${picture}`, name: 'picture.svg' })

  const routes: Record<string, WindowRoute> = {
    'task-window': '/taskq-window',
    'task-detail': '/task-detail-window',
    'image-preview': '/image-preview',
    popup: '/perm-popup',
    pet: '/floating',
  }
  const windows = new Map<string, AppWindow>()
  for (const [name, route] of Object.entries(routes)) windows.set(name, await app.window(route))
  return windows
}

async function applyTheme(main: AppWindow, windows: readonly AppWindow[], theme: string): Promise<void> {
  await call(main, 'setSetting', 'ui.theme', theme)
  for (const window of windows) {
    await window.until((name) => document.documentElement.classList.contains(name), `theme-${theme}`)
  }
}

async function shootSizes(window: AppWindow, name: string): Promise<void> {
  for (const size of SIZES) {
    await window.place(size)
    await window.until((width) => innerWidth === width, size.width)
    await shoot(window, `${name}-${size.width}`)
  }
}

async function shoot(window: AppWindow, name: string): Promise<void> {
  // What fades in or slides is finished first; what never ends, such as a busy dot, is not waited for.
  await window.evaluate(() =>
    Promise.allSettled(
      document
        .getAnimations()
        .filter((animation) => Number.isFinite(animation.effect?.getComputedTiming().endTime))
        .map((animation) => animation.finished),
    ).then(() => undefined),
  )
  await window.screenshot(join(folder, `${name}.png`))
}

/** Calls the page bridge as the page itself would. */
function call<Method extends RequestMethod>(
  window: AppWindow,
  method: Method,
  ...args: Parameters<PageBridge[Method]>
): Promise<Awaited<ReturnType<PageBridge[Method]>>> {
  return window.evaluate(
    (name, sent) => {
      const bridge = Reflect.get(globalThis, 'kelvaron') as Record<string, (...values: unknown[]) => unknown>
      return bridge[name]?.(...sent) as never
    },
    method as string,
    args as unknown[],
  )
}
