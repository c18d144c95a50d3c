import { type RefObject, useEffect, useRef } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'

interface ListProgress {
  readonly currentTaskId: string | undefined
  readonly settledCount: number
  readonly isHistory: boolean
  /** The user is busy with a row and keeps it under the pointer. */
  readonly isInHand: boolean
}

/** What matters today stands at the end of the list, which comes into sight whenever the queue moves on. */
export function useScrollToEnd(list: RefObject<HTMLElement | null>, progress: ListProgress) {
  const { currentTaskId, settledCount, isHistory, isInHand } = progress
  const scrollToEnd = useStableCallback((behavior: ScrollBehavior) => {
    // Two frames: the new rows stand by then.
    requestAnimationFrame(() =>
      requestAnimationFrame(() => list.current?.scrollTo({ top: list.current.scrollHeight, behavior })),
    )
  })

  const before = useRef({ currentTaskId, settledCount })
  useEffect(() => {
    const hasMoved = currentTaskId !== before.current.currentTaskId || settledCount > before.current.settledCount
    before.current = { currentTaskId, settledCount }
    if (hasMoved && !isInHand) scrollToEnd('instant')
  })
  useEffect(() => {
    if (!isHistory) scrollToEnd('instant')
  }, [isHistory, scrollToEnd])
  return scrollToEnd
}
