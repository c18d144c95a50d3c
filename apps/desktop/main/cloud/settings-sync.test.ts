import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { CloudApiConfig } from './cloud-api-config.ts'
import { CloudAuth } from './cloud-auth.ts'
import { DeviceIdentity } from './device-identity.ts'
import { AccountSettingsSync } from './settings-sync.ts'

let home: string
let cloud: LocalCloud
const syncs: AccountSettingsSync[] = []

beforeEach(async () => {
  home = mkdtempSync(join(tmpdir(), 'settings-sync-'))
  cloud = await startLocalCloud()
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})
afterEach(async () => {
  for (const sync of syncs.splice(0)) sync.dispose()
  vi.useRealTimers()
  vi.restoreAllMocks()
  await cloud.close()
  rmSync(home, { recursive: true, force: true })
})

/** One of a user's computers, with what its settings store holds. */
function computer(settings: Record<string, string> = {}) {
  const auth = new CloudAuth({ config: new CloudApiConfig(() => cloud.url), openExternal: async () => {} })
  const logIn = (id: string) => auth.setAuthState(cloud.loginToken(id), cloud.user(id))
  logIn('ming')
  const sync = new AccountSettingsSync(auth, new DeviceIdentity(home, 'pc'))
  syncs.push(sync)
  const applied: string[] = []
  const access = {
    getSetting: (key: string) => settings[key],
    setSetting(key: string, value: string) {
      settings[key] = value
    },
  }
  const start = () =>
    sync.initAccountSettingsSync(access, (key, value) => {
      applied.push(`${key}=${value}`)
      if (value === 'false') throw new Error('its effect fails')
    })
  return { settings, applied, sync, start, logIn }
}

const puts = () => cloud.requests.filter(({ method }) => method === 'PUT')

test('the first computer seeds the account, the next one takes it over', async () => {
  const first = computer({ 'ui.theme': 'paper', 'term.sense.cliHooks': 'false', 'ui.bgImage': 'stays here' })
  await first.start()
  expect(puts()[0]?.body).toEqual({
    settings: { 'ui.theme': 'paper', 'term.sense.cliHooks': 'false' },
    baseUpdatedAt: 0,
  })
  expect(puts()[0]?.headers['x-kelvaron-device-id']).toMatch(/^desktop-pc-/)

  const second = computer({ 'ui.theme': 'dark', 'feishu.report.autoTime': '18:30' })
  await second.start()
  expect(second.settings).toMatchObject({
    'ui.theme': 'paper',
    'term.sense.cliHooks': 'false',
    'feishu.report.autoTime': '18:30',
  })
  expect(second.applied).toEqual(['ui.theme=paper', 'term.sense.cliHooks=false'])
  expect(second.settings['account.syncedAt']).toBe(first.settings['account.syncedAt'])
  expect(puts()).toHaveLength(1)
})

test('three changes make one push with the last values, a change that stays local makes none', async () => {
  const { settings, sync, start } = computer()
  await start()
  expect(puts()).toHaveLength(0)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  for (const theme of ['light', 'cyber', 'paper']) {
    settings['ui.theme'] = theme
    sync.onAccountSettingChanged('ui.theme')
    vi.advanceTimersByTime(900)
  }
  sync.onAccountSettingChanged('ui.bgImage')
  expect(puts()).toHaveLength(0)
  vi.advanceTimersByTime(1100)
  await vi.waitFor(() => expect(settings['account.syncedAt']).toBeDefined())
  expect(puts().map(({ body }) => body)).toEqual([{ settings: { 'ui.theme': 'paper' }, baseUpdatedAt: 0 }])
})

test('a value of another kind is passed over', async () => {
  const body = { settings: { 'ui.theme': 5, 'feishu.report.enabled': 'true' }, updatedAt: 7 }
  cloud.disturb('GET /api/v1/user-settings', { status: 200, body })
  const { settings, start } = computer({ 'ui.theme': 'dark' })
  await start()
  expect(settings).toMatchObject({ 'ui.theme': 'dark', 'feishu.report.enabled': 'true', 'account.syncedAt': '7' })
})

