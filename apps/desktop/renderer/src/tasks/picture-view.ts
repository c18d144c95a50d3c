import type { Point } from '../compose/image-hover.ts'
import type { Size } from '../widgets/placement.ts'

/** How a picture lies on its stage. */
export interface PictureView {
  /** null: as large as the stage allows. */
  readonly zoom: number | null
  /** From the stage's centre to the picture's. */
  readonly offset: Point
}

export const FITTED: PictureView = { zoom: null, offset: { x: 0, y: 0 } }

const LEAST_ZOOM = 0.05
const MOST_ZOOM = 8

export function clampPreviewZoom(zoom: number): number {
  return Math.min(Math.max(zoom, LEAST_ZOOM), MOST_ZOOM)
}

/** The scale at which the whole picture fills the stage; small pictures grow as well. */
export function fitScale(stage: Size, picture: Size | undefined): number {
  if (!picture?.width || !picture.height || !stage.width || !stage.height) return 1
  return Math.min(stage.width / picture.width, stage.height / picture.height, MOST_ZOOM)
}

const WHEEL_STEP = 1.15
/** What one step of a mouse's wheel moves, in pixels and in lines. */
const WHEEL_STEP_SIZES = [100, 3]

/** By the distance: a trackpad reports many fine steps. Movement to the side changes nothing. */
export function wheelFactor({ deltaY, deltaMode }: Pick<WheelEvent, 'deltaY' | 'deltaMode'>): number {
  const steps = deltaY / (WHEEL_STEP_SIZES[deltaMode] ?? 1)
  return WHEEL_STEP ** -Math.min(Math.max(steps, -1), 1)
}

/** Zooms so that the point of the picture under the pointer stays there. The pointer is given from the stage's centre. */
export function zoomAt(view: PictureView, scale: number, factor: number, pointer: Point): PictureView {
  const zoom = clampPreviewZoom(scale * factor)
  if (zoom === scale) return view
  const ratio = zoom / scale
  const shift = (offset: number, at: number) => (offset - at) * ratio + at
  return { zoom, offset: { x: shift(view.offset.x, pointer.x), y: shift(view.offset.y, pointer.y) } }
}
