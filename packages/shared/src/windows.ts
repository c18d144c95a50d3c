import type { TaskContentPart, TaskImageRef, TaskQuote } from './tasks.ts'

/** Which screen a window shows; the part of its address after `#`. */
export type WindowRoute =
  '/main' | '/floating' | '/perm-popup' | '/taskq-window' | '/task-detail-window' | '/image-preview'

/** The views of the main window that others can ask for. */
export type AppView = 'report' | 'terminal' | 'schedule' | 'deploy' | 'model' | 'settings'

export interface Rect {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** Folder and agent command of the terminal that the task window shows. */
export interface PaneInfo {
  readonly cwd: string
  readonly cliCmd?: string
}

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

export interface ImagePreview {
  readonly url: string
  readonly name?: string
}

/** One task as the detail window shows it: a snapshot, made when its row was clicked. */
export interface TaskDetailPayload {
  readonly sessionId: string
  readonly taskId: string
  readonly title: string
  /** 1-based place in the day's list. */
  readonly index: number
  readonly groupName: string
  readonly sessionName: string
  readonly quote?: TaskQuote
  readonly typeLabel: string
  readonly statusText: string
  readonly started: boolean
  readonly running: boolean
  readonly start?: string
  readonly end?: string
  readonly dur: string | null
  readonly detail: string
  readonly parts?: readonly TaskContentPart[]
  readonly images?: readonly TaskImageRef[]
  readonly result?: string
  readonly resultDetail?: string
  readonly interruptedAt?: number
  readonly hasPrev: boolean
  readonly hasNext: boolean
}

export interface TaskDetailNav {
  readonly sessionId?: string
  readonly taskId?: string
  readonly dir?: -1 | 1
}

/** Queued tasks on their way from the task list to a new scheduled plan. */
export interface ScheduleDraft {
  readonly items: readonly {
    readonly title: string
    readonly detail: string
    readonly images: readonly TaskImageRef[]
  }[]
  readonly cwd?: string
  readonly cliCmd?: string
  readonly source: { readonly sessionId: string; readonly taskIds: readonly string[] }
}
