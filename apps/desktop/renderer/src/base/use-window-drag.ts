import { type MouseEvent, type PointerEvent, useRef, useState } from 'react'

interface DragCalls {
  readonly start: () => void
  /** How far the pointer is from where it was pressed, on the screen: the window itself moves under it. */
  readonly move: (dx: number, dy: number) => void
  readonly end: () => void
}

/** A press that moves or resizes the window until it is released. */
export function useWindowDrag({ start, move, end }: DragCalls) {
  const origin = useRef<{ pointerId: number; x: number; y: number }>(undefined)
  const [dragging, setDragging] = useState(false)

  function onPointerDown({ button, currentTarget, pointerId, screenX, screenY }: PointerEvent<HTMLElement>) {
    if (button !== 0) return
    origin.current = { pointerId, x: screenX, y: screenY }
    setDragging(true)
    try {
      currentTarget.setPointerCapture(pointerId)
    } catch {
      // the pointer is gone already: its release ends the drag
    }
    start()
  }
  /** Whoever was writing goes on afterwards: the keyboard stays where it is. */
  const onMouseDown = (event: MouseEvent) => event.preventDefault()
  function onPointerMove({ pointerId, screenX, screenY }: PointerEvent) {
    const from = origin.current
    if (from?.pointerId === pointerId) move(screenX - from.x, screenY - from.y)
  }
  function onPointerUp({ pointerId }: PointerEvent) {
    if (origin.current?.pointerId !== pointerId) return
    origin.current = undefined
    setDragging(false)
    end()
  }
  return {
    dragging,
    handlers: { onPointerDown, onMouseDown, onPointerMove, onPointerUp, onPointerCancel: onPointerUp },
  }
}
