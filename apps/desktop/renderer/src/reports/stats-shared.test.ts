import { MINUTE_MS, nameInPath } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { unitOf } from './answers.test-support.ts'
import { labelsThatFit, type Tick } from './chart-labels.ts'
import { axisDurationText, durationText, METRICS, projectName, tableCount } from './stats-shared.ts'

test.each([
  [0, '0 分钟'],
  [29_999, '0 分钟'],
  [30_000, '1 分钟'],
  [59.5 * MINUTE_MS, '1 小时'],
  [90 * MINUTE_MS, '1 小时 30 分'],
  [24 * 60 * MINUTE_MS, '24 小时'],
])('%i ms is %s', (ms, text) => {
  expect(durationText(ms)).toBe(text)
})

test('projects of one name are told apart by their folders', () => {
  const all = ['/code/a/web', 'D:\\b\\web', 'd:/b/web/', '/code/api', '/code/old/api', '/blog'].map((cwd) =>
    unitOf({ cwd, project: cwd === '/blog' ? '博客' : nameInPath(cwd) }),
  )
  const names = all.map((unit) => projectName(unit, all))
  expect(names).toEqual(['a/web', 'b/web', 'b/web', 'code/api', 'old/api', '博客'])
  expect(all.slice(2, 4).map((unit) => projectName(unit, all.slice(1, 4)))).toEqual(['web', 'api'])
})

test('the axis of a chart is short, and its middle is half of its end', () => {
  const ends = [90, 45, 3, 1, 40 / 60].map((end) => [end * MINUTE_MS, (end * MINUTE_MS) / 2].map(axisDurationText))
  expect(ends).toEqual([
    ['1.5h', '45m'],
    ['45m', '23m'],
    ['3m', '1.5m'],
    ['1m', '30s'],
    ['40s', '20s'],
  ])
})

test('counts in tables lose a needless decimal, also one that rounding has made', () => {
  const counts = [0, 999, 1000, 1234, 999_999, 1_000_000, 1_250_000]
  expect(counts.map(tableCount)).toEqual(['0', '999', '1K', '1.2K', '1000K', '1M', '1.3M'])
})

test('each ranking shows its own figure of a project', () => {
  const unit = unitOf({
    totalActiveMs: 90 * MINUTE_MS,
    sessionCount: 3,
    totalInputTokens: 1000,
    totalOutputTokens: 999_999,
    totalOutputBytes: 1_572_864,
  })
  const shown = METRICS.map((metric) => metric.format(metric.valueOf(unit)))
  expect(shown).toEqual(['1 小时 30 分', '3 场', '1.0k', '1000.0k', '1.5 MB'])
  const little = unitOf({ totalActiveMs: 20_000, totalOutputBytes: 30_000 })
  expect([METRICS[0], METRICS[4]].map((metric) => metric.format(metric.valueOf(little)))).toEqual([
    '不到 1 分钟',
    '不到 0.1 MB',
  ])
})

const hours = Array.from({ length: 24 }, (_, hour) => `${hour}时`)
const evens = (to: number) => Array.from({ length: to / 2 + 1 }, (_, index) => index * 2)

test.each<[string, string[], number, Tick, number[]]>([
  ['no points', [], 700, '24h', []],
  ['one point', ['7月'], 700, '30d', [0]],
  ['hours in a wide chart', hours, 700, '24h', [...hours.keys()]],
  ['hours in a narrow one, 22 too near the end', hours, 500, '24h', [...evens(20), 23]],
  ['days of a month', Array(31).fill('07-01'), 700, '30d', evens(30)],
  ['ten minutes each', Array(36).fill('09:10'), 700, '24h', [0, 3, 6, 9, 12, 15, 18, 21, 24, 27, 30, 35]],
])('labels that fit: %s', (_, labels, width, tick, shown) => {
  expect([...labelsThatFit(labels, width, tick)].sort((a, b) => a - b)).toEqual(shown)
})
