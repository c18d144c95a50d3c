import { expect, test, vi } from 'vitest'
import { lineForKeys } from './foreground-program.ts'
import { HeldShells } from './held-shells.ts'
import type { Session } from './session-table.ts'

vi.mock('./foreground-program.ts', () => ({ lineForKeys: vi.fn() }))

test('a text stays while a busy system doesn’t say who has the keyboard, and goes with the agent', () => {
  vi.useFakeTimers()
  const discard = vi.fn()
  const session = { id: 'a', pty: { pid: 1 }, writer: { discard } } as unknown as Session
  const line = { group: '7', inFront: 'awake', behind: [] } as const
  vi.mocked(lineForKeys).mockReturnValue(line)
  new HeldShells().hold(session)
  vi.mocked(lineForKeys).mockReturnValue(undefined)
  vi.advanceTimersByTime(5000)
  expect(discard).not.toHaveBeenCalled()
  vi.mocked(lineForKeys).mockReturnValue({ ...line, group: '8' })
  vi.advanceTimersByTime(5000)
  expect(discard).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
