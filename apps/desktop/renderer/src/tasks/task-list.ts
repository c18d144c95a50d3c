import {
  dayKeyOf,
  hasOwnTitle,
  isHeld,
  isOver,
  type PaneInfo,
  type ScheduleDraft,
  type TaskDetailPayload,
  type TaskItem,
  type TaskQueueState,
  titleFromText,
} from '@kelvaron/shared'
import type { SentTask } from '../compose/composer.ts'
import { stripImageLines } from '../compose/file-kinds.ts'
import { isOthersEdit } from './corrections.ts'
import { taskRowTimeOf } from './row-time.ts'
import { shownStatus, TASK_ORIGINS, taskOriginOf, taskStatusText } from './task-labels.ts'

const isClosed = ({ status }: TaskItem) => status === 'done' || status === 'logged' || status === 'aborted'
const isSettled = (task: TaskItem) => isClosed(task) || task.status === 'needs_review'
const isConvertible = (task: TaskItem) => ['queued', 'paused'].includes(task.status) && !isOthersEdit(task)

/** At work, or stopped in the middle until the user has a look. */
export const isBusy = ({ status }: TaskItem) => status === 'executing' || status === 'needs_review'
export const isFinished = (task: TaskItem) => ['done', 'logged'].includes(shownStatus(task))
export const canMove = (task: TaskItem) => !isBusy(task) && !isFinished(task)

const STRETCH = 50

/** Today shows older tasks too while they are open; any other day shows what was written on it. */
export function tasksOfDay(items: readonly TaskItem[], day: string, today: string): readonly TaskItem[] {
  return items.filter((task) => (day === today && !isClosed(task)) || dayKeyOf(task.createdAt) === day)
}

export function countByDay(items: readonly TaskItem[]): ReadonlyMap<string, number> {
  const counts = new Map<string, number>()
  for (const { createdAt } of items) {
    const day = dayKeyOf(createdAt)
    counts.set(day, (counts.get(day) ?? 0) + 1)
  }
  return counts
}

/** The task that is being edited stays, whatever the filter says: its form holds unsaved words. */
export function filterTasks(items: readonly TaskItem[], filter: string, editedId?: string): readonly TaskItem[] {
  const wanted = filter.trim().toLowerCase()
  if (!wanted) return items
  return items.filter(
    ({ id, title, detail }) => id === editedId || `${title}\n${detail}`.toLowerCase().includes(wanted),
  )
}

/** How a task looks in the list until the main process has it. */
export function sentTask({ title = '', detail = '', ...input }: SentTask): TaskItem {
  const createdAt = Date.now()
  return {
    ...input,
    title,
    detail,
    origin: 'manual',
    status: 'queued',
    order: createdAt,
    createdAt,
  }
}

/** What the queue and the ticked tasks allow. */
export function queueFacts(queue: TaskQueueState | undefined, ticked: readonly string[]) {
  const items = queue?.items ?? []
  const running = queue?.status === 'running'
  const paused = queue?.status === 'paused'
  const standsStill = queue?.status === 'idle' || queue?.status === 'stopped'
  const waitsFor = queue?.waitsFor === 'resume' ? undefined : queue?.waitsFor
  const current = items.find(({ id }) => id === queue?.currentTaskId)
  const settledCount = items.filter(isSettled).length
  const over = items.filter(isOver)
  const tickedItems = tickedTasks(items, ticked)
  const convertible = tickedItems.filter(isConvertible)
  const removable = tickedItems.filter((task) => !isBusy(task)).map(({ id }) => id)
  const tickedOther = ticked.length - convertible.length
  const isQueued = items.some(({ status }) => status === 'queued')
  const held = items.filter((task) => isHeld(task) || (standsStill && task.status === 'queued')).length
  /** First what was paused, then what was stopped before it: that may not be wanted any more. */
  const canResume = paused && (isQueued || current !== undefined || held === 0)
  return {
    running,
    /** What keeps it from going on, other than its user's pause. */
    waitsFor,
    canResume,
    /** Others wait, and the agent isn't what they wait for. */
    standsPaused: paused && !waitsFor && isQueued,
    canSkip: (running || waitsFor !== undefined) && current !== undefined && isBusy(current),
    settledCount,
    convertible,
    tickedOther,
    canConvert: ticked.length > 0 && tickedOther === 0,
    /** Of the ticked tasks; the one at work stays. */
    removable,
    canDelete: ticked.length > 0 ? removable.length > 0 : over.length > 0,
    /** What clearing takes away. */
    over: {
      count: over.length,
      aborted: over.filter(({ status }) => status === 'aborted').length,
      since: dayKeyOf(Math.min(...over.map(({ createdAt }) => createdAt))),
    },
    /** The task that has stopped the queue, while others still wait behind it. */
    stoppedBy: queue?.status === 'stopped' && isQueued ? lastAborted(items) : undefined,
    /** They wait, and nothing but the user's word starts them. */
    held: canResume ? 0 : held,
  }
}

