import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { testSettings } from '../kit/settings.test-support.ts'
import { ProjectStore } from './project-store.ts'
import { rootKey } from './project-store-folders.ts'

let folder: string
let settings: Map<string, string>

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'projects-'))
  settings = new Map()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(() => {
  rmSync(folder, { recursive: true })
  vi.restoreAllMocks()
})

const open = (deviceId = 'd1') =>
  new ProjectStore({
    file: join(folder, 'projects.json'),
    settings: testSettings(settings),
    getDeviceId: () => deviceId,
    platform: 'linux',
  })

const preset = (id: string, cwd: string, cliCmd = '') => ({ id, name: `preset ${id}`, cwd, cliCmd })
const groups = [
  { id: 'g1', name: 'Web', sessions: [preset('p1', '/code/app/'), preset('p2', '/code/other', 'codex')] },
  { id: 'g2', name: 'Night', sessions: [preset('p3', '/code/./app', 'claude'), preset('p4', ' ')] },
]

test.each([
  ['win32', 'E:\\Code\\App\\', 'e:/code/app', true],
  ['win32', 'C:\\', 'c:', false],
  ['linux', '/a/B', '/a/b', false],
  ['linux', '/a/b//', ' /a/x/../b', true],
] as const)('on %s, %s and %s: one project %s', (platform, a, b, isOne) => {
  expect(rootKey(a, platform) === rootKey(b, platform)).toBe(isOne)
  expect(rootKey('C:\\', 'win32')).toBe('c:\\')
})

test('presets make one project for each folder, and follow it', () => {
  const store = open()
  store.followPresets(groups)
  expect(store.projectList()).toMatchObject([
    {
      name: 'app',
      root: '/code/app',
      defaultCli: 'claude',
      presets: [{ id: 'p1' }, { id: 'p3' }],
      labels: ['Web', 'Night'],
    },
    { name: 'other', defaultCli: 'codex', presets: [{ id: 'p2' }], labels: ['Web'] },
  ])
  store.followPresets(groups.slice(1))
  expect(store.projectList()).toMatchObject([
    { presets: [{ id: 'p3' }], labels: ['Night'] },
    { presets: [], labels: ['Web'] },
  ])
})

test('a started agent belongs to the project of its folder; shells belong to none', () => {
  const store = open()
  const id = store.deriveProjectId('/code/app', 'cli', 'codex', 'p1', 'My app')
  expect(store.deriveProjectId('/code/app/', 'cli', 'claude')).toBe(id)
  expect(store.deriveProjectId('/code/app', 'local')).toBeUndefined()
  expect(store.deriveProjectId('  ', 'cli', 'claude')).toBeUndefined()
  expect(store.projectList()).toMatchObject([{ defaultCli: 'codex', presets: [{ id: 'p1', name: 'My app' }] }])
})

test('what the user decided survives a restart and the next agent', () => {
  const store = open()
  const first = store.projectCreate({ root: '/code/app' })!
  expect(store.projectCreate({ root: '/code/app', name: 'Shop', defaultCli: 'gemini' })?.id).toBe(first.id)
  store.projectUpdate(first.id, { name: '  ', profile: { kind: 'node' } })
  store.flush()
  const next = open('')
  next.deriveProjectId('/code/app', 'cli', 'claude')
  expect(next.projectList()).toMatchObject([
    { id: first.id, name: 'Shop', defaultCli: 'gemini', deviceId: 'd1', profile: { kind: 'node' } },
  ])
  expect(next.projectRemove('pj_x')).toBe(false)
  expect(next.projectRemove(first.id)).toBe(true)
  expect(next.projectList()).toEqual([])
})

test('a broken file is kept beside the new one', () => {
  writeFileSync(join(folder, 'projects.json'), '{"projects": [')
  const store = open()
  store.projectCreate({ root: '/code/app' })
  store.flush()
  const kept = readdirSync(folder).find((name) => name.includes('.broken-'))!
  expect(readFileSync(join(folder, kept), 'utf8')).toBe('{"projects": [')
  expect(open().projectList()).toHaveLength(1)
})

test('old presets are read once, and again while that fails', () => {
  const store = open()
  const failing = () => {
    throw new Error('no presets')
  }
  expect(store.migrateProjectsFromPresets(failing)).toBe(0)
  expect(store.migrateProjectsFromPresets(() => groups)).toBe(2)
  expect(store.migrateProjectsFromPresets(() => groups)).toBe(0)
})
