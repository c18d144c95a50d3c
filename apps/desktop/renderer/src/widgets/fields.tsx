import { type ComponentProps, type ReactNode, useId } from 'react'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './icon.tsx'

interface SwitchProps {
  readonly label: string
  readonly on: boolean
  readonly onChange: (on: boolean) => void
  readonly disabled?: boolean
  readonly title?: string
}

export function Switch({ label, on, onChange, disabled, title }: SwitchProps) {
  return (
    <button
      type="button"
      className="switch"
      role="switch"
      aria-checked={on}
      aria-label={label}
      title={title}
      disabled={disabled}
      onClick={() => onChange(!on)}
    />
  )
}

interface FieldFrame {
  readonly label: ReactNode
  /** Quiet words behind the label. */
  readonly note?: ReactNode
  /** What is wrong with the text; marks the field. */
  readonly error?: string
  /** Set in the type for paths, commands and addresses. */
  readonly mono?: boolean
  /** Stands in the field's line, to its right. */
  readonly after?: ReactNode
}

type TextFieldProps = FieldFrame & Omit<ComponentProps<'input'>, 'onChange'> & { onText: (text: string) => void }

/** A labelled line of text in a form. */
export function TextField({ label, note, error, mono, after, onText, className, ...rest }: TextFieldProps) {
  const id = useId()
  const field = (
    <input
      id={id}
      {...rest}
      aria-invalid={error ? true : undefined}
      aria-describedby={error ? `${id}-error` : undefined}
      className={classNames('field field--l', mono && 'mono', error && 'is-bad', className)}
      onChange={(event) => onText(event.target.value)}
    />
  )
  return (
    <div>
      <label className="label" htmlFor={id}>
        {label} {note ? <small>{note}</small> : null}
      </label>
      {after ? (
        <div className="line">
          {field}
          {after}
        </div>
      ) : (
        field
      )}
      {error ? (
        <p className="hint hint--bad" id={`${id}-error`}>
          {error}
        </p>
      ) : null}
    </div>
  )
}

type SearchFieldProps = Omit<ComponentProps<'input'>, 'onChange'> & {
  readonly label: string
  readonly icon?: IconName
  readonly onText: (text: string) => void
}

/** A field without a label above it, as in bars. */
export function SearchField({ label, icon = 'search', onText, className, ...rest }: SearchFieldProps) {
  return (
    <label className={classNames('fieldbox', className)}>
      <Icon name={icon} size={14} />
      <input aria-label={label} placeholder={label} {...rest} onChange={(event) => onText(event.target.value)} />
    </label>
  )
}
