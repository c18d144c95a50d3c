import { type ReactNode, useId, useRef, useState } from 'react'
import { FloatingMenu } from './FloatingMenu.tsx'
import { Icon } from './Icon.tsx'
import { useOutsidePress } from './layers.ts'

export interface SelectChoice<Value extends string> {
  readonly value: Value
  readonly label: string
  /** A second, quiet line. */
  readonly note?: string
}

interface SelectFieldProps<Value extends string> {
  readonly label: ReactNode
  readonly value: Value | ''
  readonly choices: readonly SelectChoice<Value>[]
  /** Shown while nothing is chosen. */
  readonly placeholder?: string
  readonly onChange: (value: Value) => void
}

/** A labelled field of a form that takes one of several values. */
export function SelectField<Value extends string>(props: SelectFieldProps<Value>) {
  const { label, value, choices, placeholder, onChange } = props
  const id = useId()
  const field = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  useOutsidePress(open, [field], close)
  return (
    <div>
      <label className="label" htmlFor={id}>
        {label}
      </label>
      <button
        ref={field}
        id={id}
        type="button"
        className="btn btn--l select select--wide"
        aria-haspopup="listbox"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        onKeyDown={(event) => {
          if (event.key === 'Tab') close()
        }}
      >
        <span className="cut">{choices.find((choice) => choice.value === value)?.label ?? placeholder}</span>
        <Icon name="chevron-down" size={14} />
      </button>
      <FloatingMenu anchorRef={field} open={open} onRequestClose={close}>
        {choices.map((choice) => (
          <SelectItem
            key={choice.value}
            chosen={choice.value === value}
            note={choice.note}
            onChoose={() => {
              close()
              onChange(choice.value)
              field.current?.focus()
            }}
          >
            {choice.label}
          </SelectItem>
        ))}
      </FloatingMenu>
    </div>
  )
}

interface SelectItemProps {
  readonly chosen: boolean
  readonly note?: string
  readonly onChoose: () => void
  readonly children: ReactNode
}

/** One line of the list under a field. */
export function SelectItem({ chosen, note, onChoose, children }: SelectItemProps) {
  return (
    <button type="button" role="option" aria-selected={chosen} className="menu__item" onClick={onChoose}>
      <span className="grow">
        {children}
        {note ? <small>{note}</small> : null}
      </span>
      {chosen ? <Icon name="check" size={14} /> : null}
    </button>
  )
}
