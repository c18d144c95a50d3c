import type { PlanProgress, PlanRun, TaskItem, TaskQueueState, TaskStatus } from '@kelvaron/shared'
import { ENDED_BY_USER } from '../tasks/task-queue-rules.ts'

const BY_USER: ReadonlySet<string> = new Set(Object.values(ENDED_BY_USER))

export type PlanRunEnd = Omit<PlanRun, 'at'>

/** Tells from the states of a terminal's queue how far the tasks of one run are. The user's own tasks never count. */
export class PlanRunTracker {
  sessionId: string
  readonly #earlier: ReadonlySet<string>
  /** The places in the plan of the tasks that this run does. */
  readonly #places: readonly number[]
  /** The run's tasks in their order, as they were last seen. Finished ones may have been cleared away since. */
  readonly #seen = new Map<string, TaskStatus>()
  /** Why a task was not done, as where the agent isn't installed or nobody is logged in to it. */
  #failure = ''
  #isQueued = false
  #waitsForUser = false
  #hasSeenRunning = false

  /** `earlier`: what stood in the queue before the run's tasks. */
  constructor(sessionId: string, earlier: readonly TaskItem[], places: readonly number[]) {
    this.sessionId = sessionId
    this.#earlier = new Set(earlier.map(({ id }) => id))
    this.#places = places
  }

  /** All tasks of the run are in this queue. What is added from now on is the user's. */
  queued(state: TaskQueueState): void {
    this.#note(state)
    this.#isQueued = true
  }

  /** Whether tasks of this run stand in that queue. */
  isIn({ items }: TaskQueueState): boolean {
    return this.#isQueued && items.some(({ id }) => this.#seen.has(id))
  }

  holds(taskId: string): boolean {
    return this.#seen.has(taskId)
  }

  get progress(): PlanProgress {
    const statuses = [...this.#seen.values()]
    return {
      state: this.#waitsForUser || statuses.includes('needs_review') ? 'asking' : 'working',
      tasks: this.#places,
      done: this.#places.filter((_, place) => statuses[place] === 'done'),
      aborted: statuses.filter((status) => status === 'aborted').length,
    }
  }

  /** Answers how the run ended, once it has. */
  see(state: TaskQueueState): PlanRunEnd | undefined {
    const present = this.#note(state)
    // taken away by the user
    if (present.length === 0) return this.#isQueued ? this.#end(this.#seen.size, true) : undefined
    this.#hasSeenRunning ||= state.status === 'running'
    // the first states that come from queueing the tasks say nothing of their end
    if (!this.#hasSeenRunning) return undefined
    const isOver = state.status === 'idle' || state.status === 'stopped'
    if (!isOver && !present.every(({ status }) => isFinal(status))) return undefined

    const ids = new Set(present.map(({ id }) => id))
    const total = [...this.#seen].filter(([id, status]) => ids.has(id) || isFinal(status)).length
    return this.#end(total, state.status === 'stopped')
  }

  /** The terminal has closed, and with it the agent that was at work. */
  closed(): PlanRunEnd {
    for (const [id, status] of this.#seen) {
      if (status === 'executing' || status === 'needs_review') this.#seen.set(id, 'aborted')
    }
    return this.#end(this.#seen.size, true)
  }

  #note(state: TaskQueueState): readonly TaskItem[] {
    this.#waitsForUser = waitsForUser(state)
    const own = state.items.filter(({ id }) => (this.#isQueued ? this.#seen.has(id) : !this.#earlier.has(id)))
    for (const { id, status, result = '' } of own) {
      this.#seen.set(id, status)
      if (status === 'aborted' && !BY_USER.has(result)) this.#failure = result
    }
    return own
  }

  #end(total: number, isStopped: boolean): PlanRunEnd {
    const { done, aborted } = this.progress
    const counts = `${done.length}/${total}`
    const rest = aborted > 0 ? `，中止 ${aborted}` : ''
    const end = { done: done.length, aborted, total, sessionId: this.sessionId }
    // nobody has stopped it
    if (this.#failure && done.length === 0) return { ...end, summary: this.#failure }
    const reason = this.#failure && `：${this.#failure}`
    return isStopped
      ? { ...end, summary: `已停止（${counts} 完成${rest}）${reason}`, stopped: true, ...leftOf(this.progress) }
      : { ...end, summary: `完成 ${counts}${rest}` }
  }
}

/** What is still to be done after an interruption; nothing where all or none of it was done. */
export function leftOf({ tasks, done, isOutdated }: PlanProgress): { readonly left?: readonly number[] } {
  const left = tasks.filter((place) => !done.includes(place))
  return done.length > 0 && left.length > 0 && !isOutdated ? { left } : {}
}

/**
 * A question, but also a text in the agent's box that nobody has sent: until he comes nothing goes on. Who is changing a
 * task hears of that elsewhere, and not while he is at it.
 */
function waitsForUser({ status, waitsFor }: TaskQueueState): boolean {
  return status === 'running' && waitsFor !== undefined && !['start', 'work', 'limit', 'edit'].includes(waitsFor)
}

function isFinal(status: TaskStatus): boolean {
  return status === 'done' || status === 'aborted'
}
