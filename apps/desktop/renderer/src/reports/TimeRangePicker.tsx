import { twoDigits } from '@kelvaron/shared'
import { useRef, useState } from 'react'
import { monthOf, moveMonth, useLocalDayKey } from '../base/day-key.ts'
import { Button, IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { DayGrid } from '../widgets/DayGrid.tsx'
import { Icon } from '../widgets/Icon.tsx'
import { Popover } from '../widgets/Popover.tsx'
import {
  dayOf,
  draftOf,
  finishDraft,
  type Moment,
  momentOf,
  pickDay,
  type RangeDraft,
  sixWeeks,
} from './range-draft.ts'
import { type CustomRange, PRESETS, rangeLabel, type TimeRange } from './time-range.ts'

interface TimeRangePickerProps {
  readonly range: TimeRange
  /** Older sessions are being loaded. */
  readonly isLoading: boolean
  readonly onChange: (range: TimeRange) => void
}

/** The button that shows the time range, and where another one is chosen. */
export function TimeRangePicker({ range, isLoading, onChange }: TimeRangePickerProps) {
  const button = useRef<HTMLButtonElement>(null)
  const [isOpen, setIsOpen] = useState(false)
  return (
    <>
      <Button
        ref={button}
        className="range-button"
        icon="calendar"
        title="选择统计时间范围"
        aria-haspopup="dialog"
        aria-expanded={isOpen}
        onClick={() => setIsOpen(!isOpen)}
      >
        <span className="cut num">{rangeLabel(range)}</span>
        <Icon name="chevron-down" size={12} />
      </Button>
      {isOpen ? (
        <Popover title="时间范围" className="range-picker" anchorRef={button} onClose={() => setIsOpen(false)}>
          <div className="range-picker__quick">
            {PRESETS.map(({ key, label, hint }) => (
              <button
                key={key}
                type="button"
                className="chip"
                aria-pressed={key === range}
                title={hint}
                onClick={() => {
                  setIsOpen(false)
                  onChange(key)
                }}
              >
                {label}
              </button>
            ))}
          </div>
          <CustomRangeForm
            range={range}
            isLoading={isLoading}
            onClose={() => setIsOpen(false)}
            onApply={(chosen) => {
              setIsOpen(false)
              onChange(chosen)
            }}
          />
        </Popover>
      ) : null}
    </>
  )
}

interface CustomRangeFormProps {
  readonly range: TimeRange
  readonly isLoading: boolean
  readonly onClose: () => void
  readonly onApply: (range: CustomRange) => void
}

function CustomRangeForm({ range, isLoading, onClose, onApply }: CustomRangeFormProps) {
  const [draft, setDraft] = useState(() => draftOf(range, Date.now()))
  const [fault, setFault] = useState('')
  const { start, isFollowing, field } = draft
  const end = isFollowing ? momentOf(Date.now()) : draft.end
  const change = (part: Partial<RangeDraft>) => {
    setFault('')
    setDraft((now) => ({ ...now, ...part }))
  }

  return (
    <form
      className="range-picker__custom"
      noValidate
      onSubmit={(event) => {
        event.preventDefault()
        const chosen = finishDraft(draft, Date.now())
        if (typeof chosen === 'string') setFault(chosen)
        else onApply(chosen)
      }}
    >
      <div className="range-picker__form">
        <p className="hint">支持日期与时间</p>
        <MomentFields
          label="开始时间"
          moment={start}
          isBad={Boolean(fault)}
          isOn={field === 'start'}
          onFocus={() => setDraft((now) => focusEnd(now, 'start'))}
          onChange={(moment) => change({ start: moment, month: monthIn(moment, draft) })}
        />
        <MomentFields
          label="结束时间"
          moment={end}
          isBad={Boolean(fault) && !isFollowing}
          isOn={field === 'end'}
          isDisabled={isFollowing}
          onFocus={() => setDraft((now) => focusEnd(now, 'end'))}
          onChange={(moment) => change({ end: moment, month: monthIn(moment, draft) })}
        />
        <label className="range-picker__follow">
          <input
            type="checkbox"
            className="check"
            checked={isFollowing}
            onChange={(event) => change({ isFollowing: event.target.checked, end: momentOf(Date.now()) })}
          />
          结束时间跟随当前时刻
        </label>
        {fault ? (
          <p className="hint hint--bad" role="alert">
            {fault}
          </p>
        ) : null}
        <div className="range-picker__foot">
          <Button size="l" onClick={onClose}>
            取消
          </Button>
          <Button size="l" look="primary" type="submit" disabled={isLoading}>
            {isLoading ? '加载中…' : '确定'}
          </Button>
        </div>
      </div>
      <RangeMonth draft={{ ...draft, end }} onChange={change} />
    </form>
  )
}

/** The calendar follows what is written, once that is a day. */
function monthIn(moment: Moment, { month }: RangeDraft) {
  const day = dayOf(moment)
  return day ? monthOf(day) : month
}

function focusEnd(draft: RangeDraft, field: 'start' | 'end'): RangeDraft {
  return draft.field === field ? draft : { ...draft, field, month: monthIn(draft[field], draft) }
}

interface MomentFieldsProps {
  readonly label: string
  readonly moment: Moment
  readonly isBad: boolean
  /** The calendar sets this one. */
  readonly isOn: boolean
  readonly isDisabled?: boolean
  readonly onFocus: () => void
  readonly onChange: (moment: Moment) => void
}

function MomentFields({ label, moment, isBad, isOn, isDisabled, onFocus, onChange }: MomentFieldsProps) {
  const className = classNames('field field--l num', isBad && 'is-bad')
  return (
    <fieldset className={classNames('range-field', isOn && 'is-on')} disabled={isDisabled} onFocus={onFocus}>
      <legend className="label">{label}</legend>
      <input
        className={className}
        aria-label={`${label}：日期`}
        placeholder="2026-01-31"
        value={moment.date}
        onChange={(event) => onChange({ ...moment, date: event.target.value })}
      />
      <input
        className={className}
        aria-label={`${label}：时间`}
        placeholder="00:00"
        value={moment.time}
        onChange={(event) => onChange({ ...moment, time: event.target.value })}
      />
    </fieldset>
  )
}

interface RangeMonthProps {
  readonly draft: RangeDraft
  readonly onChange: (part: Partial<RangeDraft>) => void
}

function RangeMonth({ draft, onChange }: RangeMonthProps) {
  const today = useLocalDayKey()
  const { month } = draft
  const [start, end] = [dayOf(draft.start), dayOf(draft.end)]
  const isSpan = start !== '' && end > start
  const ofMonth = `${month.year}-${twoDigits(month.month + 1)}`
  return (
    <div className="month month--range">
      <header className="month__head">
        <IconButton
          size="s"
          icon="chevron-left"
          label="上个月"
          onClick={() => onChange({ month: moveMonth(month, -1) })}
        />
        <strong className="num grow">
          {month.year}年{month.month + 1}月
        </strong>
        <IconButton
          size="s"
          icon="chevron-right"
          label="下个月"
          onClick={() => onChange({ month: moveMonth(month, 1) })}
        />
      </header>
      <DayGrid look="month">
        {sixWeeks(month).map((day) => {
          const isEdge = day === start || (day === end && isSpan)
          return (
            <button
              key={day}
              type="button"
              aria-label={day}
              aria-pressed={isEdge}
              className={classNames(
                'day',
                !day.startsWith(ofMonth) && 'is-outside',
                day === today && 'is-today',
                isEdge && 'is-edge',
                isSpan && day === start && 'is-edge--start',
                isSpan && day === end && 'is-edge--end',
                isSpan && day > start && day < end && 'is-between',
              )}
              onClick={() => onChange(pickDay(draft, day))}
            >
              {Number(day.slice(8))}
            </button>
          )
        })}
      </DayGrid>
    </div>
  )
}
