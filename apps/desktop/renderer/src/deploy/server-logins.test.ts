import { afterEach, expect, test, vi } from 'vitest'
import { serverOf, stubStorage } from './records.test-support.ts'
import { formOfServer, listSshPresetServers, serverOfForm, testServerConnection } from './server-logins.ts'

afterEach(() => void vi.unstubAllGlobals())

test('keeps a saved password that nobody typed anew, and drops it with the kind of login', async () => {
  vi.stubGlobal('kelvaron', {
    safeEncrypt: async (typed: string) => ({ data: typed === 'lost' ? '' : `locked ${typed}` }),
  })
  const server = serverOf('server', { sshPasswordEnc: 'old', passwordSet: true })
  const form = formOfServer(server)
  const saved = async (typed: Partial<typeof form>) => serverOfForm({ ...form, ...typed }, server)
  expect(await saved({ name: ' a ' })).toMatchObject({ name: 'a', sshPasswordEnc: 'old', passwordSet: true })
  expect(await saved({ password: 'new' })).toMatchObject({ sshPasswordEnc: 'locked new' })
  expect(await saved({ password: 'lost' })).toMatchObject({ sshPasswordEnc: 'old' })
  const withKey = await saved({ authType: 'key', password: 'new', keyPath: ' ~/.ssh/id ' })
  expect(withKey).toMatchObject({ keyPath: '~/.ssh/id' })
  expect(withKey).not.toHaveProperty('passphraseEnc')
  const opened = { authType: 'key', keyPath: '~/.ssh/id', passphrase: 'open' } as const
  expect(await saved(opened)).toMatchObject({ passphraseEnc: 'locked open' })
  expect(withKey).not.toHaveProperty('sshPasswordEnc')
  expect(withKey).not.toHaveProperty('passwordSet')
})

test('takes a login as its console shows it', async () => {
  const form = { ...formOfServer(undefined), host: 'ssh -i k.pem -p 2222 ubuntu@dev.test' }
  const login = { host: 'dev.test', user: 'ubuntu', port: 2222, authType: 'key', keyPath: 'k.pem' }
  expect(await serverOfForm(form, undefined)).toMatchObject(login)
})

test('offers the SSH sessions that the terminals know, and asks for them only when the page knows none', async () => {
  const ssh = { host: 'a.example', user: 'lin', passwordEnc: 'blob' }
  stubStorage({ 'kelvaron-term-presets': [{ id: 'g', name: '', sessions: [{ id: 's', name: '', type: 'ssh', ssh }] }] })
  const presetList = vi.fn(async () => ({
    groups: [{ id: 'g', name: '后端', sessions: [{ id: 's', name: 'b', type: 'ssh', sshHost: 'b.example' }] }],
  }))
  vi.stubGlobal('kelvaron', { presetList })
  const login = { group: '未分组', name: 'a.example', host: 'a.example', port: 22, user: 'lin' }
  expect(await listSshPresetServers()).toEqual([{ ...login, passwordEnc: 'blob' }])
  expect(presetList).not.toHaveBeenCalled()
  stubStorage()
  expect(await listSshPresetServers()).toMatchObject([{ group: '后端', name: 'b', user: 'root' }])
})

test.each([
  [async () => ({ ok: true, home: '/srv/shop' }), { ok: true, home: '/srv/shop' }],
  [async () => ({ ok: false, error: '密码可能不对' }), { ok: false, error: '密码可能不对' }],
  [async () => undefined, { ok: false, error: '连接失败' }],
  [async () => Promise.reject(new Error('gone')), { ok: false, error: 'gone' }],
])('says how a login went (%#)', async (deploySshListDir, result) => {
  vi.stubGlobal('kelvaron', { deploySshListDir })
  expect(await testServerConnection(serverOf('server'))).toMatchObject(result)
})
