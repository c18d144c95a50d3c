import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { type IPty, spawn } from '@lydell/node-pty'
import xterm from '@xterm/headless'
import { QueueFollowers } from '../apps/desktop/main/tasks/queue-followers.ts'
import { TaskQueue } from '../apps/desktop/main/tasks/task-queue.ts'
import { deliverDesktopTaskState, newestState } from '../apps/desktop/main/tasks/task-state-delivery.ts'
import { measureMemory, measureRest, measureStart } from './bench-app.ts'
import { measureDeploy } from './bench-deploy.ts'
import { measurePlainOutput } from './bench-output.ts'
import { measurePhone } from './bench-phone.ts'
import { measurePlans } from './bench-plans.ts'
import { measureReports } from './bench-reports.ts'
import { measureEcho, measureTaskList } from './bench-screens.ts'
import { percentile, type Result, Stage, shareOfIdleTime, timeOf } from './bench-stage.ts'
import { build } from './build.ts'
import { useTemporaryFolder } from './temporary-folder.ts'
import { provideBrowser } from './window-program.ts'

const FLOOD_MEGABYTES = 100
/** The best of several rounds is the one that other programs disturbed least. */
const ROUNDS = 3
/** What the bare screen model takes fastest; twice as much at a time takes it twice as long. */
const CHUNK_LENGTH = 32_768
const IDLE_AGENTS = 10
const TASKS = 2000
const MEGABYTE = 1024 * 1024

/** Measures speed and size against their limits, beside the bare parts in the same run. */
export async function run(): Promise<void> {
  provideBrowser()
  if (!(await build())) process.exit(1)
  const folder = useTemporaryFolder()
  const { log } = console
  const application = [measureStart, measureRest, measureMemory, measureReports, measureEcho, measureTaskList]
  try {
    const rooms = [
      measureIdleAgents,
      measurePlainOutput,
      measureFlood,
      measureQueue,
      measurePlans,
      measureDeploy,
      measurePhone,
    ]
    for (const measure of [...rooms, ...application]) {
      // the modules tell of every terminal that they open
      console.log = () => undefined
      const results = await measure(folder)
      console.log = log
      for (const result of results) report(result)
    }
  } finally {
    console.log = log
  }
  process.exit()
}

function report({ name, value, unit, limit, beside }: Result): void {
  const isFine = 'atLeast' in limit ? value >= limit.atLeast : value < limit.below
  if (!isFine) process.exitCode = 1
  const wanted = 'atLeast' in limit ? `at least ${limit.atLeast}` : `below ${limit.below}`
  console.log(
    `${isFine ? 'ok  ' : 'MISS'} ${name}: ${value.toFixed(1)} ${unit} (${wanted}${beside ? `; ${beside}` : ''})`,
  )
}

/** One program prints as fast as it can, while somebody types in another terminal. */
async function measureFlood(folder: string): Promise<Result[]> {
  const text = join(folder, 'text')
  const megabyte = Array.from({ length: MEGABYTE / 64 }, (_, line) => coloredLine(line))
    .join('')
    .slice(0, MEGABYTE)
  for (let written = 0; written < FLOOD_MEGABYTES; written++) writeFileSync(text, megabyte, { flag: 'a' })
  let bare = 0
  let pelora = 0
  let growth = 0
  let remains = 0
  const echoes: number[] = []
  for (let round = 0; round < ROUNDS; round++) {
    bare = Math.max(bare, FLOOD_MEGABYTES / (await floodBareTerminal(text)))
    const before = usedMemory()
    const flood = await floodPelora(folder, text)
    pelora = Math.max(pelora, FLOOD_MEGABYTES / flood.seconds)
    growth = Math.max(growth, flood.growth)
    remains = Math.max(remains, usedMemory() - before)
    echoes.push(...flood.echoes)
  }
  const speeds = `${pelora.toFixed(1)} MB/s beside ${bare.toFixed(1)} MB/s of a bare terminal and screen model`
  return [
    { name: 'Output speed', value: (pelora / bare) * 100, unit: '%', limit: { atLeast: 60 }, beside: speeds },
    { name: 'Memory growth meanwhile', value: growth, unit: 'MB', limit: { below: 150 } },
    { name: 'Memory kept afterwards', value: remains, unit: 'MB', limit: { below: 20 } },
    {
      name: 'Echo of a key meanwhile, 99th percentile',
      value: percentile(echoes, 99),
      unit: 'ms',
      limit: { below: 50 },
    },
  ]
}

function coloredLine(line: number): string {
  return `\x1b[32m${line}\x1b[0m  const value = await read(\x1b[33m'file-${line % 1013}.txt'\x1b[0m) // 然后继续\r\n`
}

async function floodBareTerminal(text: string): Promise<number> {
  const startedAt = performance.now()
  const terminal = spawn('cat', [text], { cols: 120, rows: 30 })
  const screen = new xterm.Terminal({ cols: 120, rows: 30, scrollback: 5000, allowProposedApi: true })
  await drawAll(terminal, screen)
  screen.dispose()
  return (performance.now() - startedAt) / 1000
}

