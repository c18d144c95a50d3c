import {
  isTypedAtWork,
  type TaskItem,
  type TaskQueueStatus,
  type TaskStatus,
  type TaskWaitsFor,
} from '@kelvaron/shared'
import type { IconName } from '../widgets/Icon.tsx'

const STATUS_LABEL: Readonly<Record<TaskStatus, string>> = {
  queued: '排队中',
  paused: '已暂停',
  executing: '执行中',
  done: '已完成',
  needs_review: '需确认',
  aborted: '已中止',
  logged: '已完成',
}

/** What the agent works on looks alike, whoever gave it the task. */
export function shownStatus(task: TaskItem): TaskStatus {
  return isTypedAtWork(task) ? 'executing' : task.status
}

/** The application ended while this task ran, and the queue has not gone on since. */
export function isInterrupted(task: TaskItem, queue: TaskQueueStatus | undefined): boolean {
  return task.status === 'queued' && Boolean(task.interruptedAt) && queue !== 'running' && queue !== 'paused'
}

export function taskStatusText(task: TaskItem, queue: TaskQueueStatus | undefined): string {
  if (task.status !== 'queued' || queue === 'running' || queue === 'paused') {
    return STATUS_LABEL[shownStatus(task)]
  }
  return isInterrupted(task, queue) ? '已中断' : '待执行'
}

interface TaskOrigin {
  readonly icon: IconName
  readonly label: string
}

/** Where a task came from. */
export const TASK_ORIGINS = {
  manual: { icon: 'keyboard', label: '在任务清单里输入发送' },
  plan: { icon: 'clock', label: '定时任务到点派发' },
  cli: { icon: 'terminal', label: '在 CLI 终端里直接输入（只登记，不排队执行）' },
  dispatch: { icon: 'chat', label: '在对话里派活' },
} as const satisfies Readonly<Record<string, TaskOrigin>>

export function taskOriginOf({ origin }: Pick<TaskItem, 'origin'>): keyof typeof TASK_ORIGINS {
  return Object.hasOwn(TASK_ORIGINS, origin) ? (origin as keyof typeof TASK_ORIGINS) : 'manual'
}

/** What keeps the queue waiting for the user, and what he can do. */
export const WAITS_FOR_USER_TEXTS: Readonly<
  Record<Exclude<TaskWaitsFor, 'edit' | 'start' | 'work' | 'limit' | 'resume'>, string>
> = {
  answer: '等待你处理权限提示，或回答 CLI 的提问',
  panel: '终端里开着 CLI 的面板（如 /status、/model），按 Esc 关掉它',
  draft: '终端的输入框里还有没发送的文字，或者开着「!」命令模式（按 Esc 退出）',
  letters: '任务已经放进输入框，里面还有你输入的文字：删掉它们，任务就会自动发送',
  enter: '任务已经放进输入框，CLI 还没有收下它：它闲着的话，在终端里按一次回车',
  sleep: 'CLI 被 Ctrl+Z 挂起了，输入 fg 让它继续',
  program: '看不到 CLI 的输入框，可能开着菜单、编辑器或其它程序，也可能是 Pelora 还不认识这个 CLI',
}

/** The tooltip of the button that makes a plan of tasks. */
export function convertTitle(tickedCount: number, tickedOther: number): string {
  if (tickedCount === 0) return '转为定时任务：先勾选排队中的任务'
  return tickedOther > 0
    ? `转为定时任务：勾选里有 ${tickedOther} 条执行中/已完成/已中止，只能转换排队中的任务`
    : `把勾选的 ${tickedCount} 条排队任务转为定时任务`
}
