/*
 * Checks where a dragged or stepped row lands and what order results. Pointer heights go through
 * `dropPlaceAt`, whose answer feeds `moveBeside`, so place and final order are tested together;
 * later cases call `moveBeside` and `neighbourPlace` directly.
 */
import { moveBeside } from '@kelvaron/shared'
import { expect, test } from 'vitest'
import { dropPlaceAt, neighbourPlace } from './row-order.ts'

/**
 * Rows are 40 high without gaps, so their middles lie at 20, 60, 100 and 140.
 */
const rows = ['a', 'b', 'c', 'd'].map((id, at) => ({ id, top: at * 40, height: 40 }))
const items = rows.map(({ id }) => ({ id }))

// The dragged row is left out of the search: `a` at 61 has passed the middle of `b` (60) but not
// of `c` (100), hence before `c`.
test.each([
  ['above everything', 'c', -50, 'before a', 'cabd'],
  ['on its own place', 'c', 100, 'before d', 'abcd'],
  ['just past the middle of a row', 'a', 61, 'before c', 'bacd'],
  ['below everything', 'a', 900, 'after d', 'bcda'],
  ['the last one, below everything', 'd', 900, 'after c', 'abcd'],
])('dropped %s', (_, id, y, place, order) => {
  const drop = dropPlaceAt(rows, id, y)
  expect(`${drop?.place} ${drop?.referenceId}`).toBe(place)
  const moved = drop ? moveBeside(items, id, drop) : []
  expect(moved.map((item) => item.id).join('')).toBe(order)
})

test('the only row and the ends of the list lead nowhere', () => {
  expect(dropPlaceAt(rows.slice(0, 1), 'a', 10)).toBeUndefined()
  expect(neighbourPlace(['a', 'b'], 'a', -1)).toBeUndefined()
  expect(neighbourPlace(['a', 'b'], 'a', 1)).toEqual({ referenceId: 'b', place: 'after' })
})

test.each([
  ['a', 'c', 'after', 'bcad'],
  ['a', 'c', 'before', 'bacd'],
  ['c', 'a', 'before', 'cabd'],
  ['a', 'a', 'after', 'abcd'],
] as const)('%s onto %s, %s', (id, referenceId, place, order) => {
  const moved = moveBeside(items, id, { referenceId, place })
  expect(moved.map((item) => item.id).join('')).toBe(order)
})

test('a row whose reference has gone stays', () => {
  // `toBe` demands the very same array, not an equal copy.
  expect(moveBeside(items, 'a', { referenceId: 'x', place: 'after' })).toBe(items)
})
