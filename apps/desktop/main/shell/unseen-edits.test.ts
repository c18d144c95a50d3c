import type { TaskQueueState } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { Listeners } from '../kit/listeners.ts'
import { tellOfUnseenEdits } from './unseen-edits.ts'

test.each([
  ['its list is on the screen', 'tsh_1', true, 0],
  ['another terminal’s list is', 'tsh_2', true, 1],
  ['the window is closed', 'tsh_1', false, 1],
])('the user is told once of a form that holds up a queue, unless he sees it: %s', (_what, shownId, show, count) => {
  const window = new MemoryHost().createWindow({ title: '', width: 1, height: 1, show })
  const turnedAway = new Listeners<[]>('')
  const told: string[] = []
  const see = tellOfUnseenEdits({
    taskWindow: { window, sessionId: shownId, turnedAway },
    terminals: { describeTermSession: () => '后端 · api' },
    tell: ({ title }) => told.push(title),
    getUserId: () => 'ming',
  })
  const items = [{ title: '写测试', status: 'queued', correction: { title: '写' } }]
  const state = { sessionId: 'tsh_1', items, status: 'running' } as unknown as TaskQueueState
  const waiting: TaskQueueState = { ...state, waitsFor: 'edit' }
  for (const next of [state, waiting, waiting]) see('tsh_1', next)
  expect(told).toEqual(Array(count).fill('后端 · api 在等你改完任务'))
  see('tsh_1', state)
  see('tsh_1', waiting)
  expect(told).toHaveLength(2 * count)
  // whoever leaves a form half-way hears of it as well
  window.hide()
  turnedAway.emit()
  turnedAway.emit()
  expect(told).toHaveLength(count ? 2 : 1)
})
