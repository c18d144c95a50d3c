import { useEffect, useId, useRef } from 'react'
import { classNames } from '../widgets/class-names.ts'
import { Select } from '../widgets/SelectField.tsx'

/** No model is called like this. */
const BY_HAND = '（自定义…）'

interface ModelChoiceProps {
  readonly id?: string
  readonly 'aria-label'?: string
  readonly size?: 'm' | 'l'
  /** What the endpoint offers; empty: the name can only be typed. */
  readonly names: readonly string[]
  readonly value: string
  /** What the list shows for a value that isn't in it. */
  readonly unlisted: string
  readonly placeholder: string
  readonly isTyped: boolean
  readonly onTyped: () => void
  readonly onChoose: (name: string) => void
  readonly onText: (text: string) => void
}

/** The name of a model: out of the endpoint's list where there is one, else typed. */
export function ModelChoice(props: ModelChoiceProps) {
  const { names, value, unlisted, placeholder, isTyped, onTyped, onChoose, onText, size = 'l', ...rest } = props
  const field = useRef<HTMLInputElement>(null)
  const wantsFocus = useRef(false)
  const listId = useId()
  useEffect(() => {
    if (isTyped && wantsFocus.current) field.current?.focus()
    wantsFocus.current = false
  }, [isTyped])

  if (names.length > 0 && !isTyped) {
    return (
      <Select
        {...rest}
        mono
        size={size}
        value={names.includes(value) ? value : ''}
        placeholder={unlisted}
        choices={[...names, BY_HAND].map((name) => ({ value: name, label: name }))}
        onChange={(name) => {
          wantsFocus.current = name === BY_HAND
          if (name === BY_HAND) onTyped()
          else onChoose(name)
        }}
      />
    )
  }
  return (
    <>
      <input
        {...rest}
        ref={field}
        className={classNames('field', size === 'l' && 'field--l', value !== '' && 'mono')}
        value={value}
        placeholder={placeholder}
        spellCheck={false}
        list={names.length > 0 ? listId : undefined}
        onChange={(event) => onText(event.target.value)}
      />
      {names.length > 0 ? (
        <datalist id={listId}>
          {names.map((name) => (
            <option key={name} value={name} />
          ))}
        </datalist>
      ) : null}
    </>
  )
}
