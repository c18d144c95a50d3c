import { once } from 'node:events'
import { cpSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { KelvaronMemoryStore, StoreAuditLog, startCloudApiSync } from './index.ts'

let folder: string
let path: string

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'memory-store-'))
  path = join(folder, 'data', 'kelvaron-memory.sqlite')
})
afterEach(() => rmSync(folder, { recursive: true, force: true }))

test('settings, users and audit entries are there again after a restart', () => {
  const store = new KelvaronMemoryStore(path, 'desktop-a')
  store.setSetting('ui.theme', 'dark')
  store.setSetting('ui.theme', "pa'per")
  store.setSetting('update:lastCheck', '1700000000000')
  store.setSetting('cloud.auth.token', '')
  expect(store.getOrCreateUser('local-default', '本机用户').displayName).toBe('本机用户')
  const log = new StoreAuditLog()
  log.record('before the store opened')
  log.setStore(store)
  log.record('login', 'feishu:1')
  store.close()

  const again = new KelvaronMemoryStore(path, 'desktop-a')
  expect(again.getSetting('ui.theme')).toBe("pa'per")
  expect(again.getSetting('update:lastCheck')).toBe('1700000000000')
  expect(again.getSetting('cloud.auth.token')).toBe('')
  expect(again.getSetting('missing')).toBeUndefined()
  expect(again.getOrCreateUser('local-default', 'another name').displayName).toBe('本机用户')
  expect(again.listAuditEntries(30).map((entry) => entry.action)).toEqual(['login', 'before the store opened'])
  expect(again.listAuditEntries(1)).toHaveLength(1)
  again.close()
})

test('what was chosen just before the program is killed is there again', () => {
  const store = new KelvaronMemoryStore(path, 'desktop-a')
  store.setSetting('ui.theme', 'dark')
  cpSync(join(folder, 'data'), join(folder, 'left'), { recursive: true })
  const again = new KelvaronMemoryStore(join(folder, 'left', 'kelvaron-memory.sqlite'), 'desktop-a')
  expect(again.getSetting('ui.theme')).toBe('dark')
  again.close()
  store.close()
})

test('the audit list does not grow without end', () => {
  const store = new KelvaronMemoryStore(path, 'desktop-a')
  for (let at = 1; at <= 1005; at++) store.addAuditEntry({ at, action: 'x', detail: '' })
  const entries = store.listAuditEntries(5000)
  expect([entries.length, entries[0]?.at, entries.at(-1)?.at]).toEqual([1000, 1005, 6])
  store.close()
})

test.skipIf(process.platform === 'win32')('only the user can read a new file', () => {
  new KelvaronMemoryStore(path, 'desktop-a').close()
  expect(statSync(path).mode & 0o777).toBe(0o600)
})

test.each(['no database', 'damaged inside'])('a file that is %s is kept aside, and a new one begun', (kind) => {
  const store = new KelvaronMemoryStore(path, 'desktop-a')
  store.setSetting('ui.bgImage', 'x'.repeat(50_000))
  store.close()
  const content = kind === 'no database' ? Buffer.from('{"not": "a database"}') : readFileSync(path)
  if (kind === 'damaged inside') content.fill(0xff, 4096, 12_000)
  writeFileSync(path, content)

  const again = new KelvaronMemoryStore(path, 'desktop-a')
  expect(again.keptAside).toMatch(/kelvaron-memory\.sqlite\.broken-\d+$/)
  expect(readFileSync(again.keptAside!).equals(content)).toBe(true)
  again.setSetting('ui.theme', 'dark')
  again.close()
  const later = new KelvaronMemoryStore(path, 'desktop-a')
  expect([later.keptAside, later.getSetting('ui.theme')]).toEqual([undefined, 'dark'])
  later.close()
})

test('a file that somebody else holds is left alone, and called so', () => {
  new KelvaronMemoryStore(path, 'desktop-a').close()
  const backup = new DatabaseSync(path)
  backup.exec('BEGIN EXCLUSIVE')
  expect(() => new KelvaronMemoryStore(path, 'desktop-a', 50)).toThrow(/设置文件正被别的程序占用/)
  backup.close()
  const store = new KelvaronMemoryStore(path, 'desktop-a')
  expect(store.keptAside).toBeUndefined()
  store.close()
  expect(readdirSync(join(folder, 'data'))).toEqual(['kelvaron-memory.sqlite'])
})

test('audit entries are copied to the cloud under the identity that they were made with', async () => {
  const received: { token: string | undefined; body: string }[] = []
  const server = createServer(async (request, response) => {
    const body = (await request.setEncoding('utf8').toArray()).join('')
    received.push({ token: request.headers.authorization, body })
    response.end('{}')
  }).listen(0, '127.0.0.1')
  await once(server, 'listening')
  const address = server.address()
  const port = typeof address === 'object' && address ? address.port : 0

  const store = new KelvaronMemoryStore(path, 'desktop-a')
  const sync = startCloudApiSync(store, `http://127.0.0.1:${port}`, 'service', console)
  sync.start()
  store.addAuditEntry({ at: 1, action: 'first', detail: '' })
  sync.setAuth('personal', 'feishu:1')
  store.addAuditEntry({ at: 2, action: 'second', detail: '' })
  store.close()
  await vi.waitFor(() => expect(received).toHaveLength(2))
  expect(received.map((entry) => entry.token)).toEqual(['Bearer service', 'Bearer personal'])
  expect(JSON.parse(received[1]!.body)).toMatchObject({ userId: 'feishu:1', entries: [{ action: 'second' }] })
  sync.stop()
  server.close()
})
