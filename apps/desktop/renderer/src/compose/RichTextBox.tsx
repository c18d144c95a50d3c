import './compose.css'
import type { KeyboardEvent, Ref } from 'react'
import { classNames } from '../widgets/class-names.ts'

interface RichTextBoxProps {
  readonly ref: Ref<HTMLDivElement>
  readonly label: string
  readonly placeholder: string
  readonly className?: string
  readonly onKeyDown?: (event: KeyboardEvent) => void
  readonly onBlur?: () => void
}

/** The element that a `RichArea` takes over. React leaves its content alone. */
export function RichTextBox({ ref, label, placeholder, className, onKeyDown, onBlur }: RichTextBoxProps) {
  return (
    // biome-ignore lint/a11y/useSemanticElements: a text area cannot hold chips
    <div
      ref={ref}
      className={classNames('compose__text scroll', className)}
      contentEditable
      suppressContentEditableWarning
      role="textbox"
      tabIndex={0}
      aria-multiline="true"
      aria-label={label}
      data-placeholder={placeholder}
      spellCheck={false}
      onKeyDown={onKeyDown}
      onBlur={onBlur}
    />
  )
}
