import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { switchedModes, WindowFeed } from './window-feed.ts'

let drawn: string[]
let isGone: boolean
let busy: Promise<void> | undefined
const owner = { id: 1, isDestroyed: () => isGone, send: () => undefined, catchingUp: () => busy }

beforeEach(() => {
  vi.useFakeTimers()
  drawn = []
  isGone = false
  busy = undefined
})

afterEach(() => vi.useRealTimers())

const chunk = (text: string) => text.padEnd(30_000, '.')

test('everything arrives in order, and letters at once', async () => {
  const feed = new WindowFeed(owner, (data) => drawn.push(data))
  feed.add('a')
  feed.add(chunk('1'))
  feed.add(chunk('2'))
  feed.add('b')
  expect(drawn).toEqual(['a', chunk('1')])
  await vi.advanceTimersByTimeAsync(100)
  feed.add('c')
  expect(drawn).toEqual(['a', chunk('1'), chunk('2'), 'b', 'c'])
})

test('a busy window gets the newest lines when it has time', async () => {
  const { promise, resolve } = Promise.withResolvers<void>()
  busy = promise
  const feed = new WindowFeed(owner, (data) => drawn.push(data))
  const lines = Array.from({ length: 100_000 }, (_, index) => `line ${index} `.padEnd(98, '-'))
  feed.add(lines.slice(0, 100).join('\r\n'))
  feed.add('\x1b[?1049h\x1b[?25l')
  for (let at = 0; at < lines.length; at += 300) feed.add(`\x1b[?25h${lines.slice(at, at + 300).join('\r\n')}\r\n`)
  await vi.advanceTimersByTimeAsync(1000)
  expect(drawn).toHaveLength(1)
  busy = undefined
  resolve()
  await vi.advanceTimersByTimeAsync(1000)
  expect(feed.drained()).toBeUndefined()
  expect(drawn[1]).toMatch(/^\x1b\[\?1049h\x1b\[\?25h\x1b\[mline \d+ -/)
  const text = drawn.slice(1).join('')
  expect(text.length).toBeLessThan(2.2e6)
  expect(text.endsWith(`${lines.at(-1)}\r\n`)).toBe(true)
})

test('of the modes that were switched, the last word counts', () => {
  expect(switchedModes(['\x1b[?1049h\x1b[?25l text \x1b[31m\x1b[?2', '5h more \x1b[?2004', 'h'])).toBe(
    '\x1b[?1049h\x1b[?25h\x1b[?2004h',
  )
})
