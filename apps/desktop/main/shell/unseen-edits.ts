import { shorten, type TaskQueueState, type UserNotice } from '@kelvaron/shared'
import { isShown } from '../host/window-common.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { TaskWindow } from './task-window.ts'

/** A queue that waits for a task to be corrected would stand still unnoticed while nobody sees that form. */
export function tellOfUnseenEdits(options: {
  readonly taskWindow: Pick<TaskWindow, 'window' | 'sessionId'>
  readonly terminals: Pick<Terminals, 'describeTermSession'>
  readonly tell: (notice: UserNotice) => void
}): (sessionId: string, state: TaskQueueState) => void {
  const { taskWindow, terminals, tell } = options
  const waiting = new Set<string>()
  return (sessionId, { items, status, blockedReason, waitsFor }) => {
    if (status !== 'running' || blockedReason === undefined || waitsFor !== 'edit') {
      waiting.delete(sessionId)
      return
    }
    if (waiting.has(sessionId)) return
    waiting.add(sessionId)
    if (taskWindow.sessionId === sessionId && isShown(taskWindow.window)) return
    const title = items.find((task) => task.status === 'queued')?.title ?? ''
    tell({
      title: `${terminals.describeTermSession(sessionId)} 在等你改完任务`,
      body: `「${shorten(title, 20)}」的修改还没有保存：在编程任务里保存或取消，队列就会继续`,
      sessionId,
      kind: 'asking',
    })
  }
}
