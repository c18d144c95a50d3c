/*
 * Composes pictures of a whole desktop from separate screenshots of the app's windows.
 * `shootDesktop` starts the app with fake agents, brings the windows into one arrangement after
 * another and calls `saveDesktop` for each. That waits until no window moves, takes each visible
 * window, cuts it to the screen and lays it on a plain ground at its real position.
 */
import { readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import type { WindowRoute } from '@kelvaron/shared'
import sharp, { type OverlayOptions } from 'sharp'
import { FAKE_AGENTS, launchApp, type RunningApp } from '../apps/desktop/test/support/launch-app.ts'
import { waitFor } from '../apps/desktop/test/support/wait-for.ts'

/** From the lowest to the topmost. */
const WINDOWS: readonly WindowRoute[] = ['/main', '/taskq-window', '/floating', '/perm-popup']

const GROUND = '#3a6ea5'

/**
 * Saves pictures of the whole desktop, with every window at its real place: main window, task panel, a card with a
 * question and the pet. `screen` is a size such as `1366x768`.
 */
export async function shootDesktop(screen: string, folder: string): Promise<void> {
  // `await using` closes the app when the function ends, also after an error.
  await using app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'], env: { PELORA_SCREEN: screen } })
  const main = await app.window('/main')
  const sessionId = await main.evaluate(async () => {
    const options = { kind: 'cli', initialCommand: 'claude', label: '天气服务', meta: { cmd: 'claude' } } as const
    const terminal = await window.kelvaron.shellSpawn('', options)
    await window.kelvaron.taskAddBulk(terminal.sessionId, [{ title: '整理接口文档 [ask]' }, { title: '补充单元测试' }])
    return terminal.sessionId
  })
  const cards = await app.window('/perm-popup')
  // Zero children count as not yet, so this waits for the first card.
  await cards.until(() => document.querySelector('#perm-popup-cards')?.childElementCount)
  // Only what stands before the first space goes into the file name, so `screen` may carry more
  // after the size.
  const shoot = (name: string) => saveDesktop(app, screen, join(folder, `desktop-${screen.split(' ')[0]}-${name}.png`))

  await shoot('alone')
  await main.evaluate((id) => window.kelvaron.openTaskWindow({ sessionId: id }), sessionId)
  const tasks = await app.window('/taskq-window')
  await tasks.until(() => document.querySelector('.task') !== null)
  await shoot('docked')
  await main.evaluate(() => window.kelvaron.maximizeMainWindow())
  await shoot('maximized')
  // The same call as before: on a maximized window it goes back to the former size.
  await main.evaluate(() => window.kelvaron.maximizeMainWindow())
  await shoot('restored')
  // Dragging the task panel 260 to the left and 90 down takes it away from its docked place.
  await tasks.evaluate(async () => {
    await window.kelvaron.taskWindowDragStart()
    await window.kelvaron.taskWindowDrag(-260, 90)
    await window.kelvaron.taskWindowDragEnd()
  })
  await shoot('floating')
}

async function saveDesktop(app: RunningApp, screen: string, file: string): Promise<void> {
  await standStill(app)
  const [width = 0, height = 0] = screen.split(/[x ]/).map(Number)
  const layers: OverlayOptions[] = []
  // The order of `WINDOWS` matters: later layers are drawn over earlier ones. Windows that are
  // hidden or not there are left out.
  for (const route of WINDOWS) {
    const { visible, bounds } = (await app.windows()).find((window) => window.route === route) ?? {}
    if (!visible || !bounds) continue
    const picture = `${file}${layers.length}`
    await (await app.window(route)).screenshot(picture)
    // what sticks out of the screen is cut off, as there
    const [left, top] = [Math.max(0, -bounds.x), Math.max(0, -bounds.y)]
    // Cuts in the picture's own pixels, so one pixel must equal one unit of the bounds. On a
    // screen 1366 wide, a window at x = -100 with width 400 loses 100 on the left: min(400, 1466)
    // - 100 leaves 300, placed at 0. At x = 1200 it keeps min(400, 166) = 166.
    const part = {
      left,
      top,
      width: Math.min(bounds.width, width - bounds.x) - left,
      height: Math.min(bounds.height, height - bounds.y) - top,
    }
    const input = await sharp(readFileSync(picture)).extract(part).toBuffer()
    layers.push({ input, left: bounds.x + left, top: bounds.y + top })
    // The cut-out is in memory by now, so the temporary screenshot can go.
    rmSync(picture)
  }
  await sharp({ create: { width, height, channels: 3, background: GROUND } })
    .composite(layers)
    .toFile(file)
}

/** Windows follow each other in several steps. */
async function standStill(app: RunningApp): Promise<void> {
  const places = async () => JSON.stringify((await app.windows()).map(({ route, bounds }) => [route, bounds]))
  let last = ''
  let still = 0
  await waitFor(
    async () => {
      const now = await places()
      // Counts equal readings in a row; any move sets it back to zero. The first reading only
      // gives something to compare with, so ten more must match it.
      still = now === last ? still + 1 : 0
      last = now
      return still >= 10
    },
    () => 'windows that stand still',
  )
}
