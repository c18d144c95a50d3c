import { appendFileSync, existsSync, mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { runCodexNotify } from '../agents/codex/notify.ts'
import { EventSpool } from './cli-event-spool.ts'

let folder: string
let spools: EventSpool[]

beforeEach(() => {
  vi.spyOn(console, 'log').mockReturnValue()
  folder = mkdtempSync(join(tmpdir(), 'spool-'))
  spools = []
})
afterEach(() => {
  for (const spool of spools) spool.dispose()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

function startSpool() {
  const spool = new EventSpool(folder)
  spools.push(spool)
  const seen: unknown[] = []
  spool.onCliHookEvent((event) => seen.push(event.prompt))
  spool.initCliEventSpool()
  return { spool, seen }
}

const file = (id: string) => join(folder, `spool-${id}.jsonl`)
const line = (id: string, prompt: string) => `${JSON.stringify({ _kelvaronSessionId: id, _at: 1, prompt })}\n`

test('delivers each whole line once, in order, and skips what isn’t the terminal’s own', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue()
  const { spool, seen } = startSpool()
  expect(spool.getLastHookEventAt()).toBe(0)
  const second = line('a', '第二')
  appendFileSync(file('a'), `${line('b', 'foreign')}[1]\n${second.slice(0, 20)}`)
  spool.flushSpoolFor('a')
  expect(seen).toEqual([])
  expect(spool.getLastHookEventAt()).toBe(0)

  appendFileSync(file('a'), `${second.slice(20).trim()}\r\nnot JSON\n${line('a', '3')}`)
  spool.flushSpoolFor('a')
  spool.flushSpoolFor('a')
  spool.flushSpoolFor('unknown')
  expect(seen).toEqual(['第二', '3'])
  expect(spool.getLastHookEventAt()).toBeGreaterThan(0)
  expect(warn).toHaveBeenCalledWith('[CliSpool] 坏行跳过:', 'not JSON')

  writeFileSync(file('a'), line('a', 'new file'))
  spool.flushSpoolFor('a')
  expect(seen.at(-1)).toBe('new file')
})

test('notices new events by itself', async () => {
  const { seen } = startSpool()
  appendFileSync(file('a'), line('a', '1'))
  await vi.waitFor(() => expect(seen).toEqual(['1']))
})

test('tells everything again after a restart, and drops files after a day', () => {
  writeFileSync(file('old'), line('old', 'old'))
  writeFileSync(file('new'), line('new', 'new'))
  const yesterday = Date.now() / 1000 - 25 * 60 * 60
  utimesSync(file('old'), yesterday, yesterday)
  expect(startSpool().seen.sort()).toEqual(['new', 'old'])
  expect([existsSync(file('old')), existsSync(file('new'))]).toEqual([false, true])
})

test('a notify run of Codex hands its report to the running application', () => {
  rmSync(folder, { recursive: true })
  const env = { KELVARON_SESSION_ID: 'a', KELVARON_SPOOL_DIR: folder }
  const notify = (payload: string, variables = {}) =>
    runCodexNotify(['app', '--kelvaron-codex-notify', payload], { ...env, ...variables })

  expect(runCodexNotify(['app', '{"n": 0}'], env)).toBe(false)
  expect(runCodexNotify(['app', '--kelvaron-codex-notify'], env)).toBe(true)
  for (const payload of ['', ' {"n": 0}', '[1]', '{"n": ']) expect(notify(payload)).toBe(true)
  expect(notify('{"n": 0}', { KELVARON_SESSION_ID: '' })).toBe(true)
  expect(existsSync(folder)).toBe(false)

  notify('{"cwd": "1", "hook_event_name": "x", "_kelvaronSessionId": "b"}')
  notify('{"cwd": "2"}')
  const spool = new EventSpool(folder)
  const seen: unknown[] = []
  spool.onCliHookEvent((event) => seen.push([event.cwd, event.hook_event_name]))
  spool.flushSpoolFor('a')
  expect(seen).toEqual([
    ['1', 'CodexNotify'],
    ['2', 'CodexNotify'],
  ])
})

test('a folder that can’t be made only means: no events', () => {
  mkdirSync(join(folder, 'x'))
  writeFileSync(join(folder, 'x', 'file'), '')
  const spool = new EventSpool(join(folder, 'x', 'file', 'events'))
  spools.push(spool)
  vi.spyOn(console, 'warn').mockReturnValue()
  spool.initCliEventSpool()
  expect(spool.getLastHookEventAt()).toBe(0)
})
