import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { staysOnPage } from '../host/window-common.ts'
import { testSettings } from '../kit/settings.test-support.ts'
import { WindowStateFile } from '../kit/window-state.ts'
import { AppState } from './app-state.ts'
import { FloatingWindow } from './floating-window.ts'
import { ImagePreviewWindow, imagePreviewRectFor } from './image-preview-window.ts'
import { MainWindow } from './main-window.ts'
import { PermPopupWindow } from './perm-popup-window.ts'
import { TaskDetailWindow } from './task-detail-window.ts'

const display = (id: number, x: number, width: number, height: number) => {
  const bounds = { x, y: 0, width, height }
  return { id, bounds, workArea: bounds }
}

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test.each([
  ['https://pelora.test/#/main', 'https://pelora.test/other', true],
  ['https://pelora.test/', 'https://pelora.test:8443/', false],
  ['file:///app/index.html#/main', 'file:///app/index.html#/floating', true],
  ['file:///app/index.html#/main', 'file:///home/me/evil.html', false],
  ['data:text/html,a', 'about:blank', false],
  ['', 'https://pelora.test/', false],
])('from %s to %s: %s', (current, target, stays) => {
  expect(staysOnPage(current, target)).toBe(stays)
})

function openMain(closeBehavior: 'minimize' | 'quit', { tray = true, petIsVisible = true } = {}) {
  const host = new MemoryHost({ capabilities: { tray } })
  const state = new AppState()
  const settings = testSettings()
  settings.setSetting('ui.closeBehavior', closeBehavior)
  const wantToQuit = vi.fn()
  const pet = { showIfEnabled: vi.fn(), isVisible: () => petIsVisible }
  const main = new MainWindow({
    host,
    state,
    settings,
    wantToQuit,
    pet,
    consoleLog: '/dev/null',
  })
  main.createMainWindow()
  return { host, main, wantToQuit, pet }
}

test('closing the main window hides it to the tray or quits, as the user chose', async () => {
  const hiding = openMain('minimize')
  await vi.advanceTimersByTimeAsync(500)
  const window = hiding.main.window!
  window.close()
  expect([window.isDestroyed(), window.isVisible()]).toEqual([false, false])
  expect(hiding.pet.showIfEnabled).toHaveBeenCalledOnce()
  const quitting = openMain('quit')
  await vi.advanceTimersByTimeAsync(500)
  quitting.main.window!.close()
  await vi.advanceTimersByTimeAsync(0)
  expect(quitting.wantToQuit).toHaveBeenCalledOnce()
})

test('a window that nobody could bring back is never hidden', async () => {
  const { main, wantToQuit } = openMain('minimize', { tray: false, petIsVisible: false })
  await vi.advanceTimersByTimeAsync(500)
  for (const putAway of [() => main.hideForPet(), () => main.close(), () => main.window?.close()]) {
    main.window?.restore()
    putAway()
    expect(main.window?.isMinimized()).toBe(true)
  }
  await vi.advanceTimersByTimeAsync(500)
  expect(wantToQuit).not.toHaveBeenCalled()
})

test('a main page that died comes back when the user asks for the window', async () => {
  const { host, main } = openMain('minimize')
  await vi.advanceTimersByTimeAsync(500)
  const window = host.windowOf('/main')!
  const reload = vi.spyOn(window, 'reload')
  window.emit('pageGone', { reason: 'crashed', exitCode: 5 })
  await vi.advanceTimersByTimeAsync(5000)
  expect(reload).not.toHaveBeenCalled()
  main.revealMainWindow()
  main.revealMainWindow()
  expect(reload).toHaveBeenCalledOnce()
})

test('without a tray, a main page that died comes back by itself', async () => {
  const { host } = openMain('minimize', { tray: false })
  await vi.advanceTimersByTimeAsync(500)
  const window = host.windowOf('/main')!
  window.emit('pageGone', { reason: 'crashed', exitCode: 5 })
  await vi.advanceTimersByTimeAsync(500)
  expect(window.reloads).toBe(1)
})

