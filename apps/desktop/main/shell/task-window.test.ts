import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { MemoryHost, type MemoryHostOptions, ONE_DISPLAY } from '../host/memory/memory-host.ts'
import { isShown } from '../host/window-common.ts'
import { testSettings } from '../kit/settings.test-support.ts'
import { WindowStateFile } from '../kit/window-state.ts'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { AppState } from './app-state.ts'
import { MainWindow } from './main-window.ts'
import { TaskWindow } from './task-window.ts'

const work = { x: 0, y: 0, width: 1920, height: 1040 }
const small = { x: 600, y: 80, width: 1260, height: 720 }

/** Main window and task window on a desktop in memory, as the application wires them. */
function openDesk(options: MemoryHostOptions = {}) {
  const host = new MemoryHost(options)
  const state = new AppState()
  const settings = testSettings()
  const windowState = new WindowStateFile(mkdtempSync(join(tmpdir(), 'pelora-windows-')))
  const main = new MainWindow({
    host,
    state,
    settings,
    wantToQuit: () => undefined,
    pet: { showIfEnabled: () => undefined, isVisible: () => true },
    consoleLog: '/dev/null',
  })
  const tasks = new TaskWindow({
    host,
    state,
    settings,
    mainWindow: () => main.window,
    terminals: { terminal: () => NO_TERMINAL, sessionIdentity: () => ({ group: '', name: '终端' }) },
    windowState,
    onPlaced: () => undefined,
    lifecycleLog: () => undefined,
    devServer: false,
  })
  main.created.add((window) => tasks.followMainWindow(window))
  main.createMainWindow()
  return { host, state, settings, main, tasks, windowState, mainWindow: () => main.window!, panel: () => tasks.window! }
}

/** Bounds that settle late, deferred steps and corrections are all over after this. */
const settle = () => vi.advanceTimersByTimeAsync(1000)

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

