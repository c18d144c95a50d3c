import { expect, test, vi } from 'vitest'
import { dayReportOf, recordOf, roundOf, unitOf } from './answers.test-support.ts'
import { clearDayReports } from './clear-reports.ts'
import { dayRowsOf } from './day-rows.ts'
import { groupProjects, presetGroupsOf } from './projects.ts'
import { amountOf, dayLabel, dayTitle, reportText, roundsOfToday } from './session-report.ts'
import { usageOf } from './sessions.ts'

const at = (text: string) => new Date(text.replace(' ', 'T')).getTime()

test('a day shows what this computer knows, else what its report says', () => {
  const { sessions } = usageOf([
    recordOf({ startedAt: at('2026-07-28 23:50'), endedAt: at('2026-07-29 01:00'), activeMs: 5, rounds: [roundOf()] }),
    recordOf({ endedAt: at('2026-07-28 10:00'), activeMs: 6 }),
    recordOf({ activeMs: 7 }),
  ])
  const reports = [
    dayReportOf('2026-07-28', { sessionCount: 9, roundCount: 9 }),
    dayReportOf('2026-07-01', { sessionCount: 3, roundCount: 40 }),
    dayReportOf('2026-07-29', { sessionCount: 8 }),
  ]
  const { today, earlier } = dayRowsOf(sessions, reports, '2026-07-29')
  expect(today).toMatchObject({ sessionCount: 0, report: { date: '2026-07-29' } })
  expect(earlier).toMatchObject([
    { date: '2026-07-28', sessionCount: 2, roundCount: 1, activeMs: 11 },
    { date: '2026-07-01', sessionCount: 3, roundCount: 40 },
  ])
})

test('projects stand in the groups of the terminals, in their order', () => {
  const presets = presetGroupsOf([
    { id: '1', name: '其它', sessions: [] },
    {
      id: '2',
      name: '数据',
      sessions: [{ id: 's', name: 's', type: 'cli', cwd: 'D:\\Code\\ETL\\', cliCmd: 'Claude' }],
    },
    { id: '3', name: '工作台', sessions: [] },
  ])
  const units = [
    unitOf({ cwd: '/a', project: 'a' }),
    unitOf({ cwd: 'd:/code/etl', project: 'etl' }),
    unitOf({
      cwd: '/b',
      project: 'b',
      groupName: '安全',
      firstAt: at('2026-07-01 00:00'),
      lastAt: at('2026-07-02 12:00'),
    }),
    unitOf({ cwd: '/c', project: '', groupName: '安全' }),
  ]
  const { sessions } = usageOf([
    recordOf({ cwd: '/c', startedAt: at('2026-07-29 09:00') }),
    recordOf({ cwd: '/c', startedAt: at('2026-07-29 08:00'), groupName: '工作台', label: '较新' }),
    recordOf({ cwd: '/c', startedAt: at('2026-07-28 08:00'), groupName: '数据', label: '较旧' }),
  ])
  const groups = groupProjects(units, sessions, presets)
  const shown = groups.map(({ name, projects }) => [
    name,
    ...projects.map(({ name, label, days }) => [name, label, days]),
  ])
  expect(shown).toEqual([
    ['数据', ['etl', '', 0]],
    ['工作台', ['/c', '较新', 2]],
    ['安全', ['b', '', 3]],
    ['其它', ['a', '', 0]],
  ])
})

test.each([
  ['nobody answers', undefined, undefined, false, '清空失败'],
  ['the cloud is away', null, undefined, false, '清空失败'],
  ['there are none', [], undefined, true, '这个项目还没有生成过日报，无需清空'],
  ['all go', [3, 5], { ok: true, deleted: 2, failed: 0 }, true, '已清空 2 篇日报'],
  [
    'some documents stay',
    [3, 5],
    { ok: true, deleted: 1, failed: 1 },
    true,
    '已清空 1 篇日报，还有 1 篇老飞书文档没删掉（可能缺 drive 权限）',
  ],
  ['it is refused', [3], { ok: false, error: '未登录云端账号' }, false, '未登录云端账号'],
])('clearing a project when %s', async (_, ids, deletion, isDone, text) => {
  const reports = ids?.map((id) => dayReportOf('2026-07-29', { id }))
  const ask = vi.fn(async (method: string) => ({ answer: method === 'reportDays' ? reports : deletion, failure: '' }))
  expect(await clearDayReports(ask as never, unitOf())).toEqual({ isDone, text })
  if (deletion) expect(ask).toHaveBeenLastCalledWith('reportDeleteDays', ids)
  else expect(ask).toHaveBeenCalledOnce()
})

test("today's rounds are those of the same folder and agent, begun today", () => {
  const midnight = at('2026-07-29 00:00')
  const rounds = [roundOf(), roundOf()]
  const records = [
    recordOf({ cwd: '/Code/Shop/', startedAt: midnight, rounds }),
    recordOf({ startedAt: midnight - 1, rounds }),
    recordOf({ startedAt: midnight + 5 }),
    recordOf({ cliCmd: 'codex', startedAt: midnight, rounds }),
    recordOf({ cwd: '/code/site', startedAt: midnight, rounds }),
  ]
  expect(roundsOfToday(records, { cwd: '/code/shop', cliCmd: 'claude' }, midnight)).toBe(3)
  expect(roundsOfToday(records, { cwd: '/code/shop', cliCmd: '' }, midnight)).toBe(5)
})

test('a day of the calendar says what is known of it', () => {
  const report = dayReportOf('2026-07-15', { sessionCount: 6, roundCount: 112, updatedAt: at('2026-07-16 09:02') })
  expect(reportText(report)).toBe('6 场会话 · 112 轮 · 最后生成 07-16 09:02')
  expect(reportText({ ...report, updatedAt: at('2026-07-15 18:30') })).toMatch(/最后生成 18:30$/)
  expect(amountOf(dayReportOf('2026-07-15', { sessionCount: 2 }))).toBe(2)
  expect(dayTitle('2026-07-15', report, undefined)).toBe('2026-07-15 · 6 场会话 · 112 轮')
  expect(dayTitle('2026-07-29', undefined, 45)).toBe('2026-07-29 · 今天已 45 轮（日报未生成）')
  expect(dayLabel('2026-07-28', undefined, 0)).toBe('2026-07-28 没有日报')
})
