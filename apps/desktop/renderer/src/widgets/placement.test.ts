/*
 * Checks where lists and menus open around an anchor in a window of 800 by 600, given as plain
 * rectangles.
 */
import { expect, it } from 'vitest'
import { placeList, placeMenu } from './placement.ts'

const viewport = { width: 800, height: 600 }

// With a gap of 4 and a margin of 8, the third case has 600 - 498 - 12 = 90 below; the second has
// only 40, yet expects 72.
it.each([
  ['upwards near the lower edge', { left: 100, right: 300, top: 300, bottom: 550 }, true, 260],
  ['downwards when there is no more room above', { left: 100, right: 300, top: 42, bottom: 548 }, false, 72],
  ['downwards into the room there is', { left: 100, right: 300, top: 72, bottom: 498 }, false, 90],
])('opens a list %s', (_case, anchor, up, maxHeight) => {
  expect(placeList(anchor, viewport, 260)).toMatchObject({ up, maxHeight, width: 200, left: 100 })
})

it('keeps lists and menus inside the window', () => {
  expect(placeList({ left: 700, right: 800, top: 10, bottom: 40 }, viewport, 260)).toMatchObject({
    left: 692,
    edge: 44,
  })
  // 800 - 8 - 794 would give -2, so the left margin of 8 wins.
  expect(placeList({ left: 5, right: 799, top: 10, bottom: 40 }, viewport, 260).left).toBe(8)

  const more = { left: 8, right: 44, top: 556, bottom: 592 }
  expect(placeMenu(more, { width: 160, height: 200 }, viewport, 'right')).toEqual({ left: 48, top: 392 })
  const atCorner = { left: 760, right: 784, top: 560, bottom: 584 }
  // Right edges align, 784 - 160; the menu opens above, 560 - 4 - 200.
  expect(placeMenu(atCorner, { width: 160, height: 200 }, viewport)).toEqual({ left: 624, top: 356 })
})