function lastAborted(items: readonly TaskItem[]): TaskItem | undefined {
  const ended = items.filter(({ finishedAt }) => finishedAt).toSorted((a, b) => b.finishedAt! - a.finishedAt!)
  return ended[0]?.status === 'aborted' ? ended[0] : undefined
}

function tickedTasks(items: readonly TaskItem[], ticked: readonly string[]): readonly TaskItem[] {
  const ids = new Set(ticked)
  return items.filter(({ id }) => ids.has(id))
}

/** As it would be saved now: what its user is writing must not be left behind. */
function withCorrection(task: TaskItem): TaskItem {
  if (!task.correction) return task
  const corrected = { ...task, ...task.correction }
  const { detail, images = [] } = corrected
  return hasOwnTitle(task) ? corrected : { ...corrected, title: titleFromText(detail, images.length > 0) }
}

export function scheduleDraftOf(
  sessionId: string,
  tasks: readonly TaskItem[],
  paneInfo: PaneInfo | undefined,
): ScheduleDraft {
  return {
    items: tasks.map(withCorrection).map(({ title, detail, images }) => ({ title, detail, images: images ?? [] })),
    cwd: paneInfo?.cwd,
    cliCmd: paneInfo?.cliCmd,
    source: { sessionId, taskIds: tasks.map(({ id }) => id) },
  }
}

interface DetailSource {
  readonly queue: TaskQueueState
  /** Without one, today. */
  readonly day?: string | undefined
  /** The list that the user steps through. */
  readonly dayTasks: readonly TaskItem[]
  readonly group: string
  readonly name: string
}

export function detailPayloadOf(
  task: TaskItem,
  { queue, day, dayTasks, group, name }: DetailSource,
): TaskDetailPayload {
  const place = dayTasks.findIndex(({ id }) => id === task.id)
  const time = taskRowTimeOf({ ...task, status: shownStatus(task) })
  const { quote } = task
  return {
    sessionId: queue.sessionId,
    taskId: task.id,
    title: task.title,
    day,
    index: place + 1,
    groupName: group,
    sessionName: name,
    quote: quote && { taskId: quote.taskId, title: quote.title, detail: quote.detail, result: quote.result },
    typeLabel: TASK_ORIGINS[taskOriginOf(task)].label,
    statusText: taskStatusText(task, queue.status),
    started: Boolean(task.startedAt || (task.finishedAt && task.status !== 'aborted')),
    running: time?.running ?? false,
    start: time?.start,
    end: time?.end,
    dur: time?.dur ?? null,
    detail: stripImageLines(task.detail),
    parts: task.parts,
    images: task.images,
    result: task.result || undefined,
    resultDetail: task.resultDetail,
    interruptedAt: task.interruptedAt,
    hasPrev: place > 0,
    hasNext: place >= 0 && place < dayTasks.length - 1,
  }
}

/** In stretches of 50, of which the last can be shorter: as many as are drawn together. */
export function stretchesOf<Row>(rows: readonly Row[]): (readonly Row[])[] {
  const count = Math.ceil(rows.length / STRETCH)
  return Array.from({ length: count }, (_, at) => rows.slice(at * STRETCH, (at + 1) * STRETCH))
}
