import { expect, test } from 'vitest'
import { cornerPlace } from './screen-corner.ts'

const work = { x: 0, y: 0, width: 1280, height: 672 }
const card = { width: 400, height: 280, margin: 16 }

test.each([
  ['in the corner', undefined, 864],
  ['left of a task window that reaches into it', { x: 820, y: 0, width: 460, height: 672 }, 404],
  ['in the corner below one that doesn’t', { x: 820, y: 0, width: 460, height: 370 }, 864],
  ['in the corner where the screen has no other room', { x: 400, y: 0, width: 880, height: 672 }, 864],
])('a card stands %s', (_case, taskWindow, x) => {
  expect(cornerPlace(work, card, taskWindow)).toEqual({ x, y: 376, width: 400, height: 280 })
})
