import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ProgramActivity } from '../terminals/terminals.ts'
import { KeyOnItsWay } from './key-on-its-way.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

test('looks that take long come rarely, and one from before the last key says nothing of it', async () => {
  const answers: ((activity: ProgramActivity) => void)[] = []
  const arrived = vi.fn()
  const key = new KeyOnItsWay(() => new Promise((resolve) => answers.push(resolve)), arrived)
  const rest = async (afterMs: number) => {
    await vi.advanceTimersByTimeAsync(afterMs)
    answers.at(-1)?.({ isAtRest: true, workMs: 0 })
    await vi.advanceTimersByTimeAsync(0)
  }
  key.sent()
  for (let look = 0; look < 3; look++) await rest(100)
  await vi.advanceTimersByTimeAsync(100)
  expect(answers).toHaveLength(4)
  key.sent()
  await rest(0)
  expect(arrived).not.toHaveBeenCalled()

  await vi.advanceTimersByTimeAsync(100)
  await rest(1000)
  await vi.advanceTimersByTimeAsync(4000)
  expect(answers).toHaveLength(5)
  for (const afterMs of [1000, 100, 100]) await rest(afterMs)
  expect(arrived).toHaveBeenCalledOnce()
  expect(key.isUnread).toBe(false)
})
