import { type ReactNode, type RefObject, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { classNames } from './class-names.ts'
import {
  keepFocusInside,
  passFocus,
  useEscape,
  useFocusReturn,
  useOutsidePress,
  useWholeDoubleClick,
} from './layers.ts'
import { useFloatingPlace } from './use-floating-place.ts'

interface PopoverProps {
  readonly anchorRef: RefObject<Element | null>
  readonly onClose: () => void
  readonly title: string
  /** For one that explains itself: the title is then only its name. */
  readonly className?: string
  /** A `section` for each block. */
  readonly children: ReactNode
}

/** The settings of one view, under its gear. Draw it only while it is open. */
export function Popover({ anchorRef, onClose, title, className, children }: PopoverProps) {
  const box = useRef<HTMLElement>(null)
  const place = useFloatingPlace(box, anchorRef)
  useFocusReturn(true)
  useWholeDoubleClick()
  useEscape(true, onClose)
  useOutsidePress(true, [box, anchorRef], onClose)

  useLayoutEffect(() => {
    if (box.current) passFocus(box.current)
  }, [])

  return createPortal(
    <section
      ref={box}
      className={classNames('menu--floating popover', className)}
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
