/*
 * Draws icons by reference: the sprite's markup is put into the page once, and each icon is a
 * small `svg` whose `use` points at a drawing by id. `installIcons` has to run in a document for
 * its icons to show, since `Icon` itself carries no shapes. The name is the only link between the
 * two.
 */
import sprite from '../assets/icons.svg?raw'
import { classNames } from './class-names.ts'

/**
 * Each name must match an id in the sprite, as `plus` does `i-plus`. The compiler can't check that
 * against raw text, and a missing drawing leaves an empty space without an error.
 */
export type IconName =
  | 'terminal'
  | 'schedule'
  | 'deploy'
  | 'stats'
  | 'model'
  | 'settings'
  | 'more'
  | 'minimize'
  | 'maximize'
  | 'restore'
  | 'close'
  | 'panel-tasks'
  | 'plus'
  | 'check'
  | 'chevron-down'
  | 'chevron-up'
  | 'chevron-left'
  | 'chevron-right'
  | 'arrow-up'
  | 'external'
  | 'expand-all'
  | 'collapse-all'
  | 'drag'
  | 'sessions'
  | 'grid-2'
  | 'grid-4'
  | 'grid-6'
  | 'grid-8'
  | 'close-all'
  | 'shell'
  | 'server'
  | 'agent'
  | 'shield-check'
  | 'ban'
  | 'report'
  | 'folder'
  | 'folder-plus'
  | 'home'
  | 'pencil'
  | 'phone'
  | 'desktop'
  | 'refresh'
  | 'power'
  | 'hourglass'
  | 'tasks'
  | 'calendar'
  | 'calendar-plus'
  | 'clock'
  | 'trash'
  | 'filter'
  | 'search'
  | 'pause'
  | 'play'
  | 'skip'
  | 'stop'
  | 'send'
  | 'bolt'
  | 'file-up'
  | 'reply'
  | 'keyboard'
  | 'chat'
  | 'move'
  | 'check-circle'
  | 'x-circle'
  | 'alert'
  | 'info'
  | 'question'
  | 'spinner'
  | 'circle'
  | 'image'
  | 'file'
  | 'file-text'
  | 'file-pen'
  | 'sheet'
  | 'slides'
  | 'archive'
  | 'clip'
  | 'copy'
  | 'eye'
  | 'eye-off'
  | 'download'
  | 'upload'
  | 'cloud'
  | 'rollback'
  | 'pulse'
  | 'wand'
  | 'wallet'
  | 'key'
  | 'plug'
  | 'user'
  | 'logout'
  | 'laptop'

interface IconProps {
  readonly name: IconName
  readonly size?: 12 | 14 | 16 | 20 | 24
  readonly spin?: boolean
  readonly className?: string
}

/** Decoration only: the control around it carries the name. */
export function Icon({ name, size = 16, spin, className }: IconProps) {
  // 16 adds no size class, so plain `icon` has to stand for it; 20 adds `icon--20`.
  const classes = classNames('icon', size !== 16 && `icon--${size}`, spin && 'spin', className)
  return (
    <svg className={classes} aria-hidden="true">
      <use href={`#i-${name}`} />
    </svg>
  )
}

/** Puts the drawings of all icons into the page: pages opened as files may not refer to a drawing in another file. */
export function installIcons(): void {
  // Every call appends another holder, which would repeat the ids.
  const holder = document.createElement('div')
  holder.hidden = true
  holder.innerHTML = sprite
  document.body.append(holder)
}
