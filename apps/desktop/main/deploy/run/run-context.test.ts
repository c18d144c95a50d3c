import { type DeployProgressEvent, MINUTE_MS } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { RunContexts } from './run-context.ts'

let contexts: RunContexts
let events: DeployProgressEvent[]
beforeEach(() => {
  vi.useFakeTimers()
  contexts = new RunContexts(() => {})
  events = []
})
afterEach(() => void vi.useRealTimers())

const newRun = (targetId: string, timeoutMs = 0) =>
  contexts.newRunCtx(targetId, (event) => void events.push({ ...event, targetId }), timeoutMs)
const question = { text: 'failed', detail: '', canSkip: true }
const qidOf = (targetId: string) => {
  const event = events.find((event) => event.targetId === targetId && event.type === 'question')
  return event?.type === 'question' ? event.qid : ''
}

test('answers and stops reach the run that they are meant for', async () => {
  const first = newRun('a').askUser(question)
  const other = newRun('b')
  const second = other.askUser(question)
  expect(contexts.deployAnswer(qidOf('a'), { action: 'retry', input: 'ls' })).toBe(true)
  // whoever else was shown it
  expect(events.at(-1)).toEqual({ type: 'withdrawn', qid: qidOf('a'), targetId: 'a' })
  expect(await first).toEqual({ action: 'retry', input: 'ls' })
  expect(contexts.deployAnswer(qidOf('a'), { action: 'skip' })).toBe(false)

  contexts.deployAbort('a')
  expect(other.signal.aborted).toBe(false)
  contexts.deployAbort()
  expect(await second).toEqual({ action: 'abort' })
  const shown = events.length
  expect(await other.askUser(question)).toEqual({ action: 'abort' })
  expect(events).toHaveLength(shown)
})

test('a question ends with its time, with its cause, or when nobody could be shown it', async () => {
  const late = newRun('a', 10 * MINUTE_MS).askUser(question)
  vi.advanceTimersByTime(10 * MINUTE_MS)
  expect(await late).toEqual({ action: 'abort' })
  expect(contexts.deployAnswer(qidOf('a'), { action: 'retry' })).toBe(false)

  const settled = new AbortController()
  const idle = newRun('b').askUser(question, settled.signal)
  settled.abort()
  expect(await idle).toEqual({ action: 'retry' })
  expect(events.at(-1)).toMatchObject({ type: 'withdrawn', qid: qidOf('b') })

  const unseen = contexts.newRunCtx('c', () => expect.fail('no window'), 0)
  expect(await unseen.askUser(question)).toEqual({ action: 'abort' })
})
