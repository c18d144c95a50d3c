import type { Rect } from '@kelvaron/shared'

/** So much of the pet must stay on some display, in both directions. */
const MIN_VISIBLE_PX = 24

function overlap(nearA: number, lengthA: number, nearB: number, lengthB: number): number {
  return Math.min(nearA + lengthA, nearB + lengthB) - Math.max(nearA, nearB)
}

function isOnAnyDisplay(rect: Rect, workAreas: readonly Rect[], needed: number): boolean {
  return workAreas.some(
    (area) =>
      overlap(rect.x, rect.width, area.x, area.width) >= Math.min(needed, rect.width) &&
      overlap(rect.y, rect.height, area.y, area.height) >= Math.min(needed, rect.height),
  )
}

function nearestArea(rect: Rect, workAreas: readonly Rect[]): Rect | undefined {
  const centreX = rect.x + rect.width / 2
  const centreY = rect.y + rect.height / 2
  let nearest: Rect | undefined
  let shortest = Number.POSITIVE_INFINITY
  for (const area of workAreas) {
    const dx = Math.max(area.x - centreX, 0, centreX - (area.x + area.width))
    const dy = Math.max(area.y - centreY, 0, centreY - (area.y + area.height))
    const distance = dx * dx + dy * dy
    if (distance < shortest) {
      nearest = area
      shortest = distance
    }
  }
  return nearest
}

/** Free to roam over all displays; with less than `needed` in sight, it comes back wholly onto the nearest one. */
export function restoreFloatingBounds(rect: Rect, workAreas: readonly Rect[], needed = MIN_VISIBLE_PX): Rect {
  const area = nearestArea(rect, workAreas)
  if (!area || isOnAnyDisplay(rect, workAreas, needed)) return rect
  const width = Math.min(rect.width, area.width)
  const height = Math.min(rect.height, area.height)
  const hold = (value: number, low: number, high: number) => Math.min(Math.max(value, low), high)
  return {
    x: hold(rect.x, area.x, area.x + area.width - width),
    y: hold(rect.y, area.y, area.y + area.height - height),
    width,
    height,
  }
}

export function nextFloatingBounds(current: Rect, deltaX: number, deltaY: number, workAreas: readonly Rect[]): Rect {
  const target = { ...current, x: current.x + Math.round(deltaX), y: current.y + Math.round(deltaY) }
  return restoreFloatingBounds(target, workAreas)
}
