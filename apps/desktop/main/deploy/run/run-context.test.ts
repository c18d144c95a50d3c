import { type DeployProgressEvent, MINUTE_MS } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RunContext } from './run-context.ts'

let events: DeployProgressEvent[]
beforeEach(() => {
  vi.useFakeTimers()
  events = []
})
afterEach(() => void vi.useRealTimers())

const newRun = (timeoutMs = 0) =>
  new RunContext(
    (event) => void events.push(event),
    timeoutMs,
    () => {},
  )
const question = { text: 'failed', detail: '', canSkip: true }
const qid = () => {
  const event = events.findLast((event) => event.type === 'question')
  return event?.type === 'question' ? event.qid : ''
}

test('a stop answers what is open, and nothing is asked after it', async () => {
  const run = newRun()
  const asked = run.askUser(question)
  run.stop()
  expect(await asked).toEqual({ action: 'abort' })
  const shown = events.length
  expect(await run.askUser(question)).toEqual({ action: 'abort' })
  expect(events).toHaveLength(shown)
})

test('a question ends with its time, with its cause, or when nobody could be shown it', async () => {
  const run = newRun(10 * MINUTE_MS)
  const late = run.askUser(question)
  vi.advanceTimersByTime(10 * MINUTE_MS)
  expect(await late).toEqual({ action: 'abort' })
  expect(run.answer(qid(), { action: 'retry' })).toBe(false)

  const settled = new AbortController()
  const idle = newRun().askUser(question, settled.signal)
  settled.abort()
  expect(await idle).toEqual({ action: 'retry' })
  expect(events.at(-1)).toMatchObject({ type: 'withdrawn', qid: qid() })

  const unseen = new RunContext(
    () => expect.fail('no window'),
    0,
    () => {},
  )
  expect(await unseen.askUser(question)).toEqual({ action: 'abort' })
})
