import { createServer } from 'node:http'
import { type AddressInfo, connect } from 'node:net'
import { startLocalCloud } from '@kelvaron/local-cloud'
import type { TaskDetailPayload } from '@kelvaron/shared'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { REST_CHANNEL } from '../bridge/rest.ts'
import { startOnElectron } from './support/electron-app.ts'
import { waitFor } from './support/wait-for.ts'

/** The application as users run it, on each of their systems. */

type Running = Awaited<ReturnType<typeof startOnElectron>>

let running: Running

beforeEach(() => {
  for (const name of ['log', 'warn'] as const) vi.spyOn(console, name).mockImplementation(() => {})
})
afterEach(() => {
  running?.dispose()
  vi.restoreAllMocks()
})

/** Starts it and brings its main window to the front, as a second start does. */
async function open(platform: NodeJS.Platform) {
  running = await startOnElectron(platform)
  const main = await running.window('/main')
  running.app.startAgain()
  await waitFor(() => main.isFocused(), 'the main window in front')
  return { ...running, main, ask: (method: string, ...args: unknown[]) => main.webContents.invoke(method, args) }
}

const TASK: TaskDetailPayload = {
  sessionId: 'terminal',
  taskId: 'task',
  title: '任务',
  index: 1,
  groupName: '',
  sessionName: '',
  typeLabel: '',
  statusText: '',
  started: false,
  running: false,
  dur: null,
  detail: '',
  hasPrev: false,
  hasNext: false,
}

/** Longer than whatever a desktop does later. */
const settle = () => new Promise((resolve) => setTimeout(resolve, 500))

describe.each(['linux', 'win32', 'darwin'] as const)('on %s', (platform) => {
  const hasTaskbar = platform !== 'darwin'

  test('every window can be typed into, and only those that stand for themselves are in the taskbar', async () => {
    const { main, window, ask } = await open(platform)
    const isDocked = { isOnScreen: true, canBeTypedInto: true, isInTaskbar: hasTaskbar, isAboveOthers: false }
    await waitFor(() => !main.experience().isAboveOthers, 'the main window among others')
    expect(main.experience()).toEqual({ ...isDocked, canBeResized: true, hasShadow: true })
    const isFloating = { canBeTypedInto: true, isInTaskbar: false, isAboveOthers: true }
    expect((await window('/floating')).experience()).toMatchObject({ ...isFloating, isOnScreen: true })

    await ask('openTaskWindow', { sessionId: 'terminal' })
    await ask('taskDetailOpen', TASK)
    await ask('openImagePreview', { url: 'data:image/png;base64,' })
    for (const route of ['/taskq-window', '/task-detail-window', '/image-preview'] as const) {
      const other = await window(route)
      await waitFor(() => other.experience().isOnScreen, `${route} on the screen`)
      expect(other.experience()).toMatchObject(isDocked)
    }
  })

  test('the task window stands beside the main one, covered or not, and a hidden one comes back with it', async () => {
    const { main, window, ask } = await open(platform)
    await ask('setSetting', 'ui.taskqFollowMain', 'true')
    await ask('openTaskWindow', { sessionId: 'terminal' })
    const tasks = await window('/taskq-window')
    const isBeside = () => tasks.getBounds().x === main.getBounds().x + main.getBounds().width
    await waitFor(isBeside, 'the task window beside the main one')

    main.setBounds({ x: 40, y: 60, width: 1000 })
    await waitFor(isBeside, 'both at another place')
    await ask('taskWindowDragStart')
    await ask('taskWindowDrag', 200, 150)
    const place = tasks.getBounds()
    for (const isCovered of [true, false]) {
      for (const covered of [main, tasks]) covered.cover(isCovered)
      await settle()
    }
    expect([tasks.experience().isOnScreen, tasks.getBounds()]).toEqual([true, place])

    await ask('hideMainWindow')
    await settle()
    expect(main.experience().isOnScreen).toBe(false)
    expect(main.webContents.received.findLast(({ channel }) => channel === REST_CHANNEL)?.args).toEqual([true])
    running.app.startAgain()
    await waitFor(() => main.experience().isOnScreen && isBeside(), 'both windows again')
  })

  test('a page that is loaded again neither takes the focus nor resizes its window', async () => {
    const { main, window, ask } = await open(platform)
    await ask('openTaskWindow', { sessionId: 'terminal' })
    await ask('openImagePreview', { url: 'data:image/png;base64,' })
    const others = [await window('/taskq-window'), await window('/image-preview')]
    await settle()
    others[1]?.setBounds({ width: 700, height: 500 })
    main.focus()
    for (const { webContents } of others) webContents.reload()
    await settle()
    expect(main.isFocused()).toBe(true)
    expect(others[1]?.getBounds()).toMatchObject({ width: 700, height: 500 })
  })

  test('no key closes, reloads or quits from within a text', async () => {
    const { main } = await open(platform)
    const keys = ['W', 'R', 'M', '0', 'Shift+I'].map((key) => `${hasTaskbar ? 'Ctrl' : 'Cmd'}+${key}`)
    expect(keys.map(main.webContents.press)).toEqual(keys.map(() => undefined))
    if (hasTaskbar) expect(main.webContents.press('Ctrl+Q')).toBeUndefined()
    else
      expect(['C', 'V', 'A'].map((key) => main.webContents.press(`Cmd+${key}`))).toEqual(['copy', 'paste', 'selectall'])
  })
})

