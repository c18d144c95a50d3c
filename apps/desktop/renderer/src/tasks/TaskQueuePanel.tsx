/*
 * Draws the task list of one terminal and carries out what is done in it. The queue comes from
 * useTaskQueue; sorting by day, drag preview and filter turn it step by step into the visible
 * rows, which report presses back through one stable callback. Actions go over the bridge, and
 * most of their answers pass through take, which stores the new state and clears an old import
 * error. Unsaved edits live in one Corrections object, apart from the queue, and the id of the
 * edited task is reported so that the queue holds it back.
 */
import './tasks.css'
import {
  type DropPlace,
  moveBeside,
  type PaneInfo,
  type ScheduleDraft,
  shorten,
  type TaskItem,
  type TaskPatch,
  type TaskQueueNews,
} from '@kelvaron/shared'
import { type KeyboardEvent, useDeferredValue, useEffect, useMemo, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { useLocalDayKey } from '../base/day-key.ts'
import { neighbourPlace } from '../base/row-order.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { ComposeBox, type ComposeBoxHandle } from '../compose/ComposeBox.tsx'
import type { SentTask } from '../compose/composer.ts'
import { stripImageLines } from '../compose/file-kinds.ts'
import { ImageHoverPreview, openClickedPicture } from '../compose/TaskImageChip.tsx'
import { IconButton } from '../widgets/Button.tsx'
import { classNames } from '../widgets/class-names.ts'
import { Empty } from '../widgets/Feedback.tsx'
import { keepKeyboard } from '../widgets/keep-keyboard.ts'
import { useEscape } from '../widgets/layers.ts'
import { showToast } from '../widgets/toasts.ts'
import { useRowDrag } from '../widgets/use-row-drag.ts'
import { Corrections } from './corrections.ts'
import { RequirementImport } from './RequirementImport.tsx'
import { SelectAll } from './SelectAll.tsx'
import { ContinueButton, FilterField, QueueControls } from './TaskBar.tsx'
import { TaskCalendar } from './TaskCalendar.tsx'
import { TaskEditForm } from './TaskEditForm.tsx'
import {
  BlockedNotice,
  ClosedNotice,
  ContinueQuestion,
  DeleteQuestion,
  HistoryNotice,
  PausedNotice,
  StoppedNotice,
} from './TaskNotices.tsx'
import { TaskPanelHead } from './TaskPanelHead.tsx'
import { type RowAction, TaskRows } from './TaskRow.tsx'
import { TaskRowMenu } from './TaskRowMenu.tsx'
import { TaskTerminalPicker } from './TaskTerminalPicker.tsx'
import { convertTitle, isInterrupted, taskStatusText } from './task-labels.ts'
import {
  canMove,
  detailPayloadOf,
  filterTasks,
  isBusy,
  isFinished,
  queueFacts,
  scheduleDraftOf,
  stretchesOf,
  tasksOfDay,
} from './task-list.ts'
import { useRowFocus } from './use-row-focus.ts'
import { useScrollToEnd } from './use-scroll-to-end.ts'
import { useSteadyPress } from './use-steady-press.ts'
import { useTaskQueue } from './use-task-queue.ts'

interface TaskQueuePanelProps {
  readonly sessionId: string
  /**
   * Undefined leaves the compose box without a folder and command, and the calendar without a
   * scope.
   */
  readonly paneInfo: PaneInfo | undefined
  readonly group: string
  readonly name: string
  readonly onClose: () => void
  /**
   * Receives the finished draft; the panel clears its ticks and closes right after the call.
   */
  readonly onConvertToSchedule: (draft: ScheduleDraft) => void
}

/**
 * One shared array keeps the identity of items while there is no queue. A new one in each render
 * would make the memos that depend on items run again.
 */
const NO_TASKS: readonly TaskItem[] = []

/** The task list of one agent terminal, for its whole life: another terminal gets another panel. */
export function TaskQueuePanel(props: TaskQueuePanelProps) {
  const { sessionId, paneInfo, group, name, onClose, onConvertToSchedule } = props
  const { queue, isAlive, take: takeNews, move, showSent, settle } = useTaskQueue(sessionId)
  // Ids in the order of ticking. Neither a filter nor another day takes any out, so a task that is
  // out of sight can still be ticked.
  const [ticked, setTicked] = useState<readonly string[]>([])
  const [filter, setFilter] = useState('')
  // Holds only the wish to delete. The question is drawn while facts.canDelete is true as well, so
  // it goes away when nothing is left to delete.
  const [deleting, setDeleting] = useState(false)
  const [importError, setImportError] = useState('')
  /** For the answers to what the user did: with the next thing that is done, an old failure is no news any more. */
  const take = (news: TaskQueueNews | undefined) => {
    setImportError('')
    return takeNews(news)
  }
  // the page outlives its window
  useBridgeEvent('onTaskWindowState', ({ open }) => {
    if (!open) setImportError('')
  })
  // Keeps the id instead of the task, so that the open menu shows the task as it is now and goes
  // away when the task leaves the queue.
  const [menu, setMenu] = useState<{ readonly taskId: string; readonly anchor: Element | null }>()
  // The task whose form the user asked for. A task with something written in it is edited even
  // without this.
  const [chosenId, setChosenId] = useState<string>()
  const [continued, setContinued] = useState<TaskItem>()
  const panel = useRef<HTMLDivElement>(null)
  const list = useRef<HTMLUListElement>(null)
  const compose = useRef<ComposeBoxHandle>(null)
  useEscape(true, onClose)
  useSteadyPress(list)

  // A day that was picked from the calendar; without one the panel follows today past midnight.
  const today = useLocalDayKey()
  const [pickedDay, setPickedDay] = useState<string>()
  const shownDay = pickedDay ?? today
  const isHistory = shownDay !== today
  // Today is stored as no choice at all. Stored as a key, it would turn into a past day at
  // midnight and the panel would stop following the date.
  const pickDay = (day: string) => setPickedDay(day === today ? undefined : day)

  const { drag, endsDrag, handlers: dragHandlers } = useRowDrag(list, moveTask)
  const items = queue?.items ?? NO_TASKS
  // The initializer runs once, so what is written survives each render. The session id is read
  // only then, which is right as long as another terminal mounts a new panel.
  const [corrections] = useState(() => new Corrections(sessionId))
  // a task that was moved to another terminal meanwhile is edited there
  const edited =
    items.find(({ id }) => id === chosenId) ?? items.find((task) => corrections.of(task) && !isFinished(task))
  const editedId = edited?.id
  useEffect(() => {
    // React runs no cleanup when the page itself goes away, so pagehide sends what is still
    // unsent; the cleanup does it when only the panel goes. The method is handed over bare and has
    // to work without its object.
    addEventListener('pagehide', corrections.send)
    return () => {
      removeEventListener('pagehide', corrections.send)
      corrections.send()
    }
  }, [corrections])
  // a task isn't sent to the agent while it is edited
  useEffect(() => {
    // An empty list takes back the last report. The effect hangs on the id alone, so typing in the
    // form doesn't report again.
    void callBridge('tasksInEdit', editedId ? [editedId] : [])
  }, [editedId])
  // Out of sight, an untouched form would hold up the queue for nothing.
  useBridgeEvent('onWindowShown', (isShown) => {
    // Only the choice is dropped. A task with a written correction is still found by the second
    // search for edited, so its form stays and nothing written is lost.
    if (!isShown) setChosenId(undefined)
  })
  // During a drag the rows already stand in their new order, but only as a preview: the queue
  // itself changes when moveTask runs.
  const ordered = useMemo(() => (drag?.drop ? moveBeside(items, drag.taskId, drag.drop) : items), [items, drag])
  const dayTasks = useMemo(() => tasksOfDay(ordered, shownDay, today), [ordered, shownDay, today])
  // Typing goes first: hundreds of rows may come or go with a letter.
  const shownFilter = useDeferredValue(filter)
  const visible = useMemo(() => filterTasks(dayTasks, shownFilter, editedId), [dayTasks, shownFilter, editedId])
  // Numbers count in the whole day, before the filter: if only the first and the fourth task
  // match, their rows show 1 and 4.
  const positions = useMemo(() => new Map(dayTasks.map(({ id }, at) => [id, at + 1])), [dayTasks])
  const tickedIds = useMemo(() => new Set(ticked), [ticked])
  const facts = useMemo(() => queueFacts(queue, ticked), [queue, ticked])
  // With a filter on, the neighbour on the screen need not be the neighbour in the queue, so a
  // drop would not say clearly where the task goes. Blanks alone don't count as a filter here.
  const canReorder = !isHistory && !shownFilter.trim()

  const visibleIds = visible.map(({ id }) => id)
  const { tabStop, onFocus, onBlur, moveFocus } = useRowFocus(list, visibleIds)

  const scrollToEnd = useScrollToEnd(list, {
    currentTaskId: queue?.currentTaskId,
    settledCount: facts.settledCount,
    isHistory,
    isInHand: Boolean(drag || menu || editedId || isHistory),
    isHeld: Boolean(drag || menu),
  })

  const openDetail = (task: TaskItem) => {
    if (!queue) return
    // The picked day goes along, not the shown one: it is undefined while the panel follows today.
    void callBridge('taskDetailOpen', detailPayloadOf(task, { queue, day: pickedDay, dayTasks, group, name }))
  }

  // A function declaration, because useRowDrag gets it further up; a const arrow function would
  // not be initialized there yet and would throw.
  function moveTask(taskId: string, drop: DropPlace) {
    setImportError('')
    void move(taskId, drop)
  }

  // The order of the cases matters. The badge of an aborted task asks whether to continue, but
  // only while the terminal lives; in all other cases badge and menu button both toggle the row's
  // menu. So with a closed terminal, a press on an aborted badge opens the menu instead.
  const onRowAction = useStableCallback((action: RowAction, task: TaskItem, row: HTMLElement) => {
    if (action === 'open') openDetail(task)
    else if (action === 'tick') {
      setTicked(tickedIds.has(task.id) ? ticked.filter((id) => id !== task.id) : [...ticked, task.id])
    } else if (action === 'status' && task.status === 'aborted' && isAlive) {
      setMenu(undefined)
      // This only opens the question; the task is sent again when it is confirmed.
      setContinued(task)
    } else if (menu?.taskId === task.id) setMenu(undefined)
    else setMenu({ taskId: task.id, anchor: row.querySelector('.task__end') })
  })

  function onListKeyDown(event: KeyboardEvent<HTMLUListElement>) {
    // Keys count only on the title button. In the edit form, the checkbox or the badge they keep
    // their own meaning, so arrows still move the caret in a text field.
    if (!(event.target instanceof Element) || !event.target.matches('.task__open')) return
    const step = event.key === 'ArrowUp' ? -1 : event.key === 'ArrowDown' ? 1 : 0
    // Without Alt, or with a key other than the two arrows, this is about the focus and not about
    // the order of the tasks.
    if (!event.altKey || !step) {
      moveFocus(event)
      return
    }
    event.preventDefault()
    // The tab stop stands for the focused row, since the key came from a title button.
    const task = visible.find(({ id }) => id === tabStop)
    const drop = task && neighbourPlace(visibleIds, task.id, step)
    // The keyboard takes the same way as a drop by pointer. A move that isn't allowed does
    // nothing, though the key is used up all the same.
    if (drop && canReorder && canMove(task)) moveTask(task.id, drop)
  }

  // Without ticks it clears the list through taskClear; with ticks it sends only those that may be
  // removed. If five are ticked and three are removable, three ids go out and all five ticks are
  // cleared afterwards.
  async function removeTasks() {
    setDeleting(false)
    if (ticked.length === 0) {
      take(await callBridge('taskClear', sessionId))
      return
    }
    take(await callBridge('taskRemove', sessionId, facts.removable))
    setTicked([])
  }

  function convert() {
    if (facts.convertible.length === 0) return
    // What is written but not saved isn't in the queue's task, so it is added here to reach the
    // draft.
    const tasks = facts.convertible.map((task) => ({ ...task, correction: corrections.of(task) }))
    onConvertToSchedule(scheduleDraftOf(sessionId, tasks, paneInfo))
    setTicked([])
    onClose()
  }

  function followUp(task: TaskItem) {
    // The id is renamed because the quote names it taskId. Texts that are empty become undefined
    // below, so the quote carries no blank parts.
    const { id: taskId, title, result, resultDetail } = task
    // On another day there is no compose box; it is back once today is drawn.
    flushSync(() => setPickedDay(undefined))
    compose.current?.insertQuote({
      taskId,
      title,
      detail: stripImageLines(task.detail) || undefined,
      result: result || undefined,
      resultDetail,
    })
  }

  /** Answers whether it is saved. If not, what was written stays in the form. */
  async function saveTask(edited: TaskItem, patch: TaskPatch) {
    // What was typed so far goes out first, then the update that is to settle it.
    corrections.send()
    const state = take(await callBridge('taskUpdate', sessionId, edited.id, corrections.toSave(edited, patch)))
    const task = state?.items.find(({ id }) => id === edited.id)
    // Saved means that the answer holds the task without a correction. A task that is gone from
    // the answer counts as not saved, so the result is false and its text isn't taken for stored.
    if (!task?.correction) return task !== undefined
    if (isBusy(task)) showToast('执行中的任务不能编辑', 'warn')
    else if (isFinished(task)) showToast('已经执行完，改动没有生效', 'warn')
    else {
      // The task is neither running nor finished here, yet a correction still stands on it: its
      // text and the user's differ, or he wrote on during the call.
      corrections.told(task)
      // its user may have gone on writing while his own words were saved
      if (stripImageLines(task.detail) === patch.detail?.trim()) return false
      showToast(
        `这条任务刚在别处改成了「${shorten(task.detail || task.title, 60)}」。再点一次保存，就换成你写的`,
        'warn',
      )
    }
    return false
  }

  function showForm({ id }: TaskItem) {
    // The form has to be in the DOM before it is looked up below, and normal state updates would
    // be drawn only later. The day goes back to today, since the row may not be on the page of
    // another one.
    flushSync(() => {
      setPickedDay(undefined)
      setChosenId(id)
    })
    const form = list.current?.querySelector('.task__form')
    form?.scrollIntoView({ block: 'nearest' })
    // The line above has already brought the form into view with the least movement; the focus
    // must not scroll a second time.
    form?.querySelector<HTMLElement>('.task-edit')?.focus({ preventScroll: true })
  }

  async function markDone(task: TaskItem) {
    // The ticks go only when take hands back a state; otherwise they stay for another try.
    if (take(await callBridge('taskMarkDone', sessionId, [task.id]))) setTicked([])
  }

  const onSent = (task: SentTask) => {
    showSent(task)
    scrollToEnd('smooth')
  }
  const onAdded = (news: TaskQueueNews) => {
    take(news)
    scrollToEnd('smooth')
  }
  const cwd = paneInfo?.cwd
  const cliCmd = paneInfo?.cliCmd
  // Built from the two strings, so the calendar gets the same object while they are equal, even if
  // paneInfo is replaced by a new one.
  const scope = useMemo(() => (cwd ? { cwd, cliCmd } : undefined), [cwd, cliCmd])
  const menuTask = items.find(({ id }) => id === menu?.taskId)
  // the phone may have taken it away or up meanwhile
  const canContinue = items.some(({ id, status }) => id === continued?.id && status === 'aborted')
  // State is set during the render on purpose: React starts over at once, before the outdated
  // question is shown. The next pass finds continued empty, so this can't loop.
  if (continued && !canContinue) setContinued(undefined)
  // The array is new in each render, but its fields are mostly plain values or kept objects, so
  // unchanged rows compare as equal and aren't drawn again. The form is a new element each time,
  // so the edited row is drawn with each render of the panel.
  const rows = visible.map((task) => ({
    task,
    position: positions.get(task.id) ?? 0,
    statusText: taskStatusText(task, queue?.status),
    interrupted: isInterrupted(task, queue?.status),
    ticked: tickedIds.has(task.id),
    draggable: canReorder && canMove(task) && task.id !== editedId,
    dragged: task.id === drag?.taskId,
    menuOpen: task.id === menu?.taskId,
    isTabStop: task.id === tabStop,
    onAction: onRowAction,
    form:
      task.id === editedId ? (
        <TaskEditForm
          // while nothing is written in it, it follows its task
          key={corrections.textAt(task)}
          task={task}
          correction={corrections.of(task)}
          takesFocus={task.id === chosenId}
          onEdit={(patch) => corrections.write(task, patch)}
          onClose={async () => {
            // Both have to go, because the choice and a written correction each keep the task
            // edited on their own. They go before the call, so the form needn't wait for the
            // answer.
            corrections.drop(task)
            setChosenId(undefined)
            take(await callBridge('taskCorrect', sessionId, task.id))
          }}
          onSave={(patch) => saveTask(task, patch)}
        />
      ) : undefined,
  }))
  const closeMenu = () => setMenu(undefined)

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: only decides who gets the keyboard
    <div ref={panel} className="tasks" onMouseDown={keepKeyboard}>
      <ImageHoverPreview containerRef={panel} />
      <TaskPanelHead onClose={onClose}>
        <SelectAll
          tickedCount={ticked.length}
          allTicked={visible.length > 0 && visible.every(({ id }) => tickedIds.has(id))}
          onToggle={(all) => setTicked(all ? visibleIds : [])}
        />
        <h1>编程任务</h1>
        <TaskTerminalPicker sessionId={sessionId} group={group} name={name} />
        <span className="grow" />
        <IconButton
          size="s"
          icon="calendar-plus"
          label={convertTitle(ticked.length, facts.tickedOther)}
          disabled={!facts.canConvert}
          onClick={convert}
        />
        <TaskCalendar items={items} today={today} shownDay={shownDay} scope={scope} onPick={pickDay} />
        <IconButton
          size="s"
          icon="trash"
          label={ticked.length > 0 ? `删除勾选的 ${facts.removable.length} 项任务` : '清空已完成（勾选后则删勾选项）'}
          disabled={!facts.canDelete}
          onClick={() => setDeleting(true)}
        />
      </TaskPanelHead>

      <div className="tasks__news">
        {isHistory ? (
          <HistoryNotice day={shownDay} count={dayTasks.length} onToday={() => setPickedDay(undefined)} />
        ) : null}
        {deleting && facts.canDelete ? (
          <DeleteQuestion
            ticked={facts.removable.length}
            over={facts.over}
            onConfirm={() => void removeTasks()}
            onCancel={() => setDeleting(false)}
          />
        ) : null}
        {isAlive ? null : <ClosedNotice />}
        {facts.waitsFor && isAlive ? (
          <BlockedNotice waitsFor={facts.waitsFor} items={items} editedId={editedId} onEdit={showForm} />
        ) : null}
        {facts.standsPaused && isAlive ? <PausedNotice /> : null}
        {facts.stoppedBy && isAlive ? <StoppedNotice task={facts.stoppedBy} /> : null}
      </div>

      <ul
        ref={list}
        className={classNames('tasks__list scroll', dayTasks.length > 99 && 'tasks__list--long', drag && 'is-drag')}
        aria-label="任务清单"
        onFocus={onFocus}
        onBlur={onBlur}
        onKeyDown={onListKeyDown}
        {...dragHandlers}
        onClickCapture={(event) => {
          // The browser fires a click after the pointer is released at the end of a drag. Stopped
          // in the capture phase, it never reaches the row, which would open the detail.
          if (endsDrag()) event.stopPropagation()
          else openClickedPicture(event)
        }}
      >
        {stretchesOf(rows).map((stretch, at) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: a stretch is nothing but a place in the list
          <TaskRows key={at} rows={stretch} />
        ))}
        {queue && visible.length === 0 ? (
          <li>
            {dayTasks.length > 0 ? (
              <Empty icon="search" title={`没有匹配「${shownFilter.trim()}」的任务`} />
            ) : isHistory ? (
              <Empty icon="tasks" title="这一天没有任务" />
            ) : (
              <Empty icon="tasks" title="今天还没有任务">
                {isAlive ? <p>在下面写下要做的事，按 Enter 交给终端里的 AI CLI。</p> : null}
              </Empty>
            )}
          </li>
        ) : null}
      </ul>

      <div className="tasks__bar">
        <FilterField filter={filter} onFilter={setFilter} />
        {dayTasks.length > 0 ? (
          <span className="count" title="过滤后可见 / 当天全部">
            {visible.length}/{dayTasks.length}
          </span>
        ) : null}
        {!isHistory && isAlive && facts.held > 0 ? (
          <ContinueButton sessionId={sessionId} held={facts.held} take={take} />
        ) : null}
        {!isHistory && isAlive && (queue?.status === 'running' || queue?.status === 'paused') ? (
          <QueueControls sessionId={sessionId} facts={facts} take={take} />
        ) : null}
      </div>
      {isHistory ? null : (
        <ComposeBox
          ref={compose}
          sessionId={sessionId}
          cwd={cwd}
          cliCmd={cliCmd}
          group={group}
          name={name}
          closed={!isAlive}
          onSent={onSent}
          onAdded={onAdded}
          onSettled={settle}
          tools={
            <RequirementImport sessionId={sessionId} disabled={!isAlive} onAdded={onAdded} onError={setImportError} />
          }
        />
      )}
      {importError && !isHistory ? (
        <p className="tasks__error hint hint--bad" role="alert">
          {importError}
        </p>
      ) : null}

      {menu && menuTask ? (
        <TaskRowMenu
          sessionId={sessionId}
          task={menuTask}
          isAlive={isAlive}
          isInterrupted={isInterrupted(menuTask, queue?.status)}
          anchor={menu.anchor}
          onClose={closeMenu}
          onContinue={() => setContinued(menuTask)}
          onFollowUp={() => followUp(menuTask)}
          onMoved={take}
          onSetPaused={async (paused) => take(await callBridge('taskSetPaused', sessionId, menuTask.id, paused))}
          onEdit={() => setChosenId(menuTask.id)}
          onMarkDone={() => void markDone(menuTask)}
          onRemove={async () => take(await callBridge('taskRemove', sessionId, menuTask.id))}
        />
      ) : null}
      {continued ? (
        <ContinueQuestion
          task={continued}
          onClose={() => setContinued(undefined)}
          onConfirm={async () => {
            // The question closes before the call, so it can't be confirmed twice while the answer
            // is under way. The task is still at hand below, because this function keeps the value
            // of its own render.
            setContinued(undefined)
            setPickedDay(undefined)
            take(await callBridge('taskRetry', sessionId, continued.id))
          }}
        />
      ) : null}
    </div>
  )
}
