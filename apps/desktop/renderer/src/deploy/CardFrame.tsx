import type { DropPlace } from '@kelvaron/shared'
import { type DragEvent, type KeyboardEvent, type ReactNode, useState } from 'react'
import { neighbourPlace } from '../base/row-order.ts'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon, type IconName } from '../widgets/Icon.tsx'

interface Drag {
  readonly id: string
  readonly drop?: DropPlace
}

/** Cards and the nodes of the flow above them are dragged alike, and moved by the arrow keys. */
export interface CardDrag {
  readonly dragged: string | undefined
  /** Where the mark is drawn that shows the card's new place. */
  readonly markOn: (id: string) => DropPlace['place'] | undefined
  readonly start: (event: DragEvent, id: string) => void
  /** `lies` where the cards follow one another from left to right. */
  readonly over: (event: DragEvent, id: string, lies: boolean) => void
  readonly leave: (event: DragEvent, id: string) => void
  readonly drop: (event: DragEvent) => void
  readonly end: () => void
  readonly moveByKey: (event: KeyboardEvent, id: string) => void
}

const STEPS: Readonly<Record<string, -1 | 1>> = { ArrowUp: -1, ArrowLeft: -1, ArrowDown: 1, ArrowRight: 1 }

export function useCardDrag(
  ids: readonly string[],
  onMove: (id: string, drop: DropPlace | undefined) => void,
): CardDrag {
  const [drag, setDrag] = useState<Drag>()
  return {
    dragged: drag?.id,
    markOn: (id) => (drag?.drop?.referenceId === id ? drag.drop.place : undefined),
    start(event, id) {
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', id)
      const card = event.currentTarget.closest('.stepcard')
      if (card) event.dataTransfer.setDragImage(card, 16, 20)
      setDrag({ id })
    },
    over(event, id, lies) {
      if (!drag) return
      event.preventDefault()
      event.stopPropagation()
      if (id === drag.id) return
      const box = event.currentTarget.getBoundingClientRect()
      const isBefore = lies ? event.clientX < box.left + box.width / 2 : event.clientY < box.top + box.height / 2
      const place = isBefore ? 'before' : 'after'
      if (drag.drop?.referenceId !== id || drag.drop.place !== place) {
        setDrag({ id: drag.id, drop: { referenceId: id, place } })
      }
    },
    leave(event, id) {
      const isInside = event.relatedTarget instanceof Node && event.currentTarget.contains(event.relatedTarget)
      if (drag?.drop?.referenceId === id && !isInside) setDrag({ id: drag.id })
    },
    drop(event) {
      if (!drag) return
      event.preventDefault()
      event.stopPropagation()
      setDrag(undefined)
      onMove(drag.id, drag.drop)
    },
    end: () => setDrag(undefined),
    moveByKey(event, id) {
      const step = STEPS[event.key]
      if (!step || event.target !== event.currentTarget) return
      event.preventDefault()
      const place = neighbourPlace(ids, id, step)
      if (place) onMove(id, place)
    },
  }
}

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
  readonly drag: CardDrag
  readonly children: ReactNode
}

export function CardFrame(props: CardFrameProps) {
  const { id, icon, name, status, words, isDone, action, drag, children } = props
  const mark = drag.markOn(id)
  return (
    <section
      className={classNames('card stepcard', drag.dragged === id && 'is-ghost', mark && `is-drop-${mark}`)}
      aria-label={name}
      data-card={id}
      onDragOver={(event) => drag.over(event, id, false)}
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
