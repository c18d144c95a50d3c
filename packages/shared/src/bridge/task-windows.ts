import { amountOrZero, maybe, oneOf, record, text } from '../readers.ts'
import {
  type ImagePreview,
  imagePreview,
  paneInfo,
  type Rect,
  type ScheduleDraft,
  scheduleDraft,
  type TaskDetailPayload,
  type TaskWindowSession,
  type TaskWindowSessions,
  type TaskWindowState,
  taskDetailPayload,
} from '../windows.ts'
import { event, message, type Outcome, request } from './rows.ts'

const sessionId = text

/** The window with a terminal's tasks, and those that show one task or one picture. */
export const taskWindowRows = {
  openTaskWindow: request<{ ok: boolean } & Partial<TaskWindowState>>()(
    maybe(record({ sessionId, paneInfo: maybe(paneInfo) })),
  ),
  closeTaskWindow: request<Outcome>()(),
  taskWindowReady: message(),
  taskWindowDragStart: request<Outcome | null>()(),
  /** How far the pointer is from where the drag began. */
  taskWindowDrag: request<{ dock: TaskWindowState['dock']; bounds: Rect } | null>()(amountOrZero, amountOrZero),
  taskWindowDragEnd: request<Outcome>()(),
  taskWindowResizeStart: request<{ width: number; min: number } | null>()(),
  taskWindowResize: request<{ width: number; x: number } | null>()(oneOf('left', 'right'), amountOrZero),
  taskWindowResizeEnd: request<Outcome>()(),
  taskWindowState: request<TaskWindowState>()(),
  onTaskWindowState: event<TaskWindowState>(),
  taskWindowSessions: request<TaskWindowSessions>()(),
  taskWindowSelectSession: request<Outcome>()(sessionId),
  taskqActiveSession: message(sessionId),
  onTaskWindowSession: event<TaskWindowSession>(),
  onTermFocusSession: event<{ sessionId: string }>(),
  taskWindowConvertSchedule: request<Outcome>()(scheduleDraft),
  onTaskWindowConvertSchedule: event<ScheduleDraft>(),
  taskDetailOpen: request<Outcome>()(taskDetailPayload),
  taskDetailWindowReady: request<Outcome>()(),
  onTaskDetailData: event<TaskDetailPayload>(),
  openImagePreview: request<Outcome>()(imagePreview),
  imagePreviewWindowReady: request<Outcome>()(),
  onImagePreviewData: event<ImagePreview>(),
}
