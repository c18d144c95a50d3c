/*
 * Runs the update handlers against a local cloud and a host kept in memory, from picking a package
 * to deleting its version. The steps of the first test build on each other: the version published
 * early on is the one listed, changed and deleted later. The second test uses a bare HTTP server
 * instead, to answer in the middle of an upload.
 */
import { createHash } from 'node:crypto'
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import type { VersionUpload } from '@kelvaron/shared'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { openUpdates } from './open-updates.ts'

let folder: string
let cloud: LocalCloud
const host = new MemoryHost()
const window = host.createWindow({ title: '', width: 9, height: 9, show: true })

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'releases-'))
  cloud = await startLocalCloud()
})
afterAll(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Each call builds new handlers on the same host and folder; only the cloud's address can differ.
 */
function open(base = cloud.url) {
  const access = { getCloudApiBase: () => base, getEffectiveToken: () => cloud.loginToken() }
  const config = { getCloudApiToken: () => '' }
  return openUpdates({ host, dataFolder: folder, access, config, requestQuit: () => {} }).handlers
}

/**
 * The quotes in the file name are there on purpose: unescaped, they would end the `filename` value
 * in the form's header too early.
 */
const upload = (fields: Partial<VersionUpload>): VersionUpload => ({
  filePath: join(folder, 'Pelora "1".exe'),
  platform: 'desktop',
  version: '1.0.0',
  versionCode: 1,
  force: true,
  ...fields,
})

test('publishes, lists, changes and deletes versions', async () => {
  // With pieces of 1 MiB this makes three full ones and a rest of 354,272 bytes, enough for
  // several steps of progress.
  const content = Buffer.alloc(3_500_000, '安装包')
  const { filePath } = upload({})
  writeFileSync(filePath, content)
  // One answer for two dialogs: the second pick finds none left and counts as canceled.
  host.dialogAnswers.push(filePath)
  const handlers = open()
  expect(await handlers.updatePickFile('desktop', window)).toMatchObject({ path: filePath, size: content.length })
  expect(await handlers.updatePickFile('desktop', window)).toBeNull()

  const published = await handlers.updateUpload(upload({ notes: '第一版\n\n- 快' }), window)
  const sha256 = createHash('sha256').update(content).digest('hex')
  const kept = { version: '1.0.0', versionCode: 1, force: true, notes: '第一版\n\n- 快', fileSize: 3_500_000, sha256 }
  expect(published).toMatchObject({ ok: true, version: kept })
  const progress = window.sent.map(({ value }) => value as { phase: string; pct: number })
  expect(progress.length).toBeGreaterThan(3)
  expect(progress.at(-1)).toEqual({ phase: 'upload', pct: 100 })

  // The version published above already has number 1, so the cloud refuses the same number again.
  expect(await handlers.updateUpload(upload({}), window)).toEqual({ ok: false, error: '版本序号必须大于 1' })
  // A folder exists but is no file, so this ends before anything is sent.
  expect(await handlers.updateUpload(upload({ filePath: folder }), window)).toEqual({ ok: false, error: '文件不存在' })

  const [listed] = (await handlers.updateList(undefined, window)) ?? []
  expect(listed).toMatchObject(kept)
  expect(await handlers.updateList('android', window)).toEqual([])
  const id = listed?.id ?? ''
  expect(await handlers.updatePatch(id, { force: false, notes: '' }, window)).toMatchObject({ force: false, notes: '' })
  // Encoded as `..%2Fx`, the id can't climb out of the releases path; it merely names no version.
  expect(await handlers.updatePatch('../x', { force: false }, window)).toBeNull()
  expect(await handlers.updateDelete(id, window)).toEqual({ ok: true })
  expect(await handlers.updateDelete(id, window)).toEqual({ ok: false })

  // Nothing is expected to listen on port 1. An unreachable cloud gives null, unlike the empty
  // list above, which means that there are no versions.
  const unreachable = open('http://127.0.0.1:1')
  expect(await unreachable.updateList(undefined, window)).toBeNull()
  expect(await unreachable.updateUpload(upload({}), window)).toMatchObject({ ok: false })
})

test('a refusal that comes before the whole package ends the upload with its reason', async () => {
  const filePath = join(folder, 'large.exe')
  writeFileSync(filePath, Buffer.alloc(40_000_000))
  const server = createServer((request, response) => {
    request.once('data', () => {
      // Stops reading after the first bytes, so the refusal goes out while most of the 40 MB is
      // still unsent.
      request.pause()
      response.writeHead(413).end('{"error":"安装包太大"}')
    })
  })
  // Port 0 lets the system choose a free one, read back from `address()` below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  const handlers = open(`http://127.0.0.1:${(server.address() as AddressInfo).port}`)
  expect(await handlers.updateUpload(upload({ filePath }), window)).toEqual({ ok: false, error: '安装包太大' })
  // the connection doesn't stay open for the rest
  await new Promise((resolve) => server.close(resolve))
})
