import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect, useRef, useState } from 'react'

/**
 * The Tab key reaches one row of the list: the one that had the focus last or, when that has gone, the one in its place.
 * The arrow keys lead to the others.
 */
export function useRowFocus(list: RefObject<HTMLElement | null>, ids: readonly string[]) {
  const [focusedId, setFocusedId] = useState('')
  const lastPlace = useRef(Number.POSITIVE_INFINITY)
  const place = ids.indexOf(focusedId)
  if (place >= 0) lastPlace.current = place
  const tabStop = ids[Math.min(lastPlace.current, ids.length - 1)] ?? ''

  const hasLostFocus = focusedId !== '' && place < 0
  useEffect(() => {
    if (!hasLostFocus) return
    if (document.activeElement === document.body) focusRow(list.current, tabStop)
    setFocusedId(tabStop)
  }, [hasLostFocus, list, tabStop])

  const hasKeyboard = useRef(false)
  useEffect(() => {
    // a row that comes into another stretch of the list is drawn anew
    if (hasKeyboard.current && document.activeElement === document.body) focusRow(list.current, tabStop)
  })

  return {
    tabStop,
    onBlur: () => {
      hasKeyboard.current = false
    },
    onFocus: ({ target }: FocusEvent) => {
      hasKeyboard.current = true
      const id = target.closest<HTMLElement>('[data-task-id]')?.dataset.taskId
      if (id) setFocusedId(id)
    },
    moveFocus: (event: KeyboardEvent) => {
      const at = ids.indexOf(tabStop)
      const places: Record<string, number> = { ArrowUp: at - 1, ArrowDown: at + 1, Home: 0, End: ids.length - 1 }
      const next = ids[places[event.key] ?? -1]
      if (next === undefined) return
      event.preventDefault()
      focusRow(list.current, next)
    },
  }
}

function focusRow(list: HTMLElement | null, taskId: string): void {
  list?.querySelector<HTMLElement>(`[data-task-id="${CSS.escape(taskId)}"] .task__open`)?.focus()
}