test('a copy that this computer knows already changes nothing', async () => {
  cloud.disturb('GET /api/v1/user-settings', { status: 200, body: { settings: { 'ui.theme': 'light' }, updatedAt: 5 } })
  const { settings, start } = computer({ 'ui.theme': 'dark', 'account.syncedAt': '5' })
  await start()
  expect([settings['ui.theme'], puts().length]).toEqual(['dark', 0])
})

test("another user's older copy still arrives on a computer that was ahead", async () => {
  const other = computer({ 'ui.theme': 'cyber' })
  other.logIn('hong')
  await other.start()
  const shared = computer({ 'ui.theme': 'paper' })
  await shared.start()
  expect(Number(shared.settings['account.syncedAt'])).toBeGreaterThanOrEqual(Number(other.settings['account.syncedAt']))

  const later = computer(shared.settings)
  later.logIn('hong')
  await later.start()
  expect(later.settings['ui.theme']).toBe('cyber')
})

test.each<[Record<string, string>]>([[{}], [{ 'ui.theme': 'cyber' }]])(
  'nobody inherits what the user before him has chosen: %j',
  async (own) => {
    const elsewhere = computer(own)
    elsewhere.logIn('hong')
    await elsewhere.start()
    const { settings, applied, sync, start, logIn } = computer({
      'ui.theme': 'paper',
      'feishu.report.enabled': 'false',
    })
    await start()
    logIn('hong')
    await sync.compareWithCloud()
    expect(settings).toMatchObject({ 'ui.theme': '', 'feishu.report.enabled': '', ...own })
    expect(applied).toEqual([`ui.theme=${own['ui.theme'] ?? 'dark'}`, 'feishu.report.enabled=true'])
    logIn('ming')
    await sync.compareWithCloud()
    expect(settings).toMatchObject({ 'ui.theme': 'paper', 'feishu.report.enabled': 'false' })
  },
)

test.each(['answers', 'is away'])(
  'what somebody chooses right after the login stays, where the cloud %s',
  async (way) => {
    const elsewhere = computer({ 'ui.theme': 'cyber', 'feishu.report.autoTime': '07:15' })
    elsewhere.logIn('hong')
    await elsewhere.start()
    const { settings, sync, start, logIn } = computer({ 'ui.theme': 'paper' })
    await start()
    const isBack = way === 'is away' ? cloud.disturb('GET /api/v1/user-settings', 'refuse') : () => {}
    logIn('hong')
    const compared = sync.compareWithCloud()
    settings['ui.theme'] = 'light'
    sync.onAccountSettingChanged('ui.theme')
    await compared
    isBack()
    await sync.compareWithCloud()
    expect(settings).toMatchObject({ 'ui.theme': 'light', 'feishu.report.autoTime': '07:15' })
    expect(puts().at(-1)?.body).toMatchObject({ settings: { 'ui.theme': 'light' } })
  },
)

test('what the cloud has missed, or nobody got from it, is made up for once it is back', async () => {
  const elsewhere = computer({ 'ui.theme': 'cyber' })
  await elsewhere.start()
  const back = ['GET', 'PUT'].map((method) => cloud.disturb(`${method} /api/v1/user-settings`, 'refuse'))
  const { settings, sync, start } = computer()
  await start()
  for (const end of back.splice(0)) end()
  await sync.catchUp()
  expect(settings['ui.theme']).toBe('cyber')

  const end = cloud.disturb('PUT /api/v1/user-settings', 'refuse')
  settings['ui.theme'] = 'light'
  sync.onAccountSettingChanged('ui.theme')
  const before = puts().length
  sync.sendNow()
  await vi.waitFor(() => expect(puts()).toHaveLength(before + 1))
  end()
  await sync.catchUp()
  expect(puts().at(-1)?.body).toMatchObject({ settings: { 'ui.theme': 'light' } })
  const asked = cloud.requests.length
  await sync.catchUp()
  expect(cloud.requests).toHaveLength(asked)
})

test("a change that waits while another user logs in doesn't reach that user's account", async () => {
  const { sync, start, logIn } = computer({ 'ui.theme': 'paper' })
  await start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  sync.onAccountSettingChanged('ui.theme')
  logIn('hong')
  await vi.advanceTimersByTimeAsync(5000)
  expect(puts()).toHaveLength(1)
})

