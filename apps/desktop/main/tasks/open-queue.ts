import type { CloudAuth } from '../cloud/cloud-auth.ts'
import { phoneTaskHandlers } from './phone-handlers.ts'
import { QueueFollowers } from './queue-followers.ts'
import { type TaskHandlerServices, taskHandlers } from './task-handlers.ts'
import { type QueueSensing, TaskQueue } from './task-queue.ts'
import type { QueueTerminals } from './task-queue-pump.ts'

/** The task queue of each agent terminal, with what an earlier run left in the file. */
export function openQueue(options: {
  readonly terminals: QueueTerminals
  readonly sensing: QueueSensing
  readonly file: string
  /** Where agents report what they have finished, also while we were away. */
  readonly eventFolder: string
  readonly services: TaskHandlerServices
  readonly auth: Pick<CloudAuth, 'getCurrentUser'>
}) {
  const { terminals, sensing, file, eventFolder, services, auth } = options
  const queue = new TaskQueue(terminals, sensing, () => auth.getCurrentUser()?.id)
  queue.initTaskQueue(file, eventFolder)
  const followers = new QueueFollowers()
  return {
    queue,
    followers,
    handlers: taskHandlers(queue, followers, services),
    phoneHandlers: phoneTaskHandlers(queue, services),
    dispose() {
      queue.flushTaskQueue()
      queue.dispose()
    },
  }
}
