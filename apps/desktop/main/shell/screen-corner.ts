import type { Rect } from '@kelvaron/shared'

interface CornerSize {
  readonly width: number
  readonly height: number
  /** From the edges of the screen and of the task window. */
  readonly margin: number
}

/**
 * The bottom right of the screen. Where the task window reaches into it, the place is left of that: there one writes, and
 * a click meant for the text must not answer an agent.
 */
export function cornerPlace(work: Rect, { width, height, margin }: CornerSize, taskWindow: Rect | undefined): Rect {
  const corner = {
    x: work.x + work.width - width - margin,
    y: work.y + work.height - height - margin,
    width,
    height,
  }
  if (!taskWindow || !doOverlap(corner, taskWindow)) return corner
  const x = taskWindow.x - margin - width
  return x >= work.x ? { ...corner, x } : corner
}

function doOverlap(a: Rect, b: Rect): boolean {
  return a.x < b.x + b.width && b.x < a.x + a.width && a.y < b.y + b.height && b.y < a.y + a.height
}
