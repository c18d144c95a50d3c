import { Fragment } from 'react'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import type { ItemDrag } from '../widgets/use-item-drag.ts'
import { STEP_ICONS } from './EditorBlocks.tsx'
import { isStepComplete } from './target-editor-state.ts'
import type { FlowItem } from './target-flow.ts'

interface FlowStripProps {
  readonly items: readonly FlowItem[]
  readonly drag: ItemDrag
  readonly onOpen: (id: string) => void
  readonly onRemove: (id: string) => void
}

/** All cards in one line that stays in sight. A press leads to the card. */
export function FlowStrip({ items, drag, onOpen, onRemove }: FlowStripProps) {
  return (
    <ol className="flow" aria-label="发布流程">
      {items.map((item, at) => {
        const { id, build, step } = item
        const name = build ? build.name || '本地编译' : step.name
        const isDone = build ? build.dir.trim() !== '' : isStepComplete(step)
        const mark = drag.markOn(id)
        return (
          <Fragment key={id}>
            {at > 0 ? <Icon name="chevron-right" size={12} className="flow__to" /> : null}
            <li
              className={classNames('flow__node', isDone && 'is-done', mark && `is-drop-${mark}`)}
              draggable
              onDragStart={(event) => drag.start(event, id)}
              onDragEnd={drag.end}
              onDragOver={(event) => drag.over(event, id, true)}
              onDragLeave={(event) => drag.leave(event, id)}
              onDrop={drag.drop}
            >
              <button
                type="button"
                className="flow__name"
                title={`${name}——拖动换序（和拖下面的卡片一回事）`}
                onClick={() => onOpen(id)}
                onKeyDown={(event) => drag.moveByKey(event, id)}
              >
                <Icon name={STEP_ICONS[build ? 'build' : step.kind]} size={14} />
                {name}
              </button>
              <button
                type="button"
                className="flow__drop"
                title={removeTitle(item)}
                aria-label={`${removeTitle(item)}：${name}`}
                onClick={() => onRemove(id)}
              >
                <Icon name="close" size={12} />
              </button>
            </li>
          </Fragment>
        )
      })}
    </ol>
  )
}

function removeTitle({ build, step }: FlowItem): string {
  if (build) return '移除这张卡片（不再编译）'
  return step.kind === 'gc' ? '移除这张卡片（不再自动清理历史版本）' : '删除该步骤'
}