const card = (sessionId: string) => ({
  sessionId,
  promptId: sessionId,
  cliKind: 'claude' as const,
  promptText: 'Bash',
  options: [],
  notice: false,
  terminalLabel: 'a',
  terminalKind: 'cli',
})

test('cards wait for their page; one decided meanwhile is never shown', async () => {
  const host = new MemoryHost({ displays: [display(1, 0, 1920, 1040), display(2, 1920, 2560, 1400)] })
  const popup = new PermPopupWindow({ host, mainWindow: () => undefined, taskWindow: () => undefined })
  popup.sendPermRequestToPopup(card('t1'))
  popup.sendPermRequestToPopup(card('t2'))
  popup.sendTaskDoneToPopup({ id: 'td-1', title: 'done', body: '' })
  const window = host.windowOf('/perm-popup')!
  await vi.advanceTimersByTimeAsync(100)
  expect([window.sent.length, window.isVisible()]).toEqual([0, false])
  popup.dropPermRequests('t1')
  popup.pageReady()
  expect(window.sent.map((push) => push.event)).toEqual(['onCliPermRequest', 'onTaskDoneShow'])

  popup.resize(1000)
  popup.setVisible(true)
  expect(window.bounds()).toEqual({ x: 1920 - 416, y: 1040 - 576, width: 400, height: 560 })
  expect(window.isFocused()).toBe(false)
})

test('a card that comes while the application quits opens no window', () => {
  const host = new MemoryHost()
  const popup = new PermPopupWindow({ host, mainWindow: () => undefined, taskWindow: () => undefined })
  popup.dispose()
  popup.sendTaskDoneToPopup({ id: 'td-1', title: 'stopped', body: '' })
  expect(host.windows()).toEqual([])
})

test('a popup page that fails twice is made anew for the cards that wait', async () => {
  const host = new MemoryHost()
  const popup = new PermPopupWindow({ host, mainWindow: () => undefined, taskWindow: () => undefined })
  popup.sendPermRequestToPopup(card('t1'))
  const first = host.windowOf('/perm-popup')!
  const failure = { code: -105, description: 'ERR', url: 'x', topFrame: true }
  first.emit('loadFailed', failure)
  await vi.advanceTimersByTimeAsync(400)
  first.emit('loadFailed', failure)
  expect(first.isDestroyed()).toBe(true)
  await vi.advanceTimersByTimeAsync(800)
  const second = host.windowOf('/perm-popup')!
  popup.pageReady()
  expect(second.sent).toHaveLength(1)
})

test('the pet stands where it was left, and only once', async () => {
  const host = new MemoryHost()
  const windowState = new WindowStateFile(mkdtempSync(join(tmpdir(), 'pelora-pet-')))
  const open = () => {
    const pet = new FloatingWindow({
      host,
      state: new AppState(),
      settings: testSettings(),
      windowState,
      taskWindow: () => undefined,
    })
    pet.createFloatingWindow()
    return pet
  }
  const pet = open()
  expect(host.windowOf('/floating')!.bounds()).toMatchObject({ x: 1800, y: 920 })
  pet.move(-100, 0)
  pet.setEnabled(false)
  pet.setEnabled(true)
  pet.setEnabled(true)
  expect(host.windows().filter((window) => window.isVisible())).toHaveLength(1)
  host.windows()[0]!.destroy()
  open()
  expect(host.windowOf('/floating')!.bounds()).toMatchObject({ x: 1700, y: 920 })
})