describe.each(['exact', 'late'] as const)('with bounds that settle %s', (bounds) => {
  const near = (expected: { x: number; width: number }) => ({
    // within half a pixel, or within 12 where each reading and writing loses a few
    x: expect.closeTo(expected.x, bounds === 'exact' ? 0 : -1.38),
    width: expect.closeTo(expected.width, bounds === 'exact' ? 0 : -1.38),
  })

  test('a maximised main window makes room and gets it back', async () => {
    const { main, tasks, mainWindow, panel } = openDesk({ bounds })
    await settle()
    mainWindow().setBounds(small)
    await settle()
    main.maximize(tasks)
    await settle()
    tasks.openTaskqWindow('t1')
    await settle()
    expect(mainWindow().isMaximized()).toBe(false)
    expect(mainWindow().bounds()).toMatchObject(near({ x: 0, width: 1460 }))
    expect(panel().bounds()).toMatchObject(near({ x: 1460, width: 460 }))

    tasks.closeTaskqWindow()
    await settle()
    expect(mainWindow().isMaximized()).toBe(true)
    mainWindow().unmaximize()
    await settle()
    expect(mainWindow().bounds()).toMatchObject(near({ x: 600, width: 1260 }))
  })

  test('the page knows whether its window is maximised, whoever did it', async () => {
    const { host, main, tasks, mainWindow } = openDesk({ bounds })
    await settle()
    const told = async () => {
      await settle()
      return host.windows()[0]?.sent.findLast(({ event }) => event === 'onWindowMaximized')?.value
    }
    mainWindow().maximize()
    expect(await told()).toBe(true)
    tasks.openTaskqWindow('t1')
    expect(await told()).toBe(true)
    main.maximize(tasks)
    expect(await told()).toBe(false)
    mainWindow().maximize()
    expect(await told()).toBe(true)
    tasks.closeTaskqWindow()
    expect(await told()).toBe(true)
    mainWindow().unmaximize()
    expect(await told()).toBe(false)
  })

  test('maximising twice near the edge leaves the panel on the screen', async () => {
    const { main, tasks, mainWindow, panel } = openDesk({ bounds })
    await settle()
    mainWindow().setBounds(small)
    tasks.openTaskqWindow('t1')
    await settle()
    expect(main.maximize(tasks)).toEqual({ isMaximized: true })
    await settle()
    expect(main.maximize(tasks)).toEqual({ isMaximized: false })
    await settle()
    const { x, width } = panel().bounds()
    expect(x + width).toBeLessThanOrEqual(work.width + 8)
  })

  test.each([
    [1280, 672],
    [1366, 728],
    [1440, 860],
    [1512, 904],
    [1536, 824],
    [1920, 1040],
  ])('on %d × %d the windows stand side by side, also after a full screen', async (width, height) => {
    const workArea = { x: 0, y: 0, width, height }
    const { main, tasks, mainWindow, panel } = openDesk({ bounds, displays: [{ id: 1, bounds: workArea, workArea }] })
    await settle()
    expect(mainWindow().bounds().height).toBeLessThan(height - 50)
    tasks.openTaskqWindow('t1')
    await settle()
    const standApart = () => {
      expect(mainWindow().bounds().x + mainWindow().bounds().width).toBeLessThanOrEqual(panel().bounds().x + 12)
      expect(panel().bounds().x + panel().bounds().width).toBeLessThanOrEqual(width + 12)
    }
    standApart()
    for (const isMaximized of [true, false, true, false]) {
      expect(main.maximize(tasks)).toEqual({ isMaximized })
      await settle()
      standApart()
    }
    tasks.closeTaskqWindow()
    await settle()
    expect(mainWindow().isMaximized()).toBe(false)
  })

  test('a panel docked on the left comes to the free strip when the main window is maximised', async () => {
    const { main, tasks, mainWindow, panel } = openDesk({ bounds })
    await settle()
    mainWindow().setBounds({ x: 500, y: 80, width: 900, height: 720 })
    await settle()
    tasks.openTaskqWindow('t1')
    await settle()
    tasks.place.dragStart()
    expect(tasks.place.drag(40 - panel().bounds().x, 0)?.dock).toBe('left')
    tasks.place.dragEnd()
    main.maximize(tasks)
    await settle()
    expect(panel().bounds()).toMatchObject(near({ x: 1460, width: 460 }))
    expect(tasks.taskWindowState().dock).toBe('right')
  })

  test('on a narrow screen the main window gives way and gets its true size back', async () => {
    const display = { x: 0, y: 0, width: 1366, height: 768 }
    const { tasks, mainWindow, panel } = openDesk({
      bounds,
      displays: [{ id: 1, bounds: display, workArea: { ...display, height: 728 } }],
    })
    await settle()
    mainWindow().setBounds({ x: 100, y: 20, width: 1000, height: 700 })
    await settle()
    tasks.openTaskqWindow('t1')
    await settle()
    expect(panel().bounds().x + panel().bounds().width).toBeLessThanOrEqual(1366 + 8)
    // opened again with a wider panel: the narrowed size is not the user's
    tasks.place.resizeStart()
    tasks.place.resize('right', 120)
    tasks.place.resizeEnd()
    tasks.openTaskqWindow('t2')
    await settle()
    tasks.closeTaskqWindow()
    await settle()
    expect(mainWindow().bounds()).toMatchObject(near({ x: 100, width: 1000 }))
  })

  test('a main window that was narrowed and then moved returns to where it was moved', async () => {
    const { main, tasks, mainWindow } = openDesk({ bounds })
    await settle()
    mainWindow().setBounds(small)
    await settle()
    tasks.openTaskqWindow('t1')
    await settle()
    const { width } = mainWindow().bounds()
    expect(width).toBeLessThan(small.width - 12)
    mainWindow().setBounds({ ...mainWindow().bounds(), x: 100 })
    await settle()
    for (const isMaximized of [true, false]) {
      expect(main.maximize(tasks)).toEqual({ isMaximized })
      await settle()
    }
    expect(mainWindow().bounds()).toMatchObject(near({ x: 100, width }))
  })

  test('nothing brings a main window back that sits in the tray', async () => {
    const { main, tasks, mainWindow } = openDesk({ bounds })
    await settle()
    tasks.openTaskqWindow('t1')
    main.maximize(tasks)
    await settle()
    main.hide()
    await settle()
    tasks.closeTaskqWindow()
    await settle()
    expect(isShown(mainWindow())).toBe(false)
    main.revealMainWindow()
    await settle()
    expect(mainWindow().isMaximized()).toBe(true)
  })
})

