import type { PageBridge } from '@kelvaron/shared'
import { expect, test, vi } from 'vitest'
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

test('a method sends its arguments as they are', () => {
  const { bridge, sent } = recordingBridge()
  bridge.shellList()
  bridge.setSetting('ui.theme', 'dark')
  bridge.taskqActiveSession('tsh_1')
  expect(sent).toEqual([['shellList'], ['setSetting', 'ui.theme', 'dark'], ['taskqActiveSession', 'tsh_1']])
})

test('listeners of one event are independent, and unsubscribing twice is harmless', () => {
  const { bridge, push } = recordingBridge()
  const seen: unknown[] = []
  const listener = (value: boolean) => seen.push(value)
  const stop = bridge.onWindowMaximized(listener)
  bridge.onWindowMaximized(listener)
  push(false)
  stop()
  stop()
  push(true)
  expect(seen).toEqual([false, false, true])
})

test('a page on Electron gets the reason of a failure as the main process gave it', async () => {
  const pages: PageBridge[] = []
  vi.doMock('electron', () => ({
    contextBridge: { exposeInMainWorld: (_name: string, bridge: PageBridge) => pages.push(bridge) },
    ipcRenderer: {
      on() {},
      send() {},
      invoke: async (method: string) => {
        throw new Error(`Error invoking remote method '${method}': Error: 磁盘已满`)
      },
    },
  }))
  await import('./preload-electron.ts')
  await expect(pages[0]?.shellList()).rejects.toThrow(/^磁盘已满$/)
})
