import { type RefObject, useEffect } from 'react'

/** Nobody takes back a press that he has begun when a row moves away under it. */
const REACTION_MS = 300

/** A notice above the list moves its rows. Whoever presses just then means the row that stood there, and hits none. */
export function useSteadyPress(list: RefObject<HTMLElement | null>) {
  useEffect(() => {
    const element = list.current
    if (!element) return
    let top = element.offsetTop
    let timer: ReturnType<typeof setTimeout>
    const observer = new ResizeObserver(() => {
      if (element.offsetTop === top) return
      top = element.offsetTop
      // nobody goes on writing in a form that was pushed out of sight
      document.activeElement?.closest('.task__form')?.scrollIntoView({ block: 'nearest' })
      element.style.pointerEvents = 'none'
      clearTimeout(timer)
      timer = setTimeout(() => {
        element.style.pointerEvents = ''
      }, REACTION_MS)
    })
    observer.observe(element)
    return () => {
      observer.disconnect()
      clearTimeout(timer)
    }
  }, [list])
}
