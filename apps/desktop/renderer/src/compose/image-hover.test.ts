import { expect, test } from 'vitest'
import { placePreview } from './image-hover.ts'

const viewport = { width: 460, height: 720 }

test.each([
  ['beside the pointer', { x: 20, y: 30 }, { width: 200, height: 100 }, { left: 36, top: 46 }],
  ['to the upper left near the corner', { x: 450, y: 700 }, { width: 200, height: 100 }, { left: 234, top: 584 }],
  ['at the edge where neither side has room', { x: 230, y: 30 }, { width: 380, height: 100 }, { left: 6, top: 46 }],
  [
    'at the upper left when it is larger than the window',
    { x: 9, y: 9 },
    { width: 999, height: 999 },
    { left: 6, top: 6 },
  ],
])('the preview opens %s', (_where, pointer, box, place) => {
  expect(placePreview(pointer, box, viewport)).toEqual(place)
})
