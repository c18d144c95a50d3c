import { expect, test, vi } from 'vitest'
import { steadyNow } from '../kit/clock.ts'
import { TypedLine } from './typed-line.ts'

test('a line is begun until it is sent or dropped, also one that an arrow key has brought back', () => {
  const line = new TypedLine()
  const begun = ['ls', '\x7f\x7f', '\x1b[A', '\r', 'rm', '\x03'].map((keys) => {
    line.add(keys)
    return line.isBegun
  })
  expect(begun).toEqual([true, false, true, false, true, false])
})

test('Ctrl+C before the next Enter has taken away what stood there', () => {
  const line = new TypedLine()
  const clock = vi.spyOn(performance, 'now')
  const times = ['a', '\x03', 'b', '\r'].map((key, at) => {
    clock.mockReturnValue(at * 10)
    line.add(key)
    return steadyNow()
  })
  expect(times.map((time) => line.endSince(time))).toEqual(['cleared', 'sent', 'sent', undefined])
  clock.mockRestore()
})

test.each([
  ['a typed line', ['fix the login bug', '\r'], 'fix the login bug'],
  ['a short answer', ['y', '\r'], undefined],
  ['a dropped line', ['abcd\x03', 'efg\r'], undefined],
  ['a line that was taken away', ['abcd', '\x15', 'efgh\r'], 'efgh'],
  ['a line of which its end stays', ['abcd\x1b[D', '\x15', '\r'], 'abcd'],
  ['a corrected line', ['abcde\x7f\r'], 'abcd'],
  ['a paste of two lines', ['\x1b[200~first\nsecond\x1b[201~', '\x1b[A\r'], 'first second'],
  // as a terminal view sends it, and the phone in pieces
  ['a long paste', ['\x1b[200~first\rsecond\r', 'third\x1b[201~', ' and\r'], 'first second third and'],
  ['a line break of the agent', ['one\x1b\r', 'two\r'], 'one two'],
  ['arrows in application mode', ['list\x1bOA files\r'], 'list files'],
  ['two lines at once', ['first one\rsecond one\r'], 'second one'],
])('%s', (_name, pieces, expected) => {
  const line = new TypedLine()
  expect(pieces.map((piece) => line.add(piece)).filter(Boolean)).toEqual(expected ? [expected] : [])
})
