import './pet.css'
import { type PointerEvent, useRef, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { readRoute } from '../base/routes.ts'
import { useSetting } from '../base/settings.ts'
import { EmoPet } from './EmoPet.tsx'
import { fixedPet, PetDrag, type PetKind } from './pet-rules.ts'
import { usePetState } from './pet-state-machine.ts'

/** What stands on a desktop is often clicked twice, to open it: the second click must not hide the window again. */
const DOUBLE_CLICK_MS = 500

/** The pet in its own little window: a click shows or hides the main window, a drag moves the pet. */
export function FloatingIcon() {
  const kind = usePetKind()
  const state = usePetState()
  const press = useRef<{ readonly pointerId: number; readonly drag: PetDrag } | undefined>(undefined)
  const clickedAt = useRef(Number.NEGATIVE_INFINITY)
  const [dragging, setDragging] = useState(false)

  const release = (event: PointerEvent<HTMLButtonElement>): PetDrag | undefined => {
    if (press.current?.pointerId !== event.pointerId) return undefined
    const { drag } = press.current
    press.current = undefined
    setDragging(false)
    return drag
  }

  return (
    <button
      type="button"
      className="petbox"
      aria-label="打开Pelora"
      onPointerDown={(event) => {
        event.preventDefault()
        // a right click looks for a menu, which there is none of
        if (event.button !== 0) return
        event.currentTarget.setPointerCapture(event.pointerId)
        press.current = { pointerId: event.pointerId, drag: new PetDrag({ x: event.screenX, y: event.screenY }) }
      }}
      onPointerMove={(event) => {
        if (press.current?.pointerId !== event.pointerId) return
        const { drag } = press.current
        const step = drag.moveTo({ x: event.screenX, y: event.screenY })
        if (drag.isDragging) setDragging(true)
        if (step.x !== 0 || step.y !== 0) void callBridge('moveFloatingWindow', step.x, step.y)
      }}
      onPointerUp={(event) => {
        const drag = release(event)
        if (!drag || drag.isDragging) return
        const isSecond = event.timeStamp - clickedAt.current < DOUBLE_CLICK_MS
        void callBridge(isSecond ? 'showMainWindow' : 'toggleMainWindow')
        clickedAt.current = event.timeStamp
      }}
      onPointerCancel={release}
      onClick={(event) => {
        // a pointer's click was already answered when it was released
        if (event.detail === 0) void callBridge('toggleMainWindow')
      }}
    >
      <EmoPet kind={kind} state={state} dragging={dragging} />
    </button>
  )
}

function usePetKind(): PetKind {
  const [fixed] = useState(() => fixedPet(readRoute(location.hash)).kind)
  const [chosen] = useSetting('ui.petKind')
  return fixed ?? chosen
}
