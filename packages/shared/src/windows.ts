import { amount, filledText, flag, listOf, maybe, orNull, type ReadBy, record, text } from './readers.ts'
import { taskContentPart, taskImageRef, taskQuote } from './tasks.ts'

/** Which screen a window shows; the part of its address after `#`. */
export type WindowRoute =
  '/main' | '/floating' | '/perm-popup' | '/taskq-window' | '/task-detail-window' | '/image-preview'

/** The views of the main window in the order of its rail. */
export const APP_VIEWS = ['terminal', 'schedule', 'deploy', 'report', 'model', 'settings'] as const
export type AppView = (typeof APP_VIEWS)[number]

/** What an end of Pelora would cut off, by the names that the user has given, or lose. */
export interface WorkInProgress {
  readonly terminals: readonly string[]
  readonly deployments: readonly string[]
  /** A form of the main window holds what isn't saved. */
  readonly hasOpenForm: boolean
}

export function isAnyWork({ terminals, deployments, hasOpenForm }: WorkInProgress): boolean {
  return terminals.length > 0 || deployments.length > 0 || hasOpenForm
}

export interface Rect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** Folder and agent command of the terminal that the task window shows. */
export const paneInfo = record({ cwd: text, cliCmd: maybe(text) })
export type PaneInfo = ReadBy<typeof paneInfo>

export interface TaskWindowState {
  readonly open: boolean
  readonly sessionId: string | null
  /** null: the task window floats. */
  readonly dock: 'left' | 'right' | null
}

export interface TaskWindowSession {
  readonly sessionId: string | null
  readonly paneInfo?: PaneInfo
  readonly group: string
  readonly name: string
}

export interface TaskSessionEntry {
  readonly sessionId: string
  readonly group: string
  readonly name: string
  readonly cliCmd?: string
  readonly running: boolean
}

export interface TaskWindowSessions {
  readonly current: string | null
  /** The agent terminal last selected in the main window; empty when it is gone. */
  readonly active: string
  readonly sessions: readonly TaskSessionEntry[]
}

export const imagePreview = record({ url: filledText, name: maybe(text) })
export type ImagePreview = ReadBy<typeof imagePreview>

/** One task as the detail window shows it. */
export const taskDetailPayload = record({
  sessionId: text,
  taskId: text,
  title: text,
  /** Whose list the user steps through; without one, today's. */
  day: maybe(text),
  /** 1-based place in the day's list. */
  index: amount,
  groupName: text,
  sessionName: text,
  quote: maybe(taskQuote),
  typeLabel: text,
  statusText: text,
  started: flag,
  running: flag,
  start: maybe(text),
  end: maybe(text),
  dur: orNull(text),
  detail: text,
  parts: maybe(listOf(taskContentPart)),
  images: maybe(listOf(taskImageRef)),
  result: maybe(text),
  resultDetail: maybe(text),
  interruptedAt: maybe(amount),
  hasPrev: flag,
  hasNext: flag,
})
export type TaskDetailPayload = ReadBy<typeof taskDetailPayload>

/** Queued tasks on their way from the task list to a new scheduled plan. */
export const scheduleDraft = record({
  items: listOf(record({ title: text, detail: text, images: listOf(taskImageRef) })),
  cwd: maybe(text),
  cliCmd: maybe(text),
  source: record({ sessionId: text, taskIds: listOf(text) }),
})
export type ScheduleDraft = ReadBy<typeof scheduleDraft>
