/*
 * Checks on a fake clock that a reminder fires once after the time has jumped.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { remindersSection } from './reminders.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-12-31T22:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
})

test('a reminder comes once, and in time, also when the computer has slept until then', () => {
  const sent: unknown[] = []
  const reminder = { id: 'r', cron: '0 9 * * *', prompt: '喝水', recurring: true, enabled: true }
  const file = { state: { reminders: { anna: [reminder] } }, save: () => {} }
  const phones = { send: (_user: string, frame: unknown) => sent.push(frame) }
  const { close } = remindersSection({ file, phones, timeZoneOf: () => 'UTC' } as never)
  // its timers stood still meanwhile
  vi.setSystemTime(new Date('2027-01-01T09:00Z'))
  // The pending timer runs at most 30 seconds, so a minute lets it look at the clock and find
  // 09:00 reached. The next time is a day away, hence one frame.
  vi.advanceTimersByTime(60_000)
  expect(sent).toEqual([{ type: 'reminder', id: 'r', prompt: '喝水' }])
  close?.()
})
