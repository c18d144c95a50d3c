import type { KeyboardEvent, ReactNode } from 'react'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './icon.tsx'

export interface Choice<Value extends string> {
  readonly value: Value
  readonly label: ReactNode
  readonly icon?: IconName
  readonly title?: string
  readonly disabled?: boolean
}

interface ChoiceProps<Value extends string> {
  /** What is chosen here, for those who cannot see it. */
  readonly label: string
  readonly value: Value
  readonly choices: readonly Choice<Value>[]
  readonly onChange: (value: Value) => void
  readonly small?: boolean
  readonly className?: string
}

/** Two to five equal values, side by side. */
export function Segment<Value extends string>(props: ChoiceProps<Value>) {
  const { label, value, choices, onChange, small, className } = props
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as one line of buttons
    <div className={classNames('seg', small && 'seg--s', className)} role="group" aria-label={label}>
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
          title={choice.title}
          disabled={choice.disabled}
          aria-pressed={choice.value === value}
          onClick={() => onChange(choice.value)}
        >
          {choice.icon ? <Icon name={choice.icon} size={14} /> : null}
          {choice.label}
        </button>
      ))}
    </div>
  )
}

type TabsProps<Value extends string> = ChoiceProps<Value> & {
  /** `line` for the parts of a form, `segment` for the parts of a view in the title bar. */
  readonly look?: 'line' | 'segment'
}

/** Parts of a form or view, one shown at a time. The arrow keys go from tab to tab. */
export function Tabs<Value extends string>(props: TabsProps<Value>) {
  const { label, value, choices, onChange, small, className, look = 'line' } = props

  function move(event: KeyboardEvent<HTMLDivElement>) {
    const open = choices.filter((choice) => !choice.disabled)
    const at = open.findIndex((choice) => choice.value === value)
    const steps: Record<string, number> = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: open.length - 1 }
    const step = steps[event.key]
    const next = step === undefined ? undefined : open[(step + open.length) % open.length]
    if (!next) return
    event.preventDefault()
    const tabs = event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')
    tabs[choices.indexOf(next)]?.focus()
    onChange(next.value)
  }

  return (
    <div
      className={classNames(look === 'line' ? 'tabs' : 'seg', small && 'seg--s', className)}
      role="tablist"
      aria-label={label}
      onKeyDown={move}
    >
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
          role="tab"
          title={choice.title}
          disabled={choice.disabled}
          aria-selected={choice.value === value}
          tabIndex={choice.value === value ? 0 : -1}
          onClick={() => onChange(choice.value)}
        >
          {choice.icon ? <Icon name={choice.icon} size={14} /> : null}
          {choice.label}
        </button>
      ))}
    </div>
  )
}
