import { mkdtempSync, readdirSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TermTape } from './term-tape.ts'

const disk = vi.hoisted(() => ({ isFull: false }))

vi.mock('node:fs', async (original) => {
  const real = await original<typeof import('node:fs')>()
  const writeSync = (file: number, data: Buffer, offset: number, length: number, position: number) =>
    real.writeSync(file, data, offset, disk.isFull ? 9 : length, position)
  return { ...real, writeSync }
})

const agent = { kind: 'cli', cmd: 'claude', cwd: '/项目' } as const
let folder: string
let now: number
let tapes: TermTape

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'tapes-'))
  now = 1000
  vi.spyOn(Date, 'now').mockImplementation(() => now)
  tapes = new TermTape(folder, {})
})

afterEach(() => {
  vi.restoreAllMocks()
  tapes.dispose()
  rmSync(folder, { recursive: true })
})

test('a tape holds the output with its times and gives it back', () => {
  tapes.tapeOpen('t1', agent)
  now = 1250
  tapes.tapeFeed('t1', '你好\x1b[0m')
  tapes.tapeFeed('t1', ']\n[1 2]')
  expect(tapes.readTapeTail('t1')).toBe('你好\x1b[0m]\n[1 2]')
  expect(tapes.readTapeTail('t1', 5)).toBe('[1 2]')
  tapes.tapeClose('t1')
  const [header, frame, payload] = readFileSync(join(folder, 't1.tape'), 'utf8').split('\n')
  expect(header).toBe('{"v":1,"sessionId":"t1","kind":"cli","cmd":"claude","cwd":"/项目","startedAt":1000}')
  expect([frame, payload]).toEqual(['[250 10]', Buffer.from('你好\x1b[0m').toString('base64')])
})

test('only agents are taped, unless everything is asked for; others are remembered while they live', () => {
  tapes.tapeOpen('shell', { kind: 'local', cwd: '/' })
  expect(tapes.readTapeTail('shell')).toBeUndefined()
  tapes.tapeFeed('shell', `${'old\n'.repeat(200_000)}$ `)
  expect(tapes.readTapeTail('shell')).toMatch(/^old\n.{200000,300000}\$ $/s)
  expect(readdirSync(folder)).toEqual([])
  tapes.tapeClose('shell')
  expect(tapes.readTapeTail('shell')).toBeUndefined()
  const all = new TermTape(folder, { KELVARON_TAPE_ALL: '1' })
  all.tapeOpen('shell', { kind: 'local', cwd: '/' })
  expect(all.readTapeTail('shell')).toBe('')
  all.dispose()
})

test('a tape that is full ends with a mark', () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined)
  tapes.tapeOpen('t1', agent)
  const megabyte = 'x'.repeat(1024 * 1024)
  for (let i = 0; i < 13; i++) tapes.tapeFeed('t1', megabyte)
  tapes.tapeFeed('t1', '\nlate')
  expect(tapes.readTapeTail('t1')).toBe('late')
  tapes.tapeClose('t1')
  const tape = readFileSync(join(folder, 't1.tape'), 'latin1')
  expect(tape.length).toBeLessThan(16 * 1024 * 1024)
  expect(tape).toMatch(/\n\[0 0\] truncated\n$/)
  expect(tapes.readTapeTail('t1', 20_000_000)).toHaveLength(11 * 1024 * 1024)
})

test('a disk that was full for a while leaves a whole tape, and the newest output can still be shown', () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined)
  tapes.tapeOpen('t1', agent)
  tapes.tapeFeed('t1', 'one ')
  expect(tapes.readTapeTail('t1')).toBe('one ')
  disk.isFull = true
  tapes.tapeFeed('t1', 'two ')
  expect(tapes.readTapeTail('t1')).toBe('one two ')
  disk.isFull = false
  tapes.tapeFeed('t1', 'three')
  expect(tapes.readTapeTail('t1')).toBe('one two three')
  tapes.tapeClose('t1')
  expect(tapes.readTapeTail('t1')).toBe('one three')
})

test('a program that never ends its lines costs no more than any other', () => {
  tapes.tapeOpen('shell', { kind: 'local', cwd: '/' })
  const piece = 'x'.repeat(1000)
  // the time of this thread alone, so that others on the machine don't count
  const before = process.threadCpuUsage()
  for (let i = 0; i < 3000; i++) tapes.tapeFeed('shell', piece)
  const { user, system } = process.threadCpuUsage(before)
  expect((user + system) / 1000).toBeLessThan(500)
  expect(tapes.readTapeTail('shell')?.length).toBeLessThan(300_000)
})

test.each([
  ['header only', '{"v":1}\n', ''],
  ['half a header', '{"v":1', undefined],
  ['half a frame line', `{}\n[0 1]\nYQ==\n[5 `, 'a'],
  ['half a payload', `{}\n[0 6]\nYWJj`, 'abc'],
])('after a crash: %s', (_name, content, expected) => {
  writeFileSync(join(folder, 't1.tape'), content)
  expect(tapes.readTapeTail('t1')).toBe(expected)
})

test('an id never leads out of the folder', () => {
  writeFileSync(join(folder, 'secret.tape'), '{}\n[0 1]\nYQ==\n')
  expect(tapes.readTapeTail(`../${folder.split('/').at(-1)}/secret`)).toBeUndefined()
})

test('old tapes go, those still written stay', () => {
  vi.restoreAllMocks()
  const old = new Date(Date.now() - 3 * 24 * 60 * 60 * 1000 - 1000)
  tapes.tapeOpen('silent', agent)
  for (const name of ['old.tape', 'new.tape', 'notes.txt']) writeFileSync(join(folder, name), 'x')
  for (const name of ['old.tape', 'silent.tape', 'notes.txt']) utimesSync(join(folder, name), old, old)
  tapes.cleanTapes()
  expect(readdirSync(folder).sort()).toEqual(['new.tape', 'notes.txt', 'silent.tape'])
})
