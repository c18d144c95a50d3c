import type { KeyboardEvent } from 'react'

export const WEEKDAYS = ['日', '一', '二', '三', '四', '五', '六']
const DAY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }

/** For `onKeyDown` of a calendar's days, one button each: the arrow keys go from day to day and from week to week. */
export function moveDay(event: KeyboardEvent<HTMLElement>): void {
  const step = DAY_STEPS[event.key]
  const cells = [...event.currentTarget.querySelectorAll('button')]
  const next = step && cells[cells.indexOf(document.activeElement as HTMLButtonElement) + step]
  // Past the first and the last week the arrow keys lead out of the grid.
  if (!next) return
  event.preventDefault()
  event.stopPropagation()
  next.focus()
}
