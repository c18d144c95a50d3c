import type { SettingValue } from '@kelvaron/shared'

export type PetKind = SettingValue<'ui.petKind'>

export const PET_KINDS = [
  { id: 'qiuqiu', name: '球球', description: '斜豆眼毛球' },
  { id: 'yunbao', name: '云宝', description: '软云朵' },
  { id: 'liangliang', name: '亮亮', description: '小眼镜星' },
] as const satisfies readonly { readonly id: PetKind; readonly name: string; readonly description: string }[]

const PET_MODES = ['pet', 'sleep', 'wake', 'listening', 'thinking', 'speaking', 'error', 'work', 'done'] as const
export type PetMode = (typeof PET_MODES)[number]

/** What is drawn: the mood, a blink, and how far the pupils look towards the cursor. */
export interface PetState {
  readonly mode: PetMode
  readonly blinking: boolean
  readonly pupilX: number
  readonly pupilY: number
}

/** Who has not touched the page for this long is taken to be away. */
export const USER_IDLE_MS = 180_000
export const CELEBRATION_MS = 2400

const PUPIL_REACH = 3
const PUPIL_GAIN = 0.03
/** A hand is never quite still; less than this is a click. */
const DRAG_THRESHOLD_PX = 3

export function petMode(seen: {
  readonly fixed?: PetMode
  readonly isCelebrating: boolean
  readonly isBusy: boolean
  readonly isUserAway: boolean
}): PetMode {
  if (seen.fixed) return seen.fixed
  if (seen.isCelebrating) return 'done'
  if (seen.isBusy) return seen.isUserAway ? 'thinking' : 'work'
  return seen.isUserAway ? 'sleep' : 'pet'
}

export interface Place {
  readonly x: number
  readonly y: number
}

/** In units of the pet's drawing; full reach from 100 px away. */
export function pupilOffset(cursor: Place, centre: Place): Place {
  const x = cursor.x - centre.x
  const y = cursor.y - centre.y
  const distance = Math.hypot(x, y) || 1
  const reach = Math.min(PUPIL_REACH, distance * PUPIL_GAIN) / distance
  return { x: x * reach, y: y * reach }
}

/** `kind` and `pet` in the page's address fix the pet, for previews. */
export function fixedPet(route: string): { readonly kind?: PetKind; readonly mode?: PetMode } {
  const query = new URLSearchParams(route.split('?')[1] ?? '')
  return { kind: asPetKind(query.get('kind')), mode: PET_MODES.find((mode) => mode === query.get('pet')) }
}

function asPetKind(value: unknown): PetKind | undefined {
  return PET_KINDS.find(({ id }) => id === value)?.id
}

/** A press on the pet, followed on the screen, since the window moves under the pointer. */
export class PetDrag {
  readonly #start: Place
  #last: Place
  isDragging = false

  constructor(start: Place) {
    this.#start = start
    this.#last = start
  }

  /** How far the window has to move now; the first step of a drag makes up for the whole way. */
  moveTo(place: Place): Place {
    const travelled = Math.max(Math.abs(place.x - this.#start.x), Math.abs(place.y - this.#start.y))
    if (travelled > DRAG_THRESHOLD_PX) this.isDragging = true
    if (!this.isDragging) return { x: 0, y: 0 }
    const step = { x: place.x - this.#last.x, y: place.y - this.#last.y }
    this.#last = place
    return step
  }
}
