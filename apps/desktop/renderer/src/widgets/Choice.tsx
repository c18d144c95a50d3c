import { type KeyboardEvent, type ReactNode, useId } from 'react'
import { Icon, type IconName } from './Icon.tsx'

export interface Choice<Value extends string> {
  readonly value: Value
  readonly label: ReactNode
  readonly icon?: IconName
}

interface ChoiceProps<Value extends string> {
  /** What is chosen here, for those who cannot see it. */
  readonly label: string
  readonly value: Value
  readonly choices: readonly Choice<Value>[]
  readonly onChange: (value: Value) => void
}

/** Two to five equal values, side by side. */
export function Segment<Value extends string>({ label, value, choices, onChange }: ChoiceProps<Value>) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset cannot be laid out as one line of buttons
    <div className="seg" role="group" aria-label={label}>
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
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

interface ChoiceCardsProps<Value extends string> extends ChoiceProps<Value> {
  readonly choices: readonly (Choice<Value> & { readonly about: string })[]
}

/** Two to four values that need a line of explanation. */
export function ChoiceCards<Value extends string>({ label, value, choices, onChange }: ChoiceCardsProps<Value>) {
  const name = useId()
  return (
    <div className="choices" role="radiogroup" aria-label={label}>
      {choices.map((choice) => (
        <label key={choice.value} className="choice">
          <input type="radio" name={name} checked={choice.value === value} onChange={() => onChange(choice.value)} />
          <span>
            <span className="choice__name">
              {choice.icon ? <Icon name={choice.icon} size={14} /> : null}
              {choice.label}
            </span>
            <small>{choice.about}</small>
          </span>
        </label>
      ))}
    </div>
  )
}

type TabsProps<Value extends string> = ChoiceProps<Value> & {
  /** `line` for the parts of a form, `segment` for the parts of a view in the title bar. */
  readonly look?: 'line' | 'segment'
}

/** Where the arrow keys, Home and End lead from the tab at place `at`; nothing for any other key. */
export function tabAfterKey<Tab>(key: string, tabs: readonly Tab[], at: number): Tab | undefined {
  const places: Record<string, number> = { ArrowRight: at + 1, ArrowLeft: at - 1, Home: 0, End: tabs.length - 1 }
  const place = places[key]
  return place === undefined ? undefined : tabs[(place + tabs.length) % tabs.length]
}

/** Parts of a form or view, one shown at a time. The arrow keys go from tab to tab. */
export function Tabs<Value extends string>(props: TabsProps<Value>) {
  const { label, value, choices, onChange, look = 'line' } = props

  function move(event: KeyboardEvent<HTMLDivElement>) {
    const at = choices.findIndex((choice) => choice.value === value)
    const next = tabAfterKey(event.key, choices, at)
    if (!next) return
    event.preventDefault()
    const tabs = event.currentTarget.querySelectorAll<HTMLElement>('[role="tab"]')
    tabs[choices.indexOf(next)]?.focus()
    onChange(next.value)
  }

  return (
    <div className={look === 'line' ? 'tabs' : 'seg'} role="tablist" aria-label={label} onKeyDown={move}>
      {choices.map((choice) => (
        <button
          key={choice.value}
          type="button"
          role="tab"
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
