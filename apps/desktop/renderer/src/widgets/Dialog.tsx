import { createContext, type ReactNode, useContext, useId, useLayoutEffect, useRef } from 'react'
import { createPortal } from 'react-dom'
import { Button, IconButton } from './Button.tsx'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'
import {
  dropNextEnter,
  focusableIn,
  isFromKeyboard,
  keepFocusInside,
  passFocus,
  useEscape,
  useFocusReturn,
  useWholeDoubleClick,
} from './layers.ts'

/** False where a part of the page waits for its user with all its dialogs. */
export const InSight = createContext(true)

interface DialogProps {
  readonly title: string
  readonly icon?: IconName
  /** A mark behind the title; a quiet one where it is a text. */
  readonly badge?: ReactNode
  readonly onClose: () => void
  /** While true, neither Escape nor a press beside the dialog closes it. */
  readonly locked?: boolean
  /** Shows a cross in the corner. */
  readonly closeButton?: boolean
  /** Buttons beside the title, before the cross. */
  readonly tools?: ReactNode
  /** Pixels; 400 unless given. */
  readonly width?: number
  /** Buttons, the main one last. */
  readonly footer: ReactNode
  readonly className?: string
  readonly children: ReactNode
}

/**
 * Lies over the whole page. A press on the dimmed ground closes it; the focus stays inside and goes back afterwards.
 * The first field gets the focus, else the last button of the footer by which nothing is lost, since Enter may already be
 * on its way; `data-first-focus` picks another control.
 */
export function Dialog(props: DialogProps) {
  const { title, icon, badge, onClose, locked, closeButton, tools, width, footer, className, children } = props
  const dialog = useRef<HTMLDivElement>(null)
  const titleId = useId()
  const close = () => {
    if (!locked) onClose()
  }
  useFocusReturn(true)
  useWholeDoubleClick()
  const isInSight = useContext(InSight)
  useEscape(isInSight, close)

  useLayoutEffect(() => {
    const element = dialog.current
    if (!element || element.contains(document.activeElement)) return
    const first =
      element.querySelector<HTMLElement>('[data-first-focus]') ??
      element.querySelector<HTMLElement>('.dialog__body :is(input, textarea):not(:disabled)') ??
      [...element.querySelectorAll<HTMLElement>('.dialog__foot button:not(:disabled, .btn--danger)')].at(-1) ??
      focusableIn(element)[0] ??
      element
    passFocus(first)
    const { event } = window
    if (first instanceof HTMLButtonElement && event && isFromKeyboard(event)) dropNextEnter(first, event.timeStamp)
    // as Tab does it: what somebody types or pastes takes the place of what stood there last time
    if (first instanceof HTMLInputElement) first.select()
    // A disabled control takes no focus.
    if (!element.contains(document.activeElement)) element.focus({ preventScroll: true })
  }, [])

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: Escape does the same from the keyboard
    <div
      className="dim-layer"
      hidden={!isInSight}
      onMouseDown={(event) => {
        if (event.target !== event.currentTarget) return
        // the keyboard stays in a dialog that doesn't close
        event.preventDefault()
        // the second press of a double click was meant for the button that has opened it
        if (event.detail < 2) close()
      }}
    >
      <div
        ref={dialog}
        className={classNames('dialog', className)}
        role="dialog"
        aria-modal="true"
        aria-labelledby={titleId}
        tabIndex={-1}
        style={width ? { width } : undefined}
        onKeyDown={(event) => keepFocusInside(event, event.currentTarget)}
      >
        <h2 className="dialog__head" id={titleId}>
          {icon ? <Icon name={icon} spin={icon === 'spinner'} /> : null}
          {title}
          {typeof badge === 'string' ? <span className="badge badge--line">{badge}</span> : badge}
        </h2>
        <div className="dialog__body">{children}</div>
        {footer ? <div className="dialog__foot">{footer}</div> : null}
        <div className="dialog__tools">
          {tools}
          {closeButton ? <IconButton icon="close" label="关闭" onClick={close} /> : null}
        </div>
      </div>
    </div>,
    document.body,
  )
}

interface ConfirmDialogProps {
  readonly title: string
  readonly children: ReactNode
  /** The verb of what happens: "删除", "重启". */
  readonly confirm: string
  readonly danger?: boolean
  readonly width?: number
  readonly onConfirm: () => void
  readonly onClose: () => void
}

/** Only before something is lost or restarted. */
export function ConfirmDialog({ title, children, confirm, danger, width, onConfirm, onClose }: ConfirmDialogProps) {
  return (
    <Dialog
      title={title}
      width={width}
      onClose={onClose}
      footer={
        <>
          <Button size="l" onClick={onClose}>
            取消
          </Button>
          <Button size="l" look={danger ? 'danger' : 'primary'} onClick={onConfirm}>
            {confirm}
          </Button>
        </>
      }
    >
      {children}
    </Dialog>
  )
}
