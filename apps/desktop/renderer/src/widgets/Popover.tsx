import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import {
  keepFocusInside,
  passFocus,
  useEscape,
  useFocusReturn,
  useOutsidePress,
  useWholeDoubleClick,
} from './layers.ts'
import { placeMenu } from './placement.ts'

interface PopoverProps {
  readonly anchorRef: RefObject<Element | null>
  readonly onClose: () => void
  readonly title: string
  /** For a look of its own, without the title on top. */
  readonly className?: string
  /** A `section` for each block. */
  readonly children: ReactNode
}

/** The settings of one view, under its gear. Draw it only while it is open. */
export function Popover({ anchorRef, onClose, title, className, children }: PopoverProps) {
  const box = useRef<HTMLElement>(null)
  const [place, setPlace] = useState({ left: 0, top: 0 })
  useFocusReturn(true)
  useWholeDoubleClick()
  useEscape(true, onClose)
  useOutsidePress(true, [box, anchorRef], onClose)

  useLayoutEffect(() => {
    const element = box.current
    if (!element) return
    const move = () => {
      const anchor = anchorRef.current?.getBoundingClientRect()
      const size = { width: element.offsetWidth, height: element.offsetHeight }
      if (anchor) setPlace(placeMenu(anchor, size, { width: innerWidth, height: innerHeight }))
    }
    move()
    passFocus(element)
    window.addEventListener('resize', move)
    return () => window.removeEventListener('resize', move)
  }, [anchorRef])

  return createPortal(
    <section
      ref={box}
      className={`menu--floating ${className ?? 'popover'}`}
      role="dialog"
      aria-label={title}
      tabIndex={-1}
      style={place}
      onKeyDown={(event) => keepFocusInside(event, event.currentTarget)}
    >
      {className ? null : <h2>{title}</h2>}
      {children}
    </section>,
    document.body,
  )
}
