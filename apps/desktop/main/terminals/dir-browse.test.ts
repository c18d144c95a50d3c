import { chmodSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { expect, test } from 'vitest'
import { driveRootOf, isPlainPath, listDirsForPicker } from './dir-browse.ts'

test('lists the visible folders and links to folders below a row that leads up', () => {
  const folder = mkdtempSync(join(tmpdir(), 'browse-'))
  for (const name of ['v9', 'v10', '.git']) mkdirSync(join(folder, name))
  const file = join(folder, 'read.me')
  writeFileSync(file, '')
  // Windows makes links to folders for everybody only as junctions
  const links = { work: 'v9', broken: 'gone', 'to a file': 'read.me' }
  for (const [name, target] of Object.entries(links)) symlinkSync(join(folder, target), join(folder, name), 'junction')
  const up = { name: '..', path: dirname(folder), isDir: true }
  const rows = ['v9', 'v10', 'work'].map((name) => ({ name, path: join(folder, name), isDir: true }))
  expect(listDirsForPicker(` ${folder} `)).toEqual({ path: folder, entries: [up, ...rows] })
  expect(listDirsForPicker(file)).toEqual({ path: file, entries: [{ name: 'read.me', path: file, isDir: false }] })
  expect(listDirsForPicker(join(folder, 'gone'))).toEqual({ error: 'path not found' })
  expect(listDirsForPicker(`${folder}/../..`)).toEqual({ error: 'invalid path' })
  rmSync(folder, { recursive: true })
})

test.skipIf(process.platform === 'win32' || process.getuid?.() === 0)('says why a folder can’t be looked into', () => {
  const folder = mkdtempSync(join(tmpdir(), 'browse-'))
  chmodSync(folder, 0)
  expect(listDirsForPicker(folder)).toEqual({ error: '没有权限' })
  rmSync(folder, { recursive: true })
})

test('only whole steps up and wildcards are refused', () => {
  expect(['a/../b', '..\\b', '*.txt', 'a\0'].map(isPlainPath)).toEqual([false, false, false, false])
  expect(isPlainPath('foo..bar')).toBe(true)
})

test.each([
  ['e:', 'E:\\'],
  ['E:\\', 'E:\\'],
  ['E:/', 'E:\\'],
  ['E:\\work', undefined],
])('%s is the drive %s', (path, root) => {
  expect(driveRootOf(path)).toBe(root)
})
