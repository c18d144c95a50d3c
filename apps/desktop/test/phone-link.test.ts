import { readdirSync, readFileSync, statSync } from 'node:fs'
import { join } from 'node:path'
import { type LocalCloud, type Registration, startLocalCloud } from '@kelvaron/local-cloud'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

let cloud: LocalCloud
let app: RunningApp
let main: AppWindow
/** The user's, on another computer. */
let token: string
/** Whatever must never be written down readably. */
const secrets = ['service-token']

beforeAll(async () => {
  cloud = await startLocalCloud()
  token = cloud.loginToken()
  await accountSettings(token, { method: 'PUT', body: '{"settings": {"ui.theme": "paper"}, "baseUpdatedAt": 0}' })
  app = await launchApp({ cloud, env: { KELVARON_CLOUD_API_TOKEN: 'service-token' } })
  main = await app.window('/main')
}, 60_000)
afterAll(async () => {
  await app.dispose()
  await cloud.close()
})

async function accountSettings(userToken: string, init: RequestInit = {}): Promise<Record<string, string>> {
  const headers = { Authorization: `Bearer ${userToken}` }
  const answer = await fetch(`${cloud.url}/api/v1/user-settings`, { headers, ...init })
  return (await answer.json()).settings
}

function registered(wanted: Partial<Registration>): Promise<Registration> {
  const fits = (registration: Registration) =>
    Object.entries(wanted).every(([field, value]) => registration[field as keyof Registration] === value)
  return waitFor(() => cloud.relay.registrations.findLast(fits), `a registration with ${JSON.stringify(wanted)}`)
}

/** One day of one running application, in order. */
describe('the link to cloud and phone', { timeout: 60_000 }, () => {
  test("the settings of the user's other computer arrive", async () => {
    await main.until(async () => (await window.kelvaron.getSetting('ui.theme')) === 'paper')
  })

  test('a new name and id are known at once', async () => {
    const first = await cloud.relay.desktop()
    secrets.push(first.token, first.pairCode)
    await main.evaluate(() => window.kelvaron.deviceSetName(' 工作台 '))
    await registered({ name: '工作台', deviceId: first.deviceId, pairCode: first.pairCode })
    await main.evaluate(() => window.kelvaron.deviceSetId('work.1'))
    await registered({ name: '工作台', deviceId: 'desktop-work.1', pairCode: first.pairCode })
  })

  test('the phone gets its answers after nonsense, and after a lost line', async () => {
    await cloud.relay.send({ type: 'request' })
    await cloud.relay.send(null as never)
    expect(await cloud.relay.request('foo')).toEqual({ ok: false, error: 'Unknown method: foo' })

    const before = cloud.relay.registrations.length
    cloud.relay.disconnect()
    await waitFor(() => cloud.relay.registrations.length > before, 'the way back')
    expect(await cloud.relay.request('foo')).toMatchObject({ ok: false })
  })

  test('a plan that the phone makes belongs to this desktop, until the phone deletes it', async () => {
    const { deviceId } = await cloud.relay.desktop()
    const address = `${cloud.url}/api/v1/planner/tasks`
    const headers = { Authorization: `Bearer ${token}`, 'Content-Type': 'application/json' }
    const body = JSON.stringify({ id: 'sp_1', name: '晨检', trigger: { kind: 'daily', time: '09:00' } })
    await fetch(address, { method: 'POST', headers, body })
    const ownerInCloud = async () => (await (await fetch(address, { headers })).json()).plans[0]?.deviceId
    await waitFor(async () => (await ownerInCloud()) === deviceId, 'the desktop to claim the plan')
    await main.until(async () => (await window.kelvaron.planList()).plans[0]?.name === '晨检')
    await fetch(`${address}/sp_1`, { method: 'DELETE', headers })
    await main.until(async () => (await window.kelvaron.planList()).plans.length === 0)
  })

  test('another user is connected at once and keeps settings of their own', async () => {
    await main.evaluate(() => window.kelvaron.authLogout())
    // the next try would come a minute after this refusal
    await waitFor(() => app.log().includes('Reconnecting in 60s...'), 'the refusal without a login')

    const otherToken = cloud.loginToken('hong')
    secrets.push(otherToken)
    const body = { status: 'completed', token: otherToken, user: cloud.user('hong') }
    cloud.disturb('GET /api/v1/auth/poll', { status: 200, body })
    expect(await main.evaluate(() => window.kelvaron.authLogin())).toMatchObject({ user: { id: 'feishu:hong' } })
    await registered({ token: otherToken })

    await main.evaluate(() => window.kelvaron.setSetting('ui.theme', 'cyber'))
    await waitFor(async () => (await accountSettings(otherToken))['ui.theme'] === 'cyber', "the other user's copy")
    expect(await accountSettings(token)).toEqual({ 'ui.theme': 'paper' })
  })

  test('no token and no pairing code stands in a log or file', async () => {
    await app.quit()
    const files = readdirSync(app.dataFolder, { recursive: true, encoding: 'utf8' })
      .map((name) => join(app.dataFolder, name))
      .filter((file) => statSync(file).isFile())
    const written = [['the console', app.output()], ...files.map((file) => [file, readFileSync(file, 'latin1')])]
    const leaks = written.filter(([, text = '']) => secrets.some((secret) => text.includes(secret)))
    expect(leaks.map(([place]) => place)).toEqual([])
  })
})
