import { expect, test } from 'vitest'
import { chunksOf, pauseAfterWrite } from './paced-writer.ts'

test('long texts are cut into chunks, never inside a character', () => {
  expect(chunksOf('a'.repeat(10_000)).map((chunk) => chunk.length)).toEqual([4096, 4096, 1808])
  const emoji = `${'a'.repeat(4095)}😀b`
  expect(chunksOf(emoji)).toEqual(['a'.repeat(4095), '😀b'])
})

test.each([
  [0, 0, 20],
  [0, 13_000, 60],
  [0, 50_000, 150],
  [0, 140_000, 250],
  [41, 0, 200],
  [121, 140_000, 300],
])('a write of %i ms with %i bytes waiting is followed by %i ms', (writeMs, pending, pause) => {
  expect(pauseAfterWrite(writeMs, pending)).toBe(pause)
})
