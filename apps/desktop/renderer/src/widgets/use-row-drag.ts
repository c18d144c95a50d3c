import type { DropPlace } from '@kelvaron/shared'
import { type PointerEvent, type RefObject, useEffect, useRef, useState } from 'react'
import { dropPlaceAt } from '../base/row-order.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { useEscape } from './layers.ts'

/** A press this long picks the row up; a shorter one is a click or the start of a scroll. */
const HOLD_MS = 450
const STILL_PX = 8
/** This near to the list's edge the list scrolls along, so that a row can travel further than the screen. */
const EDGE_PX = 28
const EDGE_STEP_PX = 10

interface Press {
  readonly taskId: string
  readonly pointerId: number
  readonly startY: number
  readonly timer: ReturnType<typeof setTimeout>
  /** Where the row would land now; known here before it is drawn. */
  drop?: DropPlace
}

interface RowDrag {
  readonly taskId: string
  /** Missing until the pointer has moved. */
  readonly drop?: DropPlace
}

/**
 * Rows that are held long enough can be dragged to another place. The list carries the handlers, and its rows say who
 * they are and whether they can go: `data-task-id`, `data-draggable`.
 */
export function useRowDrag(list: RefObject<HTMLElement | null>, onDrop: (taskId: string, drop: DropPlace) => void) {
  const [drag, setDrag] = useState<RowDrag>()
  const press = useRef<Press>(undefined)
  const pointerY = useRef(0)
  const swallowClick = useRef(false)
  const dragging = drag !== undefined

  const end = () => {
    clearTimeout(press.current?.timer)
    press.current = undefined
    setDrag(undefined)
  }
  useEscape(dragging, end)
  useEffect(() => () => clearTimeout(press.current?.timer), [])

  const follow = useStableCallback(() => {
    const rows = [...(list.current?.querySelectorAll<HTMLElement>('[data-task-id]') ?? [])].map((row) => {
      const { top, height } = row.getBoundingClientRect()
      return { id: row.dataset.taskId ?? '', top, height }
    })
    const held = press.current
    const drop = held && dropPlaceAt(rows, held.taskId, pointerY.current)
    if (!drop || (drop.referenceId === held.drop?.referenceId && drop.place === held.drop.place)) return
    held.drop = drop
    setDrag({ taskId: held.taskId, drop })
  })

  useEffect(() => {
    if (!dragging) return
    let frame = 0
    const scroll = () => {
      frame = requestAnimationFrame(scroll)
      const box = list.current?.getBoundingClientRect()
      if (!list.current || !box) return
      const step =
        pointerY.current < box.top + EDGE_PX
          ? -EDGE_STEP_PX
          : pointerY.current > box.bottom - EDGE_PX
            ? EDGE_STEP_PX
            : 0
      const before = list.current.scrollTop
      if (step) list.current.scrollTop += step
      if (list.current.scrollTop !== before) follow()
    }
    frame = requestAnimationFrame(scroll)
    return () => cancelAnimationFrame(frame)
  }, [dragging, list, follow])

  function onPointerDown({ target, button, pointerId, clientY }: PointerEvent<HTMLElement>) {
    if (button !== 0 || !(target instanceof Element)) return
    if (target.closest('button:not(.task__open), input, textarea, a, form')) return
    const taskId = target.closest<HTMLElement>('[data-draggable]')?.dataset.taskId
    if (!taskId) return
    clearTimeout(press.current?.timer)
    pointerY.current = clientY
    const pickUp = () => {
      swallowClick.current = true
      list.current?.setPointerCapture(pointerId)
      getSelection()?.removeAllRanges()
      setDrag({ taskId })
    }
    press.current = { taskId, pointerId, startY: clientY, timer: setTimeout(pickUp, HOLD_MS) }
  }
  function onPointerMove({ pointerId, clientY }: PointerEvent) {
    if (pointerId !== press.current?.pointerId) return
    pointerY.current = clientY
    if (dragging) follow()
    else if (Math.abs(clientY - press.current.startY) > STILL_PX) end()
  }
  function onPointerUp({ pointerId }: PointerEvent) {
    if (pointerId !== press.current?.pointerId) return
    const { taskId, drop } = press.current
    if (drop) onDrop(taskId, drop)
    end()
    // The click of this press comes right behind it.
    setTimeout(() => {
      swallowClick.current = false
    })
  }

  return {
    drag,
    /** Whether a click is only the end of a drag. */
    endsDrag: () => swallowClick.current,
    handlers: { onPointerDown, onPointerMove, onPointerUp, onPointerCancel: onPointerUp },
  }
}
