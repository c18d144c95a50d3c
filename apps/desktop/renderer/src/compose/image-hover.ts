import type { Size } from '../widgets/placement.ts'

export interface Point {
  readonly x: number
  readonly y: number
}

const POINTER_GAP = 16
const MARGIN = 6

/** To the lower right of the pointer; on its other side where the window ends, and never outside the window. */
export function placePreview(pointer: Point, box: Size, viewport: Size): { left: number; top: number } {
  const place = (at: number, size: number, room: number) => {
    const after = at + POINTER_GAP
    const start = after + size > room - MARGIN ? at - POINTER_GAP - size : after
    return Math.round(Math.max(MARGIN, Math.min(start, room - size - MARGIN)))
  }
  return { left: place(pointer.x, box.width, viewport.width), top: place(pointer.y, box.height, viewport.height) }
}

/** The picture chip that an event hit. */
export function pictureChipOf(target: EventTarget | null): HTMLElement | null {
  return target instanceof Element ? target.closest<HTMLElement>('[data-img-url]:not([data-img-url=""])') : null
}
