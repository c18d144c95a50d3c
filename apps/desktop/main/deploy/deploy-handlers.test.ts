import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { deployServer, deployTarget, type RemoteDirListing, read, type UserNotice } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { deployHandlers } from './deploy-handlers.ts'
import type { Launch } from './deploy-runs.ts'
import { RunNotice } from './run-notice.ts'

const host = new MemoryHost()
const page = host.createWindow({ title: '', width: 1, height: 1, show: false })
const target = read(deployTarget, { id: 't-1' })!
const server = read(deployServer, { id: 's-1', host: 'h' })!

let folder: string
let notices: UserNotice[]
let launch: Launch
let listing: Promise<RemoteDirListing>
let reviewed: unknown[]
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'deploy-handlers-'))
  notices = []
  reviewed = []
})
afterEach(() => {
  vi.useRealTimers()
  rmSync(folder, { recursive: true, force: true })
})

const handlers = () =>
  deployHandlers({
    cutOff: [],
    dialogs: host.dialogs,
    runs: { launchDeployRun: () => launch } as never,
    folders: { sshListRemoteDir: () => listing, sshMkdirRemote: async () => ({ ok: true }) },
    llm: { reviewPlanByLLM: async (...[plan, facts]: unknown[]) => reviewed.push([plan, facts]) && [] } as never,
    notice: new RunNotice((notice) => notices.push(notice)),
    ...({} as { state: never; cloud: never }),
  })

test('whoever has published is told how it went', async () => {
  launch = { ok: true, runId: 'r', outcome: Promise.resolve({ ok: true }) }
  expect(await handlers().deployExecute({ target, server }, page)).toEqual({ ok: true })
  launch = { ok: true, runId: 'r', outcome: Promise.reject(new Error('x'.repeat(300))) }
  expect(await handlers().deployExecute({ target, server }, page)).toEqual({ ok: false, error: 'x'.repeat(300) })
  launch = { ok: false, error: 'busy' }
  expect(await handlers().deployExecute({ target, server }, page)).toEqual({ ok: false, error: 'busy' })
  expect(notices).toMatchObject([
    { title: '✅ 发布成功：发布目标', body: '已发布到 → h', nav: 'deploy' },
    { title: '❌ 发布失败：发布目标', body: 'x'.repeat(300), kind: 'failed' },
  ])
})

test('a plan is reviewed with what lies on the server, but not late', async () => {
  vi.useFakeTimers()
  const plan = { plan: 'p', server, dir: ' /srv ', trusted: false }
  listing = Promise.resolve({ ok: true, path: '/srv', entries: [{ name: 'app', dir: true }] })
  expect(await handlers().deployReviewPlan(plan, page)).toEqual({ items: [] })
  listing = new Promise(() => {})
  const late = handlers().deployReviewPlan(plan, page)
  await vi.advanceTimersByTimeAsync(6000)
  await late
  expect(reviewed).toMatchObject([
    ['p', { serverListing: 'app/', serverDir: '/srv' }],
    ['p', expect.not.objectContaining({ serverListing: expect.anything() })],
  ])
})

test('a configuration goes into a file and comes back', async () => {
  const file = join(folder, 'shop.json')
  host.dialogAnswers.push(file, file, file)
  expect(await handlers().deployExportFile('{"a":1}', 'shop.json', page)).toEqual({ ok: true, path: file })
  expect(readFileSync(file, 'utf8')).toBe('{"a":1}')
  expect(await handlers().deployImportFile(page)).toEqual({ ok: true, json: { a: 1 } })
  writeFileSync(file, 'password: secret')
  const { error } = await handlers().deployImportFile(page)
  expect(error).toMatch(/^文件不是有效的 JSON：/)
  expect(error).not.toMatch(/secret/)
  expect(await handlers().deployImportFile(page)).toEqual({ ok: false, canceled: true })
})
