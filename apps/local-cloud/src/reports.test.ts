import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { reportsSection } from './reports.ts'

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2027-04-22T17:00Z') })
})
afterEach(() => {
  vi.useRealTimers()
})

test.each(['18:30', '08:00'])(
  'the reports of %s also come for a day after which the computer was off until Monday',
  (autoTime) => {
    const file = { state: { reportConfigs: { anna: { autoTime } } }, save: () => {} }
    const { users, close } = reportsSection({ file, timeZoneOf: () => 'UTC' } as never)
    const ask = (address: string, request: object) => users?.[address]?.({ id: 'anna' } as never, request as never)
    const turnOnAt = (time: string) => {
      vi.setSystemTime(new Date(time))
      vi.advanceTimersByTime(60_000)
    }
    const work = () => {
      const record = {
        sessionId: String(Date.now()),
        cwd: '/shop',
        startedAt: Date.now(),
        tasks: [],
        rounds: [],
        activeMs: 1,
      }
      ask('POST /api/v1/report/records', { body: record, query: new URLSearchParams() })
    }
    const reported = () => {
      const answer = ask('GET /api/v1/report/days', { query: new URLSearchParams({ cwd: '/shop' }) })
      return (answer as { json: { items: { date: string }[] } }).json.items.map(({ date }) => date)
    }
    for (const time of ['2027-04-22T17:50Z', '2027-04-23T17:50Z', '2027-04-26T09:00Z']) {
      turnOnAt(time)
      work()
    }
    expect(reported()).toEqual(['2027-04-23', '2027-04-22'])
    turnOnAt('2027-04-27T08:00Z')
    expect(reported()).toEqual(['2027-04-26', '2027-04-23', '2027-04-22'])
    close?.()
  },
)
