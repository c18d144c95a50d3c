import { expect, test } from 'vitest'
import { copyOfPlan, filterChips, groupPlans, hasRecentHistory, planEntries, searchPlans } from './plan-list.ts'
import { at, makePlan, run } from './plans.test-support.ts'

const NOW = at('2026-03-05T10:00')
const fired = { trigger: { kind: 'once', time: '09:00', date: '2026-03-01' }, enabled: false } as const

const plans = [
  makePlan({ id: 'old', ...fired, lastRun: run }),
  makePlan({ id: 'new', ...fired, lastRun: { ...run, at: run.at + 1 } }),
  makePlan({ id: 'tomorrow', nextFireAt: at('2026-03-06T09:00') }),
  makePlan({ id: 'tonight', nextFireAt: at('2026-03-05T22:00') }),
  makePlan({ id: 'noon', nextFireAt: at('2026-03-05T12:00') }),
  makePlan({ id: 'warned', nextFireAt: at('2026-03-05T11:00'), lastRun: { ...run, done: 1 } }),
  makePlan({ id: 'unfinished', tasks: [] }),
  makePlan({ id: 'off', enabled: false, nextFireAt: at('2026-03-05T11:00'), cwd: '/code/Ledger' }),
  makePlan({ id: 'running', activeRunSessionId: 't' }),
]
const entries = planEntries(plans)
const shown = (filter: Parameters<typeof groupPlans>[1], search = '') =>
  groupPlans(searchPlans(entries, filter, search), filter, NOW).map(
    (group) => `${group.label}: ${group.entries.map(({ plan }) => plan.id).join(' ')}`,
  )

test('what happens next stands first, what is over last', () => {
  expect(shown('all')).toEqual([
    '执行中: running',
    '今天: noon tonight warned',
    '明天: tomorrow',
    '待排程: unfinished',
    '已停用: off',
    '历史: new old',
  ])
  expect(shown('wait')).toEqual(['待执行: noon tonight tomorrow unfinished'])
  expect(shown('expired')).toEqual([])
  expect(shown('all', ' LEDGER ')).toEqual(['已停用: off'])
})

test('filters that would show nothing are not offered, but for the usual ones', () => {
  const reminder = { id: 'r', cron: '0 9 * * *', prompt: '喝水' }
  const chips = filterChips(planEntries([]), [reminder, { ...reminder, enabled: false }])
  expect(chips.map(({ key, count }) => `${key} ${count}`)).toEqual(['all 2', 'wait 1', 'off 1'])
})

test('what ran for one time only while nobody looked is found the next morning', () => {
  const failed = makePlan({ id: 'failed', ...fired, lastRun: { ...run, done: 0 } })
  const night = planEntries([failed, makePlan({ id: 'good', ...fired, lastRun: run })])
  expect(searchPlans(night, 'warn', '').map(({ plan }) => plan.id)).toEqual(['failed'])
  expect(searchPlans(night, 'done', '').map(({ plan }) => plan.id)).toEqual(['good'])
  expect(hasRecentHistory(groupPlans(night, 'all', NOW), NOW)).toBe(true)
  expect(hasRecentHistory(groupPlans(night, 'all', NOW), NOW + 72 * 3_600_000)).toBe(false)
})

test('the copy of a plan that is over is for tomorrow, and bound to no saved terminal', () => {
  const copy = copyOfPlan(makePlan({ ...fired, presetId: 's-1' }), NOW)
  expect(copy).toMatchObject({ name: '夜间自动修 bug 副本', trigger: { date: '2026-03-06', time: '09:00' } })
  expect(copy).not.toHaveProperty('presetId')
  const ahead = { kind: 'once', time: '11:00', date: '2026-03-05' } as const
  expect(copyOfPlan(makePlan({ trigger: ahead }), NOW)).toMatchObject({ trigger: ahead })
  expect(copyOfPlan(makePlan({ kind: 'chat' }), NOW)).toBe('存量会话任务不支持复制')
})
