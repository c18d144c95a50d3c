import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { KelvaronMemoryStore } from '@kelvaron/server'
import { expect, onTestFinished, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { savesFailing } from '../kit/json-store.ts'
import { SettingsSurface } from './settings-surface.ts'

test('what the store cannot take holds all the same, is told once, and saved as soon as it can be', () => {
  const folder = mkdtempSync(join(tmpdir(), 'settings-surface-'))
  vi.spyOn(console, 'warn').mockReturnValue()
  vi.useFakeTimers()
  const store = new KelvaronMemoryStore(join(folder, 'settings'), 'test')
  const told = vi.fn()
  const stopTelling = savesFailing.add(told)
  const settings = new SettingsSurface(new MemoryHost(), store)
  onTestFinished(() => {
    stopTelling()
    settings.close()
    vi.useRealTimers()
    vi.restoreAllMocks()
    rmSync(folder, { recursive: true, force: true })
  })

  const other = new DatabaseSync(store.path)
  other.exec('BEGIN EXCLUSIVE')
  settings.setSetting('ui.theme', 'paper')
  expect(settings.texts.getSetting('ui.theme')).toBe('paper')
  expect(told).not.toHaveBeenCalled()
  vi.advanceTimersByTime(30_000)
  expect(told).toHaveBeenCalledOnce()
  other.close()
  expect(store.getSetting('ui.theme')).toBeUndefined()
  vi.advanceTimersByTime(10_000)
  expect(store.getSetting('ui.theme')).toBe('paper')
})
