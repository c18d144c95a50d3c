/*
 * Shows one month of days as buttons with heat cells, and reports which day is pressed. The month
 * on view is local state and moves on its own; the chosen date belongs to the parent, so leafing
 * through months doesn't change it. Only the button for today resets both.
 */
import type { DayReport } from '@kelvaron/shared'
import { useState } from 'react'
import { monthGrid, monthOf, moveMonth } from '../base/day-key.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { DayGrid } from '../widgets/DayGrid.tsx'
import { Heat } from './Heat.tsx'
import { amountOf, dayLabel, dayTitle } from './session-report.ts'

interface ReportMonthProps {
  readonly reports: readonly DayReport[]
  readonly today: string
  readonly date: string
  readonly todayRounds: number
  /** Nothing stands for today, whatever day that is by then. */
  readonly onPick: (date: string | undefined) => void
}

/** A month with as many cells under each day as it was busy. */
export function ReportMonth({ reports, today, date, todayRounds, onPick }: ReportMonthProps) {
  // Read from today once, on mount; a new day later doesn't move the view. The month inside counts
  // from 0, hence the + 1 in the heading.
  const [month, setMonth] = useState(() => monthOf(today))
  const { blanks, days } = monthGrid(month)
  // Keyed by date for the lookups below. If two reports share a date, the later one in the list
  // wins.
  const byDate = new Map(reports.map((report) => [report.date, report]))
  const count = days.filter((day) => byDate.has(day)).length
  return (
    <div className="month">
      <header className="month__head">
        <IconButton size="s" icon="chevron-left" label="上一个月" onClick={() => setMonth(moveMonth(month, -1))} />
        <strong className="num">
          {month.year} 年 {month.month + 1} 月
        </strong>
        <IconButton size="s" icon="chevron-right" label="下一个月" onClick={() => setMonth(moveMonth(month, 1))} />
        <span className="hint grow">{count > 0 ? `${count} 天有日报` : '本月没有日报'}</span>
        <Button
          size="s"
          look="quiet"
          title="回到本月"
          onClick={() => {
            setMonth(monthOf(today))
            onPick(undefined)
          }}
        >
          今天
        </Button>
      </header>
      <DayGrid look="month">
        {days.map((day, index) => {
          // Day keys put the year first and the day last, so comparing them as text follows the
          // calendar and disables days to come. The number shown is cut from position 8, so a key
          // ending in -07 gives 7. With 2 blanks the first day starts in column 3, and the others
          // follow it.
          const report = byDate.get(day)
          const isToday = day === today
          // Today's report may be older than the latest rounds, so the larger number counts: 40 in
          // the report and 65 live give 65.
          const amount = Math.max(amountOf(report), isToday ? todayRounds : 0)
          return (
            <button
              key={day}
              type="button"
              className={classNames('day', isToday && 'is-today', amount > 0 && 'has-work')}
              style={index === 0 ? { gridColumnStart: blanks + 1 } : undefined}
              disabled={day > today}
              aria-pressed={day === date}
              aria-label={dayLabel(day, report, amount)}
              title={dayTitle(day, report, isToday ? todayRounds : undefined)}
              onClick={() => onPick(isToday ? undefined : day)}
            >
              {Number(day.slice(8))}
              <Heat rounds={amount} />
            </button>
          )
        })}
      </DayGrid>
    </div>
  )
}
