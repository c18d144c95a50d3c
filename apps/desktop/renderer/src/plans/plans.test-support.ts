import { read, type ScheduledPlan, scheduledPlan } from '@kelvaron/shared'

/** A daily plan that waits for its time, but for what is given. */
export function makePlan(rest: Partial<ScheduledPlan>): ScheduledPlan {
  const plan = read(scheduledPlan, {
    id: 'p',
    name: '夜间自动修 bug',
    enabled: true,
    kind: 'cli_run',
    trigger: { kind: 'daily', time: '22:00' },
    cli: { cmd: 'claude', label: 'Claude Code' },
    cwd: '/code/orders',
    tasks: [{ title: '更新依赖', detail: '更新依赖' }],
  })
  if (!plan) throw new Error('The plan cannot be read')
  return { ...plan, ...rest }
}

export const at = (text: string) => new Date(text).getTime()

export const run = { at: at('2026-03-04T22:00'), summary: '', done: 5, aborted: 0, total: 5 }
