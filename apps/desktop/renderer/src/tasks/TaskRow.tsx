/*
 * Draws the rows of the task list and reports presses on them as one of four actions, together
 * with the task and the row's element. The rows hold no state: the panel works out their props and
 * hands them over in stretches. Memoizing works on two levels, so a change in one task redraws its
 * stretch and in it only the rows that differ. For that, props must keep their identity while
 * nothing about them changes.
 */
import type { TaskItem, TaskStatus } from '@kelvaron/shared'
import { memo, type ReactNode, useRef } from 'react'
import { TaskImageChip } from '../compose/TaskImageChip.tsx'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Icon } from '../widgets/Icon.tsx'
import { TaskRowTime } from './TaskRowTime.tsx'
import { shownStatus, TASK_ORIGINS, taskOriginOf } from './task-labels.ts'
import { isFinished } from './task-list.ts'
import { reasonOf } from './task-result.ts'

/** What a press on a row asks for. */
export type RowAction = 'open' | 'tick' | 'status' | 'menu'

/**
 * Fields are compared by identity. A value that is built anew for each render makes its row draw
 * again each time, so plain values are best here.
 */
interface TaskRowProps {
  readonly task: TaskItem
  /** 1-based, in the whole day's list. */
  readonly position: number
  readonly statusText: string
  /**
   * Goes before the status: it decides the color of the badge and its tooltip.
   */
  readonly interrupted: boolean
  readonly ticked: boolean
  readonly draggable: boolean
  readonly dragged: boolean
  readonly menuOpen: boolean
  /** One row at a time can be reached with the Tab key; the arrow keys lead to the others. */
  readonly isTabStop: boolean
  /** Always the same function, so that a row is drawn again only when something about it changes. */
  readonly onAction: (action: RowAction, task: TaskItem, row: HTMLElement) => void
  /** Stands under the row while it is being edited. */
  readonly form: ReactNode
}

/**
 * Classes for the badge by status. The full Record makes the compiler ask for an entry when a
 * status is added; paused has no extra class.
 */
const BADGES: Readonly<Record<TaskStatus, string>> = {
  queued: 'badge--plain',
  paused: '',
  executing: 'badge--busy',
  needs_review: 'badge--wait',
  aborted: 'badge--fail',
  done: 'badge--plain',
  logged: 'badge--plain',
}

/**
 * Longest piece of a quoted title in the tooltip, in UTF-16 units: of a title with 60, the first
 * 40 are shown.
 */
const QUOTE_TITLE_MAX = 40

/**
 * When a stretch is drawn because one row in it changed, this memo still skips the other rows.
 */