test('what somebody has chosen just before he leaves is there when he comes back', async () => {
  const { settings, sync, start, logIn } = computer({ 'ui.theme': 'paper' })
  await start()
  settings['ui.theme'] = 'light'
  sync.onAccountSettingChanged('ui.theme')
  sync.sendNow()
  logIn('hong')
  await sync.compareWithCloud()
  expect(settings['ui.theme']).toBe('')
  logIn('ming')
  await sync.compareWithCloud()
  expect(settings['ui.theme']).toBe('light')
})

test('what somebody has chosen while the cloud was away comes back with him, and reaches no other account', async () => {
  const { settings, sync, start, logIn } = computer({ 'ui.theme': 'paper', 'feishu.report.enabled': 'false' })
  await start()
  let end = cloud.disturb('PUT /api/v1/user-settings', 'refuse')
  settings['ui.theme'] = 'light'
  sync.onAccountSettingChanged('ui.theme')
  sync.sendNow()
  await vi.waitFor(() => expect(puts()).toHaveLength(2))
  end()

  // this one chooses before the cloud has told what is his
  end = cloud.disturb('GET /api/v1/user-settings', 'refuse')
  logIn('hong')
  await sync.compareWithCloud()
  settings['feishu.report.autoTime'] = '07:15'
  sync.onAccountSettingChanged('feishu.report.autoTime')
  end()
  await sync.catchUp()
  expect(puts().at(-1)?.body).toMatchObject({ settings: { 'feishu.report.autoTime': '07:15' } })
  expect(settings).toMatchObject({ 'ui.theme': '', 'feishu.report.enabled': '', 'feishu.report.autoTime': '07:15' })

  logIn('ming')
  await sync.compareWithCloud()
  const own = { 'ui.theme': 'light', 'feishu.report.enabled': 'false' }
  expect(settings).toMatchObject({ ...own, 'feishu.report.autoTime': '' })
  expect(puts().at(-1)?.body).toMatchObject({ settings: own })
})

test('what others choose while the cloud is away reaches no account but theirs', async () => {
  const { settings, sync, start, logIn } = computer({ 'ui.theme': 'paper' })
  await start()
  const back = ['GET', 'PUT'].map((method) => cloud.disturb(`${method} /api/v1/user-settings`, 'refuse'))
  const choices = { ming: ['ui.theme', 'light'], hong: ['feishu.report.autoTime', '07:15'] } as const
  for (const [user, [key, value]] of Object.entries(choices)) {
    logIn(user)
    await sync.compareWithCloud()
    settings[key] = value
    sync.onAccountSettingChanged(key)
  }
  for (const end of back) end()
  for (const [user, [key, value]] of Object.entries(choices)) {
    logIn(user)
    await sync.compareWithCloud()
    expect(puts().at(-1)?.body).toHaveProperty('settings', { [key]: value })
  }
})

test('a change that waits while the application quits never empties the cloud copy', async () => {
  const { settings, sync, start } = computer({ 'ui.theme': 'paper' })
  await start()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  sync.onAccountSettingChanged('ui.theme')
  sync.dispose()
  delete settings['ui.theme']
  vi.advanceTimersByTime(5000)
  expect(puts()).toHaveLength(1)
})

test('what was chosen here outlives a newer copy of another computer, also after a restart', async () => {
  const first = computer({ 'ui.theme': 'paper' })
  await first.start()
  const second = computer()
  await second.start()
  const choose = async ({ settings, sync }: typeof first, key: string, value: string) => {
    settings[key] = value
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    sync.onAccountSettingChanged(key)
    vi.advanceTimersByTime(2000)
    vi.useRealTimers()
    await vi.waitFor(() => expect(settings['account.unsent']).toBe('{}'))
  }
  await choose(second, 'feishu.report.autoTime', '07:15')
  await choose(first, 'ui.theme', 'cyber')
  expect(first.settings).toMatchObject({ 'ui.theme': 'cyber', 'feishu.report.autoTime': '07:15' })

  // chosen just before the end of the program
  second.settings['ui.theme'] = 'light'
  second.sync.onAccountSettingChanged('ui.theme')
  second.sync.dispose()
  const again = computer(second.settings)
  await again.start()
  expect(again.settings['ui.theme']).toBe('light')
  await first.sync.compareWithCloud()
  expect(first.settings['ui.theme']).toBe('light')
})
