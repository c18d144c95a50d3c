import { expect, test } from 'vitest'
import { typedFolder } from './typed-folder.ts'

test.each([
  [' ~/code ', '/home/lin/code'],
  ['~', '/home/lin'],
  ['code/app', '/home/lin/code/app'],
  ['/srv/app', '/srv/app'],
  ['~lin', '/home/lin/~lin'],
  ['~/code/', '/home/lin/code'],
  ['/srv/app/', '/srv/app'],
  ['"/srv/my app"', '/srv/my app'],
  [' ', ''],
])('%j is %j, wherever Pelora was started', (typed, folder) => {
  expect(typedFolder(typed, '/home/lin')).toBe(folder)
})