test('the panel follows the main window and can be dragged away and back', async () => {
  const { tasks, mainWindow, panel } = openDesk()
  await settle()
  mainWindow().setBounds({ x: 100, y: 100, width: 1000, height: 700 })
  tasks.openTaskqWindow('t1')
  await settle()
  mainWindow().setBounds({ x: 140, y: 120, width: 1000, height: 700 })
  await settle()
  expect(panel().bounds()).toEqual({ x: 1140, y: 120, width: 460, height: 700 })

  tasks.place.dragStart()
  expect(tasks.place.drag(20, 0)?.dock).toBe('right')
  expect(tasks.place.drag(200, 200)?.dock).toBeNull()
  tasks.place.dragEnd()
  const floating = panel().bounds()
  mainWindow().setBounds({ x: 0, y: 0, width: 1000, height: 700 })
  await settle()
  expect(panel().bounds()).toEqual(floating)
})

test('a panel that changes while the main window is away fits when it comes back', async () => {
  const second = { x: 1920, y: 0, width: 1920, height: 1080 }
  const { main, tasks, mainWindow, panel } = openDesk({
    displays: [...ONE_DISPLAY, { id: 2, bounds: second, workArea: second }],
  })
  await settle()
  mainWindow().setBounds({ ...small, x: 2100 })
  tasks.openTaskqWindow('t1')
  main.maximize(tasks)
  await settle()
  main.hide()
  tasks.place.resizeStart()
  tasks.place.resize('right', 100)
  tasks.place.resizeEnd()
  await settle()
  main.revealMainWindow()
  await settle()
  expect(mainWindow().bounds()).toMatchObject({ x: 1920, width: 1360 })
  expect(panel().bounds()).toMatchObject({ x: 3280, width: 560 })
})

describe.each([
  ['left', -1920],
  ['right', 1920],
])('when the display on the %s goes', (_side, x) => {
  const second = { x, y: 0, width: 1920, height: 1080 }
  const openOnSecond = async () => {
    const desk = openDesk({ displays: [...ONE_DISPLAY, { id: 2, bounds: second, workArea: second }] })
    await settle()
    desk.mainWindow().setBounds({ ...small, x: x + 100 })
    desk.tasks.openTaskqWindow('t1')
    await settle()
    return desk
  }
  const isSeen = ({ x: left, width }: { x: number; width: number }) => left >= 0 && left + width <= work.width

  test('a full screen with tasks fills the other one, and returns to a place there', async () => {
    const { host, main, tasks, mainWindow, panel } = await openOnSecond()
    main.maximize(tasks)
    await settle()
    host.setDisplays(ONE_DISPLAY)
    mainWindow().setBounds({ x: 300 }) // by the desktop
    await settle()
    expect([mainWindow().bounds(), panel().bounds()]).toMatchObject([
      { x: 0, width: 1460 },
      { x: 1460, width: 460 },
    ])
    main.maximize(tasks)
    await settle()
    expect([mainWindow().bounds(), panel().bounds()].every(isSeen)).toBe(true)
  })

  test.each(['shown', 'hidden'])('both windows stand on the other one, if the main window was %s', async (was) => {
    const { host, main, mainWindow, panel } = await openOnSecond()
    if (was === 'hidden') main.hide()
    host.setDisplays(ONE_DISPLAY)
    if (was === 'shown') mainWindow().setBounds({ x: x < 0 ? 24 - small.width : 1896 }) // the desktop leaves an edge
    await settle()
    main.revealMainWindow()
    await settle()
    expect([mainWindow().bounds(), panel().bounds()].every(isSeen)).toBe(true)
  })
})

