import { type ComponentProps, type ReactNode, useId, useRef, useState } from 'react'
import { classNames } from './class-names.ts'
import { FloatingMenu } from './FloatingMenu.tsx'
import { Icon } from './Icon.tsx'
import { useOutsidePress } from './layers.ts'

interface SelectChoice<Value extends string> {
  readonly value: Value
  readonly label: string
  /** A second, quiet line. */
  readonly note?: string
}

interface SelectBoxProps extends Omit<ComponentProps<'button'>, 'children'> {
  readonly size?: 'm' | 'l'
  /** What is chosen. */
  readonly shown: ReactNode
  /** The list, of `SelectItem`s; each hands its change to `choose`, which closes the list. */
  readonly children: (choose: (change: () => void) => void) => ReactNode
}

/** A field that shows one choice, with the list of all under it. */
export function SelectBox({ size = 'l', shown, children, ...rest }: SelectBoxProps) {
  const field = useRef<HTMLButtonElement>(null)
  const [open, setOpen] = useState(false)
  const close = () => setOpen(false)
  useOutsidePress(open, [field], close)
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
        {shown}
        <Icon name="chevron-down" size={14} />
      </button>
      <FloatingMenu anchorRef={field} open={open} onRequestClose={close}>
        {children((change) => {
          close()
          change()
          field.current?.focus()
        })}
      </FloatingMenu>
    </>
  )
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
  const { value, choices, placeholder, mono, onChange, ...rest } = props
  const chosen = choices.find((choice) => choice.value === value)
  return (
    <SelectBox
      {...rest}
      shown={
        <span className={classNames('cut', !chosen && 'dim', mono && chosen && 'mono')}>
          {chosen?.label ?? placeholder}
        </span>
      }
    >
      {(choose) =>
        choices.map((choice) => (
          <SelectItem
            key={choice.value}
            chosen={choice.value === value}
            note={choice.note}
            onChoose={() => choose(() => onChange(choice.value))}
          >
            {choice.label}
          </SelectItem>
        ))
      }
    </SelectBox>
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
