import { expect, test } from 'vitest'
import { composeCron, describeCron, parseCron } from './cron.ts'

test.each([
  ['30 8 * * *', '每天 08:30'],
  ['0 9 * * 1-5', '工作日 09:00'],
  ['0 9 * * 1', '每周 一 09:00'],
  ['0 21 * * 0,6', '每周 日/六 21:00'],
  ['15 7 3 12 *', '2026-12-03 07:15（单次）'],
])('%s is %s, and comes back from its form as it was', (cron, words) => {
  const year = new Date().getFullYear()
  expect(describeCron(cron)).toBe(words.replace('2026', String(year)))
  expect(composeCron(parseCron(cron), '')).toBe(cron)
})

test.each(['*/5 * * * *', '60 8 * * *', '0 24 * * *', '0 9 * * 1-3', '0 9 * * 1,2-4', '0 0 9 * * *', '0 9 32 1 *', ''])(
  '%s stays as it is written',
  (cron) => {
    expect(describeCron(cron)).toBe(`cron: ${cron}`)
    expect(composeCron(parseCron(cron), cron)).toBe(cron)
  },
)

test('a form that says too little never becomes another schedule', () => {
  const form = { time: '09:30', days: [], date: '' }
  expect(composeCron({ ...form, kind: 'once' }, '0 9 * * 1-3')).toBe('0 9 * * 1-3')
  expect(composeCron({ ...form, kind: 'weekly' }, '')).toBe('30 9 * * 1')
})
