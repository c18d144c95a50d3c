import { readdirSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { BrowserProcess } from '../apps/desktop/main/host/chromium/browser-process.ts'
import { findBrowser } from '../apps/desktop/main/host/chromium/find-browser.ts'
import { readStat } from '../apps/desktop/main/kit/running-programs.ts'
import type { AppWindow } from '../apps/desktop/test/support/app-window.ts'
import { FAKE_AGENTS, launchApp, type RunningApp } from '../apps/desktop/test/support/launch-app.ts'
import { waitFor } from '../apps/desktop/test/support/wait-for.ts'
import type { Result } from './bench-stage.ts'

/** The best of several rounds is the one that other programs disturbed least. */
const ROUNDS = 3
const IDLE_AGENTS = 10
const IDLE_MS = 10_000
const TERMINALS = 30
const AGENTS_AT_WORK = 5
/** More lines than a terminal keeps. */
const PRINTED_LINES = 6000
const WORK_MS = 10_000

const BROWSER_END_MS = 3000
const TICK_MS = 10
const PAGE_SIZE = 4096
const MEGABYTE = 1024 * 1024

/** From the first instruction to a main window that takes clicks, beside a browser that shows an empty page. */
export async function measureStart(folder: string): Promise<Result[]> {
  const times: number[] = []
  const bare: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await startOfBareBrowser(folder))
    const startedAt = performance.now()
    await using app = await launchApp({ args: ['--show'] })
    await usableWindow(app)
    times.push(performance.now() - startedAt)
  }
  const [time, bareTime] = [Math.min(...times), Math.min(...bare)]
  const beside = `${time.toFixed(0)} ms beside ${bareTime.toFixed(0)} ms of a bare browser with an empty page`
  return [{ name: 'Start to a usable window', value: time / bareTime, unit: 'times', limit: { below: 3 }, beside }]
}

async function startOfBareBrowser(folder: string): Promise<number> {
  const program = findBrowser() ?? ''
  const startedAt = performance.now()
  const browser = await BrowserProcess.start({ program, profileFolder: join(folder, 'browser'), headless: true })
  const { devtools } = browser
  const { targetId } = await devtools.send<{ targetId: string }>('Target.createTarget', { url: 'about:blank' })
  const target = { targetId, flatten: true }
  const { sessionId } = await devtools.send<{ sessionId: string }>('Target.attachToTarget', target)
  await devtools.send('Runtime.evaluate', { expression: '0' }, sessionId)
  const time = performance.now() - startedAt
  await browser.stop(BROWSER_END_MS)
  return time
}

/** Pelora all day long: nobody looks, no agent works. */
export async function measureRest(): Promise<Result[]> {
  if (process.platform !== 'linux') return []
  await using app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'] })
  const main = await usableWindow(app)
  const agents = await openTerminals(main, app.home, IDLE_AGENTS, 'claude')
  await allIdle(main, agents)
  await main.evaluate(async () => {
    // a window that is hidden on a desktop loses the keyboard; here its cursor would go on blinking
    if (document.activeElement instanceof HTMLElement) document.activeElement.blur()
    await window.kelvaron.setSetting('ui.showFloatingPet', 'false')
    await window.kelvaron.hideMainWindow()
  })
  const shares: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    const before = processorTime(app.pid)
    await wait(IDLE_MS)
    shares.push(((processorTime(app.pid) - before) / IDLE_MS) * 100)
  }
  const name = `All processes, hidden, with ${IDLE_AGENTS} idle agents`
  return [{ name, value: Math.min(...shares), unit: '% of one core', limit: { below: 2 } }]
}

/** Many terminals that have printed more than they keep, and some agents at work. */
export async function measureMemory(): Promise<Result[]> {
  if (process.platform !== 'linux') return []
  const peaks: number[] = []
  for (let round = 0; round < ROUNDS; round++) peaks.push(await peakAtWork())
  const name = `Main process with ${TERMINALS} terminals, ${AGENTS_AT_WORK} agents at work`
  return [{ name, value: Math.min(...peaks), unit: 'MB', limit: { below: 150 } }]
}

/** In megabytes. It also depends on when the engine happens to tidy up. */
async function peakAtWork(): Promise<number> {
  await using app = await launchApp({ path: [FAKE_AGENTS], args: ['--show'] })
  const main = await usableWindow(app)
  const plain = await openTerminals(main, app.home, TERMINALS - AGENTS_AT_WORK)
  const print = `for i in {1..${PRINTED_LINES}}; do echo "$i: a line of what a build prints while it goes on and on"; done`
  for (const id of plain) await type(main, id, `${print}\r`)
  const agents = await openTerminals(main, app.home, AGENTS_AT_WORK, 'claude')
  await allIdle(main, agents)
  for (const id of agents) await type(main, id, '[print 6000] [slow 20]')
  await wait(500)
  for (const id of agents) await type(main, id, '\r')
  let most = 0
  for (let waited = 0; waited < WORK_MS; waited += 100) {
    await wait(100)
    most = Math.max(most, (Number(readStat(app.pid)[21]) * PAGE_SIZE) / MEGABYTE)
  }
  return most
}

export async function usableWindow(app: RunningApp): Promise<AppWindow> {
  const main = await app.window('/main')
  await main.until(() => document.querySelector('nav') !== null)
  return main
}

export function openTerminals(main: AppWindow, folder: string, count: number, agent = ''): Promise<string[]> {
  const options = agent ? ({ kind: 'cli', initialCommand: agent, meta: { cmd: agent } } as const) : {}
  return main.evaluate(
    async (folder, count, options) => {
      const answers = Array.from({ length: count }, () => window.kelvaron.shellSpawn(folder, options))
      return (await Promise.all(answers)).map(({ sessionId }) => sessionId)
    },
    folder,
    count,
    options,
  )
}

async function allIdle(main: AppWindow, agents: readonly string[]): Promise<void> {
  const states = () => main.evaluate(() => window.kelvaron.cliIdleStateAll())
  await waitFor(async () => {
    const now = await states()
    return agents.every((id) => now[id] === 'idle')
  }, 'idle agents')
}

export const type = (main: AppWindow, sessionId: string, data: string) =>
  main.evaluate((id, data) => window.kelvaron.shellStdin(id, data), sessionId, data)

/** Of a process and all below it, in milliseconds. What runs in terminals is not ours. */
function processorTime(root: number): number {
  const processes = readdirSync('/proc').flatMap((name) =>
    /^\d+$/.test(name) ? [{ pid: Number(name), stat: readStat(name) }] : [],
  )
  const ours = processes.filter(({ pid }) => pid === root)
  for (const { pid } of ours) {
    ours.push(...processes.filter(({ stat }) => Number(stat[1]) === pid && Number(stat[4]) === 0))
  }
  return ours.reduce((sum, { stat }) => sum + timeIn(stat), 0)
}

export function processorTimeOf(pid: number): number {
  return timeIn(readStat(pid))
}

function timeIn(stat: readonly string[]): number {
  return (Number(stat[11]) + Number(stat[12])) * TICK_MS
}
