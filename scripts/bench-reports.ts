import { demoReports } from '../apps/desktop/renderer/src/app/demo-reports.ts'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import { launchApp } from '../apps/desktop/test/support/launch-app.ts'
import { usableWindow } from './bench-app.ts'
import type { Result } from './bench-stage.ts'
import { sendReports } from './send-reports.ts'

/** Of a busy year. They all lie within the days that are loaded at once. */
const REPORTS = 10_000
const LOADED_DAYS = 89
/** The best of several rounds is the one that other programs disturbed least. */
const ROUNDS = 5

/** From the answer to the drawn statistics, and from a press in a filter to the changed ones. */
export async function measureReports(): Promise<Result[]> {
  await using app = await launchApp({ args: ['--show'] })
  const main = await usableWindow(app)
  const { deviceId } = await main.evaluate(() => window.kelvaron.deviceGetInfo())
  await sendReports(app.cloud, deviceId, demoReports(REPORTS, LOADED_DAYS))

  const opened = await timeToOpen(main)
  await main.click('.range-button')
  await main.click('全部')
  const filtered: number[] = []
  for (let round = 0; round < ROUNDS; round++) filtered.push(await timeToFilter(main, 1 + (round % 3)))
  return [
    { name: `Statistics of ${REPORTS} reports`, value: opened, unit: 'ms', limit: { below: 500 } },
    { name: 'Another filter over them', value: Math.min(...filtered), unit: 'ms', limit: { below: 50 } },
  ]
}

function timeToOpen(main: AppWindow): Promise<number> {
  return main.evaluate(async () => {
    const drawn = new Promise<number>((resolve) => {
      const watch = new MutationObserver(() => {
        if (!document.querySelector('.figures')) return
        watch.disconnect()
        // the next frame shows it, and what comes after that frame finds it drawn
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now())))
      })
      watch.observe(document.body, { childList: true, subtree: true })
    })
    document.querySelector<HTMLElement>('[data-view="report"]')?.click()
    const end = await drawn
    const answered = performance.getEntriesByName('reports-answered').at(-1)
    return end - (answered?.startTime ?? Number.NEGATIVE_INFINITY)
  })
}

function timeToFilter(main: AppWindow, choice: number): Promise<number> {
  return main.evaluate(async (choice) => {
    const drawn = () => new Promise<void>((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
    document.querySelector<HTMLElement>('[title^="供应商筛选"]')?.click()
    await drawn()
    const options = document.querySelectorAll<HTMLElement>('.filter-menu [role="menuitemradio"]')
    const before = document.querySelector('.figures')?.textContent
    const startedAt = performance.now()
    options[choice]?.click()
    await drawn()
    const time = performance.now() - startedAt
    if (document.querySelector('.figures')?.textContent === before) throw new Error('The filter changed nothing')
    return time
  }, choice)
}