test('both windows fit a smaller resolution, as of a projector; what the user has put partly out of sight stays there', async () => {
  const { host, tasks, mainWindow, panel } = openDesk()
  await settle()
  mainWindow().setBounds({ x: 330, y: 240, width: 1130, height: 720 })
  tasks.openTaskqWindow('t1')
  await settle()
  const change = async (width: number, height: number) => {
    const area = { x: 0, y: 0, width, height }
    host.setDisplays([{ id: 1, bounds: area, workArea: area }])
    await settle()
  }
  await change(1280, 720)
  expect(mainWindow().bounds()).toEqual({ x: 150, y: 0, width: 670, height: 720 })
  expect(panel().bounds()).toEqual({ x: 820, y: 0, width: 460, height: 720 })
  await change(1100, 720)
  const { x, width } = mainWindow().bounds()
  expect(panel().bounds().x).toBe(x + width)

  mainWindow().setBounds({ y: 100 })
  await settle()
  await change(1100, 700)
  expect(mainWindow().bounds().y).toBe(100)
})

test('a panel restored beside a minimised full screen stays on the screen', async () => {
  const { main, tasks, mainWindow, panel } = openDesk()
  await settle()
  tasks.openTaskqWindow('t1')
  main.maximize(tasks)
  await settle()
  panel().minimize()
  await settle()
  mainWindow().minimize()
  // a maximised window reaches over the edges of its screen
  vi.spyOn(mainWindow(), 'bounds').mockReturnValue({ x: -7, y: -7, width: 1934, height: 1054 })
  panel().restore()
  await settle()
  expect(panel().bounds()).toMatchObject({ x: 1460, width: 460 })
  expect(isShown(mainWindow())).toBe(false)
})

test('with the setting on the panel hides with the main window; one that was closed stays closed', async () => {
  const { main, tasks, settings, panel } = openDesk()
  await settle()
  tasks.openTaskqWindow('t1')
  await settle()
  main.hide()
  expect(isShown(panel())).toBe(true)
  main.revealMainWindow()
  settings.setSetting('ui.taskqFollowMain', true)
  main.hide()
  expect(isShown(panel())).toBe(false)
  main.revealMainWindow()
  expect(isShown(panel())).toBe(true)

  tasks.closeTaskqWindow()
  main.hide()
  main.revealMainWindow()
  expect(isShown(panel())).toBe(false)
})

test('the width that the user dragged is what the next opening has', async () => {
  const { tasks, mainWindow, panel, windowState } = openDesk()
  await settle()
  mainWindow().setBounds({ x: 0, y: 0, width: 1000, height: 700 })
  windowState.writeWindowState({ floating: { x: 1, y: 2 }, taskq: 'old' })
  tasks.openTaskqWindow('t1')
  await settle()
  tasks.place.resizeStart()
  tasks.place.resize('right', 90)
  tasks.place.resizeEnd()
  expect(windowState.readWindowState()).toEqual({ floating: { x: 1, y: 2 }, taskqW: 550 })
  tasks.closeTaskqWindow()
  tasks.openTaskqWindow('t1')
  await settle()
  expect(panel().bounds().width).toBe(550)
})

test('closing by the system hides the panel, quitting really closes it', async () => {
  const { tasks, state, panel } = openDesk()
  tasks.openTaskqWindow('t1')
  await settle()
  const window = panel()
  window.close()
  await settle()
  expect(window.isDestroyed()).toBe(false)
  expect(tasks.taskWindowState().open).toBe(false)
  state.isQuitting = true
  window.close()
  expect(window.isDestroyed()).toBe(true)
})
