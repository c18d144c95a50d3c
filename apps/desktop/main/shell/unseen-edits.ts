import { shorten, type TaskItem, type TaskQueueState, type UserNotice } from '@kelvaron/shared'
import { isShown } from '../host/window-common.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { TaskWindow } from './task-window.ts'

/**
 * A queue that waits for a task to be corrected would stand still unnoticed while nobody sees that form, also when its
 * user leaves it half-way. A form in which nothing was written closes by itself.
 */
export function tellOfUnseenEdits(options: {
  readonly taskWindow: Pick<TaskWindow, 'window' | 'sessionId' | 'turnedAway'>
  readonly terminals: Pick<Terminals, 'describeTermSession'>
  readonly tell: (notice: UserNotice) => void
  readonly getUserId: () => string
}): (sessionId: string, state: TaskQueueState) => void {
  const { taskWindow, terminals, tell, getUserId } = options
  /** By terminal. */
  const waiting = new Map<string, { readonly task: TaskItem; isTold: boolean }>()
  const look = () => {
    for (const [sessionId, edit] of waiting) {
      if (edit.isTold || (taskWindow.sessionId === sessionId && isShown(taskWindow.window))) continue
      edit.isTold = true
      const { title, correction } = edit.task
      const isOwn = (correction?.userId ?? getUserId()) === getUserId()
      tell({
        title: `${terminals.describeTermSession(sessionId)} 在等${isOwn ? '你' : '另一位用户'}改完任务`,
        body: `「${shorten(title, 20)}」的修改还没有保存：${isOwn ? '在编程任务里保存或取消，队列就会继续' : '在编程任务里暂停它，后面的就会先执行'}`,
        sessionId,
        kind: 'asking',
        // until he comes nothing goes on, maybe a whole night long
        stays: true,
      })
    }
  }
  taskWindow.turnedAway.add(look)
  return (sessionId, { items, waitsFor }) => {
    const next = items.find((task) => task.status === 'queued')
    if (waitsFor !== 'edit' || !next?.correction) {
      waiting.delete(sessionId)
    } else if (!waiting.has(sessionId)) {
      waiting.set(sessionId, { task: next, isTold: false })
      look()
    }
  }
}
