import { amount, flag, listOf, maybe, oneOf, text } from '../readers.ts'
import {
  type TaskAnchorState,
  type TaskDraft,
  type TaskMigrateAnswer,
  type TaskQueueState,
  taskInput,
  taskPatch,
} from '../tasks.ts'
import { event, message, type Outcome, request } from './rows.ts'

const sessionId = text
const taskId = text

export const taskRows = {
  taskGet: request<TaskQueueState>()(sessionId),
  taskAdd: request<TaskQueueState>()(sessionId, taskInput),
  taskAddBulk: request<TaskQueueState>()(sessionId, listOf(taskInput)),
  taskUpdate: request<TaskQueueState>()(sessionId, taskId, taskPatch),
  /** All tasks that the user is correcting in this window just now: they wait for him. */
  tasksInEdit: message(listOf(taskId)),
  taskRemove: request<TaskQueueState>()(sessionId, taskId),
  /** By so many places, up when negative. */
  taskMove: request<TaskQueueState>()(sessionId, taskId, amount),
  /** The second task is the one to stand beside. */
  taskMoveTo: request<TaskQueueState>()(sessionId, taskId, taskId, oneOf('before', 'after')),
  taskSetPaused: request<TaskQueueState>()(sessionId, taskId, flag),
  taskStart: request<TaskQueueState>()(sessionId),
  taskPauseQueue: request<TaskQueueState>()(sessionId),
  taskResumeQueue: request<TaskQueueState>()(sessionId),
  /** `true` also interrupts the task that runs. */
  taskStop: request<TaskQueueState>()(sessionId, maybe(flag)),
  taskSkipCurrent: request<TaskQueueState>()(sessionId),
  taskClear: request<TaskQueueState>()(sessionId),
  taskMarkDone: request<TaskQueueState>()(sessionId, listOf(taskId)),
  taskRetry: request<TaskQueueState>()(sessionId, taskId),
  /** To the terminal named last. */
  taskMigrate: request<TaskMigrateAnswer>()(sessionId, taskId, sessionId),
  /** A line for the agent itself, such as `/compact`. */
  taskRunCommand: request<Outcome>()(sessionId, text),
  taskSessionAlive: request<{ ok: boolean }>()(sessionId),
  taskParseContent: request<{ drafts: readonly TaskDraft[]; error?: string }>()(text),
  onTaskState: event<TaskQueueState>(),
  onTaskAnchorState: event<TaskAnchorState>(),
}
