import { expect, test, vi } from 'vitest'
import { QuitQuestion } from './quit-question.ts'

const idle = { terminals: [], deployments: [], hasOpenForm: false }

test.each([
  ['agents', { ...idle, terminals: ['天气服务'] }],
  ['deployments', { ...idle, deployments: ['商城'] }],
  ['forms', { ...idle, hasOpenForm: true }],
])('%s in the middle of something are asked about, and whoever insists quits', (_what, work) => {
  let now = 0
  vi.spyOn(performance, 'now').mockImplementation(() => now)
  const [ask, quit] = [vi.fn(() => true), vi.fn()]
  const question = new QuitQuestion({ atWork: () => work, ask, quit })
  question.wantToQuit()
  now = 60_000 // the question was answered with no
  question.wantToQuit()
  now += 500 // a double click
  question.wantToQuit()
  expect([ask.mock.calls, quit.mock.calls.length]).toEqual([[[work], [work]], 0])
  now += 5000
  question.wantToQuit()
  expect(quit).toHaveBeenCalledOnce()
})

test.each([
  ['nothing is at work', idle, true],
  ['no page can ask', { ...idle, terminals: ['天气服务'] }, false],
])('it quits at once where %s', (_case, atWork, canAsk) => {
  const quit = vi.fn()
  new QuitQuestion({ atWork: () => atWork, ask: () => canAsk, quit }).wantToQuit()
  expect(quit).toHaveBeenCalledOnce()
})
