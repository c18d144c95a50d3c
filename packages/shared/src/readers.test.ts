import { expect, test } from 'vitest'
import {
  amount,
  either,
  filledText,
  listOf,
  maybe,
  only,
  openRecord,
  otherwise,
  type Reader,
  read,
  record,
  tableOf,
  text,
  tryRead,
} from './readers.ts'

const point = record({ x: amount, label: maybe(text) })

test.each<[string, Reader, unknown, unknown]>([
  ['a wrong optional field is left out, an unknown one too', point, { x: 1, label: 7, z: 2 }, { x: 1 }],
  ['a wrong required field refuses its record', point, { x: '1' }, undefined],
  ['a list is no record', openRecord({ label: maybe(text) }), ['a'], undefined],
  ['an open record keeps what it doesn’t know', openRecord({ x: amount }), { x: 1, z: null }, { x: 1, z: null }],
  ['a list goes on without its odd entries', listOf(point), [{ x: 1 }, null, { x: Number.NaN }], [{ x: 1 }]],
  ['something else is no list', listOf(point), { 0: { x: 1 }, length: 1 }, undefined],
  ['a table goes on without its odd values', tableOf(text), { a: 'b', c: 1 }, { a: 'b' }],
  ['a missing field takes its usual value', record({ x: otherwise(amount, 5) }), {}, { x: 5 }],
  ['one field tells records apart', either('t', [record({ t: only('a'), s: text })]), { t: 'b', s: '' }, undefined],
])('%s', (_name, reader, value, expected) => expect(read(reader, value)).toStrictEqual(expected))

test('a fault names the place and never what stands there', () => {
  const login = record({ user: record({ token: filledText }) })
  expect(tryRead(login, { user: { token: ['sk-secret'] } })).toEqual({ fault: 'user.token should be string' })
})
