import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import type * as Files from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import sharp from 'sharp'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { HostWindow } from '../host/host.ts'
import { attachmentHandlers } from './attachment-handlers.ts'
import { AttachmentStore } from './attachment-store.ts'
import { OssUpload, readObjectStorageConfig } from './oss-upload.ts'

const disk = vi.hoisted(() => ({ isFull: false }))

vi.mock('node:fs/promises', async (original) => {
  const files = await original<typeof Files>()
  const writeFile = async (path: string, data: Buffer) => {
    await files.writeFile(path, disk.isFull ? data.subarray(1) : data)
    if (disk.isFull) throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' })
  }
  return { ...files, writeFile }
})

let folder: string
let store: AttachmentStore

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'attachments-'))
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  store = new AttachmentStore(folder)
  store.initAttachmentStore()
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  rmSync(folder, { recursive: true, force: true })
})

const base64 = Buffer.from('content').toString('base64')
const onDisk = () => readdirSync(store.folder)

test.each([
  [undefined, 'image/png', 'attachment.png'],
  [undefined, undefined, 'attachment.png'],
  ['C:\\shots\\a:b.png', 'image/png', 'a_b.png'],
  ['notes', 'text/plain;charset=utf-8', 'notes.plain'],
  ['..', 'image/png', 'attachment.bin'],
  ['a#b.png', 'image/png', 'a_b.png'],
  ['屏幕 截图%20(1).png', 'image/png', '屏幕 截图%20(1).png'],
  ['a%2Fother.png', 'image/png', 'a_other.png'],
  ['notes', 'text/..\\other.txt', 'notes...'],
  [`${'长'.repeat(80)}.pdf`, 'application/pdf', `${'长'.repeat(66)}.pdf`],
  [`${'%E9%95%BF'.repeat(70)}.pdf`, 'application/pdf', `${'%E9%95%BF'.repeat(70)}.pdf`],
])('an attachment named %j of type %j is saved as %j, and its address serves it', async (name, mimeType, expected) => {
  const saved = await store.saveAttachmentLocally({ base64, name, mimeType })
  expect(saved.fileName).toMatch(/^\d{13}_[0-9a-f]{8}_/)
  expect(saved.fileName.slice(23)).toBe(expected)
  expect(saved.cdnUrl).toBeNull()
  const { status, body } = await store.serve(saved.url)
  expect([status, Buffer.from(body).toString()]).toEqual([200, 'content'])
  expect(readFileSync(saved.filePath, 'utf8')).toBe('content')
})

test('what cannot be saved leaves no file', async () => {
  const tooBig = Buffer.alloc(50 * 1024 * 1024 + 1).toString('base64')
  await expect(store.saveAttachmentLocally({ base64: tooBig })).rejects.toThrow('Attachment exceeds 50 MB limit')
  disk.isFull = true
  await expect(store.saveAttachmentLocally({ base64 })).rejects.toThrow(/^磁盘已满$/)
  disk.isFull = false
  expect(onDisk()).toEqual([])
})

test('a name that looks like a broken address is a name all the same', async () => {
  const { filePath, url } = await store.saveAttachmentLocally({ base64, name: '进度100%.png' })
  expect(filePath).toMatch(/进度100%\.png$/)
  expect(store.pathOfUrl(url)).toBe(filePath)
  expect((await store.serve(url)).status).toBe(200)
})

test.each([
  ['kelvaron-file://other/x.png', 400],
  ['no address', 400],
  ['kelvaron-file://attachments/missing.png', 404],
  ['kelvaron-file://attachments/..%2Fsecret.txt', 404],
  ['kelvaron-file://attachments/%.png', 404],
])('%s is answered with %i', async (url, status) => {
  writeFileSync(join(folder, 'secret.txt'), 'secret')
  expect((await store.serve(url)).status).toBe(status)
})

test.each([
  ['4000 × 3000', 4000, 3000, undefined, { width: 1600, height: 1200, resized: true }],
  ['200 × 100', 200, 100, undefined, { width: 200, height: 100, resized: false }],
  ['an upright one', 600, 900, 100, { width: 213, height: 320, resized: true }],
])('a picture of %s for the phone', async (_case, width, height, maxSide, expected) => {
  const png = await sharp({ create: { width, height, channels: 4, background: '#36c8' } })
    .png()
    .toBuffer()
  const { fileName } = await store.saveAttachmentLocally({ base64: png.toString('base64') })
  const answer = await store.readAttachmentForMobile({ name: fileName, maxSide })
  expect(answer).toMatchObject({ ok: true, mime: 'image/jpeg', name: fileName, ...expected })
})

test('a picture full of detail still fits into one answer', async () => {
  const noise = { type: 'gaussian', mean: 128, sigma: 60 } as const
  const jpeg = await sharp({ create: { width: 2400, height: 2400, channels: 3, background: '#000', noise } })
    .jpeg()
    .toBuffer()
  const { url } = await store.saveAttachmentLocally({ base64: jpeg.toString('base64'), mimeType: 'image/jpeg' })
  const answer = await store.readAttachmentForMobile({ url })
  expect(answer).toMatchObject({ ok: true, width: 1024, height: 1024, resized: true })
  expect(answer.ok && answer.base64.length).toBeLessThan(900_000)
})

