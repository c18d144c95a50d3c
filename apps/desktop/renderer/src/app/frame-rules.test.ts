/*
 * Checks two pure rules: which view follows a choice, and which terminal the task panel opens
 * with.
 */
import type { AppView, TaskSessionEntry } from '@kelvaron/shared'
import { expect, it } from 'vitest'
import { nextView, taskPanelTarget } from './frame-rules.ts'

// Choosing the view already shown leads back to the terminal for settings and model, but not for
// report. An unknown choice leaves the view as it is.
it.each<[AppView, unknown, AppView]>([
  ['terminal', 'settings', 'settings'],
  ['settings', 'settings', 'terminal'],
  ['model', 'model', 'terminal'],
  ['report', 'report', 'report'],
  ['deploy', 'elsewhere', 'deploy'],
])('from %s, choosing %s shows %s', (shown, chosen, expected) => expect(nextView(shown, chosen)).toBe(expected))

it('opens the task panel with the terminal in use, else the one it showed, else the first', () => {
  const entry = (sessionId: string, cliCmd?: string): TaskSessionEntry => ({
    sessionId,
    cliCmd,
    group: '',
    name: sessionId,
    running: false,
  })
  const sessions = [entry('a'), entry('b', 'codex'), entry('c')]
  expect(taskPanelTarget({ active: 'b', current: 'c', sessions })).toEqual({
    sessionId: 'b',
    paneInfo: { cwd: '', cliCmd: 'codex' },
  })
  // An active id missing from the list still wins over `current`, but brings no `paneInfo`, as its
  // agent is unknown.
  expect(taskPanelTarget({ active: 'closed', current: 'c', sessions })).toEqual({ sessionId: 'closed' })
  expect(taskPanelTarget({ active: '', current: 'c', sessions })).toEqual({ sessionId: 'c' })
  expect(taskPanelTarget({ active: '', current: null, sessions })).toEqual({ sessionId: 'a' })
  expect(taskPanelTarget({ active: '', current: null, sessions: [] })).toBeNull()
  expect(taskPanelTarget(undefined)).toBeNull()
})
