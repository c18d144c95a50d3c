import { type ComponentProps, type ReactNode, useId } from 'react'
import { classNames } from './class-names.ts'

type TextFieldProps = Omit<ComponentProps<'input'>, 'onChange' | 'className'> & {
  readonly label: ReactNode
  /** Quiet words behind the label. */
  readonly note?: ReactNode
  /** Set in the type for paths, commands and addresses. */
  readonly mono?: boolean
  /** Stands in the field's line, to its right. */
  readonly after?: ReactNode
  readonly onText: (text: string) => void
}

/** A labelled line of text in a form. */
export function TextField({ label, note, mono, after, onText, ...rest }: TextFieldProps) {
  const id = useId()
  const field = (
    <input
      id={id}
      {...rest}
      className={classNames('field field--l', mono && 'mono')}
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
    </div>
  )
}

type TextAreaFieldProps = Omit<ComponentProps<'textarea'>, 'id' | 'onChange' | 'className'> & {
  readonly label: ReactNode
  readonly onText: (text: string) => void
}

/** A labelled text of several lines. */
export function TextAreaField({ label, onText, ...rest }: TextAreaFieldProps) {
  const id = useId()
  return (
    <div>
      <label className="label" htmlFor={id}>
        {label}
      </label>
      <textarea id={id} {...rest} className="field" onChange={(event) => onText(event.target.value)} />
    </div>
  )
}