test('a long drag neither enlarges the pet nor loses the pointer where the desktop rounds', async () => {
  const host = new MemoryHost({ bounds: 'late' })
  const windowState = new WindowStateFile(mkdtempSync(join(tmpdir(), 'pelora-pet-')))
  const pet = new FloatingWindow({
    ...{ host, state: new AppState(), settings: testSettings(), windowState },
    taskWindow: () => undefined,
  })
  pet.createFloatingWindow()
  for (let step = 0; step < 50; step++) {
    pet.move(-10, -10)
    await vi.advanceTimersByTimeAsync(60)
  }
  const { x, y, width, height } = host.windowOf('/floating')!.bounds()
  const off = [x - 1300, y - 420, width - 96, height - 96].map(Math.abs)
  expect(Math.max(...off)).toBeLessThanOrEqual(4)
})

test('the pet makes room for a task window in its corner, until the user has put it somewhere in sight', () => {
  const host = new MemoryHost()
  const panel = host.createWindow({ title: '', x: 1460, y: 0, width: 460, height: 1040, show: true })
  const windowState = new WindowStateFile(mkdtempSync(join(tmpdir(), 'pelora-pet-')))
  const pet = new FloatingWindow({
    ...{ host, state: new AppState(), settings: testSettings(), windowState },
    taskWindow: () => panel,
  })
  pet.createFloatingWindow()
  const place = () => host.windowOf('/floating')!.bounds().x
  expect(place()).toBe(1460 - 24 - 96)
  panel.hide()
  pet.makeRoom()
  expect(place()).toBe(1800)
  pet.move(-20, 0)
  panel.show()
  pet.makeRoom()
  expect(place()).toBe(1780)
  host.setDisplays([display(1, 0, 1280, 1040)])
  pet.makeRoom()
  expect(place()).toBe(1280 - 96)
})

test('a task shows on the display where it was clicked, the second one in the window that is open', async () => {
  const host = new MemoryHost({ displays: [display(1, 0, 1920, 1040), display(2, 1920, 2560, 1400)] })
  const list = host.createWindow({ title: '', x: 3000, y: 0, width: 500, height: 500, show: true })
  const detail = new TaskDetailWindow({ host, lifecycleLog: () => undefined, devServer: false })
  detail.openTaskDetailWindow({ taskId: 'a' } as never, list)
  detail.openTaskDetailWindow({ taskId: 'b' } as never, list)
  await vi.advanceTimersByTimeAsync(3000)
  expect(host.windows()).toHaveLength(2)
  const window = host.windowOf('/task-detail-window')!
  expect(window.bounds()).toEqual({ x: 2810, y: 340, width: 780, height: 720 })
  expect(window.sent.at(-1)).toMatchObject({ event: 'onTaskDetailData', value: { taskId: 'b' } })
})

test.each([
  [
    { x: 0, y: 0, width: 1920, height: 1040 },
    { x: 420, y: 115, width: 1080, height: 811 },
  ],
  [
    { x: 0, y: 0, width: 600, height: 400 },
    { x: 60, y: 20, width: 480, height: 360 },
  ],
  [
    { x: 1920, y: 0, width: 2560, height: 1400 },
    { x: 2660, y: 290, width: 1080, height: 820 },
  ],
])('a preview on %o', (workArea, expected) => {
  expect(imagePreviewRectFor(workArea)).toEqual(expected)
})

test('a picture from another display moves the preview there', async () => {
  const host = new MemoryHost({ displays: [display(1, 0, 1920, 1040), display(2, 1920, 2560, 1400)] })
  const source = (x: number) => host.createWindow({ title: '', x, y: 0, width: 500, height: 500, show: true })
  const preview = new ImagePreviewWindow({ host, lifecycleLog: () => undefined, devServer: false })
  preview.openImagePreviewWindow({ url: 'kelvaron-file://attachments/a.png' }, source(0))
  await vi.advanceTimersByTimeAsync(3000)
  expect(host.windowOf('/image-preview')!.bounds().x).toBe(420)
  preview.openImagePreviewWindow({ url: 'kelvaron-file://attachments/b.png' }, source(3000))
  await vi.advanceTimersByTimeAsync(3000)
  expect(host.windowOf('/image-preview')!.bounds().x).toBe(2660)
})
