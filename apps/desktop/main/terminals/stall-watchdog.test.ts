import type { CliIdleState } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { agentReading } from '../sensing/agent-reading.test-support.ts'
import { type Session, SessionTable } from './session-table.ts'
import { StallWatchdog } from './stall-watchdog.ts'

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
})

afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
})

test('only an agent that stopped drawing at work has to draw again, every 15 seconds at most', () => {
  const states: Record<string, CliIdleState> = {
    stalled: 'busy',
    drawing: 'busy',
    asking: 'busy',
    limited: 'busy',
    waiting: 'idle',
    new: 'unknown',
  }
  const table = new SessionTable()
  const sessions = Object.keys(states).map(
    (id) => ({ id, kind: 'cli', cols: 80, rows: 24, createdAt: Date.now() }) as Session,
  )
  for (const session of sessions) table.add(session)
  const redrawn: string[] = []
  const screens = {
    agent: (id: string) =>
      agentReading({ state: states[id]!, hasDialog: id === 'asking', awaitsLimit: id === 'limited' }),
  }
  const watchdog = new StallWatchdog(table, screens, ({ id }) => redrawn.push(id))
  watchdog.start()
  for (let second = 0; second < 29; second++) {
    table.get('drawing')!.lastOutputAt = Date.now()
    vi.advanceTimersByTime(1000)
  }
  expect(redrawn).toEqual(['stalled', 'stalled'])
  for (const { id } of sessions) table.remove(id)
  vi.advanceTimersByTime(3000)
  expect(vi.getTimerCount()).toBe(0)
})