type Way = (app: Awaited<ReturnType<typeof open>>) => unknown

test.each<[way: string, platform: NodeJS.Platform, Way]>([
  [
    'the menu of the tray',
    'linux',
    ({ desk }) =>
      desk.seen
        .find(({ kind }) => kind === 'tray')
        ?.value.menu.items.at(-1)
        .click(),
  ],
  ['a button of the page', 'win32', ({ ask }) => ask('quitApp')],
  ['the window, closed by the desktop', 'linux', ({ main }) => main.close()],
  ['the window, closed by the taskbar', 'win32', ({ main }) => main.close()],
  ['the window, closed by its page', 'darwin', ({ ask }) => ask('closeMainWindow')],
  ['the quit key', 'darwin', ({ main }) => main.webContents.press('Cmd+Q')],
  ['a termination signal', 'linux', ({ app }) => app.quit()],
  ['the console', 'win32', () => process.emit('message', 'quit', undefined)],
  ['the end of the session', 'win32', ({ app }) => app.endWindowsSession()],
])('ends whole through %s on %s', async (_way, platform, quit) => {
  const app = await open(platform)
  await app.ask('setSetting', 'ui.closeBehavior', 'quit')
  void quit(app)
  expect(await app.end()).toBe(0)
  expect(app.log()).toMatch(/before-quit.+\n.+will-quit\n.+quit code=0\n$/)
})

test('ends also when a window never closes', async () => {
  const { app, main, end } = await open('linux')
  main.on('close', ({ preventDefault }) => preventDefault())
  app.quit()
  expect(await end()).toBe(0)
})

test('a later start leaves everything to the first one', async () => {
  running = await startOnElectron('win32', { isTaken: true })
  expect(await running.end()).toBe(0)
  expect(running.findWindow('/main')).toBeUndefined()
})

test('on macOS the Dock shows the main window, and the tray opens either the window or its menu', async () => {
  const { app, main, desk, ask } = await open('darwin')
  const isShown = () => main.experience().isOnScreen
  const tray = desk.seen.find(({ kind }) => kind === 'tray')?.value
  expect([tray.menu, tray.image.isEmpty()]).toEqual([null, false])
  for (const wake of [() => app.fire('activate'), () => tray.fire('click')]) {
    await ask('hideMainWindow')
    await waitFor(() => !isShown(), 'no window')
    wake()
    await waitFor(isShown, 'the main window')
  }
  tray.fire('right-click')
  expect(desk.seen.at(-1)).toMatchObject({ kind: 'trayMenu', value: { items: { length: 5 } } })
})

test('a login gets through the proxy that only the system’s settings name', async () => {
  const cloud = await startLocalCloud()
  const { port, pathname } = new URL(cloud.url)
  const proxy = createServer().on('connect', (_request, socket) => {
    const there = connect(Number(port), '127.0.0.1', () => socket.write('HTTP/1.1 200 OK\r\n\r\n'))
    there.pipe(socket).pipe(there)
  })
  await new Promise<void>((done) => proxy.listen(0, '127.0.0.1', done))
  vi.stubEnv('KELVARON_CLOUD_API_URL', `http://cloud.test${pathname}`)
  const proxiesFor = () => `PROXY 127.0.0.1:${(proxy.address() as AddressInfo).port};DIRECT`
  running = await startOnElectron('win32', { proxiesFor })
  const { webContents } = await running.window('/main')
  const answer = webContents.invoke('authLogin', [])
  const page = await waitFor(() => running.desk.seen.find(({ kind }) => kind === 'openExternal'), 'the login page')
  await fetch(page.value, { method: 'POST', body: new URLSearchParams({ answer: 'allow' }) })
  expect(await answer).toMatchObject({ ok: true })
  proxy.close()
  await cloud.close()
})
