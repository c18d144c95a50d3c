import {
  isOver,
  type Outcome,
  type TaskCorrection,
  type TaskInput,
  type TaskItem,
  type TaskMigrateAnswer,
  type TaskQueueState,
  textMomentOf,
} from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import { QueueArchive } from './task-queue-archive.ts'
import { QueueIdentity } from './task-queue-identity.ts'
import { type PumpSensing, type QueueTerminals, type TaskEndHandler, TaskPump } from './task-queue-pump.ts'
import {
  ENDED_BY_USER,
  findTask,
  hasTitle,
  hold,
  holdBehindFailure,
  isExecuting,
  isWaiting,
  makeTask,
  markDoneByHand,
  moveTaskBeside,
  nextOrder,
  patchTask,
  release,
  releaseHeld,
  replaceTask,
  sortByOrder,
  swapWithNeighbour,
  taskForOtherQueue,
} from './task-queue-rules.ts'
import { QueueTable } from './task-queue-table.ts'
import { TypedInstructions } from './task-queue-typed.ts'

const log = logOf('TaskQueue')

const CLI_READY_CHECK_MS = 1000

interface TaskQueueHandlers {
  onState(sessionId: string, state: TaskQueueState): void
  onTaskEnd?: TaskEndHandler
  /** Changes can't be stored at the moment, as on a full disk. Told once until they can. */
  onSaveFailing?(): void
}

export type QueueSensing = PumpSensing &
  Pick<Sensing, 'setCliIdleEvents' | 'onCliIdleStateChange' | 'onCliExecutionComplete' | 'onCliPermissionDetected'>

/** The task queue of each agent terminal. Everybody else holds copies of what this publishes. */
export class TaskQueue {
  readonly #terminals: QueueTerminals
  readonly #sensing: QueueSensing
  readonly #table: QueueTable
  readonly #identity: QueueIdentity
  readonly #archive: QueueArchive
  readonly #pump: TaskPump
  readonly #typed: TypedInstructions
  #handlers: TaskQueueHandlers | undefined
  #unsubscribe: (() => void)[] = []
  readonly #getUserId: () => string | undefined
  #isStarted = false

