import { type DragEvent, memo, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { RichTextBox } from '../compose/RichTextBox.tsx'
import { RichArea } from '../compose/rich-area.ts'
import { contentOfRich, richContentOf } from '../compose/segments.ts'
import { TaskImageChip } from '../compose/TaskImageChip.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { useEscape } from '../widgets/layers.ts'
import { MenuButton, MenuItem } from '../widgets/Menu.tsx'
import { hasContent, richOfBlock, type TaskBlockState, withRich } from './block-content.ts'

export interface BlockActions {
  readonly change: (block: TaskBlockState) => void
  readonly remove: (id: string) => void
  readonly copy: (id: string) => void
  readonly move: (from: number, to: number) => void
  /** Pasted files are on their way into the text. */
  readonly awaitFiles: (saved: Promise<void>) => void
}

interface TaskDocBlockProps {
  readonly block: TaskBlockState
  readonly index: number
  readonly count: number
  /** Opens it for writing when it becomes true. */
  readonly isMarked: boolean
  readonly actions: BlockActions
  /** It is the one that is dragged. */
  readonly isGhost: boolean
  /** The dragged block would go before or behind this one. */
  readonly drop: 'above' | 'below' | undefined
  readonly onDragStart: (index: number, event: DragEvent<HTMLElement>) => void
}

/** One task of a plan: plain text until it is written in. */
export const TaskDocBlock = memo(function TaskDocBlock(props: TaskDocBlockProps) {
  const { block, index, count, isMarked, actions, isGhost, drop, onDragStart } = props
  const [isEditing, setIsEditing] = useState(false)
  const text = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isMarked) setIsEditing(true)
  }, [isMarked])

  return (
    <li
      className={classNames('block', isEditing && 'is-edit', isGhost && 'is-ghost', drop && `is-drop is-drop--${drop}`)}
      data-block={index}
    >
      <span className="block__no">
        {/* biome-ignore lint/a11y/noStaticElementInteractions: the menu moves it from the keyboard */}
        <span title="拖动排序" draggable onDragStart={(event) => onDragStart(index, event)}>
          <Icon name="drag" size={14} />
        </span>
        {index + 1}
      </span>
      {isEditing ? (
        <BlockText
          block={block}
          label={`任务 ${index + 1}`}
          actions={actions}
          onDone={(byKey) => {
            setIsEditing(false)
            if (byKey) requestAnimationFrame(() => text.current?.focus())
          }}
        />
      ) : (
        // biome-ignore lint/a11y/useSemanticElements: a button cannot hold the chips' own elements
        <div
          ref={text}
          className={classNames('block__text', !hasContent(block) && 'is-none')}
          role="button"
          tabIndex={0}
          title="点击编辑这条任务"
          onClick={() => setIsEditing(true)}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' && event.key !== ' ') return
            event.preventDefault()
            setIsEditing(true)
          }}
        >
          {hasContent(block) ? <BlockPreview block={block} /> : '点击写一条任务…'}
        </div>
      )}
      <MenuButton icon="more" label="更多操作">
        <MenuItem icon="chevron-up" disabled={index === 0} onSelect={() => actions.move(index, index - 1)}>
          上移
        </MenuItem>
        <MenuItem icon="chevron-down" disabled={index === count - 1} onSelect={() => actions.move(index, index + 1)}>
          下移
        </MenuItem>
        <MenuItem icon="copy" onSelect={() => actions.copy(block.id)}>
          复制
        </MenuItem>
        <MenuItem icon="trash" danger disabled={count === 1} onSelect={() => actions.remove(block.id)}>
          删除
        </MenuItem>
      </MenuButton>
    </li>
  )
})

function BlockPreview({ block }: { readonly block: TaskBlockState }) {
  const { segs, images } = contentOfRich(richOfBlock(block))
  return segs.map((seg, at) => {
    if (seg.t === 'text') return seg.s
    const image = seg.t === 'img' && images.find(({ name }) => name === seg.name)
    // biome-ignore lint/suspicious/noArrayIndexKey: the same file may stand twice in a text
    return image ? <TaskImageChip key={at} name={image.name} fileUrl={image.fileUrl} inline /> : null
  })
}

interface BlockTextProps {
  readonly block: TaskBlockState
  readonly label: string
  readonly actions: BlockActions
  readonly onDone: (byKey: boolean) => void
}

/** The block as a small editor. */
function BlockText({ block, label, actions, onDone }: BlockTextProps) {
  const element = useRef<HTMLDivElement>(null)
  const area = useRef<RichArea>(undefined)
  const opened = useRef({ block, key: '' })
  const isLeftByKey = useRef(false)

  const report = useStableCallback(() => {
    if (!area.current || !opened.current.key) return
    const content = richContentOf(area.current.read())
    // Only looking into a block changes nothing, though it may have been stored in other pieces.
    const isSame = JSON.stringify(content) === opened.current.key
    actions.change(isSame ? opened.current.block : withRich(opened.current.block, content))
  })

  useLayoutEffect(() => {
    if (!element.current) return
    const created = new RichArea(element.current, { takes: 'plain', onChange: report })
    area.current = created
    element.current.focus()
    created.reset(contentOfRich(richOfBlock(opened.current.block)))
    opened.current.key = JSON.stringify(richContentOf(created.read()))
    return () => created.dispose()
  }, [report])

  useEscape(true, () => {
    isLeftByKey.current = true
    element.current?.blur()
  })

  async function leave() {
    if (!area.current) return
    // Only the window has lost the keyboard: whoever copies something elsewhere goes on writing here.
    if (document.activeElement === element.current) return
    // Until its files are kept, the text stays as it is: they have their places in it.
    const saved = area.current.filesSaved()
    actions.awaitFiles(saved)
    await saved
    if (element.current && document.activeElement !== element.current) onDone(isLeftByKey.current)
  }

  return (
    <RichTextBox
      ref={element}
      className="block__text"
      label={label}
      placeholder="写一条任务…（可多行；Enter 换行）"
      onBlur={() => void leave()}
    />
  )
}
