import type { TaskItem } from '@kelvaron/shared'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { Corrections } from './corrections.ts'

const task: TaskItem = { id: 't_1', title: '', detail: '', origin: 'manual', status: 'queued', order: 0, createdAt: 5 }
let sent: (string | undefined)[]

beforeEach(() => {
  vi.useFakeTimers()
  sent = []
  globalThis.kelvaron = {
    taskCorrect: (_sessionId, _taskId, correction) => {
      sent.push(correction?.detail?.slice(-1))
      return new Promise(() => {})
    },
  }
})
afterEach(() => {
  vi.useRealTimers()
  globalThis.kelvaron = undefined
})

test('a long text isn’t sent with each key press, yet its first change at once and its last one in any case', () => {
  const corrections = new Corrections('tsh_1')
  const long = '行'.repeat(50_000)
  const type = (text: string) => {
    for (const letter of text) corrections.write(task, { detail: long + letter })
  }
  type('abc')
  expect(sent).toEqual(['a'])
  vi.advanceTimersByTime(1000)
  expect(sent).toEqual(['a', 'c'])
  type('de')
  corrections.send()
  type('f')
  // it is saved, or given up
  corrections.drop(task)
  vi.advanceTimersByTime(1000)
  expect(sent).toEqual(['a', 'c', 'e'])
  corrections.write(task, { detail: 'g' })
  corrections.write(task, { detail: 'h' })
  expect(sent.slice(3)).toEqual(['g', 'h'])
})
