import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { listOf, maybe, otherwise, read, record, tableOf, text } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { JsonStore, savesFailing, storedList } from './json-store.ts'

let folder: string
let file: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'json-store-'))
  file = join(folder, 'deeper', 'names.json')
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

function openStore(path = file): JsonStore<string[]> {
  return new JsonStore({
    file: path,
    name: '[Names]',
    parse(content) {
      if (content === undefined) return []
      if (!Array.isArray(content)) throw new Error('no list')
      return content.map(String)
    },
  })
}

test('several changes within the delay make one write with the last value, and more of them don’t put it off', async () => {
  vi.useFakeTimers()
  const store = openStore()
  store.set(['a'])
  vi.advanceTimersByTime(400)
  store.value.push('b')
  store.save()
  expect(existsSync(file)).toBe(false)
  vi.advanceTimersByTime(100)
  // nobody has waited for the disk
  expect(existsSync(file)).toBe(false)
  // only what has begun by now still comes to its end
  vi.useRealTimers()
  await vi.waitFor(() => expect(openStore().value).toEqual(['a', 'b']))
})

test('a file ends with the newest value, whatever comes while the disk is still at work', async () => {
  vi.useFakeTimers()
  const store = openStore()
  const isOnDisk = (value: string) => vi.waitFor(() => expect(openStore().value).toEqual([value]))
  store.set(['first'])
  vi.advanceTimersByTime(500)
  store.set(['at once'])
  store.flush()
  expect(openStore().value).toEqual(['at once'])
  await vi.waitFor(() => expect(readdirSync(join(folder, 'deeper'))).toEqual(['names.json']))
  await isOnDisk('at once')

  store.set(['third'])
  vi.advanceTimersByTime(500)
  store.set(['last'])
  await isOnDisk('last')
})

test('what can’t be saved is told once, and saved as soon as there is room', async () => {
  vi.useFakeTimers()
  const told = vi.fn()
  const stop = savesFailing.add(told)
  writeFileSync(join(folder, 'deeper'), 'in the way of the folder')
  const store = openStore()
  store.set(['precious'])
  await vi.advanceTimersByTimeAsync(60_000)
  expect(told.mock.calls).toEqual([[file]])
  rmSync(join(folder, 'deeper'))
  vi.advanceTimersByTime(10_000)
  await vi.waitFor(() => expect(openStore().value).toEqual(['precious']))
  stop()
})

test('a change just before the quit is written by flush, and nothing is written without a change', () => {
  const store = openStore()
  store.flush()
  expect(existsSync(file)).toBe(false)
  store.set(['late'])
  store.flush()
  expect(openStore().value).toEqual(['late'])
})

test.each([
  ['cut off in the middle', '["a", "b'],
  ['of another shape', '{"names": ["a"]}'],
  ['empty', ''],
])('a file %s is kept beside the one that takes its place', (_case, content) => {
  vi.setSystemTime(1700000000000)
  const path = join(folder, 'names.json')
  writeFileSync(path, content)
  const store = openStore(path)
  expect(store.value).toEqual([])
  expect(readFileSync(path, 'utf8')).toBe(content)

  store.set(['new'])
  store.flush()
  store.set(['newer'])
  store.flush()
  expect(readdirSync(folder).sort()).toEqual(['names.json', `names.json.broken-${Date.now()}`])
  expect(readFileSync(`${path}.broken-${Date.now()}`, 'utf8')).toBe(content)
  expect(openStore(path).value).toEqual(['newer'])
})

test.each([
  ['a table where a list was', { groups: { a: { names: ['a'] } } }],
  ['an unreadable table', { groups: [], written: { claude: { key: 1 } } }],
])('%s is in the file that is kept', (_case, content) => {
  const path = join(folder, 'names.json')
  writeFileSync(path, JSON.stringify(content))
  const reader = record({ groups: otherwise(listOf(text), []), written: maybe(tableOf(record({ key: text }))) })
  const store = new JsonStore({ file: path, name: '[Names]', parse: (stored) => read(reader, stored) })
  store.save()
  store.flush()
  expect(readdirSync(folder)).toHaveLength(2)
})

test('an entry that only another version can read is in the file that is kept, also after a full disk', () => {
  vi.useFakeTimers({ now: 1700000000000 })
  const path = join(folder, 'names.json')
  const content = JSON.stringify({ groups: [{ names: ['a', { newer: 'b' }] }] })
  writeFileSync(path, content)
  const group = record({ names: listOf(text) })
  const store = new JsonStore({
    file: path,
    name: '[Names]',
    parse: (stored) => storedList(stored, 'groups', group),
    toFile: (groups) => ({ groups }),
  })
  expect(store.value).toEqual([{ names: ['a'] }])
  store.flush()
  expect(readdirSync(folder)).toEqual(['names.json'])

  // nothing can be written in either place
  const inTheWay = [`${path}.kelvaron-tmp`, `${path}.broken-${Date.now()}.kelvaron-tmp`]
  for (const blocked of inTheWay) mkdirSync(blocked)
  store.set([])
  expect(store.flush()).toBe(false)
  expect(readFileSync(path, 'utf8')).toBe(content)
  for (const blocked of inTheWay) rmSync(blocked, { recursive: true })
  expect(store.flush()).toBe(true)
  expect(readFileSync(`${path}.broken-${Date.now()}`, 'utf8')).toBe(content)
})

test('set without a look at the old value still keeps a broken file', () => {
  const path = join(folder, 'names.json')
  writeFileSync(path, 'broken')
  const store = openStore(path)
  store.set(['new'])
  store.flush()
  expect(readdirSync(folder)).toHaveLength(2)
})

test('a failed write is reported by saveNow, survived by flush, and made good by the next one', () => {
  writeFileSync(join(folder, 'deeper'), 'a file where the folder should be')
  const store = openStore()
  store.set(['kept'])
  expect(() => store.saveNow()).toThrow()
  store.flush()
  expect(console.warn).toHaveBeenCalledWith('[Names] persist failed:', expect.anything())

  rmSync(join(folder, 'deeper'))
  store.flush()
  expect(openStore().value).toEqual(['kept'])
})

test.skipIf(process.platform === 'win32')('the rights of an existing file stay', () => {
  const path = join(folder, 'names.json')
  writeFileSync(path, '["a"]')
  chmodSync(path, 0o600)
  const store = openStore(path)
  store.set(['b'])
  store.flush()
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test('a file that can’t be read now is not taken for an empty one, and stays', () => {
  const path = join(folder, 'names.json')
  mkdirSync(path)
  expect(() => openStore(path)).toThrow(/数据文件无法读取：.*names\.json/)
  expect(readdirSync(folder)).toEqual(['names.json'])
})
