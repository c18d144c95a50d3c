/*
 * Drives the main window, the task window and the pet of one running app, and checks where they
 * stand and whether they show. The tests share that app and run in order: each starts from the
 * places and the visibility that the former left. Positions are polled, because a window may
 * arrive later than the call that moves it. The last test ends the app, so no other can follow it.
 */
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** The windows as pages move them, on a screen of 1920 × 1040. */

let app: RunningApp
let main: AppWindow
let tasks: AppWindow
let pet: AppWindow

beforeAll(async () => {
  app = await launchApp()
  main = await app.window('/main')
  pet = await app.window('/floating')
  // The right edge lies at 100 + 1000 = 1100, which is where the task window is expected to dock.
  await main.place({ x: 100, y: 80, width: 1000, height: 700 })
  // The task window is opened for a session, so one has to be spawned first.
  await main.evaluate(async () => {
    const { sessionId } = await window.kelvaron.shellSpawn('', { kind: 'cli', label: 'api', meta: { cmd: 'claude' } })
    await window.kelvaron.openTaskWindow({ sessionId })
  })
  tasks = await app.window('/taskq-window')
})

// If the launch fails, `app` is still unset, and the question mark keeps that first error from
// being hidden by a second one.
afterAll(() => app?.dispose())

/** Waits until the window stands there. */
const stands = (window: AppWindow, x: number, width: number) =>
  waitFor(
    async () => {
      const bounds = await window.bounds()
      return bounds.x === x && bounds.width === width
    },
    () => `a window at ${x}, ${width} wide`,
  )

test('the task window docks, is dragged away and snaps back', async () => {
  await stands(tasks, 1100, 460)
  // Only x is given, and the width stays 1000: the docked window follows to 140 + 1000 = 1140.
  await main.place({ x: 140 })
  await stands(tasks, 1140, 460)

  const drag = (dx: number, dy: number) =>
    tasks.evaluate(async (...offset) => (await window.kelvaron.taskWindowDrag(...offset))?.dock, dx, dy)
  await tasks.evaluate(() => window.kelvaron.taskWindowDragStart())
  // Offsets count from the start of the drag, not from the last step. Near the edge the window is
  // docked, far from it it is free, and it may change between the two within one drag.
  expect([await drag(20, 10), await drag(200, 150), await drag(10, -20)]).toEqual(['right', null, 'right'])
  expect(await drag(200, 150)).toBeNull()
  await tasks.evaluate(() => window.kelvaron.taskWindowDragEnd())
  await main.place({ x: 100 })
  // It was let go at 1140 + 200 = 1340 and is free, so moving the main window no longer takes it
  // along.
  expect((await tasks.bounds()).x).toBe(1340)

  // when the main window comes back, the two stand together again
  await main.pressButton('minimize')
  await main.pressButton('restore')
  await stands(tasks, 1100, 460)
})

test('a main window whose page starts anew knows that the tasks are open', async () => {
  // Runs inside the page, so it can use nothing from this file.
  const knows = () => document.querySelector('[aria-label="编程任务面板"]')?.getAttribute('aria-pressed') === 'true'
  await main.until(knows)
  // The reload drops whatever the page remembered; the button can only be pressed again if the
  // page learns the state anew.
  await main.reload()
  await main.until(knows)
})

test('a full screen keeps a strip for the tasks, and gives it up with them', async () => {
  // The same call switches back and forth: the second one below restores the former bounds.
  const maximize = () => main.evaluate(() => window.kelvaron.maximizeMainWindow())
  expect(await maximize()).toEqual({ isMaximized: true })
  // The strip is 460 wide: 1460 + 460 = 1920, the width of the screen.
  await stands(main, 0, 1460)
  await stands(tasks, 1460, 460)
  await main.evaluate(() => window.kelvaron.closeTaskWindow())
  await waitFor(async () => (await main.state()).maximized, 'the whole screen for the main window')
  expect(await tasks.state()).toMatchObject({ visible: false })
  expect(await maximize()).toEqual({ isMaximized: false })
  await stands(main, 100, 1000)
})

test('the pet shows and hides the main window, and stays where it is dragged', async () => {
  // Closing merely hides the window here; the last test chooses quitting instead.
  await main.evaluate(() => window.kelvaron.closeMainWindow())
  expect(await main.state()).toMatchObject({ visible: false })
  await pet.click('打开Pelora', { count: 2 })
  await waitFor(async () => (await main.state()).visible, 'the main window')

  const before = await pet.bounds()
  // The pet moves 30 to the left and 20 up.
  await pet.drag({ x: 48, y: 48 }, { x: 18, y: 28 }, 1)
  await waitFor(async () => (await pet.bounds()).x < before.x, 'the pet at another place')
  // The drag must not count as a press that hides the main window.
  expect((await main.state()).visible).toBe(true)
  const { x, y } = await pet.bounds()
  // it is kept once the pet rests
  const kept = () => JSON.parse(readFileSync(join(app.dataFolder, 'window-state.json'), 'utf8'))
  // The file is written later than the pet moves. A missing or older file makes the callback
  // throw, and it is tried again.
  await vi.waitFor(() => expect(kept()).toMatchObject({ floating: { x, y } }))
})

test('nothing moves in a window that nobody sees', async () => {
  // The wanted value is handed over as an argument, since the function runs in the page and can't
  // see this scope.
  const moves = (isWanted: boolean) =>
    pet.until(
      (wanted) => document.getAnimations().some(({ playState }) => playState === 'running') === wanted,
      isWanted,
    )
  const show = (isShown: string) =>
    main.evaluate((value) => window.kelvaron.setSetting('ui.showFloatingPet', value), isShown)
  // Something has to move at first, or the stillness after hiding would prove nothing.
  await moves(true)
  await show('false')
  await moves(false)
  await show('true')
  await moves(true)
})

test('a logout or a quit asks for what was written; closing the main window quits, if the user has chosen that', async () => {
  await main.evaluate(() => window.kelvaron.setSetting('ui.closeBehavior', 'quit'))
  await main.click('发布')
  await main.click('新建配置')
  // Typing goes to whatever has the focus, so the form's field must have it first.
  await main.until(() => document.activeElement?.matches('.editor input'))
  await main.type('写到一半')
  await main.click('.rail [aria-label="更多"]')
  await main.click('退出登录')
  await main.until(() => document.body.textContent.includes('有未保存的修改，退出登录会丢失'))
  await main.press('Escape')
  // The question about the logout has to be gone before the next one is asked for.
  await main.until(() => document.querySelector('[role="dialog"]') === null)
  await main.pressButton('close')
  await main.until(() => document.body.textContent.includes('有未保存的修改，退出会丢失'))
  await main.press('Escape')
  await main.press('Escape')
  await main.click('放弃保存')
  // With the form given up nothing is unsaved, so the next close ends the app without asking.
  await main.until(() => document.querySelector('[role="dialog"]') === null)
  await main.pressButton('close').catch(() => undefined) // it may end before it answers
  expect(await app.ended).toEqual({ code: 0, signal: null })
})
