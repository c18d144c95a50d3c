import { expect, test } from 'vitest'
import { clampPreviewZoom, FITTED, fitScale, type PictureView, wheelFactor, zoomAt } from './picture-view.ts'

test.each([
  ['a large picture shrinks', { width: 1000, height: 700 }, { width: 4000, height: 1400 }, 0.25],
  ['a small one grows, but not without end', { width: 1000, height: 700 }, { width: 100, height: 50 }, 8],
  ['an unknown size changes nothing', { width: 1000, height: 700 }, undefined, 1],
  ['nor does a stage that is not laid out yet', { width: 0, height: 0 }, { width: 100, height: 50 }, 1],
])('%s', (_, stage, picture, scale) => {
  expect(fitScale(stage, picture)).toBe(scale)
})

test('the point under the pointer stays where it is', () => {
  const pointer = { x: 120, y: -80 }
  const before: PictureView = { zoom: 0.5, offset: { x: 10, y: 20 } }
  const pointOfPicture = ({ zoom, offset }: PictureView) => [
    (pointer.x - offset.x) / (zoom ?? 1),
    (pointer.y - offset.y) / (zoom ?? 1),
  ]
  const after = zoomAt(before, 0.5, 1.15, pointer)
  expect(after.zoom).toBeCloseTo(0.575)
  const [x, y] = pointOfPicture(before)
  expect(pointOfPicture(after)).toEqual([expect.closeTo(x ?? 0), expect.closeTo(y ?? 0)])
})

test('zooming ends at the limits', () => {
  expect(clampPreviewZoom(0.06 / 1.25)).toBe(0.05)
  expect(zoomAt(FITTED, 8, 1.15, { x: 50, y: 50 })).toBe(FITTED)
})

test.each([
  ['a step of the wheel', { deltaY: -100, deltaMode: 0 }, 1.15],
  ['one of a browser that counts lines', { deltaY: 3, deltaMode: 1 }, 1 / 1.15],
  ['a fine step of a trackpad', { deltaY: -4, deltaMode: 0 }, 1.15 ** 0.04],
  ['a wild swipe, which counts as one step', { deltaY: 900, deltaMode: 0 }, 1 / 1.15],
  ['movement to the side', { deltaY: 0, deltaMode: 0 }, 1],
])('zooms by %s', (_, wheel, factor) => {
  expect(wheelFactor(wheel)).toBeCloseTo(factor, 10)
})
