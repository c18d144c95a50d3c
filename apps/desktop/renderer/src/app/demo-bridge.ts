import { bridgeTable, type EventMethod, THEME_STORAGE_KEYS, type ValueOf } from '@kelvaron/shared'
import type { DemoAnswers } from './demo-answers.ts'
import { demoCode, demoPermission, demoPresets, demoQueue, demoTape, demoTerminals } from './demo-data.ts'
import { DemoRuns, seedDeployStore } from './demo-deploy.ts'
import { demoModels } from './demo-models.ts'
import { demoStatistics } from './demo-reports.ts'
import { demoServer } from './demo-server.ts'
import { demoUpdates } from './demo-updates.ts'

/**
 * Stands in for the main process while a page is open in a plain browser, during development only. The address picks
 * the scene: `?login=no`, `?empty`, `?theme=paper&wall=3&frost=40`, `?update`.
 */

type AnyListener = (value: unknown) => void

const listeners = new Map<string, Set<AnyListener>>()

/** Pushes an event to the page; also reachable from the browser's console as `demoEvent`. */
function demoEvent<Method extends EventMethod>(method: Method, value: ValueOf<Method>): void {
  for (const listener of listeners.get(method) ?? []) listener(value)
}

function demoAnswers(scene: URLSearchParams): DemoAnswers {
  const wall = scene.get('wall')
  const empty = scene.has('empty')
  const settings = new Map<string, string>([
    [THEME_STORAGE_KEYS.themeId, scene.get('theme') ?? 'dark'],
    [THEME_STORAGE_KEYS.bgImage, wall ? `./wallpapers/bg-0${wall}.jpg` : ''],
    [THEME_STORAGE_KEYS.bgFrost, scene.get('frost') ?? '100'],
  ])
  const terminals = empty ? [] : demoTerminals
  const user = { id: 'u-1', displayName: scene.has('long') ? '欧阳明月·后端平台与基础设施研发部（北京）' : '林晓' }
  let device = { deviceId: 'desktop-studio-pc', name: '公司笔记本', pairCode: '7C41E09B' }
  let loggedIn = scene.get('login') !== 'no'
  let maximized = false
  let taskWindowOpen = false
  seedDeployStore(empty)
  const runs = new DemoRuns((event) => demoEvent('onDeployProgress', event))

  return {
    getSetting: (key) => settings.get(key) || null,
    setSetting: (key, value) => {
      settings.set(key, String(value))
      demoEvent('onSettingChanged', { key, value: String(value) })
    },
    authGetState: () => ({ loggedIn, user: loggedIn ? user : null }),
    authLogin: () => {
      if (scene.has('refuse')) return { ok: false, error: '无法连接登录服务，请检查网络后重试' }
      loggedIn = true
      return { ok: true, user }
    },
    authLogout: () => ({ ok: true }),
    appVersion: () => '2.4.1',
    hasTray: () => true,
    deviceGetInfo: () => device,
    deviceSetName: (name) => {
      device = { ...device, name }
      return { ok: true, name }
    },
    deviceSetId: (id) => {
      device = { ...device, deviceId: `desktop-${id}` }
      return { ok: true, id: device.deviceId }
    },
    maximizeMainWindow: () => {
      maximized = !maximized
      return { isMaximized: maximized }
    },
    mainVisibilityGet: () => ({ visible: true, isMaximized: false }),
    deployActiveGet: () => ({ count: 0, changed: false }),
    deployExecute: ({ target }) => runs.run(target),
    deployRestart: ({ target }) => runs.run(target),
    deployRollback: ({ target }) => runs.run(target),
    deployAnswer: (qid, action) => {
      runs.answer(qid, action)
      return { ok: true }
    },
    deployAbort: (targetId) => {
      runs.stop(targetId ?? '')
      return { ok: true }
    },
    deployExportFile: (_, name) => ({ ok: true, path: `D:\\share\\${name}` }),
    appMobileLatest: () =>
      empty
        ? { ok: false, error: '尚未发布' }
        : { ok: true, version: '1.8.2', fileSize: 48_234_496, url: 'https://example.org/app.apk', qr: demoCode },
    appMobileDownload: () => ({ ok: true, path: '/home/lin/下载/pelora-1.8.2.apk' }),

    shellList: () => ({ sessions: terminals }),
    shellReplayTape: () => demoTape,
    cliIdleStateAll: () =>
      Object.fromEntries(terminals.map(({ sessionId, busy }) => [sessionId, busy ? 'busy' : 'idle'])),
    presetList: () => ({ groups: empty ? [] : demoPresets, serverTime: new Date().toISOString() }),
    ...demoModels(scene),
    ...demoUpdates(scene, user.id, (progress) => demoEvent('onUpdateProgress', progress)),
    ...demoServer((output) => demoEvent('onShellStdout', output)),
    ...demoStatistics(scene),
    projectList: () => ({ projects: [], serverTime: new Date().toISOString() }),

    taskGet: (sessionId) =>
      empty ? { sessionId, items: [], status: 'idle', updatedAt: Date.now() } : demoQueue(sessionId),
    taskWindowSessions: () => ({
      current: null,
      active: terminals[0]?.sessionId ?? '',
      sessions: terminals
        .filter((terminal) => terminal.kind === 'cli')
        .map(({ sessionId, label, meta, busy }) => ({
          sessionId,
          group: '工作台',
          name: label,
          cliCmd: meta?.cmd,
          running: busy,
        })),
    }),
    openTaskWindow: (payload) => {
      taskWindowOpen = true
      demoEvent('onTaskWindowState', { open: taskWindowOpen, sessionId: payload?.sessionId ?? null, dock: 'right' })
      return { ok: true }
    },
    closeTaskWindow: () => {
      taskWindowOpen = false
      demoEvent('onTaskWindowState', { open: taskWindowOpen, sessionId: null, dock: 'right' })
      return { ok: true }
    },
  }
}

