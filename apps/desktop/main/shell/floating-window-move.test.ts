import { expect, test } from 'vitest'
import { nextFloatingBounds, restoreFloatingBounds } from './floating-window-move.ts'

const left = { x: 0, y: 0, width: 1920, height: 1040 }
const second = { x: 1920, y: 0, width: 2560, height: 1400 }
const pet = (x: number, y: number) => ({ x, y, width: 96, height: 96 })

test.each([
  ['across the border of two displays', pet(1800, 500), 100, 0, [left, second], pet(1900, 500)],
  ['24 px still visible', pet(1850, 500), 46, 0, [left], pet(1896, 500)],
  ['less comes back wholly', pet(1850, 500), 60, 0, [left], pet(1824, 500)],
  ['beyond the top', pet(100, 10), 0, -200, [left], pet(100, 0)],
  ['no display known: no limit', pet(0, 0), 9000, 0, [], pet(9000, 0)],
])('moving: %s', (_name, from, dx, dy, areas, expected) => {
  expect(nextFloatingBounds(from, dx, dy, areas)).toEqual(expected)
})

test('a place on a display that is gone moves to the nearest one', () => {
  expect(restoreFloatingBounds(pet(3000, 800), [left, second])).toEqual(pet(3000, 800))
  expect(restoreFloatingBounds(pet(3000, 800), [left])).toEqual(pet(1824, 800))
  expect(restoreFloatingBounds(pet(5000, 5000), [left])).toEqual(pet(1824, 944))
})
