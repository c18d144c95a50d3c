import type { ComponentProps } from 'react'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'
import { useFocusReturn } from './layers.ts'

interface ButtonProps extends ComponentProps<'button'> {
  /** One primary per view or dialog; quiet in bars and rows; danger only where something is lost. */
  readonly look?: 'default' | 'primary' | 'quiet' | 'danger' | 'quiet-danger'
  /** s in bars and rows, l in forms and dialogs. */
  readonly size?: 's' | 'm' | 'l'
  readonly icon?: IconName
  readonly iconSize?: 12 | 14 | 16
  /** Working: shows the spinner in place of the icon and takes no press. Whoever had the focus gets it back afterwards. */
  readonly busy?: boolean
  /** Switched on. */
  readonly on?: boolean
  /** In a narrow window only the icon stays; `title` then has to say what the button does. */
  readonly fold?: boolean
}

const LOOKS = {
  default: '',
  primary: 'btn--primary',
  quiet: 'btn--quiet',
  danger: 'btn--danger',
  'quiet-danger': 'btn--quiet btn--danger',
}

export function Button(props: ButtonProps) {
  const { look = 'default', size = 'm', icon, iconSize, busy, on, fold, className, disabled, children, ...rest } = props
  const shownIcon = busy ? 'spinner' : icon
  useFocusReturn(Boolean(busy))
  return (
    <button
      type="button"
      {...rest}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      className={classNames(
        'btn',
        LOOKS[look],
        size !== 'm' && `btn--${size}`,
        fold && 'btn--fold',
        on && 'is-on',
        className,
      )}
    >
      {shownIcon ? <Icon name={shownIcon} size={iconSize ?? (size === 's' ? 14 : 16)} spin={busy} /> : null}
      {fold ? <span>{children}</span> : children}
    </button>
  )
}

interface IconButtonProps extends Omit<ButtonProps, 'look' | 'fold' | 'children'> {
  readonly icon: IconName
  /** What the button does: its name, and its tooltip unless `title` says more. */
  readonly label: string
}

export function IconButton({ label, title = label, className, ...rest }: IconButtonProps) {
  return <Button aria-label={label} title={title} className={classNames('btn--icon', className)} {...rest} />
}
