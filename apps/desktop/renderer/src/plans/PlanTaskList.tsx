/*
 * Shows a plan's tasks as a list of blocks that can be added, edited, copied, removed and dragged
 * into another order. The tasks themselves live in the editing object: each action sends it a
 * function from the old list to the new one, and the result comes back as a prop. Local state
 * covers only what belongs to the view, namely the marked block, the drag, and drafts read from an
 * uploaded file. Those drafts stay outside the plan until the user appends them.
 */
import { shorten, type TaskDraft } from '@kelvaron/shared'
import { type DragEvent, type MouseEvent, useRef, useState } from 'react'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { RequirementFile } from '../compose/RequirementFile.tsx'
import { ImageHoverPreview } from '../compose/TaskImageChip.tsx'
import { Button, IconButton } from '../widgets/Button.tsx'
import { Icon } from '../widgets/Icon.tsx'
import {
  blockOfTask,
  copyBlock,
  emptyBlock,
  hasContent,
  moveBlock,
  removeBlock,
  type TaskBlockState,
} from './block-content.ts'
import type { PlanEditing } from './plan-editing.ts'
import { type BlockActions, TaskDocBlock } from './TaskDocBlock.tsx'

/**
 * Limits the preview only; an appended draft keeps its full detail.
 */
const DETAIL_MAX = 60

interface PlanTaskListProps {
  readonly editing: PlanEditing
  readonly tasks: readonly TaskBlockState[]
}

/** What a plan does, one block for each task. */
export function PlanTaskList({ editing, tasks }: PlanTaskListProps) {
  // Empty until a block is added by button; until then a single block without content is marked
  // instead.
  const [markedId, setMarkedId] = useState('')
  const [drafts, setDrafts] = useState<readonly TaskDraft[]>([])
  const [fileError, setFileError] = useState('')
  const list = useRef<HTMLOListElement>(null)
  // Names actions before it is declared below. That works because the arrow function runs on a
  // drop, long after this render has finished.
  const sorting = useBlockSorting((from, to) => actions.move(from, to))

  // Passes a function instead of a finished list, so a change builds on the tasks of that moment
  // and not on those of the render that made the callback.
  const changeTasks = (change: (tasks: readonly TaskBlockState[]) => readonly TaskBlockState[]) =>
    editing.change((form) => ({ ...form, tasks: change(form.tasks) }))
  // Made once, so the blocks get the same object on every render. It keeps the functions of the
  // first render, which is fine as long as they use only the editing object and the ref; reading
  // tasks in here would give the first list for good.
  const [actions] = useState<BlockActions>(() => ({
    // Matched by id, so a change to a block that is already gone has no effect.
    change: (block) => changeTasks((all) => all.map((other) => (other.id === block.id ? block : other))),
    copy: (id) => changeTasks((all) => copyBlock(all, id)),
    remove: (id) => {
      // The place must be looked up before the removal, while the id can still be found. Removing
      // block 2 sends the focus to block 1, removing block 0 to the new block 0.
      const at = editing.state().form.tasks.findIndex((block) => block.id === id)
      changeTasks((all) => removeBlock(all, id))
      keepPlace(Math.max(0, at - 1))
    },
    move: (from, to) => {
      changeTasks((all) => moveBlock(all, from, to))
      keepPlace(to)
    },
    awaitFiles: (saved) => editing.awaitFiles(saved),
  }))

  /** A block that goes, or moves in the page, lets go of the keyboard. */
  function keepPlace(at: number) {
    // Waits for the next frame, when the changed list is expected in the page and data-block holds
    // the new indexes. The focus moves only if it has fallen back to the body, so a field the user
    // has gone to meanwhile keeps it.
    requestAnimationFrame(() => {
      const menu = list.current?.querySelector<HTMLElement>(`[data-block="${at}"] > .btn`)
      if (document.activeElement === document.body) menu?.focus()
    })
  }

  const add = {
    // The block that is written in stays open until the new one takes the keyboard.
    onMouseDown: (event: MouseEvent) => event.preventDefault(),
    onClick: () => {
      const block = emptyBlock()
      changeTasks((all) => [...all, block])
      setMarkedId(block.id)
    },
  }
  const only = tasks.length === 1 && tasks[0] && !hasContent(tasks[0]) ? tasks[0].id : ''

  return (
    <section>
      <header className="group__head">
        <h2>任务清单</h2>
        <span className="count">{tasks.filter(hasContent).length} 项</span>
        <span className="grow" />
        <IconButton size="s" icon="plus" label="添加任务" {...add} />
        <RequirementFile onDrafts={setDrafts} onError={setFileError}>
          {(button) => <IconButton size="s" icon="file-up" label="上传文件拆解为任务" {...button} />}
        </RequirementFile>
      </header>
      <ol ref={list} className="blocks" {...sorting.handlers}>
        {tasks.map((block, index) => (
          <TaskDocBlock
            key={block.id}
            block={block}
            index={index}
            count={tasks.length}
            isMarked={block.id === (markedId || only)}
            actions={actions}
            isGhost={sorting.from === index}
            drop={sorting.dropAt(index)}
            onDragStart={sorting.start}
          />
        ))}
      </ol>
      <ImageHoverPreview containerRef={list} />
      <Button look="quiet" icon="plus" className="blocks__add" {...add}>
        添加任务
      </Button>
      {fileError ? (
        <p className="hint hint--bad" role="alert">
          {fileError}
        </p>
      ) : null}
      {drafts.length > 0 ? (
        <div className="card drafted">
          <header>
            <strong className="grow">解析出 {drafts.length} 条，确认后追加</strong>
            <Button
              size="s"
              onClick={() => {
                // Each draft becomes a block without parts. Emptying the drafts afterwards closes
                // the card, so they cannot be appended twice.
                const blocks = drafts.map((draft) => ({ ...blockOfTask(draft), parts: [] }))
                changeTasks((all) => [...all, ...blocks])
                setDrafts([])
              }}
            >
              全部追加
            </Button>
          </header>
          <ul>
            {drafts.map(({ title, detail }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the list never changes, and titles may repeat
              <li key={at}>
                <Icon name="file-text" size={14} />
                <span className="cut">{title}</span>
                <small className="cut">{shorten(detail, DETAIL_MAX)}</small>
              </li>
            ))}
          </ul>
        </div>
      ) : null}
    </section>
  )
}

