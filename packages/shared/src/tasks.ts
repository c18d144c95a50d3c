export type TaskStatus = 'queued' | 'paused' | 'executing' | 'needs_review' | 'done' | 'aborted' | 'logged'
export type TaskQueueStatus = 'idle' | 'running' | 'paused' | 'stopped'
export type TaskBlockedReason = 'permission' | 'cli_busy' | 'manual'

export interface TaskImageRef {
  readonly name: string
  /** The attachment's address (`kelvaron-file://attachments/…`). */
  readonly fileUrl: string
  readonly filePath: string
}

export type TaskContentPart =
  { readonly kind: 'text'; readonly text: string } | ({ readonly kind: 'img' } & TaskImageRef)

/** An earlier task that this one follows up. */
export interface TaskQuote {
  readonly taskId: string
  readonly title: string
  readonly detail?: string
  readonly result?: string
  readonly resultDetail?: string
}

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
export interface TaskInput {
  readonly title?: string
  readonly detail?: string
  readonly sourceFile?: string
  readonly images?: readonly TaskImageRef[]
  readonly parts?: readonly TaskContentPart[]
  readonly quote?: TaskQuote
  readonly origin?: string
}

export type TaskPatch = Pick<TaskInput, 'title' | 'detail' | 'images' | 'parts'>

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
