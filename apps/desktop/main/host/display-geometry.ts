import type { Rect } from '@kelvaron/shared'
import type { Display, Point } from './host.ts'

/** The display that shows the point, else the closest one. */
export function nearestDisplay(displays: readonly Display[], point: Point): Display {
  return best(displays, ({ bounds }) => {
    const dx = Math.max(bounds.x - point.x, 0, point.x - (bounds.x + bounds.width - 1))
    const dy = Math.max(bounds.y - point.y, 0, point.y - (bounds.y + bounds.height - 1))
    return -(dx * dx + dy * dy)
  })
}

/** The display that shows most of the rectangle, else the one closest to its centre. */
export function matchingDisplay(displays: readonly Display[], rect: Rect): Display {
  const match = best(displays, ({ bounds }) => sharedArea(bounds, rect))
  if (sharedArea(match.bounds, rect) > 0) return match
  return nearestDisplay(displays, { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 })
}

/** In the middle of the area; what is larger begins at its edge. */
export function centredIn(area: Rect, { width, height }: Pick<Rect, 'width' | 'height'>): Rect {
  return {
    x: area.x + Math.max(Math.round((area.width - width) / 2), 0),
    y: area.y + Math.max(Math.round((area.height - height) / 2), 0),
    width,
    height,
  }
}

export function sameRect(a: Rect, b: Rect): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}

function sharedArea(a: Rect, b: Rect): number {
  const width = Math.min(a.x + a.width, b.x + b.width) - Math.max(a.x, b.x)
  const height = Math.min(a.y + a.height, b.y + b.height) - Math.max(a.y, b.y)
  return Math.max(width, 0) * Math.max(height, 0)
}

/** The first display with the highest score. */
function best(displays: readonly Display[], score: (display: Display) => number): Display {
  const [first, ...others] = displays
  if (!first) throw new Error('The desktop reports no display')
  return others.reduce((winner, display) => (score(display) > score(winner) ? display : winner), first)
}