/** What the main process pushes once a window has said that it is ready. */
const demoPushes: Readonly<Record<string, () => void>> = {
  taskqActiveSession: () => demoEvent('onCliAsking', { sessionId: 'mobile-app', asking: true }),
  taskWindowReady: () => {
    demoEvent('onTaskWindowState', { open: true, sessionId: 'order-service', dock: 'right' })
    demoEvent('onTaskWindowSession', {
      sessionId: 'order-service',
      paneInfo: { cwd: 'D:\\work\\order-service', cliCmd: 'claude' },
      group: '工作台',
      name: '订单服务',
    })
  },
  permPopupReady: () => {
    demoEvent('onCliPermRequest', demoPermission)
    demoEvent('onTaskDoneShow', {
      id: 'd-1',
      title: '工作台 · 管理后台 任务完成',
      body: '「列表页筛选条件跟随地址」已完成，队列还剩 2 项',
      sessionId: 'admin-web',
    })
  },
}

export function installDemoBridge(): void {
  const answers: Readonly<Record<string, unknown>> = demoAnswers(new URLSearchParams(location.search))
  const bridge: Record<string, unknown> = {}
  for (const [method, row] of Object.entries(bridgeTable)) {
    if (row.kind === 'event') {
      bridge[method] = (listener: AnyListener) => {
        const group = listeners.get(method) ?? new Set()
        listeners.set(method, group.add(listener))
        return () => group.delete(listener)
      }
    } else {
      bridge[method] = (...args: unknown[]) => {
        const push = demoPushes[method]
        if (push) setTimeout(push, 50)
        const answer = answers[method]
        return row.kind === 'request'
          ? Promise.resolve(typeof answer === 'function' ? answer(...args) : undefined)
          : undefined
      }
    }
  }
  Object.assign(globalThis, { kelvaron: bridge, demoEvent })
}
