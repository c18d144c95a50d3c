import { HOUR_MS } from '@kelvaron/shared'
import { expect, test, vi } from 'vitest'
import { EndedTerminals, idleNotice, isIdleTooLong } from './idle-reaper.ts'
import type { Session } from './session-table.ts'

test.each([
  [0.5, '0.5 小时'],
  [2, '2 小时'],
  [24, '1 天'],
  [168, '7 天'],
])('a time-out of %d h is called %s', (hours, label) => {
  expect(idleNotice(hours * HOUR_MS)).toContain(`[终端已闲置 ${label}，自动关闭]`)
})

test('a terminal without a time-out is never idle for too long', () => {
  expect(isIdleTooLong({ idleTimeoutMs: 0, lastActivity: 0 }, 1000 * HOUR_MS)).toBe(false)
  expect(isIdleTooLong({ idleTimeoutMs: HOUR_MS, lastActivity: 0 }, HOUR_MS)).toBe(false)
  expect(isIdleTooLong({ idleTimeoutMs: HOUR_MS, lastActivity: 0 }, HOUR_MS + 1)).toBe(true)
})

test('the newest twenty of a day are remembered', () => {
  let now = 0
  vi.spyOn(Date, 'now').mockImplementation(() => now)
  const ended = new EndedTerminals()
  for (let n = 0; n <= 20; n++) {
    now = n * HOUR_MS
    ended.add({ id: `t${n}` } as Session)
  }
  const ids = () => ended.list().map(({ sessionId }) => sessionId)
  expect(ids()).toHaveLength(20)
  expect(ids()[0]).toBe('t20')
  expect(ids().at(-1)).toBe('t1')
  now = 43 * HOUR_MS
  expect(ids()).toEqual(['t20', 't19'])
  // their panes are still there
  expect(ended.get('t0')).toBeDefined()
})
