import type { DropPlace } from '@kelvaron/shared'

/** A row as it lies on the screen. */
interface RowBox {
  readonly id: string
  readonly top: number
  readonly height: number
}

/** Where a dragged row lands: before the first row whose middle the pointer has not passed, else after the last. */
export function dropPlaceAt(rows: readonly RowBox[], draggedId: string, y: number): DropPlace | undefined {
  const others = rows.filter(({ id }) => id !== draggedId)
  const next = others.find(({ top, height }) => y <= top + height / 2)
  if (next) return { referenceId: next.id, place: 'before' }
  const last = others.at(-1)
  return last && { referenceId: last.id, place: 'after' }
}

/** One step up or down among the shown rows; nothing at the end of the list. */
export function neighbourPlace(shownIds: readonly string[], id: string, step: -1 | 1): DropPlace | undefined {
  const at = shownIds.indexOf(id)
  const referenceId = at < 0 ? undefined : shownIds[at + step]
  return referenceId === undefined ? undefined : { referenceId, place: step < 0 ? 'before' : 'after' }
}
