import type { TaskItem, TaskQueueState } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { QueueFollowers } from './queue-followers.ts'
import { deliverDesktopTaskState, newestState, slimTaskStateForBridge } from './task-state-delivery.ts'

const task: TaskItem = {
  id: 't_1',
  title: 'a',
  detail: 'd'.repeat(5000),
  parts: [{ kind: 'text', text: 'd' }],
  quote: { taskId: 't_0', title: 'earlier', resultDetail: 'long' },
  origin: 'manual',
  status: 'done',
  order: 0,
  createdAt: 1,
  result: '',
  resultDetail: 'r'.repeat(6000),
}
const state: TaskQueueState = { sessionId: 'a', items: [task], status: 'idle', currentTaskId: 't_1', updatedAt: 2 }

test('the phone gets a short list', () => {
  const { parts: _parts, resultDetail: _resultDetail, ...rest } = task
  expect(slimTaskStateForBridge(state)).toEqual({
    ...state,
    items: [{ ...rest, detail: 'd'.repeat(120), quote: { taskId: 't_0', title: 'earlier' } }],
  })
})

test('after months of tasks the phone gets the newest, and all that are still to be done', () => {
  const items = Array.from({ length: 5000 }, (_, order): TaskItem => ({ ...task, id: `t_${order}`, order }))
  const waiting = { ...task, id: 'waiting', status: 'paused' } as const
  const { items: shown } = slimTaskStateForBridge({ ...state, items: [waiting, ...items] })
  expect([shown[0]?.id, shown.at(-1)?.id, shown.length]).toEqual(['waiting', 't_4999', 301])
})

test('the tasks go only to the window that shows them, and a closing window disturbs nobody', () => {
  const sent: [string, string, unknown][] = []
  const window = (name: string, isGone = false) => ({
    isDestroyed: () => isGone,
    send(event: string, value: unknown) {
      if (name === 'closing') throw new Error('gone')
      sent.push([name, event, value])
    },
  })
  const anchors = { sessionId: 'a', currentTaskId: 't_1', items: [{ id: 't_1', status: 'done' }] }
  const taskWindow = window('tasks')
  const followers = new QueueFollowers()
  deliverDesktopTaskState(state, followers, { terminalWindow: window('main'), taskWindow, taskWindowSessionId: 'b' })
  deliverDesktopTaskState(state, followers, { terminalWindow: window('closing'), taskWindow, taskWindowSessionId: 'a' })
  deliverDesktopTaskState(state, followers, { taskWindow: window('gone', true), taskWindowSessionId: 'a' })
  expect(sent).toEqual([
    ['main', 'onTaskAnchorState', anchors],
    ['tasks', 'onTaskState', state],
  ])
})

test('of states that follow each other at once, each terminal’s newest is delivered', async () => {
  const delivered: TaskQueueState[] = []
  const deliver = newestState((newest) => delivered.push(newest))
  const other = { ...state, sessionId: 'b' }
  const newest = { ...state, updatedAt: 3 }
  for (const next of [state, other, newest]) deliver(next)
  await Promise.resolve()
  expect(delivered).toEqual([newest, other])
})
