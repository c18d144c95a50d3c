import { describe, expect, test } from 'vitest'
import {
  clampTaskWidth,
  dockPushFor,
  fillsWorkArea,
  fitDockPair,
  fitDockWidths,
  leanMaxRect,
  snapBounds,
} from './task-window-geometry.ts'

const area = (width: number, height = 1040, x = 0) => ({ x, y: 0, width, height })

test.each([
  [1000, 1920, 900],
  [200, 1920, 320],
  [700, 600, 520],
  [700, 300, 320],
  [460.5, 1920, 461],
])('a panel width of %d on a screen of %d becomes %d', (width, screen, expected) => {
  expect(clampTaskWidth(width, area(screen))).toBe(expected)
})

test.each([
  [1920, 1260, 460],
  [1366, 906, 460],
  [900, 580, 320],
  [500, 180, 320],
  [-50, 0, 320],
])('in %d px the main window gets %d and the panel %d', (room, mainWidth, panelWidth) => {
  expect(fitDockWidths(room, 1260, 460)).toEqual({ mainWidth, panelWidth })
})

test('the main window is narrowed from the docking side', () => {
  const small = area(1366, 728)
  expect(fitDockPair({ x: 800, y: 100, width: 1000, height: 700 }, 'right', 460, small)).toEqual({
    main: { x: 406, y: 100, width: 640, height: 700 },
    panelWidth: 320,
  })
  expect(fitDockPair({ x: 100, y: 100, width: 1000, height: 700 }, 'left', 460, small)).toEqual({
    main: { x: 460, y: 100, width: 640, height: 700 },
    panelWidth: 460,
  })
})

test('a docked panel is pushed back exactly as far as it would stick out', () => {
  const main = (x: number) => ({ x, y: 80, width: 1260, height: 720 })
  expect(dockPushFor(main(100), 'right', 460, area(1920))).toBe(0)
  expect(dockPushFor(main(300), 'right', 460, area(1920))).toBe(100)
})

describe('dragging', () => {
  const main = { x: 100, y: 100, width: 1260, height: 720 }
  const panel = (x: number, y: number) => ({ x, y, width: 460, height: 720 })

  test.each([
    ['near the right side', panel(1380, 140), { x: 1360, y: 100 }, 'right'],
    ['far away: held on the screen', panel(1500, 900), { x: 1460, y: 320 }, null],
    ['56 px too high still snaps', panel(1360, 44), { x: 1360, y: 100 }, 'right'],
    ['57 px does not', panel(1360, 43), { x: 1360, y: 43 }, null],
  ])('%s', (_name, target, place, dock) => {
    const result = snapBounds(target, main, area(1920))
    expect(result.dock).toBe(dock)
    expect(result.rect).toMatchObject(place)
  })

  test('without a main window nothing docks', () => {
    expect(snapBounds(panel(1360, 100), undefined, area(1920)).dock).toBeNull()
  })
})

test('an invisible border counts as maximised, a strip left free does not', () => {
  expect(fillsWorkArea({ x: -7, y: -7, width: 1934, height: 1054 }, area(1920))).toBe(true)
  expect(fillsWorkArea(leanMaxRect(area(1920), 460), area(1920))).toBe(false)
})
