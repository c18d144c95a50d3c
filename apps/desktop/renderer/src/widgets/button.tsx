import type { ComponentProps } from 'react'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './icon.tsx'
import { useFocusReturn } from './layers.ts'

interface ButtonLook {
  /** One primary per view or dialog; quiet in bars and rows; danger only where something is lost. */
  readonly look?: 'default' | 'primary' | 'quiet' | 'danger' | 'quiet-danger'
  /** s in bars and rows, l in forms and dialogs. */
  readonly size?: 's' | 'm' | 'l'
  readonly icon?: IconName
  /** Working: shows the spinner in place of the icon and takes no press. Whoever had the focus gets it back afterwards. */
  readonly busy?: boolean
  /** Switched on. */
  readonly on?: boolean
}

type ButtonProps = ButtonLook &
  ComponentProps<'button'> & {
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
  const { look = 'default', size = 'm', icon, busy, on, fold, className, disabled, children, ...rest } = props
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
      {busy ? <Icon name="spinner" size={size === 's' ? 14 : 16} spin /> : null}
      {icon && !busy ? <Icon name={icon} size={size === 's' ? 14 : 16} /> : null}
      {fold ? <span>{children}</span> : children}
    </button>
  )
}

type IconButtonProps = Omit<ButtonLook, 'look'> &
  Omit<ComponentProps<'button'>, 'children'> & {
    readonly icon: IconName
    /** What the button does: its name, and its tooltip unless `title` says more. */
    readonly label: string
    readonly danger?: boolean
    readonly iconSize?: 12 | 14 | 16 | 20 | 24
  }

export function IconButton(props: IconButtonProps) {
  const { icon, label, title, size = 'm', busy, on, danger, iconSize, className, disabled, ...rest } = props
  useFocusReturn(Boolean(busy))
  return (
    <button
      type="button"
      {...rest}
      disabled={disabled || busy}
      aria-busy={busy || undefined}
      aria-label={label}
      title={title ?? label}
      className={classNames(
        'btn btn--icon',
        size !== 'm' && `btn--${size}`,
        danger && 'btn--danger',
        on && 'is-on',
        className,
      )}
    >
      <Icon name={busy ? 'spinner' : icon} size={iconSize ?? (size === 's' ? 14 : 16)} spin={busy} />
    </button>
  )
}
