import { expect, test, vi } from 'vitest'
import { ForcedRedraws } from './forced-redraws.ts'
import type { Session } from './session-table.ts'

test('a forced redraw changes the size and gives it back, unless somebody sets another one meanwhile', async () => {
  vi.useFakeTimers()
  const session = { id: 'a', cols: 80, rows: 24 } as Session
  const widths: number[] = []
  const redraws = new ForcedRedraws((_, cols) => {
    session.cols = cols
    widths.push(cols)
  })
  redraws.start(session)
  await vi.advanceTimersByTimeAsync(1000)
  expect(widths).toEqual([81, 80])
  redraws.start(session)
  redraws.forget('a')
  await vi.advanceTimersByTimeAsync(1000)
  expect(widths).toEqual([81, 80, 81])
  vi.useRealTimers()
})
