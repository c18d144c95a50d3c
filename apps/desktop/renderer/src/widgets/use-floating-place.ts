import { type CSSProperties, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { placeMenu } from './placement.ts'

interface FloatingPlace {
  readonly side?: 'below' | 'right'
  /** Where neither below nor right will do. */
  readonly placeAt?: (anchor: DOMRect) => CSSProperties
}

/** Keeps a floating box beside its anchor, also while it or the window changes its size, or something scrolls. */
export function useFloatingPlace(
  box: RefObject<HTMLElement | null>,
  anchorRef: RefObject<Element | null>,
  { side, placeAt }: FloatingPlace = {},
): CSSProperties {
  const [place, setPlace] = useState<CSSProperties>({ left: 0, top: 0 })
  const ownPlace = useRef(placeAt)

  useLayoutEffect(() => {
    const move = () => {
      const anchor = anchorRef.current?.getBoundingClientRect()
      if (!box.current || !anchor) return
      const size = { width: box.current.offsetWidth, height: box.current.offsetHeight }
      const windowSize = { width: innerWidth, height: innerHeight }
      setPlace(ownPlace.current?.(anchor) ?? placeMenu(anchor, size, windowSize, side))
    }
    move()
    const observer = new ResizeObserver(move)
    if (box.current) observer.observe(box.current)
    window.addEventListener('resize', move)
    window.addEventListener('scroll', move, true)
    return () => {
      observer.disconnect()
      window.removeEventListener('resize', move)
      window.removeEventListener('scroll', move, true)
    }
  }, [box, anchorRef, side])

  return place
}
