import {
  type ReactNode,
  type RefObject,
  type SyntheticEvent,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { moveFocus, passFocus, useEscape, useFocusReturn } from './layers.ts'
import { type ListPlacement, placeList } from './placement.ts'

interface FloatingMenuProps {
  readonly anchorRef: RefObject<Element | null>
  readonly open: boolean
  readonly onRequestClose: () => void
  readonly children: ReactNode
}

/** Two figures and a tick. */
const LEAST_WIDTH = 100
const MOST_HEIGHT = 260

const stop = (event: SyntheticEvent) => event.stopPropagation()

/**
 * The list that opens under a field of a dialog. It hangs on the body, so that no scrolling box of the dialog cuts it
 * off. Its user owns the entries and closes it; `data-sf-menu` tells a press inside it from a press elsewhere.
 */
export function FloatingMenu({ anchorRef, open, onRequestClose, children }: FloatingMenuProps) {
  const [placement, setPlacement] = useState<ListPlacement | null>(null)
  const menu = useRef<HTMLDivElement>(null)
  useEscape(open, onRequestClose)
  useFocusReturn(open)

  useLayoutEffect(() => {
    if (!open) return
    const place = () => {
      const anchor = anchorRef.current?.getBoundingClientRect()
      if (anchor) setPlacement(placeList(anchor, { width: innerWidth, height: innerHeight }, MOST_HEIGHT))
    }
    place()
    window.addEventListener('resize', place)
    window.addEventListener('scroll', place, true)
    return () => {
      window.removeEventListener('resize', place)
      window.removeEventListener('scroll', place, true)
      setPlacement(null)
    }
  }, [open, anchorRef])

  const isShown = open && placement !== null

  // What is chosen now is in sight, with what lies around it, until its user scrolls.
  useLayoutEffect(() => {
    if (isShown) menu.current?.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: 'center' })
  }, [isShown])

  // The list is not next to its field in the page, so the arrow keys lead from one into the other.
  useEffect(() => {
    const anchor = anchorRef.current
    if (!open || !anchor) return
    const onKeyDown = (event: Event) => {
      const key = event as KeyboardEvent
      if ((key.key !== 'ArrowDown' && key.key !== 'ArrowUp') || !menu.current) return
      // From what is chosen now it is the shortest way to its neighbours.
      const chosen = menu.current.querySelector<HTMLElement>('[aria-selected="true"]')
      if (chosen) passFocus(chosen)
      else moveFocus(key, menu.current)
    }
    anchor.addEventListener('keydown', onKeyDown)
    return () => anchor.removeEventListener('keydown', onKeyDown)
  }, [open, anchorRef])

  if (!isShown) return null
  const { left, width, up, edge, maxHeight } = placement
  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: only keeps presses away from what lies beneath
    <div
      ref={menu}
      data-sf-menu=""
      className="menu menu--floating"
      style={{ left, width, minWidth: LEAST_WIDTH, maxHeight, [up ? 'bottom' : 'top']: edge }}
      onPointerDown={stop}
      onMouseDown={stop}
      onClick={stop}
      onKeyDown={(event) => {
        // The list hangs at the end of the page, and Tab would lead out of it.
        if (event.key === 'Tab') {
          event.preventDefault()
          onRequestClose()
        } else moveFocus(event, event.currentTarget)
        event.stopPropagation()
      }}
    >
      {children}
    </div>,
    document.body,
  )
}
