import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { askBridge, callBridge, onBridgeEvent } from './bridge.ts'
import { flushBgFrost, loadThemeSettings, saveBgFrost } from './theme-manager.ts'

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
  globalThis.kelvaron = undefined
})

it('takes a missing bridge, a missing method and a failure for no answer', async () => {
  expect(await callBridge('appVersion')).toBeUndefined()
  expect(onBridgeEvent('onNavSwitchTo', () => {})).toBeTypeOf('function')
  globalThis.kelvaron = { authLogin: () => Promise.reject(new Error('network down')) }
  expect(await callBridge('appVersion')).toBeUndefined()
  expect(await callBridge('authLogin')).toBeUndefined()
  expect(await askBridge('authLogin')).toEqual({ answer: undefined, failure: 'network down' })
})

it('reads the whole look or none of it', async () => {
  const stored: Record<string, string> = { 'ui.theme': 'cyber', 'ui.bgImage': 'https://example.org/a.jpg' }
  globalThis.kelvaron = { getSetting: async (key) => stored[key] ?? null }
  expect(await loadThemeSettings()).toEqual({ themeId: 'cyber', bgImage: null, bgFrost: 100 })
  globalThis.kelvaron = {
    getSetting: (key) => (key === 'ui.bgFrost' ? Promise.reject(new Error('closed')) : Promise.resolve('cyber')),
  }
  expect(await loadThemeSettings()).toEqual({ themeId: 'dark', bgImage: null, bgFrost: 100 })
})

it('stores the frost once for many steps of the slider', () => {
  const setSetting = vi.fn(async () => {})
  globalThis.kelvaron = { setSetting }
  for (const level of [70, 60, 50]) {
    saveBgFrost(level)
    vi.advanceTimersByTime(100)
  }
  expect(setSetting).not.toHaveBeenCalled()
  vi.advanceTimersByTime(250)
  expect(setSetting.mock.calls).toEqual([['ui.bgFrost', '50']])

  saveBgFrost(40)
  flushBgFrost()
  vi.advanceTimersByTime(1_000)
  flushBgFrost()
  expect(setSetting.mock.calls.slice(1)).toEqual([['ui.bgFrost', '40']])
})
