import type { ReactNode } from 'react'
import { Button } from './Button.tsx'
import { Icon, type IconName } from './Icon.tsx'
import { useWholeDoubleClick } from './layers.ts'

interface EditorHeadProps {
  readonly title: string
  readonly icon?: IconName
  /** Where the way back leads, and what is lost on it. */
  readonly backTitle?: string
  readonly onBack: () => void
  /** Beside the title. */
  readonly marks?: ReactNode
  /** The buttons, the main one last. */
  readonly children?: ReactNode
}

/** The head of a page that takes the place of its view's list until it is left. */
export function EditorHead({ title, icon, backTitle, onBack, marks, children }: EditorHeadProps) {
  useWholeDoubleClick()
  return (
    <header className="editor__head">
      <Button look="quiet" icon="chevron-left" title={backTitle} onClick={onBack}>
        返回
      </Button>
      {icon ? <Icon name={icon} /> : null}
      <h2 className="num cut">{title}</h2>
      {marks}
      <span className="grow" />
      {children}
    </header>
  )
}
