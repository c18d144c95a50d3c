/*
 * Runs UpdateOffers and the install steps against a fake bridge on a fake clock. The function
 * answer puts the bridge in place, with its settings in a map, and start hands over the listener
 * that push then calls, as if a version had been found outside the page. So answer and start must
 * both come before push. Each test begins with a new UpdateOffers and with 1.1.0 skipped.
 */
import type { AppVersionRecord, PageBridge, UpdateCheckResult } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { afterDownload, afterInstall, FIRST_STEP, stepFor } from './install-step.ts'
import { UpdateOffers } from './update-offers.ts'

/**
 * The record has nothing but a version, as the code under test reads nothing else from it.
 */
const result = (version: string, fields: Partial<UpdateCheckResult> = {}): UpdateCheckResult => ({
  current: '1.0.0',
  latest: { version } as AppVersionRecord,
  updateAvailable: true,
  force: false,
  ...fields,
})
const upToDate = result('1.0.0', { updateAvailable: false })

let settings: Map<string, string>
let push: (found: UpdateCheckResult) => void
let offers: UpdateOffers

beforeEach(() => {
  // The first look comes 4000 ms after start; on a fake clock no test has to wait for it.
  vi.useFakeTimers()
  settings = new Map([['update:skipped', '1.1.0']])
  offers = new UpdateOffers()
})
afterEach(() => {
  vi.useRealTimers()
  globalThis.kelvaron = undefined
})

/**
 * The given calls are spread last and replace the defaults. A call that isn't given is missing
 * from the bridge, which one of the failures below relies on.
 */
function answer(bridge: Partial<PageBridge>): void {
  globalThis.kelvaron = {
    getSetting: async (name) => settings.get(name) ?? null,
    setSetting: async (name, value) => void settings.set(name, String(value)),
    onUpdateAvailable: (listener) => {
      push = listener
      return () => {}
    },
    ...bridge,
  }
}
const offered = () => offers.state().offer?.latest.version

test('a version that was skipped is offered again only where it is forced, or when somebody asks', async () => {
  answer({ updateCheck: async () => result('1.1.0') })
  offers.start()
  push(result('1.1.0'))
  // Goes past the 4000 ms, so the skipped version comes up twice, pushed and found by the page's
  // own look. Neither may offer it or mark it as known.
  await vi.advanceTimersByTimeAsync(5000)
  expect([offered(), offers.state().isKnown]).toEqual([undefined, false])
  // A check by hand sets the offer without reading what was skipped.
  await offers.checkNow()
  expect(offered()).toBe('1.1.0')

  offers.closeOffer()
  push(result('1.1.0', { force: true }))
  // Moves no time, but lets the waiting promises run, so that the pushed result has been dealt
  // with before it is looked at.
  await vi.advanceTimersByTimeAsync(0)
  expect([offered(), offers.state().isKnown]).toEqual(['1.1.0', true])

  offers.skip('1.2.0')
  push(result('1.2.0'))
  await vi.advanceTimersByTimeAsync(0)
  // The refused 1.2.0 changes nothing, so the forced offer from before still stands.
  expect(offered()).toBe('1.1.0')
})

test('the page looks once, and asks the cloud only when nothing was found before', async () => {
  const updateCheck = vi.fn(async () => result('1.3.0'))
  const updatePending = vi.fn(async (): Promise<UpdateCheckResult | null> => result('1.2.0'))
  answer({ updateCheck, updatePending })
  // taken down and put up again, as the toolkit does while somebody works on the pages
  offers.start()()
  // The first start was stopped before its timer ran and so hasn't used up the one look. Only this
  // second timer fires, which makes one call for the pending result and none to the cloud.
  offers.start()
  await vi.advanceTimersByTimeAsync(10_000)
  expect([offered(), updatePending.mock.calls.length, updateCheck.mock.calls.length]).toEqual(['1.2.0', 1, 0])

  // The old object has had its look and wouldn't take another, so the second half needs a new one.
  offers = new UpdateOffers()
  updatePending.mockResolvedValue(null)
  offers.start()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(offered()).toBe('1.3.0')
})

test('a check by hand says how it ended', async () => {
  const updateCheck = vi.fn(async () => upToDate)
  answer({ updateCheck })
  const running = offers.checkNow()
  // The first call has set its state to checking before it waits for anything, so this one returns
  // at once and the bridge is asked a single time.
  await offers.checkNow()
  await running
  expect(updateCheck).toHaveBeenCalledOnce()
  expect(offers.state().check).toEqual({ state: 'latest', current: '1.0.0', error: '' })
  expect(Number(settings.get('update:lastCheck'))).toBeGreaterThan(0)

  // Three ways to fail: an answer that carries an error, a call that rejects, and a bridge without
  // the call. The last brings no message of its own and gets the general one.
  const failures: [Partial<PageBridge>, string][] = [
    [{ updateCheck: async () => result('', { latest: null, updateAvailable: false, error: 'HTTP 502' }) }, 'HTTP 502'],
    [{ updateCheck: () => Promise.reject(new Error('gone')) }, 'gone'],
    [{}, '主进程无响应'],
  ]
  for (const [bridge, error] of failures) {
    answer(bridge)
    await offers.checkNow()
    expect(offers.state().check).toMatchObject({ state: 'error', error })
  }
})

test('an older installer is never started for a newer offer', () => {
  const downloaded = afterDownload('1.1.0', { answer: { ok: true, path: '/a.exe' }, failure: '' })
  expect(stepFor(downloaded, '1.1.0')).toMatchObject({ phase: 'downloaded', installer: { path: '/a.exe' } })
  expect(stepFor(downloaded, '1.2.0')).toEqual(FIRST_STEP)
  // A refused start keeps the downloaded file for another try, but its version still counts: once
  // 1.2.0 is on offer, stepFor drops this step as well.
  const refused = afterInstall({ path: '/a.exe', version: '1.1.0' }, { answer: { ok: false }, failure: '' })
  expect(refused).toMatchObject({ phase: 'downloaded', error: '启动安装器失败' })
  expect(stepFor(refused, '1.2.0')).toEqual(FIRST_STEP)
})

test('each failure leads back to where it can be tried again', () => {
  const installer = { path: '/a.exe', version: '1.1.0' }
  expect(afterDownload('1.1.0', { answer: undefined, failure: '' })).toEqual({ phase: 'prompt', error: '下载失败' })
  expect(afterInstall(installer, { answer: undefined, failure: 'gone' })).toMatchObject({ phase: 'downloaded' })
  // With the file gone, trying the installer again would be no use, so isGone leads to the prompt
  // and a new download. Other failures keep the downloaded step.
  const gone = { ok: false, error: '安装包不存在', isGone: true }
  expect(afterInstall(installer, { answer: gone, failure: '' })).toEqual({ phase: 'prompt', error: '安装包不存在' })
})
