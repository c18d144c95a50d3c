import type { ReactNode } from 'react'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon, type IconName } from '../widgets/Icon.tsx'
import { useWholeDoubleClick } from '../widgets/layers.ts'
import type { ItemDrag } from '../widgets/use-item-drag.ts'

interface CardFrameProps {
  readonly id: string
  readonly icon: IconName
  readonly name: string
  readonly nameTitle: string
  readonly onName: (name: string) => void
  readonly gripTitle: string
  /** Empty while something is missing. */
  readonly status: string
  /** What the card will do, and where. */
  readonly words: string
  readonly isDone: boolean
  readonly action?: ReactNode
  readonly removeTitle: string
  readonly onRemove: () => void
  readonly drag: ItemDrag
  readonly children: ReactNode
}

export function CardFrame(props: CardFrameProps) {
  const { id, icon, name, status, words, isDone, action, drag, children } = props
  const mark = drag.markOn(id)
  useWholeDoubleClick()
  return (
    <section
      className={classNames('card stepcard', drag.dragged === id && 'is-ghost', mark && `is-drop-${mark}`)}
      aria-label={name}
      data-card={id}
      data-drag-item=""
      onDragOver={(event) => drag.over(event, id)}
      onDragLeave={(event) => drag.leave(event, id)}
      onDrop={drag.drop}
    >
      <header className="stepcard__head">
        <button
          type="button"
          className="stepcard__grip"
          title={props.gripTitle}
          aria-label={`移动「${name}」（上下方向键）`}
          draggable
          onDragStart={(event) => drag.start(event, id)}
          onDragEnd={drag.end}
          onKeyDown={(event) => drag.moveByKey(event, id)}
        >
          <Icon name="drag" size={14} />
        </button>
        <Icon name={icon} />
        <input
          className="stepcard__name"
          aria-label="卡片名"
          title={props.nameTitle}
          value={name}
          onChange={(event) => props.onName(event.target.value)}
        />
        {status ? (
          <span className="line hint" title={isDone ? '已设置' : undefined}>
            {isDone ? <Icon name="check" size={14} /> : null}
            {status}
          </span>
        ) : null}
        <span className="hint cut grow" title={words || undefined}>
          {words}
        </span>
        {action}
        <IconButton size="s" icon="trash" label={props.removeTitle} onClick={props.onRemove} />
      </header>
      <div className="form__pair">{children}</div>
    </section>
  )
}
