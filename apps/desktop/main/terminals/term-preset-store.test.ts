import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { SettingAccess } from '../kit/setting-access.ts'
import { testSettings } from '../kit/settings.test-support.ts'
import { TermPresetStore } from './term-preset-store.ts'

let folder: string
let file: string
let settings: Map<string, string>
let access: SettingAccess

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  folder = mkdtempSync(join(tmpdir(), 'presets-'))
  file = join(folder, 'term-presets.json')
  settings = new Map()
  access = testSettings(settings)
})

afterEach(() => rmSync(folder, { recursive: true }))

test('groups are kept with every field, without those that have no name', () => {
  const group = { id: 'a', name: 'A', sessions: [{ id: 's', name: 'S', sshPasswordEnc: 'x', later: 1 }], more: true }
  writeFileSync(file, JSON.stringify({ groups: [group, { id: 'b' }, null] }))
  const store = new TermPresetStore(file, access)
  store.termPresetGroupsReplace(store.termPresetGroupsGet())
  store.flush()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual({ version: 1, groups: [group] })
  expect(new TermPresetStore(file, access).termPresetGroupsGet()).toEqual([group])
})

test.each([
  ['no answer', undefined, ['a', 'b'], undefined],
  ['an empty cloud', [], ['a', 'b'], '1'],
  [
    'two groups, one known',
    [
      { id: 'b', name: 'other' },
      { id: 'c', name: '' },
    ],
    ['a', 'b', 'c'],
    '1',
  ],
])('the cloud gives %s', async (_name, answer, ids, migrated) => {
  writeFileSync(
    file,
    JSON.stringify({
      groups: [
        { id: 'a', name: 'A' },
        { id: 'b', name: 'B' },
      ],
    }),
  )
  const store = new TermPresetStore(file, access)
  expect(await store.migrateCloudPresetsToLocal(async () => answer)).toBe(ids.length - 2)
  expect(store.termPresetGroupsGet().map(({ id }) => id)).toEqual(ids)
  expect(store.termPresetGroupsGet()[1]?.name).toBe('B')
  expect(settings.get('presets.deviceLocal.migrated')).toBe(migrated)
  store.flush()
})

test('the cloud is asked once only', async () => {
  settings.set('presets.deviceLocal.migrated', 'yes')
  const read = vi.fn()
  expect(await new TermPresetStore(file, access).migrateCloudPresetsToLocal(read)).toBe(0)
  expect(read).not.toHaveBeenCalled()
})

test('settings that cannot be read neither end the start nor keep the presets away', async () => {
  const getSetting = () => {
    throw new Error('database is locked')
  }
  const store = new TermPresetStore(file, { ...access, getSetting })
  expect(await store.migrateCloudPresetsToLocal(async () => [{ id: 'a', name: 'A' }])).toBe(1)
  store.flush()
})

test.each(['[]', '{"groups":{}}', 'no JSON'])('a file that holds %s is kept beside the new one', (content) => {
  writeFileSync(file, content)
  const store = new TermPresetStore(file, access)
  store.termPresetGroupsReplace([{ id: 'a', name: 'A' }])
  store.flush()
  const kept = readdirSync(folder).find((name) => name.includes('.broken-'))
  expect(readFileSync(join(folder, kept ?? ''), 'utf8')).toBe(content)
})
