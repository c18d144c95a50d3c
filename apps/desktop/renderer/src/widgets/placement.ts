/** Where floating things go, in pixels of the window's viewport. */

interface Box {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

export interface Size {
  readonly width: number
  readonly height: number
}

export interface ListPlacement {
  readonly left: number
  readonly width: number
  readonly up: boolean
  /** Distance from the viewport's top, or from its bottom when the list grows upwards. */
  readonly edge: number
  readonly maxHeight: number
}

const GAP = 4
const MARGIN = 8
/** With less room than this below its field, a list may open upwards. */
const TIGHT_ROOM = 96
/** Two entries and a half: enough to see that there is more. */
const LEAST_HEIGHT = 72

/** A list as wide as its field, directly under it or above it. */
export function placeList(anchor: Box, viewport: Size, maxHeight: number): ListPlacement {
  const below = viewport.height - anchor.bottom - GAP - MARGIN
  const above = anchor.top - GAP - MARGIN
  const up = below < TIGHT_ROOM && above > below
  const width = anchor.right - anchor.left
  return {
    left: Math.max(MARGIN, Math.min(anchor.left, viewport.width - width - MARGIN)),
    width,
    up,
    edge: up ? viewport.height - (anchor.top - GAP) : anchor.bottom + GAP,
    maxHeight: Math.max(LEAST_HEIGHT, Math.min(maxHeight, up ? above : below)),
  }
}

/** A menu of its own size, under its button or to the right of it, kept inside the window. */
export function placeMenu(
  anchor: Box,
  menu: Size,
  viewport: Size,
  side: 'below' | 'right' = 'below',
): { left: number; top: number } {
  const keepIn = (at: number, size: number, room: number) => Math.max(MARGIN, Math.min(at, room - size - MARGIN))
  if (side === 'right') {
    return {
      left: keepIn(anchor.right + GAP, menu.width, viewport.width),
      top: keepIn(anchor.top, menu.height, viewport.height),
    }
  }
  const fitsBelow = anchor.bottom + GAP + menu.height + MARGIN <= viewport.height
  const fitsAbove = anchor.top - GAP - menu.height >= MARGIN
  const top = !fitsBelow && fitsAbove ? anchor.top - GAP - menu.height : anchor.bottom + GAP
  // A button near the right edge gets a menu that ends where it ends.
  const left = anchor.left + menu.width + MARGIN > viewport.width ? anchor.right - menu.width : anchor.left
  return { left: keepIn(left, menu.width, viewport.width), top: keepIn(top, menu.height, viewport.height) }
}
