import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import { FAKE_AGENTS, launchApp } from '../apps/desktop/test/support/launch-app.ts'
import { openTerminals, type, usableWindow } from './bench-app.ts'
import { percentile, type Result } from './bench-stage.ts'

const KEYS = 200
/** As programs draw that have the screen for themselves. Some of these few letters keep an emulator busy for long. */
const DRAWING = '\x1b[?1049h\x1b[2J\x1b[H\x1b[31mx\x1b[5;5H\x1b[K\x1b[L\x1b[?1049l\x1b[J'
const DRAWINGS = 20_000

const TASKS = 2000
/** The best of these is the one that other programs disturbed least. */
const ADDED_TASKS = 25
const PAUSE_MS = 200

/** A letter from its key to the screen, while a program in another terminal draws as fast as it can. */
export async function measureEcho(): Promise<Result[]> {
  await using app = await launchApp({ args: ['--show'] })
  const main = await usableWindow(app)
  const drawings = join(app.home, 'drawings')
  writeFileSync(drawings, DRAWING.repeat(DRAWINGS))
  const [busy = '', typist = ''] = await openTerminals(main, app.home, 2)
  await main.click(`[data-session="${typist}"]`)
  await main.until(() => document.activeElement?.closest('.pane:not([hidden])') !== null)
  await main.type('cat')
  await main.press('Enter')
  await type(main, busy, `while cat ${drawings}; do :; done\r`)
  await main.until(async (id) => {
    const { sessions } = await window.kelvaron.shellList()
    return sessions.find(({ sessionId }) => sessionId === id)?.busy
  }, busy)
  const times: number[] = []
  for (let key = 0; key < KEYS; key++) times.push(await timeToEcho(main))
  const name = 'Echo of a key while another terminal draws, 95th percentile'
  return [{ name, value: percentile(times, 95), unit: 'ms', limit: { below: 50 } }]
}

async function timeToEcho(main: AppWindow): Promise<number> {
  await main.evaluate(() => {
    const rows = document.querySelector('.pane:not([hidden]) .xterm-rows')
    const before = rows?.textContent
    Object.assign(window, {
      echo: new Promise((resolve) => {
        let pressedAt = 0
        window.addEventListener('keydown', () => (pressedAt = performance.now()), { capture: true, once: true })
        const watch = new MutationObserver(() => {
          if (!pressedAt || rows?.textContent === before) return
          watch.disconnect()
          resolve(performance.now() - pressedAt)
        })
        if (rows) watch.observe(rows, { childList: true, subtree: true, characterData: true })
      }),
    })
  })
  await main.press('x')
  return main.evaluate(() => (window as unknown as { echo: Promise<number> }).echo)
}

/** The work from Enter until the new task is drawn, in a long list beside a new one. */
export async function measureTaskList(): Promise<Result[]> {
  await using app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'] })
  const main = await usableWindow(app)
  const [sessionId = ''] = await openTerminals(main, app.home, 1, 'claude')
  await main.evaluate((sessionId) => window.kelvaron.openTaskWindow({ sessionId }), sessionId)
  const tasks = await app.window('/taskq-window')
  await tasks.until(() => document.activeElement?.matches('.compose__text'))
  await main.evaluate((id) => window.kelvaron.taskAdd(id, { title: '[slow 600]' }), sessionId)
  await tasks.until(() => document.querySelector('.badge--busy') !== null)
  const alone = await shortestTimeToAdd(tasks)
  await main.evaluate(
    async (id, count) => {
      const rest = Array.from({ length: count }, (_, index) => ({
        title: `任务 ${index}`,
        detail: `把第 ${index} 个模块的测试补齐，并说明改动的原因。`.repeat(5),
      }))
      await window.kelvaron.taskAddBulk(id, rest)
    },
    sessionId,
    TASKS,
  )
  await tasks.until((count) => document.querySelectorAll('.task').length > count, TASKS)
  const among = await shortestTimeToAdd(tasks)
  const name = `What ${TASKS} tasks add to the work of showing a new one`
  const beside = `${among.toFixed(1)} ms beside ${alone.toFixed(1)} ms in a new list`
  return [{ name, value: among - alone, unit: 'ms', limit: { below: 16 }, beside }]
}

async function shortestTimeToAdd(tasks: AppWindow): Promise<number> {
  const times: number[] = []
  for (let round = 0; round < ADDED_TASKS; round++) {
    await tasks.type(`还有一件事 ${round}`)
    // as a person does; the last letter is drawn by then
    await wait(PAUSE_MS)
    times.push(await timeToAdd(tasks))
  }
  return Math.min(...times)
}

async function timeToAdd(tasks: AppWindow): Promise<number> {
  await tasks.evaluate(() => {
    const list = document.querySelector('.tasks__list')
    Object.assign(window, {
      added: new Promise((resolve) => {
        let pressedAt = 0
        window.addEventListener('keydown', () => (pressedAt = performance.now()), { capture: true, once: true })
        const watch = new MutationObserver((changes) => {
          // to count thousands of rows would take as long as to draw one
          const added = changes.flatMap(({ addedNodes }) => [...addedNodes])
          if (!added.some((node) => node.textContent?.includes('还有一件事'))) return
          watch.disconnect()
          const timeToChange = performance.now() - pressedAt
          // how long the next frame is away is chance; what comes after that frame finds the row drawn
          requestAnimationFrame(() => {
            const frameAt = performance.now()
            setTimeout(() => resolve(timeToChange + performance.now() - frameAt))
          })
        })
        if (list) watch.observe(list, { childList: true, subtree: true })
      }),
    })
  })
  await tasks.press('Enter')
  return tasks.evaluate(() => (window as unknown as { added: Promise<number> }).added)
}
