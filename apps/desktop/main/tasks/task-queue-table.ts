import type { TaskQueueState } from '@kelvaron/shared'
import { Listeners } from '../kit/listeners.ts'
import { makeEmpty } from './task-queue-rules.ts'

/** What only this run needs to know of a queue. Its moments are those of the steady clock. */
interface QueueRuntime {
  /** Until then a prompt is about to be answered by the application itself. */
  autoGraceUntil: number
  /** When the current task was handed to the agent. */
  taskBegunAt: number
  /** The number of the agent that got it, as far as one can be seen. */
  process?: string | undefined
  /** What its agent had left running before that. */
  leftRunning?: string
  /** Since when the agent has not drawn anything that could be judged. */
  bootWaitSince?: number | undefined
  /** The agent was seen ready before. */
  wasReady?: boolean
  /** When to look again whether the agent is still there. */
  agentCheckAt?: number | undefined
  /** A shell stood where the agent was when that was last looked at. */
  isAgentGone?: boolean
  /** It only sleeps behind that shell. */
  isAgentAsleep?: boolean
  /** No task is written before this time: the agent is still redrawing its screen, or may have a question. */
  settleUntil: number
  /** The instruction typed into the agent whose answer is still to come. */
  pendingLogId?: string | undefined
}

/**
 * All queues in memory. States are never changed in place, so everybody may keep what was handed out, and whoever saves
 * sees what is new by comparing references.
 */
export class QueueTable {
  readonly #states = new Map<string, TaskQueueState>()
  readonly #runtimes = new Map<string, QueueRuntime>()
  readonly #owners = new Map<string, string>()

  /** Terminals that the application opened for its own work. */
  readonly machines = new Set<string>()
  /** Queues of earlier runs that wait for their terminal to be opened again. */
  readonly stored = new Set<string>()
  /** Where the agents write down the ends of their turns; empty when queues aren't stored. */
  spoolFolder = ''
  readonly published = new Listeners<[TaskQueueState]>('[TaskQueue] state')
  /** Something has to be saved. `isTyping`: the next change comes with the next key. */
  readonly changed = new Listeners<[isTyping: boolean]>('[TaskQueue] change')

  peek(sessionId: string): TaskQueueState | undefined {
    return this.#states.get(sessionId)
  }

  getQueue(sessionId: string): TaskQueueState {
    let state = this.#states.get(sessionId)
    if (!state) {
      state = makeEmpty(sessionId, Date.now())
      this.#states.set(sessionId, state)
    }
    return state
  }

  states(): TaskQueueState[] {
    return [...this.#states.values()]
  }

  /** The only way by which a change reaches anybody else. */
  emit(state: TaskQueueState): void {
    // it also tells two states of one moment apart
    const updatedAt = Math.max(Date.now(), (this.#states.get(state.sessionId)?.updatedAt ?? 0) + 1)
    const published = { ...state, updatedAt }
    this.#states.set(state.sessionId, published)
    // first of all it must be saved, whatever the receivers do
    this.changed.emit(false)
    this.published.emit(published)
  }

  /** What is just being typed: saved, though nobody is told. */
  keep(state: TaskQueueState): void {
    this.#states.set(state.sessionId, state)
    this.changed.emit(true)
  }

  /** A queue of an earlier run; nobody is told. */
  addStored(state: TaskQueueState, owner: string | undefined): void {
    this.#states.set(state.sessionId, state)
    this.stored.add(state.sessionId)
    if (owner) this.#owners.set(state.sessionId, owner)
  }

  runtime(sessionId: string): QueueRuntime {
    let runtime = this.#runtimes.get(sessionId)
    if (!runtime) {
      runtime = { autoGraceUntil: 0, taskBegunAt: 0, settleUntil: 0 }
      this.#runtimes.set(sessionId, runtime)
    }
    return runtime
  }

  get owners(): ReadonlyMap<string, string> {
    return this.#owners
  }

  setOwner(sessionId: string, key: string): void {
    if (this.#owners.get(sessionId) === key) return
    this.#owners.set(sessionId, key)
    this.changed.emit(false)
  }

  dropOwner(sessionId: string): void {
    this.#owners.delete(sessionId)
  }

  drop(sessionId: string): void {
    this.#states.delete(sessionId)
    this.#runtimes.delete(sessionId)
    this.#owners.delete(sessionId)
    this.machines.delete(sessionId)
    this.stored.delete(sessionId)
  }
}
