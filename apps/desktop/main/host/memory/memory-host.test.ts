import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost } from './memory-host.ts'

const options = { title: 't', width: 800, height: 600, x: 100, y: 50, show: false }

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('late bounds hold after a while, a few pixels off, and report the move then', () => {
  const window = new MemoryHost({ bounds: 'late' }).createWindow(options)
  let moves = 0
  window.on('move', () => moves++)
  window.setBounds({ x: 400 })
  expect(window.bounds()).toEqual({ x: 100, y: 50, width: 800, height: 600 })
  vi.advanceTimersByTime(50)
  expect(moves).toBe(1)
  expect(window.bounds().x).not.toBe(400)
  expect(Math.abs(window.bounds().x - 400)).toBeLessThanOrEqual(4)
})

test('maximising shows a hidden window, and undoing it returns to the last normal bounds', () => {
  const window = new MemoryHost().createWindow(options)
  const seen: string[] = []
  for (const name of ['show', 'maximize', 'unmaximize'] as const) window.on(name, () => seen.push(name))
  window.maximize()
  expect(window.isVisible()).toBe(true)
  expect(window.bounds()).toEqual({ x: 0, y: 0, width: 1920, height: 1040 })
  window.setBounds({ width: 1000 })
  window.unmaximize()
  expect(window.bounds()).toEqual({ x: 100, y: 50, width: 800, height: 600 })
  expect(seen).toEqual(['show', 'maximize', 'unmaximize'])
})

test('a minimised window still says visible, and showing it does not bring it back', () => {
  const window = new MemoryHost().createWindow({ ...options, show: true })
  window.minimize()
  window.show()
  expect([window.isVisible(), window.isMinimized(), window.isFocused()]).toEqual([true, true, false])
  window.restore()
  expect([window.isMinimized(), window.isFocused()]).toEqual([false, true])
})

test('a window that vetoes its close stops the quit; without the veto the quit runs through', () => {
  const host = new MemoryHost()
  const window = host.createWindow(options)
  const steps: string[] = []
  host.app.onBeforeQuit(() => steps.push('before'))
  host.app.onWillQuit(() => steps.push('will'))
  host.app.onQuit((code) => steps.push(`quit ${code}`))
  const allow = window.on('close', (veto) => veto())
  host.app.quit()
  expect([steps, host.exitCodes]).toEqual([['before'], []])
  allow()
  host.app.quit()
  expect([steps, host.exitCodes]).toEqual([['before', 'before', 'will', 'quit 0'], [0]])
  expect(host.windows()).toEqual([])
})
