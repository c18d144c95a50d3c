import { type ReactNode, useEffect, useLayoutEffect, useRef } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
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

/** The head of a page that takes the place of its view's list until it is left; Escape leaves it like the way back. */
export function EditorHead({ title, icon, backTitle, onBack, marks, children }: EditorHeadProps) {
  const head = useRef<HTMLElement>(null)
  const goBack = useStableCallback(onBack)
  useWholeDoubleClick()
  useEffect(() => {
    // what had the keyboard is out of sight, and no field of this page has taken it
    const { activeElement, body } = document
    if (activeElement === body || !activeElement?.checkVisibility()) head.current?.focus({ preventScroll: true })
  }, [])
  // before the first drawing: an Escape may come as soon as there is something to see
  useLayoutEffect(() => {
    // whatever lies over the page, or has the keyboard and a use for the key, has taken it by now
    const onKeyDown = (event: KeyboardEvent) => {
      const isShown = (head.current?.getClientRects().length ?? 0) > 0
      if (event.key !== 'Escape' || event.defaultPrevented || event.isComposing || !isShown) return
      event.preventDefault()
      goBack()
    }
    window.addEventListener('keydown', onKeyDown)
    return () => window.removeEventListener('keydown', onKeyDown)
  }, [goBack])
  return (
    <header ref={head} className="editor__head" tabIndex={-1}>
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