/** Joined chunks, and no more of them at a time than the screen model can take. */
function drawAll(terminal: IPty, screen: InstanceType<typeof xterm.Terminal>): Promise<void> {
  let pending = ''
  let waiting = 0
  const draw = () => {
    const { length } = pending
    waiting += length
    if (waiting > MEGABYTE) terminal.pause()
    screen.write(pending, () => {
      waiting -= length
      if (waiting < MEGABYTE / 2) terminal.resume()
    })
    pending = ''
  }
  terminal.onData((data) => {
    pending += data
    if (pending.length >= CHUNK_LENGTH) draw()
  })
  return new Promise((resolve) => {
    terminal.onExit(() => {
      draw()
      screen.write('', resolve)
    })
  })
}

async function floodPelora(folder: string, text: string) {
  using stage = new Stage(folder)
  const { bridge, sensing, window } = stage
  const typist = bridge.shellStreamSpawn(window, folder, {}).sessionId
  const agent = bridge.shellStreamSpawn(window, folder, { kind: 'cli' }).sessionId
  await wait(1000)

  const memoryBefore = process.memoryUsage().rss
  let memoryPeak = memoryBefore
  const echoes: number[] = []
  let typedAt = 0
  bridge.outputSubscribers.add((sessionId) => {
    if (sessionId !== typist || !typedAt) return
    echoes.push(performance.now() - typedAt)
    typedAt = 0
  })
  const typing = setInterval(() => {
    memoryPeak = Math.max(memoryPeak, process.memoryUsage().rss)
    if (typedAt) return
    typedAt = performance.now()
    bridge.shellStreamUserInput(typist, 'x')
  }, 30)

  const startedAt = performance.now()
  const ended = new Promise<void>((resolve) => {
    bridge.sessionEndSubscribers.add((sessionId) => {
      if (sessionId === agent) resolve(sensing.catchingUp(agent)?.then(() => undefined))
    })
  })
  bridge.shellStreamStdin(agent, `exec cat ${text}\r`, 'bench')
  await ended
  clearInterval(typing)
  const seconds = (performance.now() - startedAt) / 1000
  return { seconds, growth: (memoryPeak - memoryBefore) / MEGABYTE, echoes }
}

async function measureIdleAgents(folder: string): Promise<Result[]> {
  using stage = new Stage(folder)
  const { bridge, sensing, window } = stage
  const agents = Array.from({ length: IDLE_AGENTS }, () =>
    bridge.shellStreamSpawn(window, folder, { kind: 'cli', initialCommand: 'claude', meta: { cmd: 'claude' } }),
  )
  const queue = new TaskQueue(bridge, sensing)
  queue.initTaskQueue(join(folder, 'idle', 'task-queues.sqlite3'))
  while (agents.some(({ sessionId }) => sensing.agent(sessionId).state !== 'idle')) await wait(100)
  const shares: number[] = []
  for (let round = 0; round < ROUNDS; round++) shares.push(await shareOfIdleTime())
  queue.dispose()
  return [
    { name: `${IDLE_AGENTS} idle agents`, value: Math.min(...shares), unit: '% of one core', limit: { below: 1 } },
  ]
}

async function measureQueue(folder: string): Promise<Result[]> {
  using stage = new Stage(folder)
  const { bridge, sensing, window } = stage
  const { sessionId } = bridge.shellStreamSpawn(window, folder, { kind: 'cli' })
  const queue = new TaskQueue(bridge, sensing)
  queue.initTaskQueue(join(folder, 'full', 'task-queues.sqlite3'))
  const targets = { terminalWindow: window, taskWindow: window, taskWindowSessionId: sessionId }
  const followers = new QueueFollowers()
  const showQueue = newestState((state) => deliverDesktopTaskState(state, followers, targets))
  queue.setTaskQueueHandlers({ onState: (_sessionId, state) => showQueue(state) })
  const tasks = Array.from({ length: TASKS }, (_, index) => ({
    title: `任务 ${index}`,
    detail: `把第 ${index} 个模块的测试补齐，并说明改动的原因。`.repeat(5),
  }))
  const { items } = queue.taskQueueAddBulk(sessionId, tasks)
  const operations: number[] = []
  const saves: number[] = []
  for (const { id } of items.slice(100, 150)) {
    operations.push(await timeOf(() => queue.taskQueueMove(sessionId, id, 1)))
    operations.push(await timeOf(() => queue.taskQueueSetPaused(sessionId, id, true)))
    saves.push(await timeOf(() => queue.flushTaskQueue()))
  }
  queue.dispose()
  return [
    { name: `Operation on ${TASKS} tasks`, value: percentile(operations, 50), unit: 'ms', limit: { below: 5 } },
    { name: `Save of ${TASKS} tasks`, value: percentile(saves, 50), unit: 'ms', limit: { below: 50 } },
  ]
}

/** What is really in use, in megabytes. */
function usedMemory(): number {
  setFlagsFromString('--expose-gc')
  runInNewContext('gc')()
  const { heapUsed, external } = process.memoryUsage()
  return (heapUsed + external) / MEGABYTE
}
