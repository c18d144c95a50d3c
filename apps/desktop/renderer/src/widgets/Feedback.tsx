import { type ReactNode, useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { IconButton } from './Button.tsx'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'
import { dropToast, listToasts, onToasts, type ToastTone } from './toasts.ts'

/** Something is loading. `label` says what, and is shown unless `quiet`. */
export function Spinner({ label, quiet }: { readonly label: string; readonly quiet?: boolean }) {
  return (
    <output className="line dim">
      <Icon name="spinner" spin />
      <span className={quiet ? 'sr' : undefined}>{label}</span>
    </output>
  )
}

interface NoticeProps {
  /** `idle`: good news that stays. */
  readonly tone?: 'info' | 'idle' | 'busy' | 'wait' | 'fail'
  readonly icon?: IconName
  readonly children: ReactNode
  /** A small button behind the text. */
  readonly action?: ReactNode
}

const NOTICE_ICONS = { info: 'info', idle: 'check-circle', busy: 'spinner', wait: 'spinner', fail: 'alert' } as const

/** A line of news inside a page. */
export function Notice({ tone = 'info', icon = NOTICE_ICONS[tone], children, action }: NoticeProps) {
  return (
    <div
      className={classNames('notice', tone !== 'info' && `notice--${tone}`)}
      role={tone === 'fail' ? 'alert' : 'status'}
    >
      <Icon name={icon} spin={icon === 'spinner'} />
      <span>{children}</span>
      {action}
    </div>
  )
}

interface EmptyProps {
  readonly icon?: IconName
  readonly title: string
  /** What to do next. */
  readonly children?: ReactNode
}

/** What an empty list or view shows. */
export function Empty({ icon, title, children }: EmptyProps) {
  return (
    <div className="empty">
      {icon ? <Icon name={icon} size={24} /> : null}
      {children ? <strong>{title}</strong> : <p>{title}</p>}
      {children}
    </div>
  )
}

const TOAST_ICONS: Record<ToastTone, IconName> = { good: 'check-circle', warn: 'alert', bad: 'x-circle' }

/** Draws what `showToast` says. Each window has one, above everything else. */
export function Toasts() {
  const toasts = useSyncExternalStore(onToasts, listToasts)
  if (toasts.length === 0) return null
  return createPortal(
    <div className="toasts">
      {toasts.map(({ id, tone, text }) => (
        <div
          key={id}
          className={classNames('toast', tone !== 'good' && `toast--${tone}`)}
          role={tone === 'bad' ? 'alert' : 'status'}
        >
          <Icon name={TOAST_ICONS[tone]} />
          <span>{text}</span>
          <IconButton size="s" icon="close" label="关闭" onClick={() => dropToast(id)} />
        </div>
      ))}
    </div>,
    document.body,
  )
}
