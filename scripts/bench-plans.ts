import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { ScheduledPlanEngine } from '../apps/desktop/main/plans/scheduled-plan-engine.ts'
import { ScheduledPlans } from '../apps/desktop/main/plans/scheduled-plans.ts'
import { TaskQueue } from '../apps/desktop/main/tasks/task-queue.ts'
import { percentile, type Result, Stage, shareOfIdleTime, timeOf } from './bench-stage.ts'

const PLANS = 1000
const DAY_MS = 24 * 60 * 60_000

/** Most ticks find nothing to do. Some hand tasks to an open terminal, save all plans and show them to a window. */
export async function measurePlans(folder: string): Promise<Result[]> {
  using stage = new Stage(folder)
  const { bridge, sensing, window } = stage
  const cli = { cmd: 'claude' }
  const preset = { id: 's1', name: 'bench', type: 'cli', cwd: folder, cliCmd: cli.cmd } as const
  const { sessionId } = bridge.shellStreamSpawn(window, folder, { kind: 'cli', presetId: preset.id, meta: cli })
  const queue = new TaskQueue(bridge, sensing)
  queue.initTaskQueue()
  const { now: realNow } = Date
  let now = Date.now()
  Date.now = () => now
  const plans = new ScheduledPlans(join(folder, 'scheduled-plans.json'))
  plans.changed.add(() => window.send('onPlanState', plans.scheduledPlanList()))
  const engine = new ScheduledPlanEngine({
    ...{ plans, terminals: bridge, sensing, queue },
    presetGroups: () => [{ id: 'g1', name: 'bench', sessions: [preset] }],
    projectOf: () => undefined,
    mainWindow: () => window,
    tell: () => undefined,
  })
  queue.setTaskQueueHandlers({ onState: (id, state) => engine.scheduledPlanHandleQueueState(id, state) })
  const detail = '把这个模块的测试补齐，并说明改动的原因。'.repeat(5)
  const tasks = ['一', '二', '三'].map((title) => ({ title, detail }))
  for (let index = 0; index < PLANS; index++) {
    const trigger = index ? ({ kind: 'once', time: '09:00', date: '2199-01-01' } as const) : undefined
    plans.scheduledPlanCreate({ name: `计划 ${index}`, kind: 'cli_run', cli, cwd: folder, tasks, trigger })
  }
  await wait(1000) // the save of all these
  engine.initScheduledPlans()
  const share = await shareOfIdleTime()

  const idle: number[] = []
  const busy: number[] = []
  for (let day = 0; day < 50; day++) {
    await wait(0) // the window has been told of what came before
    idle.push(await timeOf(() => engine.tick()))
    now += DAY_MS
    busy.push(await timeOf(() => engine.tick()))
    queue.taskQueueStop(sessionId)
  }
  engine.dispose()
  plans.dispose()
  queue.dispose()
  Date.now = realNow
  return [
    { name: `Tick over ${PLANS} plans`, value: percentile(idle, 99), unit: 'ms', limit: { below: 5 } },
    { name: 'Tick that starts one of them', value: percentile(busy, 50), unit: 'ms', limit: { below: 100 } },
    { name: `${PLANS} waiting plans`, value: share, unit: '% of one core', limit: { below: 1 } },
  ]
}
