import {
  amount,
  amountOrZero,
  either,
  filledName,
  filledText,
  flag,
  listOf,
  maybe,
  oneOf,
  only,
  openRecord,
  otherwise,
  type ReadBy,
  record,
  text,
  textOrEmpty,
} from './readers.ts'
import { cutText } from './text.ts'

const taskStatus = oneOf('queued', 'paused', 'executing', 'needs_review', 'done', 'aborted', 'logged')
export type TaskStatus = ReadBy<typeof taskStatus>

const taskQueueStatus = oneOf('idle', 'running', 'paused', 'stopped')
export type TaskQueueStatus = ReadBy<typeof taskQueueStatus>

/** What exactly a queue waits for, so that its user knows what to do. */
const taskWaitsFor = oneOf(
  'answer',
  'panel',
  'draft',
  'letters',
  'enter',
  'program',
  'sleep',
  'edit',
  'start',
  'work',
  /** Its agent's account has reached its limit, and the agent goes on by itself once that is over. */
  'limit',
  /** Its user has paused it. */
  'resume',
)
export type TaskWaitsFor = ReadBy<typeof taskWaitsFor>

export const taskImageRef = record({
  name: filledName,
  /** The attachment's address (`kelvaron-file://attachments/…`). */
  fileUrl: filledText,
  filePath: textOrEmpty,
})
export type TaskImageRef = ReadBy<typeof taskImageRef>

/** A task's content as it was written: texts with pictures and files between them. */
export const taskContentPart = either('kind', [
  record({ kind: only('text'), text: filledText }),
  record({ kind: only('img'), ...taskImageRef.entries }),
])
export type TaskContentPart = ReadBy<typeof taskContentPart>

/** An earlier task that this one follows up. */
export const taskQuote = record({
  taskId: filledText,
  title: textOrEmpty,
  detail: maybe(text),
  result: maybe(text),
  resultDetail: maybe(text),
})
export type TaskQuote = ReadBy<typeof taskQuote>

/** What can be corrected while a task waits. */
export const taskPatch = record({
  title: maybe(text),
  detail: maybe(text),
  images: maybe(listOf(taskImageRef)),
  parts: maybe(listOf(taskContentPart)),
})
export type TaskPatch = ReadBy<typeof taskPatch>

/** What a task's user has changed and not saved yet. */
export const taskCorrection = record({
  ...taskPatch.entries,
  /** The `textMomentOf` the task when he began. */
  textAt: maybe(amount),
  /** Who writes it. Whoever else is logged in leaves it alone. */
  userId: maybe(text),
})
export type TaskCorrection = ReadBy<typeof taskCorrection>

const taskItem = openRecord({
  id: filledText,
  title: textOrEmpty,
  detail: textOrEmpty,
  sourceFile: maybe(text),
  images: maybe(listOf(taskImageRef)),
  parts: maybe(listOf(taskContentPart)),
  quote: maybe(taskQuote),
  /** `manual`, `plan`, `cli`, or what a caller gave. */
  origin: otherwise(text, 'manual'),
  /** Of a status that this version doesn't know the user decides. */
  status: otherwise(taskStatus, 'paused'),
  order: amountOrZero,
  createdAt: amountOrZero,
  /** When its text was last changed, if it ever was. */
  textAt: maybe(amount),
  startedAt: maybe(amount),
  finishedAt: maybe(amount),
  result: maybe(text),
  resultDetail: maybe(text),
  interruptedAt: maybe(amount),
  anchorStale: maybe(flag),
  resumedAt: maybe(amount),
  /** Paused along with its whole queue, not by itself, or given up before its agent had read it. */
  held: maybe(flag),
  /** Until it is saved or dropped, the task waits for its user. */
  correction: maybe(taskCorrection),
  /** Whose account it belongs to, whoever is logged in when it runs. Nobody's was written before a login. */
  userId: maybe(text),
})
export type TaskItem = ReadBy<typeof taskItem>

const TITLE_LENGTH = 30
const PICTURE_TASK = '图片任务'
const EMPTY_TASK = '任务'

export function firstLineOf(text: string): string {
  return cutText(text.trim().split('\n', 1)[0]?.trim() ?? '', TITLE_LENGTH)
}

/** What a task is called whose writer has only written its text. */
export function titleFromText(detail: string, hasImages: boolean): string {
  return firstLineOf(detail) || (hasImages ? PICTURE_TASK : EMPTY_TASK)
}

/** Tells the texts apart that a task has had. */
export function textMomentOf({ textAt, createdAt }: Pick<TaskItem, 'textAt' | 'createdAt'>): number {
  return textAt ?? createdAt
}

/** A title of its own says something that the text doesn't, so the agent is told both. */
export function hasOwnTitle({ title, detail, images = [] }: Pick<TaskItem, 'title' | 'detail' | 'images'>): boolean {
  const text = detail.trim()
  if (!text && images.length > 0) return title !== PICTURE_TASK && title !== EMPTY_TASK
  return !text.startsWith(title.trim())
}

/** An instruction typed straight into an agent that still works on it. Of one from an earlier run nobody knows the end. */
export function isTypedAtWork({ status, finishedAt, anchorStale }: TaskItem): boolean {
  return status === 'logged' && !finishedAt && !anchorStale
}

/** It runs once its user lets the queue go on. */
export function isHeld({ held, status }: TaskItem): boolean {
  return held === true && (status === 'paused' || status === 'aborted')
}

/** Nothing more happens to it unless the user asks, and he isn't changing it. */
export function isOver(task: TaskItem): boolean {
  return (
    task.status === 'done' ||
    (task.status === 'aborted' && !task.correction) ||
    (task.status === 'logged' && !isTypedAtWork(task))
  )
}

export const taskQueueState = openRecord({
  sessionId: filledText,
  items: listOf(taskItem),
  status: otherwise(taskQueueStatus, 'idle'),
  currentTaskId: maybe(text),
  waitsFor: maybe(taskWaitsFor),
  updatedAt: amountOrZero,
})
export type TaskQueueState = ReadBy<typeof taskQueueState>

/** What a page, the phone or a plan hands over to make a task. A page that shows it already has given it its id. */
export const taskInput = record({
  ...taskPatch.entries,
  id: maybe(filledText),
  sourceFile: maybe(text),
  quote: maybe(taskQuote),
})
export type TaskInput = ReadBy<typeof taskInput> & {
  /** Set by whoever else makes tasks; without one the user did. */
  readonly origin?: string
  readonly userId?: string | undefined
}

export interface TaskMigrateAnswer {
  readonly ok: boolean
  readonly error?: string
  readonly state: TaskQueueState
}

/** The little that the terminal panes need of a queue. */
export interface TaskAnchorState {
  readonly sessionId: string
  readonly currentTaskId?: string
  readonly items: readonly Pick<TaskItem, 'id' | 'status'>[]
}

export interface TaskDraft {
  readonly title: string
  readonly detail: string
}

/** What a language model has made of a document. */
export interface ParsedTasks {
  readonly drafts: readonly TaskDraft[]
  /** What is missing among them, or why there are none. */
  readonly note?: string
  readonly error?: string
}
