import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, type Registration, startLocalCloud } from '@kelvaron/local-cloud'
import { afterAll, beforeAll, describe, expect, test } from 'vitest'
import type { AppWindow } from './support/app-window.ts'
import { launchApp, type RunningApp } from './support/launch-app.ts'
import { waitFor } from './support/wait-for.ts'

/** What this computer tells the cloud and the phone, and what it takes from them, as logins, names and lines change. */

let folder: string
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'phone-link-'))
})
afterAll(() => rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 100 }))

const registered = ({ relay }: LocalCloud, wanted: Partial<Registration>) =>
  waitFor(
    () =>
      relay.registrations.findLast((registration) =>
        Object.entries(wanted).every(([field, value]) => registration[field as keyof Registration] === value),
      ),
    `a registration with ${JSON.stringify(wanted)}`,
  )

/** Presses "allow" in the browser, as this user. */
async function logInAs(id: string, { cloud }: RunningApp, main: AppWindow): Promise<string> {
  const token = cloud.loginToken(id)
  const body = { status: 'completed', token, user: cloud.user(id) }
  const restore = cloud.disturb('GET /api/v1/auth/poll', { status: 200, body })
  expect(await main.evaluate(() => window.kelvaron.authLogin())).toMatchObject({
    ok: true,
    user: { id: `feishu:${id}` },
  })
  restore()
  return token
}

describe.concurrent('the link to cloud and phone', { timeout: 60_000 }, () => {
  test('the phone finds this computer after every change and fault', async () => {
    const dataFolder = join(folder, 'one')
    await using app = await launchApp({ dataFolder, env: { KELVARON_CLOUD_API_TOKEN: 'service-token' } })
    const { cloud } = app
    const main = await app.window('/main')
    const { token, pairCode } = await cloud.relay.desktop()

    await main.evaluate(() => window.kelvaron.deviceSetName(' 工作台 '))
    await registered(cloud, { name: '工作台', pairCode })
    await main.evaluate(() => window.kelvaron.deviceSetId('work.1'))
    await registered(cloud, { deviceId: 'desktop-work.1', name: '工作台', pairCode })

    await cloud.relay.send({ type: 'request' })
    await cloud.relay.send(null as never)
    expect(await cloud.relay.request('no such thing')).toEqual({ ok: false, error: 'Unknown method: no such thing' })

    const before = cloud.relay.registrations.length
    cloud.relay.disconnect()
    await waitFor(() => cloud.relay.registrations.length > before, 'the way back after a lost line')

    // without a login the cloud refuses; a new one must not have to wait for the next try
    await main.evaluate(() => window.kelvaron.authLogout())
    await waitFor(() => app.log().includes('Reconnecting in 60s...'), 'the refusal')
    const newToken = await logInAs('hong', app, main)
    await registered(cloud, { token: newToken, deviceId: 'desktop-work.1' })

    await app.quit()
    const written = readdirSync(dataFolder, { recursive: true, encoding: 'utf8' })
      .map((name) => join(dataFolder, name))
      .filter((file) => statSync(file).isFile())
      .map((file) => readFileSync(file, 'latin1'))
    for (const secret of [token, newToken, pairCode, 'service-token']) {
      expect([app.output(), ...written].filter((text) => text.includes(secret))).toEqual([])
    }
  })

  test('settings follow their user to this computer, and nobody else', async () => {
    const cloud = await startLocalCloud()
    const token = cloud.loginToken()
    const copyOf = async (userToken: string, init: RequestInit = {}) => {
      const headers = { Authorization: `Bearer ${userToken}` }
      return (await fetch(`${cloud.url}/api/v1/user-settings`, { headers, ...init })).json()
    }
    // from the user's other computer
    await copyOf(token, { method: 'PUT', body: '{"settings": {"ui.theme": "paper"}, "baseUpdatedAt": 0}' })
    {
      await using app = await launchApp({ cloud })
      const main = await app.window('/main')
      const theme = () => main.evaluate(() => window.kelvaron.getSetting('ui.theme'))
      await waitFor(async () => (await theme()) === 'paper', 'the theme of the other computer')

      await main.evaluate(() => window.kelvaron.authLogout())
      const otherToken = await logInAs('hong', app, main)
      await main.evaluate(() => window.kelvaron.setSetting('ui.theme', 'cyber'))
      await waitFor(async () => (await copyOf(otherToken)).settings['ui.theme'] === 'cyber', "the other user's copy")
    }
    expect(await copyOf(token)).toMatchObject({ settings: { 'ui.theme': 'paper' } })
    await cloud.close()
  })
})