test('a photo taken sideways arrives upright', async () => {
  const photo = await sharp({ create: { width: 300, height: 200, channels: 3, background: '#fff' } })
    .jpeg()
    .withMetadata({ orientation: 6 })
    .toBuffer()
  const base64 = photo.toString('base64')
  const { filePath } = await store.saveAttachmentLocally({ base64, name: '进度100%.jpg' })
  expect(await store.readAttachmentForMobile({ filePath })).toMatchObject({ width: 200, height: 300 })
})

test('the phone learns why there is no picture', async () => {
  const damaged = await store.saveAttachmentLocally({ base64, name: 'damaged.png' })
  const text = await store.saveAttachmentLocally({ base64, name: 'notes.txt' })
  const read = (name: string) => store.readAttachmentForMobile({ name })
  expect(await read(damaged.fileName)).toMatchObject({ ok: true, base64, mime: 'image/png', resized: false })
  expect(await read(text.fileName)).toMatchObject({ error: '该附件不是图片，手机端暂不支持预览（可在电脑上查看）' })
  expect(await read('gone.png')).toMatchObject({ error: '附件不存在（可能已被清理）' })
  expect(await read(' ')).toMatchObject({ error: '缺少附件名' })
})

test('pages open, show, copy and delete attachments', async () => {
  const openPath = vi.fn(async () => '')
  const showInFolder = vi.fn()
  const saveFile = vi.fn(async () => '')
  const dialogs = { saveFile, openFolder: vi.fn(), openFile: vi.fn(), error: vi.fn() }
  const pages = attachmentHandlers({ store, host: { openPath, showInFolder, dialogs } })
  const from = { isDestroyed: () => false } as HostWindow

  const { url, filePath, fileName } = await pages.saveAttachment({ base64, name: '50%25 fertig.txt' }, from)
  expect(await pages.openAttachment(url, from)).toEqual({ ok: true })
  expect(openPath).toHaveBeenCalledWith(filePath)
  openPath.mockResolvedValueOnce('no application')
  expect(await pages.openPath(` ${filePath} `, from)).toEqual({
    ok: false,
    error: '打开失败：no application',
  })
  expect(await pages.openPath(' ', from)).toEqual({ ok: false, error: '未指定文件路径' })
  expect(await pages.revealFile(`/home/u/${fileName}`, from)).toEqual({ ok: true })
  expect(showInFolder).toHaveBeenCalledWith(filePath)

  expect(await pages.saveAttachmentAs(url, from)).toEqual({ ok: false, cancelled: true })
  const savedPath = join(folder, 'copy.txt')
  saveFile.mockResolvedValueOnce(savedPath)
  expect(await pages.saveAttachmentAs(url, from)).toEqual({ ok: true, savedPath })
  expect(readFileSync(savedPath, 'utf8')).toBe('content')

  const urls = [url, 'kelvaron-file://attachments/missing.png']
  expect(await pages.deleteAttachments(urls, from)).toEqual({ ok: true, deleted: 2 })
  expect(onDisk()).toEqual([])
  for (const answer of [pages.openAttachment(url, from), pages.saveAttachmentAs(url, from)]) {
    expect(await answer).toEqual({ ok: false, error: '文件不存在或已被清理' })
  }
})

test('an object store gets signed requests, and only for its own addresses', async () => {
  const environment: Record<string, string> = {
    OSS_ENDPOINT: 'oss.test',
    OSS_BUCKET: 'bucket',
    OSS_ACCESS_KEY_ID: 'id',
    OSS_ACCESS_KEY_SECRET: 'secret',
    OSS_CDN_DOMAIN: 'https://cdn.test',
    OSS_DIR: 'dir',
  }
  const config = readObjectStorageConfig((keys) => environment[keys[0]!])!
  const sent: Request[] = []
  const send = vi.fn(async (url: string | URL | Request, init?: RequestInit) => {
    sent.push(new Request(url, init))
    return new Response('')
  })
  vi.setSystemTime(Date.UTC(2026, 6, 7, 10))
  const online = new AttachmentStore(folder, new OssUpload(config, send))
  const { filePath, cdnUrl } = await online.saveAttachmentLocally({ base64, name: '图.png' })
  expect(await online.queueOssUpload(filePath)).toBe(cdnUrl)
  expect(cdnUrl).toMatch(/^https:\/\/cdn\.test\/dir\/2026\/07\/07\/\d+_[0-9a-f]{8}_图\.png$/)
  expect(sent[0]?.url).toBe(encodeURI(cdnUrl!.replace('cdn.test', 'bucket.oss.test')))
  expect(await sent[0]?.text()).toBe('content')

  await online.deleteAttachmentsByUrls(['https://cdn.test/dir/x.png', 'https://elsewhere.test/dir/x.png'])
  expect(sent.slice(1).map(({ method, url }) => `${method} ${url}`)).toEqual([
    'DELETE https://bucket.oss.test/dir/x.png',
  ])
  // computed with openssl from the text that the store's published rules say
  expect(sent[1]?.headers.get('authorization')).toBe('OSS id:Ua7/eOL+OiYUFYCtUFxGXmjfYkw=')
})

test('without all of its settings there is no object store', () => {
  expect(readObjectStorageConfig((keys) => (keys[0] === 'OSS_BUCKET' ? undefined : 'set'))).toBeUndefined()
})
