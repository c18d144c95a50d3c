import { type ReactNode, useId, useRef, useState } from 'react'
import { classNames } from './class-names.ts'
import { FloatingMenu } from './FloatingMenu.tsx'
import { Icon } from './Icon.tsx'
import { useOutsidePress } from './layers.ts'

export interface SelectChoice<Value extends string> {
  readonly value: Value
  readonly label: string
  /** A second, quiet line. */
  readonly note?: string
}

interface SelectProps<Value extends string> {
  readonly value: Value | ''
  readonly choices: readonly SelectChoice<Value>[]
  /** Shown while nothing is chosen. */
  readonly placeholder?: string
  /** Set in the type for paths, commands and addresses. */
  readonly mono?: boolean
  readonly size?: 'm' | 'l'
  readonly id?: string
  /** Its name where no label belongs to it. */
  readonly 'aria-label'?: string
  readonly onChange: (value: Value) => void
}

/** Takes one of several values. */
export function Select<Value extends string>(props: SelectProps<Value>) {
  const { value, choices, placeholder, mono, size = 'l', onChange, ...rest } = props
  const field = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  useOutsidePress(open, [field], close)
  const chosen = choices.find((choice) => choice.value === value)
  return (
    <>
      <button
        {...rest}
        ref={field}
        type="button"
        className={classNames('btn select select--wide', size === 'l' && 'btn--l')}
        aria-haspopup="listbox"
        aria-expanded={open}
        onClick={() => setOpen(!open)}
        onKeyDown={(event) => {
          if (event.key === 'Tab') close()
        }}
      >
        <span className={classNames('cut', !chosen && 'dim', mono && chosen && 'mono')}>
          {chosen?.label ?? placeholder}
        </span>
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
    </>
  )
}

type SelectFieldProps<Value extends string> = Omit<SelectProps<Value>, 'id' | 'aria-label'> & {
  readonly label: ReactNode
}

/** A labelled field of a form that takes one of several values. */
export function SelectField<Value extends string>({ label, ...rest }: SelectFieldProps<Value>) {
  const id = useId()
  return (
    <div>
      <label className="label" htmlFor={id}>
        {label}
      </label>
      <Select id={id} {...rest} />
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
