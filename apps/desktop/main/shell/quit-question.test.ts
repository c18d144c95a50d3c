import { expect, test, vi } from 'vitest'
import { QuitQuestion } from './quit-question.ts'

test('agents at work are asked about, and whoever insists quits', () => {
  let now = 0
  const atWork = ['天气服务']
  const [ask, quit] = [vi.fn(() => true), vi.fn()]
  const question = new QuitQuestion({ atWork: () => atWork, ask, quit, clock: { now: () => now } })
  question.wantToQuit()
  now = 60_000 // the question was answered with no
  question.wantToQuit()
  expect([ask.mock.calls, quit.mock.calls.length]).toEqual([[[['天气服务']], [['天气服务']]], 0])
  now += 5000
  question.wantToQuit()
  expect(quit).toHaveBeenCalledOnce()
})

test.each([
  ['no agent is at work', [], true],
  ['no page can ask', ['天气服务'], false],
])('it quits at once where %s', (_case, atWork, canAsk) => {
  const quit = vi.fn()
  new QuitQuestion({ atWork: () => atWork, ask: () => canAsk, quit }).wantToQuit()
  expect(quit).toHaveBeenCalledOnce()
})
