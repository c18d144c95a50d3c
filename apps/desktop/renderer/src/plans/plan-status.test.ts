import { expect, test } from 'vitest'
import { dayBucketOf, formatNextFire, planStatusOf, triggerTimeOf } from './plan-status.ts'
import { at, makePlan, run } from './plans.test-support.ts'

const NOW = at('2026-03-05T10:00')
const once = { kind: 'once', time: '09:00', date: '2026-03-04' } as const
const fired = { trigger: once, enabled: false }
const progress = { tasks: [], done: [], aborted: 0 }
const waiting = { nextFireAt: at('2026-03-05T22:00') }

test.each([
  [{ ...waiting }, 'wait', '待执行'],
  [{ ...waiting, enabled: false }, 'off', '已停用'],
  [{ ...fired, activeRun: { ...progress, state: 'starting' as const } }, 'running', '正在启动'],
  [{ ...waiting, activeRun: { ...progress, state: 'asking' as const }, lastRun: run }, 'asking', '等你回答'],
  [{ ...waiting, lastRun: { ...run, done: 0 } }, 'warn', '上次失败'],
  [{ ...waiting, activeRunSessionId: 't', lastRun: { ...run, done: 3 } }, 'running', '执行中'],
  [{ ...waiting, lastRun: run }, 'wait', '待执行'],
  [{ ...waiting, lastRun: { ...run, done: 3 } }, 'warn', '上次部分完成'],
  [{ ...waiting, lastRun: { ...run, stopped: true } }, 'warn', '上次中断'],
  [{ ...waiting, lastRun: { ...run, missed: true, done: 0 } }, 'warn', '上次错过'],
  [{ ...fired, lastRun: run }, 'done', '已完成'],
  [{ ...fired, lastRun: { ...run, stopped: true } }, 'done', '上次中断'],
  [{ ...fired, lastRun: { ...run, done: 3 } }, 'done', '上次部分完成'],
  [{ ...fired, lastRun: { ...run, missed: true } }, 'expired', '已过期'],
  [{ trigger: once }, 'expired', '已过期'],
])('%j is %s: %s', (plan, key, label) => {
  expect(planStatusOf(makePlan(plan))).toEqual({ key, label })
})

test.each([
  [undefined, '未排程', 'none'],
  [NOW - 1, '即将触发', 'today'],
  [NOW + 400, '1 秒后', 'today'],
  [NOW + 30_000, '30 秒后', 'today'],
  [NOW + 59 * 60_000 + 40_000, '60 分钟后', 'today'],
  [at('2026-03-05T23:05'), '今天 23:05', 'today'],
  [at('2026-03-06T00:00'), '明天 00:00', 'tomorrow'],
  [at('2026-03-11T09:00'), '03-11 09:00', 'week'],
  [at('2026-03-12T09:00'), '03-12 09:00', 'later'],
])('%s reads %s and stands under %s', (time, words, bucket) => {
  expect(formatNextFire(time, NOW)).toBe(words)
  expect(dayBucketOf(time, NOW)).toBe(bucket)
})

test.each([
  [{ kind: 'daily', time: '9:05' }, '09:05'],
  [{ kind: 'weekly', time: '18:30', days: [4, 1] }, '一·四 18:30'],
  [{ kind: 'once', time: '09:00', date: '2026-07-30' }, '07/30 09:00'],
] as const)('%j is shown as %s', (trigger, text) => {
  expect(triggerTimeOf(trigger)).toBe(text)
})
