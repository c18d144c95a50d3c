import { twoDigits } from '@kelvaron/shared'

import { Icon } from '../widgets/Icon.tsx'
import { Select } from '../widgets/SelectField.tsx'

const HOUR_OPTIONS = Array.from({ length: 24 }, (_, hour) => twoDigits(hour))
export const EVERY_MINUTE = Array.from({ length: 60 }, (_, minute) => twoDigits(minute))
const MINUTE_OPTIONS = EVERY_MINUTE.filter((_, minute) => minute % 5 === 0)

interface PlanTimePickerProps {
  /** `HH:mm`. */
  readonly value: string
  /** A minute that isn't among them is offered all the same while it is chosen. */
  readonly minutes?: readonly string[]
  readonly onChange: (value: string) => void
}

export function PlanTimePicker({ value, minutes = MINUTE_OPTIONS, onChange }: PlanTimePickerProps) {
  const [hour = '00', minute = '00'] = value.split(':')
  const offered = minutes.includes(minute) ? minutes : [...minutes, minute].sort()
  return (
    <>
      <span className="when__part">
        <Select
          aria-label="时"
          value={hour}
          choices={HOUR_OPTIONS.map((option) => ({ value: option, label: `${option} 时` }))}
          onChange={(chosen) => onChange(`${chosen}:${minute}`)}
        />
      </span>
      <i>:</i>
      <span className="when__part">
        <Select
          aria-label="分"
          value={minute}
          choices={offered.map((option) => ({ value: option, label: `${option} 分` }))}
          onChange={(chosen) => onChange(`${hour}:${chosen}`)}
        />
      </span>
    </>
  )
}

interface DateFieldProps {
  /** `yyyy-MM-dd`. */
  readonly value: string
  readonly onChange: (value: string) => void
}

export function DateField({ value, onChange }: DateFieldProps) {
  return (
    <label className="fieldbox when__date">
      <Icon name="calendar" size={14} />
      <input
        className="num"
        lang="zh-CN"
        type="date"
        aria-label="日期"
        value={value}
        onChange={({ currentTarget }) => onChange(currentTarget.value)}
      />
    </label>
  )
}
