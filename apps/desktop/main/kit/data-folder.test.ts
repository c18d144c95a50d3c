import { existsSync, mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { makeDataFolder, pickDataFolder } from './data-folder.ts'
import { keepLogIn, logOf } from './log.ts'
import { appendLogLine, createLifecycleLog } from './log-file.ts'
import { WindowStateFile } from './window-state.ts'

const home = join(tmpdir(), 'home')
const desktopSays = join(home, '.config')

test.each([
  ['what the user chose, unchanged', { KELVARON_USER_DATA_DIR: home }, desktopSays, home, undefined],
  [
    "the desktop's folder, since a relative choice doesn't count",
    { KELVARON_USER_DATA_DIR: 'data' },
    desktopSays,
    join(desktopSays, '@kelvaron', 'desktop'),
    undefined,
  ],
  [
    'APPDATA when the desktop has none',
    { APPDATA: desktopSays },
    '',
    join(desktopSays, '@kelvaron', 'desktop'),
    `[main] appData 异常（），userData 已兜底到 ${desktopSays}`,
  ],
  [
    'a folder in the home folder when nothing else is known',
    { APPDATA: 'relative' },
    'odd',
    join(home, 'AppData', 'Roaming', '@kelvaron', 'desktop'),
    `[main] appData 异常（odd），userData 已兜底到 ${join(home, 'AppData', 'Roaming')}`,
  ],
])('the data folder is %s', (_case, environment, appDataFolder, folder, warning) => {
  expect(pickDataFolder({ environment, appDataFolder, home })).toEqual(warning ? { folder, warning } : { folder })
})

let folder: string
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'data-folder-'))
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test.skipIf(process.platform === 'win32')('nobody else can look into a new data folder', () => {
  expect(makeDataFolder(join(folder, '@kelvaron', 'desktop'))).toBe(true)
  expect(statSync(join(folder, '@kelvaron', 'desktop')).mode & 0o077).toBe(0)
})

test('a place where nothing can be kept is no data folder', () => {
  writeFileSync(join(folder, 'file'), '')
  expect(makeDataFolder(join(folder, 'file', 'desktop'))).toBe(false)
})

test('the lifecycle log adds a line with the time, and a log that cannot be written disturbs nobody', () => {
  vi.setSystemTime(Date.UTC(2025, 9, 13, 8, 1, 2, 345))
  const log = createLifecycleLog(join(folder, 'new'))
  log('will-quit')
  log('quit code=0')
  expect(readFileSync(join(folder, 'new', 'main-lifecycle.log'), 'utf8')).toBe(
    '[2025-10-13T08:01:02.345Z] will-quit\n[2025-10-13T08:01:02.345Z] quit code=0\n',
  )

  writeFileSync(join(folder, 'file'), '')
  createLifecycleLog(join(folder, 'file'))('lost')
})

test('a log that has grown too long becomes its own predecessor', () => {
  const file = join(folder, 'logs', 'a.log')
  for (const line of ['first', 'second', 'third', 'fourth']) appendLogLine(file, line, 10)
  expect(readFileSync(file, 'utf8')).toBe('third\nfourth\n')
  expect(readFileSync(`${file}.1`, 'utf8')).toBe('first\nsecond\n')
})

test('what the application says goes to the file, and what went wrong also to the console', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const info = vi.spyOn(console, 'log').mockReturnValue()
  const file = join(folder, 'pelora.log')
  keepLogIn(file)
  logOf('TaskQueue').info('loaded')
  logOf('TaskQueue').warn('load failed:', new Error('disk full'))
  keepLogIn(undefined)
  logOf('TaskQueue').warn('not kept')
  expect(warn.mock.calls).toEqual([['[TaskQueue] load failed:', new Error('disk full')], ['[TaskQueue] not kept']])
  expect(info).not.toHaveBeenCalled()
  expect(readFileSync(file, 'utf8')).toMatch(
    /^\[.+Z\] \[info\] \[TaskQueue\] loaded\n\[.+Z\] \[warn\] \[TaskQueue\] load failed: Error: disk full\n/,
  )
  expect(readFileSync(file, 'utf8')).not.toContain('not kept')
})

test.each(['null', '[1]', '{"taskqW": 5'])('a window state of %s is an empty one', (content) => {
  writeFileSync(join(folder, 'window-state.json'), content)
  expect(new WindowStateFile(folder).readWindowState()).toEqual({})
})

test('each window keeps what the others wrote', () => {
  const dataFolder = join(folder, 'new')
  const state = new WindowStateFile(dataFolder)
  expect(existsSync(dataFolder)).toBe(false)
  state.writeWindowState({ ...state.readWindowState(), taskqW: 460 })
  const other = new WindowStateFile(dataFolder)
  other.writeWindowState({ ...other.readWindowState(), floating: { x: 1, y: 2 } })
  expect(state.readWindowState()).toEqual({ taskqW: 460, floating: { x: 1, y: 2 } })
})
