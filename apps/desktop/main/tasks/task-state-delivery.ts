import { cutText, isOver, type TaskAnchorState, type TaskItem, type TaskQueueState } from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import { sendTo } from '../host/send.ts'
import type { QueueFollowers } from './queue-followers.ts'
import { blockedReasonOf } from './task-queue-rules.ts'

/** As much of a text as the phone's list shows. */
const PHONE_TEXT_MAX = 120
/** With as many tasks, the longest texts and some pictures, a list still fits into a frame. */
const PHONE_TASKS_MAX = 300

type StateWindow = Pick<HostWindow, 'isDestroyed' | 'send'>

interface TaskStateTargets {
  readonly terminalWindow?: StateWindow
  readonly taskWindow?: StateWindow
  /** The terminal whose tasks the task window shows. */
  readonly taskWindowSessionId?: string
  /** Shows one task, maybe of another terminal. */
  readonly detailWindow?: StateWindow
}

function taskAnchorState(state: TaskQueueState): TaskAnchorState {
  return {
    sessionId: state.sessionId,
    ...(state.currentTaskId && { currentTaskId: state.currentTaskId }),
    items: state.items.map(({ id, status }) => ({ id, status })),
  }
}

/** One operation often publishes several states in a row; windows and the phone only need the last. */
export function newestState(deliver: (state: TaskQueueState) => void): (state: TaskQueueState) => void {
  const waiting = new Map<string, TaskQueueState>()
  return (state) => {
    if (waiting.size === 0) {
      queueMicrotask(() => {
        const states = [...waiting.values()]
        waiting.clear()
        for (const newest of states) deliver(newest)
      })
    }
    waiting.set(state.sessionId, state)
  }
}

/** Only the windows that show the tasks get them. */
export function deliverDesktopTaskState(
  state: TaskQueueState,
  followers: QueueFollowers,
  targets: TaskStateTargets,
): void {
  sendTo(targets.terminalWindow, 'onTaskAnchorState', taskAnchorState(state))
  if (targets.taskWindowSessionId === state.sessionId) followers.tell(targets.taskWindow, state)
  if (followers.follows(targets.detailWindow, state.sessionId)) followers.tell(targets.detailWindow, state)
}

/**
 * The relay refuses large frames: the phone gets lists without results and reads one task's whole record on demand. What
 * is over gathers for months; of that it gets the newest.
 */
export function slimTaskStateForBridge(state: TaskQueueState) {
  const firstKept = state.items.length - PHONE_TASKS_MAX
  const items = state.items.filter((task, index) => index >= firstKept || !isOver(task))
  return { ...state, items: items.map(slimTask), blockedReason: blockedReasonOf(state) }
}

function slimTask(task: TaskItem): TaskItem {
  const { parts: _parts, resultDetail: _resultDetail, correction: _correction, userId: _userId, quote, ...rest } = task
  return {
    ...rest,
    detail: cutText(task.detail, PHONE_TEXT_MAX),
    ...(task.result !== undefined && { result: cutText(task.result, PHONE_TEXT_MAX) }),
    ...(quote && { quote: { taskId: quote.taskId, title: quote.title } }),
  }
}
