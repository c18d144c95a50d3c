import { expect, test } from 'vitest'
import { recordOf, roundOf } from './answers.test-support.ts'
import { figuresOf, groupLog, rankUnits, unitsOf } from './report-aggregate.ts'
import { applicationText, usageOf } from './sessions.ts'
import { METRICS } from './stats-shared.ts'
import { ALL, filterUsage } from './usage-filter.ts'

const NO_FILTER = { provider: ALL, model: ALL }
const DAY = { from: 1000, to: 2000 }

/** Small enough to be added up by hand. */
const usage = usageOf([
  recordOf({
    startedAt: 1000,
    activeMs: 60_000,
    outputBytes: 10,
    label: ' 退款 ',
    providerId: 'p-1',
    providerName: '网关',
    model: 'auto',
    rounds: [
      roundOf({ at: 1100, tokens: { input: 1, output: 2, cacheRead: 30, cacheCreate: 400, requests: 3 } }),
      roundOf({ at: 1300, tokens: { input: 5, output: 6 }, model: 'large' }),
    ],
  }),
  recordOf({ startedAt: 1999, activeMs: 120_000, providerId: 'p-2', rounds: [roundOf({ at: 1200 })] }),
  recordOf({ startedAt: 1500, activeMs: 30_000, cwd: '/code/site', project: 'site', cliCmd: undefined }),
  // The day's end isn't part of it.
  recordOf({ startedAt: 2000, activeMs: 7, providerName: '网关', rounds: [roundOf({ at: 2100 })] }),
])

test('the figures of a day are the sums of its sessions', () => {
  const { sessions, log } = filterUsage(usage, DAY, NO_FILTER)
  const units = unitsOf(sessions)
  expect(figuresOf(units)).toEqual({ projects: 2, sessions: 3, activeMs: 210_000, tokens: 1 + 2 + 30 + 400 + 5 + 6 })
  expect(figuresOf([...units, { ...units[0]!, cliCmd: 'codex' }]).projects).toBe(2)
  expect(units[0]).toMatchObject({
    sessionCount: 2,
    totalActiveMs: 180_000,
    totalInputTokens: 436,
    totalOutputTokens: 8,
  })
  expect(log.map(({ at }) => at)).toEqual([1300, 1200, 1100])
})

test('projects without a figure are not ranked by it', () => {
  const units = unitsOf(usage.sessions)
  const ranked = METRICS.map((metric) => rankUnits(units, metric).map(({ unit, value }) => [unit.project, value]))
  expect(ranked).toEqual([
    [
      ['shop', 180_007],
      ['site', 30_000],
    ],
    [
      ['shop', 3],
      ['site', 1],
    ],
    [['shop', 436]],
    [['shop', 8]],
    [['shop', 10 / 1024 / 1024]],
  ])
})

test('a round says itself whose model it was, else its session does', () => {
  const { log } = filterUsage(usage, DAY, NO_FILTER)
  expect(log.map(({ provider, model }) => [provider, model])).toEqual([
    ['网关', 'large'],
    ['p-2', '默认模型'],
    ['网关', 'auto'],
  ])
  expect(groupLog(log, 'provider')).toEqual([
    { name: '网关', count: 2, tokens: 444 },
    { name: 'p-2', count: 1, tokens: 0 },
  ])
})

test('a filter offers what there is, and rests where its choice is missing', () => {
  const all = filterUsage(usage, undefined, NO_FILTER)
  expect(all.providers.map(({ text, count }) => [text, count])).toEqual([
    ['全部供应商', 4],
    ['网关', 2],
    ['未知供应商', 1],
    ['p-2', 1],
  ])
  const chosen = { provider: 'p-2', model: ALL }
  expect(filterUsage(usage, DAY, chosen)).toMatchObject({ isFiltered: true, sessions: [{ provider: 'p-2' }] })
  expect(filterUsage(usage, DAY, chosen).models.map(({ text }) => text)).toEqual(['全部模型', '默认模型'])
  const later = filterUsage(usage, { from: 2000, to: 3000 }, chosen)
  expect(later).toMatchObject({ isFiltered: false, provider: ALL, sessions: [{ activeMs: 7 }] })
})

test.each([
  ['C:\\bin\\CLAUDE.exe --resume', '退款', 'Claude · 退款'],
  ['codex', '', 'Codex'],
  [' aider ', '', 'aider'],
  [undefined, '', 'CLI'],
])('the agent of %s', (cliCmd, label, text) => {
  const [session] = usageOf([recordOf({ cliCmd, label })]).sessions
  expect(session && applicationText(session)).toBe(text)
})
