import type { PhoneHandlers, TaskQueueState } from '@kelvaron/shared'
import { type TaskHandlerServices, withOwnFiles } from './task-handlers.ts'
import type { TaskQueue } from './task-queue.ts'
import { slimTaskStateForBridge } from './task-state-delivery.ts'

export function phoneTaskHandlers(
  queue: TaskQueue,
  { attachmentPath }: Pick<TaskHandlerServices, 'attachmentPath'>,
): PhoneHandlers<'tasks'> {
  /** Any id would get a queue of its own, and keep it. */
  const known = (sessionId: string) => {
    if (queue.taskQueueSessionAlive(sessionId) || queue.taskQueuePeek(sessionId)) return sessionId
    throw new Error('终端不存在，请刷新后重试')
  }
  /** A terminal that nobody uses is closed after some hours. Its queue would be shown at work, and nobody would do any. */
  const open = (sessionId: string) => {
    if (queue.taskQueueSessionAlive(known(sessionId))) return sessionId
    throw new Error('终端已关闭，请重新打开后再试')
  }
  /** Changes the queue of a terminal and answers how it stands then. */
  const changed = (sessionId: string, change: (sessionId: string) => TaskQueueState) =>
    slimTaskStateForBridge(change(known(sessionId)))
  return {
    'task:list': ({ sessionId }) => changed(sessionId, (id) => queue.taskQueueGet(id)),
    'task:start': ({ sessionId }) => changed(open(sessionId), (id) => queue.taskQueueContinue(id)),
    'task:pauseQueue': ({ sessionId }) => changed(sessionId, (id) => queue.taskQueuePause(id)),
    'task:resumeQueue': ({ sessionId }) => changed(open(sessionId), (id) => queue.taskQueueResume(id)),
    'task:stop': ({ sessionId, abortCurrent }) => changed(sessionId, (id) => queue.taskQueueStop(id, abortCurrent)),
    'task:clear': ({ sessionId }) => changed(sessionId, (id) => queue.taskQueueClearFinished(id)),
    'task:add': ({ sessionId, ...task }) =>
      changed(open(sessionId), (id) => queue.taskQueueAdd(id, withOwnFiles(task, attachmentPath))),
    'task:addBulk': ({ sessionId, items }) => {
      const tasks = items.map((task) => withOwnFiles(task, attachmentPath))
      return changed(open(sessionId), (id) => queue.taskQueueAddBulk(id, tasks))
    },
    'task:update': ({ sessionId, taskId, ...patch }) =>
      changed(sessionId, (id) => {
        const before = queue.taskQueueGet(id)
        const after = queue.taskQueueUpdate(id, taskId, withOwnFiles(patch, attachmentPath))
        // no queue waits for a form on the phone, so its task may have begun, or be gone, before the words arrive
        if (after === before) throw new Error('修改没有保存：这条任务已经开始执行，或刚在别处改过')
        return after
      }),
    'task:remove': ({ sessionId, taskId }) =>
      changed(sessionId, (id) => {
        if (queue.taskQueueGet(id).items.some((task) => task.id === taskId && task.correction)) {
          throw new Error('电脑上正在修改这条任务，还没有保存，不能删除。可以先暂停它。')
        }
        return queue.taskQueueRemove(id, taskId)
      }),
    'task:move': ({ sessionId, taskId, delta }) =>
      changed(sessionId, (id) => queue.taskQueueMove(id, taskId, delta === -1 ? -1 : 1)),
    'task:setPaused': ({ sessionId, taskId, paused }) =>
      changed(paused ? sessionId : open(sessionId), (id) => queue.taskQueueSetPaused(id, taskId, paused)),
    'task:detail': ({ sessionId, taskId }) => queue.taskQueueItemDetail(sessionId, taskId),
  }
}
