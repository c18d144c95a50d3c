import {
  type CSSProperties,
  createContext,
  type ReactNode,
  type RefObject,
  useContext,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal, flushSync } from 'react-dom'
import { IconButton } from './Button.tsx'
import { classNames } from './class-names.ts'
import { Icon, type IconName } from './Icon.tsx'
import {
  focusableIn,
  isFromKeyboard,
  moveFocus,
  passFocus,
  useEscape,
  useFocusReturn,
  useOutsidePress,
  useWholeDoubleClick,
} from './layers.ts'
import { useFloatingPlace } from './use-floating-place.ts'

const CloseMenu = createContext<() => void>(() => {})

interface MenuProps {
  readonly anchorRef: RefObject<Element | null>
  readonly onClose: () => void
  readonly label: string
  readonly side?: 'below' | 'right'
  /** Places the menu where neither below nor right will do. */
  readonly placeAt?: (anchor: DOMRect) => CSSProperties
  readonly className?: string
  readonly children: ReactNode
}

/** A menu of actions. Closes by itself: on a choice, on Escape and on a press elsewhere. Draw it only while it is open. */
export function Menu({ anchorRef, onClose, label, side, placeAt, className, children }: MenuProps) {
  const menu = useRef<HTMLDivElement>(null)
  const place = useFloatingPlace(menu, anchorRef, { side, placeAt })
  useFocusReturn(true)
  useWholeDoubleClick()
  useEscape(true, onClose)
  useOutsidePress(true, [menu, anchorRef], onClose)

  useLayoutEffect(() => {
    const element = menu.current
    if (!element) return
    // What is chosen now, else the first action: a button in the menu's head comes after both.
    const start =
      element.querySelector<HTMLElement>('[aria-checked="true"]:enabled') ??
      element.querySelector<HTMLElement>('[role^="menuitem"]:enabled') ??
      focusableIn(element)[0]
    // Behind a click of the mouse nobody expects an Enter to choose something. The arrow keys lead to the items.
    passFocus((isFromKeyboard(window.event) && start) || element)
  }, [])

  return createPortal(
    <div
      ref={menu}
      data-sf-menu=""
      className={classNames('menu menu--floating', className)}
      role="menu"
      aria-label={label}
      tabIndex={-1}
      style={place}
      onKeyDown={(event) => {
        if (event.key === 'Tab') {
          event.preventDefault()
          onClose()
        } else moveFocus(event, event.currentTarget)
        event.stopPropagation()
      }}
    >
      <CloseMenu value={onClose}>{children}</CloseMenu>
    </div>,
    document.body,
  )
}

interface MenuItemProps {
  readonly icon?: IconName
  readonly danger?: boolean
  readonly disabled?: boolean
  /** Given: the item is one of several, and a tick marks the chosen one. */
  readonly checked?: boolean
  /** A second, quiet line. */
  readonly note?: ReactNode
  readonly title?: string
  /** The menu stays open, for several changes at once. */
  readonly stay?: boolean
  readonly onSelect?: () => void
  readonly children: ReactNode
}

export function MenuItem({ icon, danger, disabled, checked, note, title, stay, onSelect, children }: MenuItemProps) {
  const close = useContext(CloseMenu)
  const choice = checked !== undefined
  return (
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the role that goes with it is chosen in the same breath
    <button
      type="button"
      role={choice ? 'menuitemradio' : 'menuitem'}
      aria-checked={choice ? checked : undefined}
      className={classNames('menu__item', danger && 'menu__item--danger')}
      disabled={disabled}
      title={title}
      onClick={() => {
        // The focus is back at the menu's button before anything else opens, which then gives it back there too.
        if (!stay) flushSync(close)
        onSelect?.()
      }}
    >
      {icon ? <Icon name={icon} /> : null}
      <span className="grow">
        {children}
        {note ? <small>{note}</small> : null}
      </span>
      {checked ? <Icon name="check" size={14} /> : null}
    </button>
  )
}

/** A button and its menu: spread `button` on the one, and draw the other with `menu` while it is `open`. */
export function useMenu() {
  const [open, setOpen] = useState(false)
  const anchorRef = useRef<HTMLButtonElement>(null)
  return {
    open,
    button: {
      ref: anchorRef,
      'aria-haspopup': 'menu',
      'aria-expanded': open,
      onClick: () => setOpen(!open),
    } as const,
    menu: { anchorRef, onClose: () => setOpen(false) },
  }
}

interface MenuButtonProps {
  readonly icon: IconName
  readonly label: string
  /** The button's tooltip, where it says more than the label. */
  readonly title?: string
  /** `MenuItem`s, and `hr` between groups. */
  readonly children: ReactNode
}

/** A small icon button with its menu. */
export function MenuButton({ icon, label, title, children }: MenuButtonProps) {
  const { open, button, menu } = useMenu()
  return (
    <>
      <IconButton size="s" icon={icon} label={label} title={title} {...button} />
      {open ? (
        <Menu label={label} {...menu}>
          {children}
        </Menu>
      ) : null}
    </>
  )
}