/** Blocks are dragged by their handle onto the place of another one. Whatever else is dropped changes nothing. */
function useBlockSorting(onMove: (from: number, to: number) => void) {
  // Index of the dragged block, with -1 for no drag. The handlers use it to tell their own drag
  // from a file or text dragged in from elsewhere.
  const [from, setFrom] = useState(-1)
  const [over, setOver] = useState(-1)
  // Finds the block around the element under the pointer. Index 0 survives the fallback because
  // the dataset holds the string '0', which is truthy; outside a block the result is -1.
  const blockAt = ({ target }: DragEvent) =>
    Number((target instanceof Element && target.closest<HTMLElement>('[data-block]')?.dataset.block) || -1)
  const end = () => {
    setFrom(-1)
    setOver(-1)
  }
  return {
    from,
    // Only the block under the pointer gets a mark, and the dragged one gets none. Dragging 3 over
    // 1 gives 'above', dragging 1 over 3 gives 'below'.
    dropAt: (index: number) =>
      from < 0 || index !== over || over === from ? undefined : over < from ? 'above' : 'below',
    start: useStableCallback((index: number, event: DragEvent<HTMLElement>) => {
      // The drag begins on a handle, but the whole list item is shown as the drag image, held 12
      // px from its left and 16 px from its top.
      const block = event.currentTarget.closest('li')
      event.dataTransfer.effectAllowed = 'move'
      event.dataTransfer.setData('text/plain', '')
      if (block) event.dataTransfer.setDragImage(block, 12, 16)
      setFrom(index)
    }),
    handlers: {
      onDragOver: (event: DragEvent) => {
        // A browser allows a drop only where dragover is cancelled. Foreign drags are cancelled
        // too, but get the effect 'none'.
        event.preventDefault()
        event.dataTransfer.dropEffect = from < 0 ? 'none' : 'move'
        if (from >= 0) setOver(blockAt(event))
      },
      onDrop: (event: DragEvent) => {
        // Keeps the browser from handling the drop itself, such as opening a file. The drag end
        // also resets the state, which covers a drag that is given up or let go outside the list.
        event.preventDefault()
        if (from >= 0) onMove(from, blockAt(event))
        end()
      },
      onDragEnd: end,
    },
  }
}
