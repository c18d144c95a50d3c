import type { TaskQueueNews } from '../queue-change.ts'
import { amount, flag, listOf, maybe, oneOf, oneOrMore, text } from '../readers.ts'
import {
  type ParsedTasks,
  type TaskAnchorState,
  type TaskMigrateAnswer,
  type TaskQueueState,
  taskCorrection,
  taskInput,
} from '../tasks.ts'
import { event, message, type Outcome, request } from './rows.ts'

const sessionId = text
const taskId = text

export const taskRows = {
  /** `true`: the page follows this queue, and from now on all answers and events bring it only what has changed. */
  taskGet: request<TaskQueueState>()(sessionId, maybe(flag)),
  taskAdd: request<TaskQueueNews>()(sessionId, taskInput),
  taskAddBulk: request<TaskQueueNews>()(sessionId, listOf(taskInput)),
  /** Saves a correction. It stays one while the task can't take it, or if its text was changed elsewhere meanwhile. */
  taskUpdate: request<TaskQueueNews>()(sessionId, taskId, taskCorrection),
  /** Keeps what was changed of a task and not saved yet; without it, nothing is left to save. */
  taskCorrect: request<TaskQueueNews>()(sessionId, taskId, maybe(taskCorrection)),
  /** All tasks whose form is open in this window, though nothing may be written there yet: they wait as well. */
  tasksInEdit: message(listOf(taskId)),
  taskRemove: request<TaskQueueNews>()(sessionId, oneOrMore(taskId)),
  /** By so many places, up when negative. */
  taskMove: request<TaskQueueNews>()(sessionId, taskId, amount),
  /** The second task is the one to stand beside. */
  taskMoveTo: request<TaskQueueNews>()(sessionId, taskId, taskId, oneOf('before', 'after')),
  taskSetPaused: request<TaskQueueNews>()(sessionId, taskId, flag),
  taskStart: request<TaskQueueNews>()(sessionId),
  taskPauseQueue: request<TaskQueueNews>()(sessionId),
  taskResumeQueue: request<TaskQueueNews>()(sessionId),
  /** `true` also interrupts the task that runs. */
  taskStop: request<TaskQueueNews>()(sessionId, maybe(flag)),
  taskSkipCurrent: request<TaskQueueNews>()(sessionId),
  taskClear: request<TaskQueueNews>()(sessionId),
  taskMarkDone: request<TaskQueueNews>()(sessionId, listOf(taskId)),
  taskRetry: request<TaskQueueNews>()(sessionId, taskId),
  /** To the terminal named last. */
  taskMigrate: request<TaskMigrateAnswer>()(sessionId, taskId, sessionId),
  /** A line for the agent itself, such as `/compact`. */
  taskRunCommand: request<Outcome>()(sessionId, text),
  taskSessionAlive: request<{ ok: boolean }>()(sessionId),
  taskParseContent: request<ParsedTasks>()(text),
  onTaskState: event<TaskQueueNews>(),
  onTaskAnchorState: event<TaskAnchorState>(),
}
