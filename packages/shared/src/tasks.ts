import { either, filledText, listOf, maybe, only, type ReadBy, record, text, textOrEmpty } from './readers.ts'

export type TaskStatus = 'queued' | 'paused' | 'executing' | 'needs_review' | 'done' | 'aborted' | 'logged'
export type TaskQueueStatus = 'idle' | 'running' | 'paused' | 'stopped'
export type TaskBlockedReason = 'permission' | 'cli_busy' | 'manual'

export const taskImageRef = record({
  name: filledText,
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

export interface TaskItem {
  readonly id: string
  readonly title: string
  readonly detail: string
  readonly sourceFile?: string
  readonly images?: readonly TaskImageRef[]
  readonly parts?: readonly TaskContentPart[]
  readonly quote?: TaskQuote
  /** `manual`, `plan`, `cli`, or what a caller gave. */
  readonly origin: string
  readonly status: TaskStatus
  readonly order: number
  readonly createdAt: number
  readonly startedAt?: number
  readonly finishedAt?: number
  readonly result?: string
  readonly resultDetail?: string
  readonly interruptedAt?: number
  readonly anchorStale?: boolean
  readonly resumedAt?: number
}

export interface TaskQueueState {
  readonly sessionId: string
  readonly items: readonly TaskItem[]
  readonly status: TaskQueueStatus
  readonly currentTaskId?: string
  readonly blockedReason?: TaskBlockedReason
  readonly updatedAt: number
}

/** What a page, the phone or a plan hands over to make a task. */
export const taskInput = record({
  title: maybe(text),
  detail: maybe(text),
  sourceFile: maybe(text),
  images: maybe(listOf(taskImageRef)),
  parts: maybe(listOf(taskContentPart)),
  quote: maybe(taskQuote),
})
export type TaskInput = ReadBy<typeof taskInput> & {
  /** Set by whoever else makes tasks; without one the user did. */
  readonly origin?: string
}

const { title, detail, images, parts } = taskInput.entries
export const taskPatch = record({ title, detail, images, parts })
export type TaskPatch = ReadBy<typeof taskPatch>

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
