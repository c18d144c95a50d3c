import { type TaskHandlerServices, taskHandlers } from './task-handlers.ts'
import { type QueueSensing, type QueueTerminals, TaskQueue } from './task-queue.ts'

/** The task queue of each agent terminal, with what an earlier run left in the file. */
export function openQueue(options: {
  readonly terminals: QueueTerminals
  readonly screens: QueueSensing
  readonly file: string
  readonly services: TaskHandlerServices
}) {
  const { terminals, screens, file, services } = options
  const queue = new TaskQueue(terminals, screens)
  queue.initTaskQueue(file)
  return {
    queue,
    handlers: taskHandlers(queue, services),
    dispose() {
      queue.flushTaskQueue()
      queue.dispose()
    },
  }
}
