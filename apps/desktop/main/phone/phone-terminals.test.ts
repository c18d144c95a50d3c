import { tmpdir } from 'node:os'
import { afterEach, expect, test, vi } from 'vitest'
import { NO_TERMINAL } from '../terminals/terminals.ts'
import { phoneTerminalHandlers } from './phone-terminals.ts'

afterEach(() => void vi.restoreAllMocks())

test('an agent that was closed for idleness goes on when the phone opens it again, and no other one does', async () => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  const cwd = tmpdir()
  const replaced: unknown[] = []
  const handlers = phoneTerminalHandlers({
    terminals: {
      terminal: () => NO_TERMINAL,
      shellStreamEndedList: () => [{ sessionId: 'closed', kind: 'cli', cwd, label: 'shop', meta: { cmd: 'claude' } }],
    },
    window: () => ({}),
    spawn: (_cwd: string, { replaces, continues }: Record<string, unknown>) => {
      replaced.push(continues && replaces)
      return { sessionId: 'new', cwd }
    },
  } as never)
  const open = (label: string, cmd: string) =>
    handlers['term:create']({ cwd, label, kind: 'cli', meta: { cmd }, initialCommand: cmd } as never)
  await open('shop', 'claude')
  await open('shop', 'codex')
  await open('blog', 'claude')
  expect(replaced).toEqual(['closed', undefined, undefined])
})
