import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { projectFolders, readableFile } from './project-folders.ts'

let home: string
beforeEach(() => {
  home = realpathSync(mkdtempSync(join(tmpdir(), 'gemini-folders-')))
})
afterEach(() => rmSync(home, { recursive: true, force: true }))

/** As Gemini notes it: by the folder's own name, also when it was reached through a link. */
function project(name: string): string {
  mkdirSync(join(home, 'disk', name), { recursive: true })
  const kept = join(home, '.gemini/tmp', name)
  mkdirSync(kept, { recursive: true })
  writeFileSync(join(kept, '.project_root'), join(home, 'disk', name))
  return kept
}

test('a project that lies behind a link is found, and gets copies of files that Gemini may read', () => {
  const places = { home, environment: {} }
  project('blog')
  const shop = project('shop')
  symlinkSync(join(home, 'disk'), join(home, 'work'))
  expect(projectFolders(join(home, 'work/shop'), places)).toEqual([shop])

  const picture = join(home, '截图 1.png')
  writeFileSync(picture, 'picture')
  utimesSync(picture, 1, 1)
  const copy = readableFile(picture, join(home, 'work/shop'), places)!
  expect(copy).toBe(join(shop, 'attachments/截图 1.png'))
  expect(readFileSync(copy, 'utf8')).toBe('picture')
  expect(readableFile(picture, join(home, 'elsewhere'), places)).toBeUndefined()
  writeFileSync(join(home, 'disk/shop/todo.md'), '')
  expect(readableFile(join(home, 'work/shop/todo.md'), join(home, 'work/shop'), places)).toBeUndefined()

  writeFileSync(join(home, 'next.log'), '')
  const copyNext = () => readableFile(join(home, 'next.log'), join(home, 'disk/shop'), places)
  copyNext()
  expect(readFileSync(copy, 'utf8')).toBe('picture')
  utimesSync(copy, 1, 1)
  copyNext()
  expect(() => readFileSync(copy)).toThrow('ENOENT')
})