  /** `getUserId`: whose the tasks are that are made now. */
  constructor(terminals: QueueTerminals, sensing: QueueSensing, getUserId: () => string | undefined = () => undefined) {
    this.#terminals = terminals
    this.#sensing = sensing
    this.#getUserId = getUserId
    this.#table = new QueueTable()
    this.#identity = new QueueIdentity(this.#table, terminals)
    this.#archive = new QueueArchive(this.#table, this.#identity, () => this.#handlers?.onSaveFailing?.())
    this.#pump = new TaskPump(this.#table, terminals, sensing, (sessionId, task, remaining) =>
      this.#handlers?.onTaskEnd?.(sessionId, task, remaining),
    )
    this.#typed = new TypedInstructions(this.#table, sensing)
    this.#table.published.add((state) => this.#handlers?.onState(state.sessionId, state))
  }

  /** Loads the stored queues and begins to work. Without a path nothing is ever stored. */
  initTaskQueue(storePath = '', eventFolder = ''): void {
    if (this.#isStarted) return
    this.#isStarted = true
    this.#table.spoolFolder = eventFolder
    if (storePath) this.#archive.open(storePath)
    this.#sensing.setCliIdleEvents({
      onTaskDone: (sessionId, taskId, hasMarker) => this.#pump.onTaskDone(sessionId, taskId, hasMarker),
    })
    this.#unsubscribe = [
      this.#sensing.onCliIdleStateChange((sessionId, state) => this.#pump.onAgentState(sessionId, state)),
      this.#sensing.onCliExecutionComplete((sessionId) => this.#typed.roundEnded(sessionId)),
      this.#sensing.onCliPermissionDetected((event) => this.#pump.onPermissionDetected(event)),
    ]
  }

  setTaskQueueHandlers(handlers: TaskQueueHandlers): void {
    this.#handlers = handlers
  }

  /** Writes what the next save would have written. */
  flushTaskQueue(): void {
    this.#archive.flush()
  }

  dispose(): void {
    for (const unsubscribe of this.#unsubscribe) unsubscribe()
    this.#pump.dispose()
    this.#typed.dispose()
    this.#archive.dispose()
  }

  taskQueueGet(sessionId: string): TaskQueueState {
    this.taskQueueAdoptForSession(sessionId)
    return this.#table.getQueue(sessionId)
  }

  taskQueuePeek(sessionId: string): TaskQueueState | null {
    return this.#table.peek(sessionId) ?? null
  }

  taskQueueItemDetail(sessionId: string, taskId: string): { ok: true; item: TaskItem } | { ok: false; error: string } {
    const state = this.#table.peek(sessionId)
    const item = state && findTask(state, taskId)
    return item ? { ok: true, item } : { ok: false, error: '任务不存在或已被删除' }
  }

  taskQueueSessionAlive(sessionId: string): boolean {
    return this.#terminals.terminal(sessionId).kind !== undefined
  }

  taskQueueAdd(sessionId: string, input: TaskInput): TaskQueueState {
    return hasTitle(input) ? this.taskQueueAddBulk(sessionId, [input]) : this.taskQueueGet(sessionId)
  }

  taskQueueAddBulk(sessionId: string, inputs: readonly TaskInput[]): TaskQueueState {
    const state = holdBehindFailure(this.taskQueueGet(sessionId))
    const now = Date.now()
    const first = nextOrder(state.items)
    const owned = { userId: this.#getUserId() }
    const added = inputs.filter(hasTitle).map((input, index) => makeTask({ ...owned, ...input }, first + index, now))
    this.#table.emit({ ...state, items: sortByOrder([...state.items, ...added]) })
    this.#maybeAutoStart(sessionId)
    return this.taskQueueGet(sessionId)
  }

  taskQueueUpdate(sessionId: string, taskId: string, patch: TaskCorrection): TaskQueueState {
    return this.#change(sessionId, (state) => {
      const task = findTask(state, taskId)
      // the agent has, or had, the old text
      const isGiven = !task || isExecuting(task) || task.status === 'done' || task.status === 'logged'
      // its user hasn't seen the words that he would replace
      const isOvertaken = task && patch.textAt !== undefined && patch.textAt !== textMomentOf(task)
      return !isGiven && !isOvertaken && replaceTask(state, patchTask(task, patch, Date.now()))
    })
  }

  /** Comes with every key press, so only the first and the last of a correction are news to others. */
  taskQueueCorrect(sessionId: string, taskId: string, correction?: TaskCorrection): TaskQueueState {
    const state = this.taskQueueGet(sessionId)
    const task = findTask(state, taskId)
    if (!task || (!task.correction && !correction)) return state
    const corrected = replaceTask(state, { ...task, correction })
    if (task.correction && correction) this.#table.keep(corrected)
    else this.#table.emit(corrected)
    return this.taskQueueGet(sessionId)
  }

  /** Their forms are open just now. When the turn comes to one, the queue waits for its user. */
  taskQueueSetInEdit(taskIds: readonly string[]): void {
    this.#pump.inEdit = new Set(taskIds)
  }

  /** The one at work stays. */
  taskQueueRemove(sessionId: string, taskIds: string | readonly string[]): TaskQueueState {
    return this.#change(sessionId, (state) => {
      const removed = new Set([taskIds].flat().filter((id) => id !== state.currentTaskId))
      return removed.size > 0 && { ...state, items: state.items.filter(({ id }) => !removed.has(id)) }
    })
  }

  taskQueueMoveTo(sessionId: string, taskId: string, referenceId: string, place: 'before' | 'after'): TaskQueueState {
    return this.#change(sessionId, (state) => moveTaskBeside(state, taskId, referenceId, place))
  }

  taskQueueMove(sessionId: string, taskId: string, delta: number): TaskQueueState {
    return this.#change(sessionId, (state) => swapWithNeighbour(state, taskId, delta))
  }

  taskQueueSetPaused(sessionId: string, taskId: string, paused: boolean): TaskQueueState {
    const task = findTask(this.taskQueueGet(sessionId), taskId)
    const isInterrupted = task?.status === 'queued' && task.interruptedAt !== undefined
    if (!paused && (task?.status === 'paused' || isInterrupted))
      return this.#queueAgain(sessionId, { ...task, status: 'queued', held: undefined })
    return this.#change(sessionId, (state) => {
      if (!task || isExecuting(task)) return undefined
      return task.status === 'queued' && paused
        ? replaceTask(state, { ...task, status: 'paused', held: undefined })
        : state
    })
  }

  taskQueueRetry(sessionId: string, taskId: string): TaskQueueState {
    const state = this.taskQueueGet(sessionId)
    const task = findTask(state, taskId)
    if (task?.status !== 'aborted') return state
    // its agent never got it, and has nothing to go on with
    if (task.held) return this.#queueAgain(sessionId, release(task))
    return this.#queueAgain(sessionId, {
      ...task,
      status: 'queued',
      finishedAt: undefined,
      result: undefined,
      resultDetail: undefined,
      interruptedAt: undefined,
      anchorStale: undefined,
      resumedAt: Date.now(),
    })
  }

  taskQueueClearFinished(sessionId: string): TaskQueueState {
    return this.#change(sessionId, (state) => ({ ...state, items: state.items.filter((task) => !isOver(task)) }))
  }

  taskQueueMarkDone(sessionId: string, taskIds: string | readonly string[]): TaskQueueState {
    return this.#change(sessionId, (state) => markDoneByHand(state, [taskIds].flat(), Date.now()))
  }

  taskQueueMigrate(sessionId: string, taskId: string, targetId: string): TaskMigrateAnswer {
    const source = this.taskQueueGet(sessionId)
    const task = findTask(source, taskId)
    const error = this.#migrateError(sessionId, targetId, task)
    if (error || !task) return { ok: false, error, state: source }

    this.#change(sessionId, (state) => ({ ...state, items: state.items.filter((other) => other.id !== taskId) }))
    this.#pump.pump(sessionId)
    const target = this.#table.getQueue(targetId)
    const moved = taskForOtherQueue(task, target, Date.now())
    const { items } = moved.status === 'queued' ? holdBehindFailure(target) : target
    this.#table.emit({ ...target, items: sortByOrder([...items, moved]) })
    if (moved.status === 'queued') this.#goOn(targetId)
    log.info(`迁移任务 ${taskId}（${task.status}）：${sessionId} → ${targetId}`)
    return { ok: true, state: this.taskQueueGet(sessionId) }
  }

  #migrateError(sessionId: string, targetId: string, task: TaskItem | undefined): string | undefined {
    if (!targetId || targetId === sessionId) return '目标终端不能是当前终端'
    const { kind } = this.#terminals.terminal(targetId)
    if (!kind) return '目标终端已经关闭了'
    if (kind !== 'cli') return '只能迁移到 AI CLI 终端'
    if (!task) return '任务不存在（可能已被删除）'
    if (!isWaiting(task) && task.status !== 'aborted') return '只有排队中、已暂停或已中止的任务可以迁移'
    return undefined
  }

  /** The user takes up what was held when the queue was stopped. Nobody else may. */
  taskQueueContinue(sessionId: string): TaskQueueState {
    this.#change(sessionId, releaseHeld)
    return this.taskQueueStart(sessionId)
  }

  taskQueueStart(sessionId: string): TaskQueueState {
    return this.#run(
      sessionId,
      (state) => state.status !== 'running' && state.items.some((task) => task.status === 'queued'),
    )
  }

  taskQueueResume(sessionId: string): TaskQueueState {
    return this.#run(sessionId, (state) => state.status === 'paused')
  }

  /** The running task goes on; nothing follows it. */
  taskQueuePause(sessionId: string): TaskQueueState {
    return this.#change(
      sessionId,
      (state) => state.status === 'running' && { ...state, status: 'paused', waitsFor: 'resume' },
    )
  }

  /** What waits is held, so that a new task doesn't bring the stopped ones back. */
  taskQueueStop(sessionId: string, abortCurrent = false): TaskQueueState {
    const result = abortCurrent ? ENDED_BY_USER.stopped : ENDED_BY_USER.untracked
    return this.#change(sessionId, (state) => {
      const stopped = this.#pump.abortCurrent(state, result, abortCurrent)
      return { ...stopped, items: stopped.items.map(hold), status: 'stopped' }
    })
  }

  taskQueueSkipCurrent(sessionId: string): TaskQueueState {
    return this.#change(sessionId, (state) => {
      const task = findTask(state, state.currentTaskId)
      return task && isExecuting(task) && this.#pump.abortCurrent(state, ENDED_BY_USER.skipped, true)
    })
  }

  /** A line for the agent itself, such as `/compact`: no task. */
  taskQueueRunCommand(sessionId: string, command: string): Promise<Outcome> {
    return this.#pump.commands.run(sessionId, command)
  }

  /** For terminals that the application opens for its own work: they never share queues with the user's. */
  taskQueueMarkMachineSession(sessionId: string): void {
    if (sessionId) this.#table.machines.add(sessionId)
  }

  /** Gives a terminal the queue that the same terminal left behind when it was last closed, or was `replaced`. */
  taskQueueAdoptForSession(sessionId: string, replaced?: string): TaskQueueState | undefined {
    try {
      if (!replaced) this.#pump.leaveClosedTerminals()
      return this.#identity.adopt(sessionId, { replaced }) ? this.#table.peek(sessionId) : undefined
    } catch (error) {
      log.warn('adoption failed:', error)
      return undefined
    }
  }

  taskQueueApplyPresetBinds(binds: Readonly<Record<string, string>>): void {
    this.#identity.applyPresetBinds(binds)
  }

  /** Keeps a record of what the user typed straight into the agent. */
  taskQueueLogCliInstruction(sessionId: string, instruction: string): TaskQueueState {
    this.taskQueueAdoptForSession(sessionId)
    this.#typed.add(sessionId, instruction)
    return this.taskQueueGet(sessionId)
  }

  /** It isn't through, as after an agent's question, and nobody but its user can go on with it. */
  taskQueueIsAwaited(sessionId: string): boolean {
    const { status = 'idle', items = [] } = this.#table.peek(sessionId) ?? {}
    return status !== 'idle' && items.some((task) => task.status !== 'done' && task.status !== 'logged')
  }

  /** Answers whether an agent that was just started takes input. */
  async waitCliReady(sessionId: string, timeoutMs: number): Promise<boolean> {
    const since = steadyNow()
    this.#table.runtime(sessionId).bootWaitSince ??= since
    for (;;) {
      await new Promise((resolve) => setTimeout(resolve, CLI_READY_CHECK_MS).unref())
      if (this.#sensing.agent(sessionId).state === 'idle') return true
      if (!this.taskQueueSessionAlive(sessionId) || steadyNow() - since >= timeoutMs) return false
    }
  }

  /** The shell says that it doesn't know a command. At first that may be one of the user's own start files. */
  taskQueueAgentMissing(sessionId: string): boolean {
    const agent = this.#sensing.agent(sessionId)
    return agent.isNotInstalled && agent.presence === 'gone'
  }

  /** Publishes what `change` makes of the queue; nothing when it refuses. */
  #change(sessionId: string, change: (state: TaskQueueState) => TaskQueueState | false | undefined): TaskQueueState {
    const changed = change(this.taskQueueGet(sessionId))
    if (changed) this.#table.emit(changed)
    return this.taskQueueGet(sessionId)
  }

  #run(sessionId: string, mayRun: (state: TaskQueueState) => boolean): TaskQueueState {
    const state = this.taskQueueGet(sessionId)
    if (!mayRun(state)) return state
    this.#table.emit({ ...state, status: 'running', waitsFor: undefined })
    this.#pump.pump(sessionId)
    return this.taskQueueGet(sessionId)
  }

  /** The user wants this task to run, so a paused queue runs again too. */
  #queueAgain(sessionId: string, task: TaskItem): TaskQueueState {
    this.#change(sessionId, (state) => {
      const next = replaceTask(holdBehindFailure(state, findTask(state, task.id)), task)
      return state.status === 'paused' ? { ...next, status: 'running', waitsFor: undefined } : next
    })
    this.#goOn(sessionId)
    return this.taskQueueGet(sessionId)
  }

  #goOn(sessionId: string): void {
    this.#pump.pump(sessionId)
    this.#maybeAutoStart(sessionId)
  }

  /** New work starts a queue that stands still, never one that the user has paused. */
  #maybeAutoStart(sessionId: string): void {
    const state = this.#table.getQueue(sessionId)
    if (state.status === 'running' || state.status === 'paused') return
    this.#table.emit({ ...state, status: 'running' })
    this.#pump.pump(sessionId)
  }
}
