import { changeBetween, type TaskQueueNews, type TaskQueueState } from '@kelvaron/shared'
import type { HostWindow } from '../host/host.ts'
import { sendTo } from '../host/send.ts'

type Page = Pick<HostWindow, 'isDestroyed' | 'send'>

/** The pages that follow a queue get only what changes in it: all of it can exceed a megabyte. */
export class QueueFollowers {
  /** What each has been told last. */
  readonly #told = new WeakMap<Page, TaskQueueState>()

  follow(page: Page, state: TaskQueueState): TaskQueueState {
    this.#told.set(page, state)
    return state
  }

  follows(page: Page | undefined, sessionId: string): boolean {
    return page !== undefined && this.#told.get(page)?.sessionId === sessionId
  }

  tell(page: Page | undefined, state: TaskQueueState): void {
    if (!page) return
    sendTo(page, 'onTaskState', this.answer(page, state))
    if (this.follows(page, state.sessionId)) this.#told.set(page, state)
  }

  /** The same for who has asked for the change. He has heard of it before the answer comes, if he is told at all. */
  answer(page: Page, state: TaskQueueState): TaskQueueNews {
    const before = this.#told.get(page)
    return before?.sessionId === state.sessionId ? changeBetween(before, state) : state
  }
}
