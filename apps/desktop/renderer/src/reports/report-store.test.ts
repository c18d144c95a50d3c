import type { PageBridge } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { listToasts } from '../widgets/toasts.ts'
import { recordOf, unitOf } from './answers.test-support.ts'
import { ReportStore } from './report-store.ts'

let store: ReportStore

beforeEach(() => {
  vi.useFakeTimers()
  store = new ReportStore()
})
afterEach(() => {
  vi.useRealTimers()
  globalThis.kelvaron = undefined
})

/** The main process, answering as given; whatever else is asked goes unanswered. */
function answer(bridge: Partial<PageBridge>): void {
  globalThis.kelvaron = bridge
}

async function refresh() {
  const done = store.refresh()
  await vi.advanceTimersByTimeAsync(500)
  await done
  return store.state().message
}

test('sessions that could not be had are asked for once more, and the last ones stay', async () => {
  const reportRecords = vi.fn().mockResolvedValueOnce(null).mockResolvedValueOnce([recordOf()]).mockResolvedValue(null)
  answer({ reportList: async () => [unitOf()], reportRecords })
  expect(await refresh()).toMatchObject({ isBad: false, text: expect.stringMatching(/^统计已刷新 · \d\d:\d\d:\d\d$/) })
  expect(await refresh()).toEqual({ isBad: true, text: '统计刷新失败：云端数据没拉下来（离线或未登录），稍后再试' })
  expect(reportRecords).toHaveBeenCalledTimes(4)
  expect(store.state().usage.sessions).toHaveLength(1)
  await vi.advanceTimersByTimeAsync(8000)
  expect(store.state().message).toBeUndefined()
})

test('a refresh that began before older sessions were wanted takes none of them away', async () => {
  const recent = Promise.withResolvers<ReturnType<typeof recordOf>[]>()
  const reportRecords = async (days = 0) => (days > 90 ? [recordOf(), recordOf()] : recent.promise)
  answer({ reportList: async () => [unitOf()], reportRecords })
  const refreshed = store.refresh()
  await store.loadDays(400)
  recent.resolve([recordOf()])
  await refreshed
  expect(store.state()).toMatchObject({ loadedDays: 400, usage: { sessions: { length: 2 } } })
})

test('the days of one project stay in sight while work in another one brings that to the top', async () => {
  const [shop, site] = [unitOf(), unitOf({ cwd: '/code/site' })]
  const reportList = vi.fn().mockResolvedValueOnce([shop, site]).mockResolvedValueOnce(null).mockResolvedValue([site])
  reportList.mockResolvedValueOnce([site, shop])
  answer({ reportList, reportRecords: async () => [] })
  const chosen = []
  for (let turn = 0; turn < 4; turn++) {
    await store.reload()
    chosen.push(store.state().selectedUnit)
  }
  expect(chosen).toEqual([...Array(3).fill('/code/shop|claude'), '/code/site|claude'])
})

test('an empty view looks for itself, once a minute at most; a filled one once it is old', async () => {
  const reportList = vi.fn(async () => [] as ReturnType<typeof unitOf>[])
  answer({ reportList, reportRecords: async () => [] })
  const show = async () => {
    store.catchUp()
    await vi.advanceTimersByTimeAsync(0)
    return reportList.mock.calls.length
  }
  expect(await show()).toBe(0)
  await store.reload()
  expect([await show(), await show()]).toEqual([2, 2])
  await vi.advanceTimersByTimeAsync(60_000)
  reportList.mockResolvedValue([unitOf()])
  expect(await show()).toBe(3)
  await vi.advanceTimersByTimeAsync(60_000)
  expect(await show()).toBe(3)
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  expect([await show(), await show()]).toEqual([4, 4])
  expect(store.state().message).toBeUndefined()

  // without the cloud old figures are better than none
  reportList.mockResolvedValue(null as never)
  vi.setSystemTime(Date.now() + 8 * 3_600_000)
  expect(await show()).toBe(5)
  expect(store.state()).toMatchObject({ units: [unitOf()], hasFailed: false, message: { isBad: true } })
})

test('a switch that could not be stored goes back, and says so', async () => {
  answer({ setSetting: vi.fn().mockRejectedValueOnce(new Error('disk full')).mockResolvedValue(undefined) })
  const off = store.setRecording(false)
  expect(store.state().settings.isRecording).toBe(false)
  await off
  expect(store.state().settings.isRecording).toBe(true)
  expect(listToasts()).toMatchObject([{ tone: 'bad' }])
  await store.setRecording(false)
  expect(store.state().settings.isRecording).toBe(false)
})

test('an answer that was on its way does not undo a choice', async () => {
  const config = Promise.withResolvers<{ enabled: boolean; autoTime: string }>()
  answer({ reportFetchConfig: () => config.promise, setSetting: async () => undefined })
  const loaded = store.reload()
  await store.setAutoTime('18:30')
  config.resolve({ enabled: true, autoTime: '' })
  await vi.advanceTimersByTimeAsync(500)
  await loaded
  expect(store.state().settings).toMatchObject({ autoTime: '18:30', isLoaded: true })
})
