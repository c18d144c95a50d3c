/*
 * Tests a single check for a newer version and the trigger that repeats it. The checks run against
 * a local cloud whose answers can be replaced for a while, with the user's token and the log file
 * reset before each test. The trigger is tested apart from the network, with prepared answers and
 * a clock moved by hand.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type LocalCloud, startLocalCloud } from '@kelvaron/local-cloud'
import type { UpdateCheckResult } from '@kelvaron/shared'
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest'
import { MemoryHost } from '../host/memory/memory-host.ts'
import { UpdateCheck } from './update-check.ts'
import { UpdateTrigger } from './update-trigger.ts'

const LATEST = 'GET /api/v1/app-versions/latest'
const release = (fields: object) => ({ status: 200, body: { id: 'v1', version: '0.1.10', force: true, ...fields } })

let folder: string
let logFile: string
let cloud: LocalCloud
let userToken: string

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), 'update-check-'))
  logFile = join(folder, 'update-check.log')
  cloud = await startLocalCloud({ serviceToken: 'service' })
})
beforeEach(() => {
  userToken = cloud.loginToken()
  rmSync(logFile, { force: true })
})
afterAll(async () => {
  await cloud.close()
  rmSync(folder, { recursive: true, force: true })
})

/**
 * Runs one check with a new instance. `fetchAgain` takes the place of the system's network, which
 * is asked only after the ordinary fetch has thrown.
 */
const checkWith = (currentVersion: string, base = cloud.url, fetchAgain = fetch, installers = true) =>
  new UpdateCheck({
    access: { getCloudApiBase: () => base, getEffectiveToken: () => userToken },
    getServiceToken: () => 'service',
    host: { fetch: fetchAgain, capabilities: new MemoryHost({ capabilities: { installers } }).capabilities },
    currentVersion: () => currentVersion,
    logFile,
  }).checkUpdate()

test.each([
  ['0.1.9', release({}), { updateAvailable: true, force: true }],
  ['0.1.10', release({}), { updateAvailable: false, force: true }],
  ['0.1.10', release({ version: '0.1.10.1', force: undefined }), { updateAvailable: true, force: false }],
  ['0.1.9', { status: 200, body: {} }, { updateAvailable: false, latest: null }],
  ['0.1.9', 502, { updateAvailable: false, latest: null, error: 'HTTP 502' }],
] as const)('%s asks for a newer version: %o', async (current, answer, result) => {
  // Replaces the cloud's answer for this route until `mend()` is called, so the tests that follow
  // get the real one again.
  const mend = cloud.disturb(LATEST, answer)
  expect(await checkWith(current)).toMatchObject({ current, ...result })
  mend()
})

test('a forced version can be put off where it can’t be installed', async () => {
  const mend = cloud.disturb(LATEST, release({}))
  expect(await checkWith('0.1.9', cloud.url, fetch, false)).toMatchObject({ updateAvailable: true, force: false })
  mend()
})

test('an expired login hides no update', async () => {
  userToken = 'long gone'
  // The refused token is followed by the service token, which is accepted. Nothing is published
  // here, so the result has no `error`; only the log tells of the refusal.
  expect(await checkWith('0.1.9')).toEqual({ current: '0.1.9', latest: null, updateAvailable: false, force: false })
  expect(readFileSync(logFile, 'utf8')).toContain('v0.1.9 用户 token 被拒 HTTP 401')
})

test("the system's own network is tried when ours reaches nobody, and a full log begins anew", async () => {
  // 300,000 bytes are above the limit of 262,144, so the next line replaces the content. The
  // pattern below is anchored at both ends and would fail if any of the x's were left.
  writeFileSync(logFile, 'x'.repeat(300_000))
  const fetchAgain = vi.fn(async () => Response.json(release({}).body))
  expect(await checkWith('0.1.9', 'http://127.0.0.1:1', fetchAgain)).toMatchObject({ updateAvailable: true })
  expect(readFileSync(logFile, 'utf8')).toMatch(/^\[\S+\] v0\.1\.9 .*重试\n$/)
  // When both networks fail, the error of the second one is reported.
  fetchAgain.mockRejectedValueOnce(new Error('no proxy'))
  expect(await checkWith('0.1.9', 'http://127.0.0.1:1', fetchAgain)).toMatchObject({ error: 'no proxy' })
  expect(await checkWith('0.1.9', '')).toMatchObject({ error: '未配置云服务地址' })
})

test('looks by itself every half an hour at most, and remembers for an hour what it found', async () => {
  const minute = 60_000
  // Five minutes after the clock's zero, less than the pause of thirty: a last check assumed at 0
  // would suppress the first look.
  let now = 5 * minute
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const found: UpdateCheckResult = {
    current: '1.0.0',
    latest: { version: '1.1.0' } as UpdateCheckResult['latest'],
    updateAvailable: true,
    force: false,
  }
  const answers: UpdateCheckResult[] = [{ ...found, latest: null, updateAvailable: false, error: 'HTTP 502' }, found]
  const check = vi.fn(async () => answers.shift() ?? { ...found, updateAvailable: false })
  const trigger = new UpdateTrigger(check)
  const pushed = vi.fn()
  trigger.found.add(pushed)

  // The trigger notes the time before it waits for the answer, so the second call of the pair
  // returns without a check.
  await Promise.all([trigger.autoCheckUpdate('window-shown'), trigger.autoCheckUpdate('startup')])
  now += 29 * minute
  await trigger.autoCheckUpdate('window-shown')
  expect([check.mock.calls.length, trigger.pendingUpdate()]).toEqual([1, null])
  // Exactly thirty minutes after the first look, which is enough. The failed check had used up the
  // pause like a successful one.
  now += minute
  await trigger.autoCheckUpdate('window-shown')
  expect(pushed.mock.calls).toEqual([[found]])
  // This look finds nothing new, yet the earlier find stays: it is 59 minutes old. Two minutes
  // later it is 61 and no longer returned.
  now += 59 * minute
  await trigger.autoCheckUpdate('window-shown')
  expect(trigger.pendingUpdate()).toBe(found)
  now += 2 * minute
  expect(trigger.pendingUpdate()).toBeNull()
})
