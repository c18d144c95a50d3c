import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef } from 'react'

const WEEKDAYS = ['日', '一', '二', '三', '四', '五', '六']
const DAY_STEPS: Readonly<Record<string, number>> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -7, ArrowDown: 7 }

interface DayGridProps {
  /** The calendar's own name in its style sheet, which lays out `__days` and `__week`. */
  readonly look: 'month' | 'calendar'
  /** One button for each day. */
  readonly children: ReactNode
}

/** The days of a calendar under the names of their weekdays: one stop for the Tab key, and the arrow keys lead on. */
export function DayGrid({ look, children }: DayGridProps) {
  const days = useRef<HTMLDivElement>(null)
  const holdTabStop = () => {
    const cells = [...(days.current?.querySelectorAll('button') ?? [])].filter((cell) => !cell.disabled)
    const stop =
      cells.find((cell) => cell === document.activeElement) ??
      cells.find((cell) => cell.matches('[aria-pressed="true"], [aria-checked="true"]')) ??
      cells.find((cell) => cell.matches('.is-today, .is-today *')) ??
      cells[0]
    for (const cell of cells) cell.tabIndex = cell === stop ? 0 : -1
  }
  // the days are drawn by whoever knows them
  useLayoutEffect(holdTabStop)
  return (
    <>
      <div className={`${look}__days ${look}__week`} aria-hidden="true">
        {WEEKDAYS.map((name) => (
          <span key={name}>{name}</span>
        ))}
      </div>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only moves the focus among its buttons */}
      <div ref={days} className={`${look}__days num`} onKeyDown={moveDay} onFocus={holdTabStop}>
        {children}
      </div>
    </>
  )
}

/** The arrow keys go from day to day and from week to week; past the first and the last week they lead out of the grid. */
function moveDay(event: KeyboardEvent<HTMLElement>): void {
  const step = DAY_STEPS[event.key]
  const cells = [...event.currentTarget.querySelectorAll('button')]
  const next = step && cells[cells.indexOf(document.activeElement as HTMLButtonElement) + step]
  if (!next) return
  event.preventDefault()
  event.stopPropagation()
  next.focus()
}
