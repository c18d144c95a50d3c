import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'

interface ListProgress {
  readonly currentTaskId: string | undefined
  readonly settledCount: number
  readonly isHistory: boolean
  /** The user is busy with a row and keeps it under the pointer. */
  readonly isInHand: boolean
  /** A menu stands beside a row, or a row hangs on the pointer: the list must not move away under them. */
  readonly isHeld: boolean
}

/** The last pixels of a list can be out of reach. */
const END_TOLERANCE = 8

/** What matters today stands at the end of the list. Who is there stays there while the queue moves on. */
export function useScrollToEnd(list: RefObject<HTMLElement | null>, progress: ListProgress) {
  const { currentTaskId, settledCount, isHistory, isInHand, isHeld } = progress
  const scroll = useStableCallback((behavior: ScrollBehavior) => {
    if (!isHeld) list.current?.scrollTo({ top: list.current.scrollHeight, behavior })
  })
  // Two frames: the new rows stand by then.
  const scrollToEnd = useStableCallback((behavior: ScrollBehavior) => {
    requestAnimationFrame(() => requestAnimationFrame(() => scroll(behavior)))
  })
  useLayoutEffect(() => {
    const element = list.current
    // ends a smooth movement that is still under way
    if (isHeld) element?.scrollTo({ top: element.scrollTop, behavior: 'instant' })
  }, [list, isHeld])

  const isAtEnd = useRef(true)
  useEffect(() => {
    const element = list.current
    const note = () => {
      if (!element) return
      isAtEnd.current = element.scrollTop + element.clientHeight >= element.scrollHeight - END_TOLERANCE
    }
    element?.addEventListener('scroll', note)
    return () => element?.removeEventListener('scroll', note)
  }, [list])

  const before = useRef({ currentTaskId, settledCount })
  useEffect(() => {
    const hasMoved = currentTaskId !== before.current.currentTaskId || settledCount > before.current.settledCount
    before.current = { currentTaskId, settledCount }
    if (hasMoved && !isInHand && isAtEnd.current) scrollToEnd('instant')
  })
  useEffect(() => {
    if (!isHistory) scrollToEnd('instant')
  }, [isHistory, scrollToEnd])
  return scrollToEnd
}
