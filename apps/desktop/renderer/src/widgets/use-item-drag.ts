import type { DropPlace } from '@kelvaron/shared'
import { type DragEvent, type KeyboardEvent, useState } from 'react'
import { neighbourPlace } from '../base/row-order.ts'

interface Drag {
  readonly id: string
  readonly drop?: DropPlace
}

/** For items that are dragged at once, by themselves or by a grip, and moved by the arrow keys. */
export interface ItemDrag {
  readonly dragged: string | undefined
  /** Where the mark is drawn that shows the item's new place. */
  readonly markOn: (id: string) => DropPlace['place'] | undefined
  readonly start: (event: DragEvent, id: string) => void
  /** `lies` where the items follow one another from left to right. */
  readonly over: (event: DragEvent, id: string, lies?: boolean) => void
  readonly leave: (event: DragEvent, id: string) => void
  readonly drop: (event: DragEvent) => void
  readonly end: () => void
  readonly moveByKey: (event: KeyboardEvent, id: string) => void
}

const STEPS: Readonly<Record<string, -1 | 1>> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }

export function useItemDrag(
  ids: readonly string[],
  onMove: (id: string, drop: DropPlace | undefined) => void,
): ItemDrag {
  const [drag, setDrag] = useState<Drag>()
  return {
    dragged: drag?.id,
    markOn: (id) => (drag?.drop?.referenceId === id ? drag.drop.place : undefined),
    start(event, id) {
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', id)
      // a grip shows the whole item under the pointer
      const item = event.currentTarget.closest('[data-drag-item]')
      if (item) event.dataTransfer.setDragImage(item, 16, 20)
      setDrag({ id })
    },
    over(event, id, lies = false) {
      if (!drag) return
      event.preventDefault()
      event.stopPropagation()
      if (id === drag.id) return
      const box = event.currentTarget.getBoundingClientRect()
      const isBefore = lies ? event.clientX < box.left + box.width / 2 : event.clientY < box.top + box.height / 2
      const place = isBefore ? 'before' : 'after'
      if (drag.drop?.referenceId !== id || drag.drop.place !== place) {
        setDrag({ id: drag.id, drop: { referenceId: id, place } })
      }
    },
    leave(event, id) {
      const isInside = event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget)
      if (drag?.drop?.referenceId === id && !isInside) setDrag({ id: drag.id })
    },
    drop(event) {
      if (!drag) return
      event.preventDefault()
      event.stopPropagation()
      setDrag(undefined)
      onMove(drag.id, drag.drop)
    },
    end: () => setDrag(undefined),
    moveByKey(event, id) {
      const step = STEPS[event.key]
      if (!step || event.target !== event.currentTarget) return
      event.preventDefault()
      const place = neighbourPlace(ids, id, step)
      if (place) onMove(id, place)
    },
  }
}
