import { expect, test } from 'vitest'
import { fixedPet, PetDrag, petMode, pupilOffset } from './pet-rules.ts'

test.each([
  [{ isCelebrating: true, isBusy: true, isUserAway: true }, 'done'],
  [{ isCelebrating: false, isBusy: true, isUserAway: false }, 'work'],
  [{ isCelebrating: false, isBusy: true, isUserAway: true }, 'thinking'],
  [{ isCelebrating: false, isBusy: false, isUserAway: true }, 'sleep'],
  [{ isCelebrating: false, isBusy: false, isUserAway: false }, 'pet'],
  [{ fixed: 'error' as const, isCelebrating: true, isBusy: true, isUserAway: false }, 'error'],
])('%o looks like %s', (seen, mode) => {
  expect(petMode(seen)).toBe(mode)
})

test('the pupils look at the cursor and no further than the eye', () => {
  const centre = { x: 100, y: 100 }
  expect(pupilOffset({ x: 150, y: 100 }, centre)).toEqual({ x: 1.5, y: 0 })
  expect(pupilOffset({ x: 100, y: 500 }, centre)).toEqual({ x: 0, y: 3 })
  expect(pupilOffset(centre, centre)).toEqual({ x: 0, y: 0 })
})

test('three pixels are a click, the fourth begins a drag with the whole way', () => {
  const drag = new PetDrag({ x: 10, y: 10 })
  expect([drag.moveTo({ x: 13, y: 7 }), drag.isDragging]).toEqual([{ x: 0, y: 0 }, false])
  expect([drag.moveTo({ x: 14, y: 10 }), drag.isDragging]).toEqual([{ x: 4, y: 0 }, true])
  expect(drag.moveTo({ x: 13, y: 10 })).toEqual({ x: -1, y: 0 })
})

test('only known names in the address fix the pet', () => {
  expect(fixedPet('/floating?kind=yunbao&pet=error')).toEqual({ kind: 'yunbao', mode: 'error' })
  expect(fixedPet('/floating?kind=cat')).toEqual({ kind: undefined, mode: undefined })
})
