import type { PageBridge } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { createPageBridge } from './page-bridge.ts'

function recordingBridge() {
  const sent: unknown[][] = []
  const listeners = new Set<(value: unknown) => void>()
  const bridge = createPageBridge({
    invoke: async (method, args) => void sent.push([method, ...args]),
    send: (method, args) => void sent.push([method, ...args]),
    on: (_event, listener) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  })
  return { bridge, sent, push: (value: unknown) => [...listeners].map((listener) => listener(value)) }
}

const task = { title: 't', sessionId: 'other' } as unknown as Parameters<PageBridge['taskAdd']>[1]
const longText = 'x'.repeat(9000)

test.each<[string, (bridge: PageBridge) => unknown, unknown[]]>([
  ['nothing', (b) => b.shellList(), ['shellList']],
  ['unchanged', (b) => b.reportDeleteDays(['a', 'b']), ['reportDeleteDays', ['a', 'b']]],
  ['two arguments, the key first', (b) => b.setSetting('ui.theme', 'dark'), ['setSetting', 'ui.theme', 'dark']],
  ['wrapped', (b) => b.taskRemove('s', 't'), ['taskRemove', { sessionId: 's', taskId: 't' }]],
  ['wrapped under other names', (b) => b.moveFloatingWindow(3, 4), ['moveFloatingWindow', { deltaX: 3, deltaY: 4 }]],
  ['wrapped path', (b) => b.openPath('/a'), ['openPath', { path: '/a' }]],
  ['merged, the last one wins', (b) => b.taskAdd('s', task), ['taskAdd', { sessionId: 'other', title: 't' }]],
  ['merged patch', (b) => b.planUpdate('p', { name: 'n' }), ['planUpdate', { id: 'p', name: 'n' }]],
  ['nested patch', (b) => b.projectUpdate('p', { name: 'n' }), ['projectUpdate', { id: 'p', patch: { name: 'n' } }]],
  ['an empty record for nothing', (b) => b.openTaskWindow(), ['openTaskWindow', {}]],
  ['a missing switch is off', (b) => b.shellSetDoneNotify('s'), ['shellSetDoneNotify', { sessionId: 's', on: false }]],
  ['a long stack is cut', (b) => b.reportRendererError(longText), ['reportRendererError', longText.slice(0, 8000)]],
  ['a stack that is no text', (b) => b.reportRendererError(undefined), ['reportRendererError', 'undefined']],
])('packs: %s', (_name, call, expected) => {
  const { bridge, sent } = recordingBridge()
  call(bridge)
  expect(sent).toEqual([expected])
})

test('listeners of one event are independent, and unsubscribing twice is harmless', () => {
  const { bridge, push } = recordingBridge()
  const seen: unknown[] = []
  const listener = (value: boolean) => seen.push(value)
  const stop = bridge.onWindowMaximized(listener)
  bridge.onWindowMaximized(listener)
  push(undefined)
  stop()
  stop()
  push(1)
  expect(seen).toEqual([false, false, true])
})
