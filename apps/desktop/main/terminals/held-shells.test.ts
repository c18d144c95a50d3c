import type { IPty } from '@lydell/node-pty'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { foregroundProgram, lineForKeys } from './foreground-program.ts'
import { HeldShells } from './held-shells.ts'

vi.mock('./foreground-program.ts', async (original) => ({
  ...(await original<typeof import('./foreground-program.ts')>()),
  lineForKeys: vi.fn(),
  foregroundProgram: vi.fn(),
}))

const awake = { group: '7', agent: '7', inFront: 'awake', behind: [] } as const
const asleep = { ...awake, inFront: 'asleep' } as const
const discard = vi.fn()
const shellsOfTerminal = () => new HeldShells({ pid: 1 } as IPty, { discard })

beforeEach(() => {
  vi.useFakeTimers()
  vi.mocked(lineForKeys).mockReturnValue(awake)
  vi.mocked(foregroundProgram).mockReturnValue('claude')
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  discard.mockClear()
})

test.each([
  ['has ended', 'claude', 'gone'],
  ['was killed, and takes its time to go', 'bash', 'awake'],
] as const)('a shell that is let go gets no unread text of an agent that %s', (_, program, inFront) => {
  const shells = shellsOfTerminal()
  shells.hold()
  vi.mocked(foregroundProgram).mockReturnValue(program)
  vi.mocked(lineForKeys).mockReturnValue({ ...awake, inFront })
  shells.release()
  expect(discard).toHaveBeenCalledOnce()
  expect(shells.isLost).toBe(true)
})

test('a text stays while a busy system doesn’t say who has the keyboard, and goes with the agent', () => {
  shellsOfTerminal().hold()
  vi.mocked(lineForKeys).mockReturnValue(undefined)
  vi.advanceTimersByTime(5000)
  expect(discard).not.toHaveBeenCalled()
  vi.mocked(lineForKeys).mockReturnValue({ ...awake, group: '8' })
  vi.advanceTimersByTime(5000)
  expect(discard).toHaveBeenCalledOnce()
})

test('no shell sees the one inside it stop, or it would take the keyboard from the agent', () => {
  const signals: string[] = []
  vi.spyOn(process, 'kill').mockImplementation((pid, signal) => {
    signals.push(`${signal} ${pid}`)
    return true
  })
  const stands = (...still: number[]) => {
    const behind = [11, 12].map((pid) => ({ pid, isStill: still.includes(pid) }))
    vi.mocked(lineForKeys).mockReturnValue({ ...awake, behind })
    vi.advanceTimersByTime(1000)
    return new Set(signals.splice(0))
  }
  stands()
  const shells = shellsOfTerminal()
  shells.hold()
  expect(stands(), 'a busy machine takes its time to stop one').toEqual(new Set(['SIGSTOP 11']))
  expect(stands(11)).toEqual(new Set(['SIGSTOP 12']))
  expect(stands(11, 12)).toEqual(new Set())
  shells.release()
  expect(signals).toEqual(['SIGCONT 12', 'SIGCONT 11'])
})

test.each([
  ['that was sent to sleep before the text came', '\x1a', '', true],
  ['whose terminal the user finds frozen', '', 'fg\r', true],
  ['that merely stands still', '', 'letters', false],
])('an agent %s leaves the terminal to its shell: %j, %j', (_, before, after, isLeft) => {
  const shells = shellsOfTerminal()
  shells.keyCame(before)
  shells.hold()
  vi.mocked(lineForKeys).mockReturnValue(asleep)
  shells.keyCame(after)
  vi.advanceTimersByTime(5000)
  expect(discard).toHaveBeenCalledTimes(isLeft ? 1 : 0)
})