const TaskRow = memo(function TaskRow(props: TaskRowProps) {
  const { task, position, statusText, interrupted, ticked, draggable, dragged, menuOpen, isTabStop, onAction } = props
  const row = useRef<HTMLLIElement>(null)
  const { icon, label } = TASK_ORIGINS[taskOriginOf(task)]
  const status = shownStatus(task)
  const act = (action: RowAction) => {
    // The element goes along because the panel looks up the end of the row in it, to hang the menu
    // there.
    if (row.current) onAction(action, task, row.current)
  }
  // Checkbox, title, badge and menu button share this value, so Tab walks through the controls of
  // one row and passes over those of the others.
  const tabIndex = isTabStop ? 0 : -1

  return (
    <li ref={row} data-task-id={task.id} data-draggable={draggable || undefined}>
      {/* biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the title is a button that does the same */}
      <div
        className={classNames(
          'task',
          isFinished(task) && 'task--done',
          status === 'executing' && 'is-now',
          menuOpen && 'is-hover',
          dragged && 'is-dragged',
        )}
        title={draggable ? '点击看详情；长按可拖动调序，或按 Alt+↑ / Alt+↓' : undefined}
        onClick={({ target }) => {
          // The title button has no handler of its own: its click, also one made with Enter,
          // bubbles up to here. Presses in parts marked data-own-press have their own action and
          // must not open the detail too. While the form is open, the row doesn't open at all.
          if (!props.form && target instanceof Element && !target.closest('[data-own-press]')) act('open')
        }}
      >
        <input
          className="check"
          type="checkbox"
          data-own-press=""
          title="勾选（标题右侧图标作用于勾选项）"
          aria-label={`勾选：${task.title}`}
          tabIndex={tabIndex}
          checked={ticked}
          onChange={() => act('tick')}
        />
        <span className="task__no">{position}</span>
        <div className="task__main">
          <div className="task__title">
            <div className="task__name">
              <span className="task__from" title={label}>
                <Icon name={icon} size={14} />
              </span>
              {task.quote ? (
                <span className="task__from" title={`追问自：${task.quote.title.slice(0, QUOTE_TITLE_MAX)}`}>
                  <Icon name="reply" size={14} />
                </span>
              ) : null}
              <button
                type="button"
                className="task__open cut"
                tabIndex={tabIndex}
                aria-keyshortcuts={draggable ? 'Alt+ArrowUp Alt+ArrowDown' : undefined}
              >
                {task.title}
              </button>
            </div>
            {task.images?.map(({ name, fileUrl }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: the same file may be attached twice
              <TaskImageChip key={`${at}-${name}`} name={name} fileUrl={fileUrl} inline />
            ))}
            {task.sourceFile ? (
              <span className="task__from" title={task.sourceFile}>
                <span className="sr">📎</span>
                <Icon name="clip" size={12} />
              </span>
            ) : null}
            {status === 'executing' ? <Icon name="spinner" size={14} spin /> : null}
          </div>
          <TaskRowTime
            startedAt={task.startedAt}
            finishedAt={task.finishedAt}
            status={status}
            reason={reasonOf(task)}
          />
        </div>
        <div className="task__end" data-own-press="">
          <button
            type="button"
            className={classNames('badge', interrupted ? 'badge--wait' : BADGES[status])}
            title={statusTitle(task, interrupted)}
            tabIndex={tabIndex}
            onClick={() => act('status')}
          >
            {statusText}
          </button>
          <IconButton
            size="s"
            icon="more"
            label="更多操作"
            title="更多操作（暂停/编辑/标记完成/删除）"
            className="task__more"
            tabIndex={tabIndex}
            on={menuOpen}
            aria-haspopup="menu"
            aria-expanded={menuOpen}
            onClick={() => act('menu')}
          />
        </div>
      </div>
      {props.form}
    </li>
  )
})

/** A stretch of the list. One that is as before costs a long list nothing. */
export const TaskRows = memo(
  function TaskRows({ rows }: { readonly rows: readonly TaskRowProps[] }) {
    // The div only groups the items; the role keeps it from counting as a level between the list
    // and them. Keys are task ids, so a row keeps its element when it moves within its stretch.
    return (
      <div role="presentation">
        {rows.map((row) => (
          <TaskRow key={row.task.id} {...row} />
        ))}
      </div>
    )
  },
  ({ rows: before }, { rows }) =>
    before.length === rows.length && rows.every((row, at) => before[at] !== undefined && isSameRow(before[at], row)),
)

/**
 * Goes through the names of the new row only, so a field that existed just in the old one would go
 * unnoticed. That is enough because the panel builds all rows with the same fields, form included,
 * even where it is undefined. A task replaced by a new object counts as changed, even with equal
 * contents.
 */
function isSameRow(before: TaskRowProps, row: TaskRowProps): boolean {
  // thousands of rows are compared with each change: the plain loop takes a third of the time
  for (const name in row) if (row[name as keyof TaskRowProps] !== before[name as keyof TaskRowProps]) return false
  return true
}

function statusTitle(task: TaskItem, interrupted: boolean): string {
  // Tested first, as with the badge's class: whether the task was finished is unknown, so its
  // plain status would mislead.
  if (interrupted) {
    return '上次关闭应用时这条任务正在执行，重启后没收到完成信号——不确定它跑完没有。已经完成就在「⋯」里点「标记完成」，否则点下方的「继续」。'
  }
  return task.status === 'aborted'
    ? '这条任务已中止 —— 点这里继续开发（从上次中断处接着做）'
    : '点开这一条的操作菜单（暂停/编辑/标记完成/删除）'
}
