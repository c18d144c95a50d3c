import type { TaskItem } from '@kelvaron/shared'
import { useEffect, useMemo, useState } from 'react'
import { callBridge } from '../base/bridge.ts'
import { daysSince, monthGrid, monthOf, moveMonth, roundDotLevel } from '../base/day-key.ts'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { DayGrid } from '../widgets/DayGrid.tsx'
import { Menu, MenuItem, useMenu } from '../widgets/Menu.tsx'
import { RoundCounts, type RoundScope, type RoundsByDay } from './round-counts.ts'
import { countByDay } from './task-list.ts'

interface TaskCalendarProps {
  readonly items: readonly TaskItem[]
  readonly today: string
  readonly shownDay: string
  /** The project whose coding rounds colour the days. */
  readonly scope: RoundScope | undefined
  readonly onPick: (day: string) => void
}

/** The button in the panel's head with its month of tasks. */
export function TaskCalendar(props: TaskCalendarProps) {
  const { today, shownDay, scope } = props
  const { open, button, menu } = useMenu()
  const [month, setMonth] = useState(() => monthOf(shownDay))
  const [wasOpen, setWasOpen] = useState(open)
  if (open !== wasOpen) {
    setWasOpen(open)
    setMonth(monthOf(shownDay))
  }
  const [rounds, setRounds] = useState<RoundsByDay>()
  const [counts] = useState(
    () =>
      new RoundCounts(
        async (days, from) => (await callBridge('reportRoundCountsByDay', days, from && { ...from })) ?? undefined,
        setRounds,
      ),
  )
  useEffect(() => {
    if (open) void counts.want(daysSince(month, Date.now()), scope)
  }, [counts, open, month, scope])

  return (
    <>
      <IconButton
        size="s"
        icon="calendar"
        label="按天查看任务清单（点日期切换，历史日只读）"
        on={shownDay !== today}
        {...button}
      />
      {open ? (
        <Menu label="按天查看任务" className="calendar" {...menu}>
          <CalendarMonth {...props} month={month} rounds={rounds} onMonth={(by) => setMonth(moveMonth(month, by))} />
        </Menu>
      ) : null}
    </>
  )
}

interface CalendarMonthProps extends TaskCalendarProps {
  readonly month: ReturnType<typeof monthOf>
  readonly rounds: RoundsByDay | undefined
  readonly onMonth: (by: -1 | 1) => void
}

function CalendarMonth({ items, today, shownDay, month, rounds, onMonth, onPick }: CalendarMonthProps) {
  const tasks = useMemo(() => countByDay(items), [items])
  const { blanks, days } = monthGrid(month)

  return (
    <>
      <div className="calendar__head">
        <IconButton size="s" icon="chevron-left" label="上一个月" onClick={() => onMonth(-1)} />
        <strong className="num">
          {month.year}年{month.month + 1}月
        </strong>
        <IconButton size="s" icon="chevron-right" label="下一个月" onClick={() => onMonth(1)} />
        <span className="grow" />
        <MenuItem onSelect={() => onPick(today)}>今天</MenuItem>
      </div>
      <DayGrid look="calendar">
        {days.map((day, at) => {
          const count = tasks.get(day) ?? 0
          return (
            <CalendarDay
              key={day}
              day={day}
              column={at === 0 ? blanks + 1 : undefined}
              count={count}
              rounds={rounds && (rounds[day] ?? 0)}
              isToday={day === today}
              isShown={day === shownDay}
              onPick={onPick}
            />
          )
        })}
      </DayGrid>
    </>
  )
}

interface CalendarDayProps {
  readonly day: string
  /** Where the first day of the month stands in its week. */
  readonly column: number | undefined
  readonly count: number
  /** Missing until they are known. */
  readonly rounds: number | undefined
  readonly isToday: boolean
  readonly isShown: boolean
  readonly onPick: (day: string) => void
}

function CalendarDay({ day, column, count, rounds, isToday, isShown, onPick }: CalendarDayProps) {
  const title = count > 0 ? `${day} · ${count} 项任务${rounds ? ` · ${rounds} 轮编程` : ''}` : day
  const level = rounds === undefined ? undefined : Math.max(1, roundDotLevel(rounds))
  return (
    <span
      className={classNames('calendar__day', isToday && 'is-today', count > 0 && 'has-tasks')}
      style={column ? { gridColumnStart: column } : undefined}
      data-level={count > 0 ? level : undefined}
    >
      <MenuItem checked={isShown} title={title} onSelect={() => onPick(day)}>
        {Number(day.slice(8))}
      </MenuItem>
    </span>
  )
}
