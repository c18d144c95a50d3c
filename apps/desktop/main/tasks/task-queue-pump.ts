import type { CliIdleState, CliPermissionEvent, TaskItem, TaskQueueState, TaskWaitsFor } from '@kelvaron/shared'
import { knownAgent } from '../agents/agents.ts'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import { cliIn } from '../terminals/agent-in-front.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { AgentCommands, type CommandTerminals } from './agent-commands.ts'
import { USER_TYPE_GUARD_MS } from './box-visit.ts'
import { InputBoxes } from './input-boxes.ts'
import {
  AGENT_ENDED,
  LEFT_TO_USER,
  readAnswer,
  STILL_RUNNING,
  STOPPED,
  whyGone,
  whyUnfinished,
} from './task-outcome.ts'
import { buildTaskPrompt } from './task-prompt.ts'
import { capResultDetail, currentTask, findTask, isExecuting, isWaiting, replaceTask } from './task-queue-rules.ts'
import type { QueueTable } from './task-queue-table.ts'
import { TaskSubmissions } from './task-submission.ts'

const log = logOf('TaskQueue')

const PUMP_INTERVAL_MS = 1000

/** A freshly started agent has drawn its first screen by then. */
const CLI_BOOT_WAIT_MS = 120_000

/** One that couldn't go on with its last conversation has been started once more by then. */
const SECOND_START_MS = 15_000

/**
 * An agent may look ready for a moment before it asks whether it can trust the folder. That takes a tenth of its start, also
 * where the machine has no time for it.
 */
const FIRST_READY_MS = 2000
const FIRST_READY_SHARE = 0.2
const FIRST_READY_MOST_MS = 20_000

/** After a task the agent still redraws its screen. */
const NEXT_TASK_SETTLE_MS = 1600

/** An agent that ended while it worked: its last words may still be on their way. */
const AGENT_GONE_MS = 5000

/** The echo of the pasted text can look like a prompt. */
const PERMISSION_GRACE_MS = 1500

/** A task whose agent rests waits so long for what it has left running, such as a build. A server would run for ever. */
const LEFT_RUNNING_MS = 1_800_000

/** A prompt in a terminal that answers its prompts by itself is gone within this time. */
const AUTO_APPROVE_GRACE_MS = 6000

const TERMINAL_CLOSED = '终端会话已关闭'
const NEVER_STARTED = `CLI 一直没启动起来（${CLI_BOOT_WAIT_MS / 1000}s 内没有任何输出），任务未执行。请检查这个会话/预设的启动命令（例如 \`claude -c\` 在没有历史会话的目录里会直接退出），或在终端里手动确认。`
const NOT_TAKEN = 'CLI 没有接收任务内容（粘贴后输入框一直是空的），任务未执行。请在终端里看一下它的状态，然后重试。'
const NOT_AN_AGENT = '只能在 AI CLI 终端里执行任务'

export type QueueTerminals = CommandTerminals &
  Pick<Terminals, 'shellStreamList' | 'shellStreamSetTaskSummary' | 'shellStreamSummarizeInstruction'>
export type PumpSensing = Pick<Sensing, 'agent' | 'armCliTask' | 'disarmCliTask'>

/** A task is done, or was given up; never one that its user has stopped himself. `remaining`: how many still wait. */
export type TaskEndHandler = (sessionId: string, task: TaskItem, remaining: number) => void

/** Feeds each running queue's tasks into its agent, one at a time. */
export class TaskPump {
  readonly #table: QueueTable
  readonly #terminals: QueueTerminals
  readonly #sensing: PumpSensing
  readonly #boxes: InputBoxes
  readonly #submissions: TaskSubmissions
  readonly #taskEnded: TaskEndHandler
  readonly commands: AgentCommands
  #ticker: NodeJS.Timeout | undefined
  /** Tasks that would go out with a text that their user is just changing. */
  inEdit: ReadonlySet<string> = new Set()

  constructor(table: QueueTable, terminals: QueueTerminals, sensing: PumpSensing, taskEnded: TaskEndHandler) {
    this.#table = table
    this.#terminals = terminals
    this.#sensing = sensing
    this.#taskEnded = taskEnded
    this.#boxes = new InputBoxes(terminals, sensing)
    this.#submissions = new TaskSubmissions(this.#boxes, {
      isRunning: (sessionId, taskId) => this.#current(sessionId)?.id === taskId,
      onEnter: (sessionId, taskId) => this.#arm(sessionId, taskId),
    })
    this.commands = new AgentCommands(terminals, sensing, this.#boxes)
    table.published.add(() => this.#keepTicking())
  }

  dispose(): void {
    clearInterval(this.#ticker)
    this.#ticker = undefined
    this.#boxes.dispose()
  }

  /** No queue runs, no timer runs. */
  #keepTicking(): void {
    const isNeeded = this.#table.states().some((state) => this.#isFollowed(state))
    if (isNeeded && !this.#ticker) {
      this.#ticker = setInterval(() => this.#tick(), PUMP_INTERVAL_MS)
      this.#ticker.unref()
    } else if (!isNeeded) {
      clearInterval(this.#ticker)
      this.#ticker = undefined
    }
  }

  #tick(): void {
    for (const state of this.#table.states()) this.pump(state.sessionId)
    this.#keepTicking()
  }

  /** Whoever opens a terminal again at once gets back its tasks, but not the one that he has ended by closing it. */
  leaveClosedTerminals(): void {
    for (const { sessionId } of this.#table.states()) {
      if (!this.#terminals.terminal(sessionId).kind) this.pump(sessionId)
    }
  }

  /** A queue of an earlier run waits until its terminal is opened again. In a paused one the agent may still be at work. */
  #isFollowed(state: TaskQueueState): boolean {
    const { sessionId, status } = state
    const isOpen = () => this.#terminals.terminal(sessionId).kind !== undefined
    const isAtWork = status === 'paused' && currentTask(state) !== undefined && isOpen()
    return (status === 'running' || isAtWork) && !this.#table.stored.has(sessionId)
  }

  #current(sessionId: string): TaskItem | undefined {
    const state = this.#table.peek(sessionId)
    return state && currentTask(state)
  }

  pump(sessionId: string): void {
    const state = this.#table.peek(sessionId)
    if (!state || !this.#isFollowed(state)) return
    const current = currentTask(state)
    if (current) {
      const isRunning = state.status === 'running'
      if (isRunning && !this.#terminals.terminal(sessionId).kind) this.#abandon(state, current, TERMINAL_CLOSED)
      else if (isRunning && this.#hasAgentLeft(sessionId)) this.onTaskDone(sessionId, current.id)
      else this.#showWait(state, current)
      return
    }
    const next = state.items.find((task) => task.status === 'queued')
    if (!next) {
      this.#table.emit({ ...state, status: 'idle', currentTaskId: undefined, waitsFor: undefined })
      return
    }
    if (this.#mayWrite(state, next)) this.#execute(state, next)
  }

  /** Looked at rarely: some systems take long to name the program in front. */
  #hasAgentLeft(sessionId: string): boolean {
    const runtime = this.#table.runtime(sessionId)
    const now = steadyNow()
    if (now < (runtime.agentCheckAt ?? 0)) return false
    const wasGone = runtime.isAgentGone === true
    runtime.agentCheckAt = now + AGENT_GONE_MS
    const { presence } = this.#sensing.agent(sessionId)
    runtime.isAgentAsleep = presence === 'asleep'
    runtime.isAgentGone = presence === 'gone' || this.#hasSuccessor(sessionId)
    return wasGone && runtime.isAgentGone
  }

  /** The agent that has the task has ended, and another one is there: often the same, started again. */
  #hasSuccessor(sessionId: string): boolean {
    const { process } = this.#table.runtime(sessionId)
    if (!process || !this.#current(sessionId)) return false
    const now = this.#terminals.terminal(sessionId).foregroundProcess()
    return now !== undefined && now !== process
  }

  /** The order matters: a fresh terminal still shows the shell it was started from until the agent draws its screen. */
  #mayWrite(state: TaskQueueState, next: TaskItem): boolean {
    const { sessionId } = state
    const now = steadyNow()
    const runtime = this.#table.runtime(sessionId)
    const { kind, lastUserStdinAt } = this.#terminals.terminal(sessionId)
    const agent = this.#sensing.agent(sessionId)
    if (kind && kind !== 'cli') return this.#refuse(state, next, NOT_AN_AGENT)
    if (agent.hasDialog) {
      runtime.bootWaitSince = undefined
      // its last question may still stand above a prompt that we don't know
      if (this.#hasAgentLeft(sessionId)) return this.#leaveToShell(state, next)
      return (
        now >= runtime.autoGraceUntil &&
        this.#markBlocked(state, agent.hasPanel && !agent.waitsForAnswer ? 'panel' : 'answer')
      )
    }
    if (now - lastUserStdinAt < USER_TYPE_GUARD_MS) return false
    if (agent.state === 'unknown') return this.#awaitStart(state, next)
    runtime.bootWaitSince = undefined
    // a shell that keeps printing would look busy for ever
    if (agent.isAtShell) return this.#leaveToShell(state, next)
    // whatever else an agent draws before it was ever ready belongs to its start
    const isReady = runtime.wasReady || agent.hasWorkedSince(0)
    if (agent.state === 'busy') return this.#markBlocked(state, isReady && !agent.isGettingReady ? 'work' : 'start')
    if (agent.isLeaving || now < runtime.settleUntil) return false
    const { presence } = agent
    if (presence === 'asleep') return this.#markBlocked(state, 'sleep')
    // some shell prompts look like an agent's input box
    if (presence === 'gone') return this.#refuse(state, next, whyGone(agent))
    if (agent.isCovered || presence === 'replaced') {
      return this.#markBlocked(state, agent.isGettingReady ? 'start' : 'program')
    }
    if (next.correction || this.inEdit.has(next.id)) return this.#markBlocked(state, 'edit')
    if (this.commands.isSending(sessionId)) return false
    const box = this.#boxes.state(sessionId)
    return box === 'draft' ? this.#markBlocked(state, 'draft') : box === 'free'
  }

  /** Its agent has shown nothing yet. */
  #awaitStart(state: TaskQueueState, next: TaskItem): false {
    const { sessionId } = state
    const now = steadyNow()
    const runtime = this.#table.runtime(sessionId)
    const agent = this.#sensing.agent(sessionId)
    const terminal = this.#terminals.terminal(sessionId)
    if (terminal.isOpening) {
      // its user may have to answer his shell first, and the agent then has all the time
      runtime.bootWaitSince = undefined
      return this.#markBlocked(state, 'start')
    }
    runtime.bootWaitSince ??= now
    const waitedMs = now - runtime.bootWaitSince
    const hasFailed = agent.isNotInstalled || (waitedMs >= SECOND_START_MS && agent.isBackAtPrompt)
    const isGone = hasFailed && ['gone', 'asleep'].includes(agent.presence)
    // one that is seen to run still loads, however long that takes
    const isLoading = () => knownAgent(terminal.agentInFront()) !== undefined
    if (!isGone && (waitedMs < CLI_BOOT_WAIT_MS || isLoading())) return this.#markBlocked(state, 'start')
    // its user may start it by hand, and it then has all the time again
    runtime.bootWaitSince = undefined
    if (isGone) return this.#leaveToShell(state, next)
    return this.#refuse(state, next, terminal.kind ? NEVER_STARTED : TERMINAL_CLOSED)
  }

  /** A shell gets no task. But the agent may only sleep behind it. */
  #leaveToShell(state: TaskQueueState, next: TaskItem): false {
    const { sessionId } = state
    const agent = this.#sensing.agent(sessionId)
    return agent.presence === 'asleep' ? this.#markBlocked(state, 'sleep') : this.#refuse(state, next, whyGone(agent))
  }

  /** Answers false, as everything that keeps a task from being written. */
  #markBlocked(state: TaskQueueState, waitsFor: TaskWaitsFor): false {
    if (state.waitsFor !== waitsFor) this.#table.emit({ ...state, waitsFor })
    return false
  }

  #refuse(state: TaskQueueState, task: TaskItem, reason: string): false {
    this.#stopWith(state, { ...task, held: true }, reason)
    log.info(`拒绝注入 session=${state.sessionId}：${reason}`)
    return false
  }

  #abandon(state: TaskQueueState, task: TaskItem, reason: string): void {
    this.#sensing.disarmCliTask(state.sessionId)
    this.#boxes.leave(state.sessionId)
    this.#stopWith(state, task, reason)
  }

  /** Later tasks stay queued: whatever stopped this one would stop them too. */
  #stopWith(state: TaskQueueState, task: TaskItem, reason: string): void {
    const aborted: TaskItem = { ...task, status: 'aborted', finishedAt: Date.now(), result: reason }
    const next = { ...replaceTask(state, aborted), currentTaskId: undefined, waitsFor: undefined }
    // its agent may have ended, and is then started once more
    this.#table.runtime(state.sessionId).wasReady = false
    this.#table.emit({ ...next, status: 'stopped' })
    if (reason !== STOPPED && reason !== TERMINAL_CLOSED) this.#reportEnd(next, aborted)
  }

  #neverTaken(sessionId: string, taskId: string, reason: string): void {
    const state = this.#table.peek(sessionId)
    const task = state && currentTask(state)
    if (task?.id !== taskId) return
    const isOpen = this.#terminals.terminal(sessionId).kind !== undefined
    this.#abandon(state!, { ...task, held: true }, isOpen ? reason : TERMINAL_CLOSED)
  }

  #execute(state: TaskQueueState, next: TaskItem): void {
    const { sessionId } = state
    const task: TaskItem = {
      ...next,
      status: 'executing',
      startedAt: Date.now(),
      finishedAt: undefined,
      result: undefined,
      resultDetail: undefined,
      interruptedAt: undefined,
      anchorStale: undefined,
      // what was done before a crash must not be done again
      ...(next.interruptedAt && { resumedAt: Date.now() }),
    }
    this.#table.emit({ ...replaceTask(state, task), currentTaskId: task.id, waitsFor: undefined })
    // whoever heard of it may have stopped it already
    if (this.#current(sessionId)?.id !== task.id) return

    const runtime = this.#table.runtime(sessionId)
    runtime.taskBegunAt = steadyNow()
    runtime.process = this.#terminals.terminal(sessionId).foregroundProcess()
    runtime.leftRunning = this.#sensing.agent(sessionId).leftRunning
    this.#arm(sessionId, task.id)
    this.#terminals.shellStreamSetTaskSummary(sessionId, task.title)
    this.#terminals.shellStreamSummarizeInstruction(sessionId, task.detail || task.title)
    void this.#send(sessionId, task)
  }

  async #send(sessionId: string, task: TaskItem): Promise<void> {
    const prompt = buildTaskPrompt(this.#withReadableFiles(sessionId, task))
    const place = await this.#submissions.send(sessionId, task.id, prompt)
    if (place === 'gone') this.#neverTaken(sessionId, task.id, whyGone(this.#sensing.agent(sessionId)))
    if (place === 'refused') this.#neverTaken(sessionId, task.id, NOT_TAKEN)
  }

  #withReadableFiles(sessionId: string, task: TaskItem): TaskItem {
    const { images, sourceFile } = task
    const terminal = this.#terminals.terminal(sessionId)
    return {
      ...task,
      ...(images && { images: images.map((image) => ({ ...image, filePath: terminal.readableFile(image.filePath) })) }),
      ...(sourceFile && { sourceFile: terminal.readableFile(sourceFile) }),
    }
  }

  #arm(sessionId: string, taskId: string): void {
    this.#sensing.armCliTask(sessionId, taskId, cliIn(this.#terminals.terminal(sessionId)))
  }

  /** The agent has finished the task, or has only come to rest. */
  onTaskDone(sessionId: string, taskId: string, hasMarker = false): void {
    const state = this.#table.peek(sessionId)
    const task = state && findTask(state, taskId)
    if (!state || !task || state.currentTaskId !== taskId) return
    const agent = this.#sensing.agent(sessionId)
    const read = readAnswer(agent, this.#table.spoolFolder, sessionId, task)
    const answer = { ...read, isMarked: hasMarker || read.isMarked }
    const isUnfinished = () => !this.#submissions.isTaken(sessionId, taskId) || agent.presence === 'asleep'
    if (!answer.isMarked && isUnfinished()) {
      // an idle screen is no finished task while the agent hasn't begun, or sleeps behind its shell
      this.#arm(sessionId, taskId)
      return
    }
    const { taskBegunAt, leftRunning } = this.#table.runtime(sessionId)
    let reason = whyUnfinished(agent, answer, taskBegunAt)
    if (!answer.isMarked && this.#hasSuccessor(sessionId)) reason = AGENT_ENDED
    const isNewlyRunning = agent.leftRunning !== '' && agent.leftRunning !== leftRunning
    if (!reason && !answer.isMarked && isNewlyRunning) {
      // it goes on when they have ended
      if (steadyNow() - taskBegunAt < LEFT_RUNNING_MS) {
        this.#arm(sessionId, taskId)
        return
      }
      reason = STILL_RUNNING
    }
    const resultDetail = capResultDetail(answer.text)
    if (reason) {
      this.#abandon(state, LEFT_TO_USER.includes(reason) ? { ...task, resultDetail } : task, reason)
      return
    }
    this.#sensing.disarmCliTask(sessionId)
    this.#boxes.leave(sessionId)
    const done: TaskItem = {
      ...task,
      status: 'done',
      finishedAt: Date.now(),
      resumedAt: undefined,
      ...(resultDetail && { resultDetail }),
    }
    if (resultDetail) {
      log.info(`记下执行输出：${taskId}（来源 ${answer.source}，${resultDetail.length} 字）`)
    }
    this.#table.runtime(sessionId).settleUntil = steadyNow() + NEXT_TASK_SETTLE_MS
    const next = { ...replaceTask(state, done), currentTaskId: undefined, waitsFor: undefined }
    this.#table.emit(next)
    this.#reportEnd(next, done)
    this.pump(sessionId)
  }

  #reportEnd({ sessionId, items }: TaskQueueState, task: TaskItem): void {
    try {
      this.#taskEnded(sessionId, task, items.filter(isWaiting).length)
    } catch (error) {
      log.warn('task end handler failed:', error)
    }
  }

  onAgentState(sessionId: string, state: CliIdleState): void {
    const runtime = this.#table.runtime(sessionId)
    if (state !== 'idle' || runtime.wasReady) return
    const now = steadyNow()
    runtime.wasReady = true
    const startMs = now - (runtime.bootWaitSince ?? now)
    const wait = Math.max(FIRST_READY_MS, startMs * FIRST_READY_SHARE)
    runtime.settleUntil = now + Math.min(wait, FIRST_READY_MOST_MS)
  }

  onPermissionDetected(event: CliPermissionEvent): void {
    const { sessionId } = event
    const state = this.#table.peek(sessionId)
    if (!state || !this.#isFollowed(state)) return
    if (this.#terminals.terminal(sessionId).permMode === 'auto') {
      this.#table.runtime(sessionId).autoGraceUntil = steadyNow() + AUTO_APPROVE_GRACE_MS
      return
    }
    const current = currentTask(state)
    if (current) this.#showWait(state, current)
  }

  /** Shows what the running task waits for, if anything. A question is answered elsewhere. */
  #showWait(state: TaskQueueState, task: TaskItem): void {
    const { sessionId } = state
    const { autoGraceUntil, taskBegunAt } = this.#table.runtime(sessionId)
    const { waitsForAnswer, asksBeside } = this.#sensing.agent(sessionId)
    const isAsked = waitsForAnswer || asksBeside
    const now = steadyNow()
    if (isAsked && (now < autoGraceUntil || now - taskBegunAt < PERMISSION_GRACE_MS)) return
    const status = isAsked ? 'needs_review' : 'executing'
    const waitsFor = this.#currentWait(state, task)
    if (task.status === status && state.waitsFor === waitsFor) return
    this.#table.emit({ ...replaceTask(state, { ...task, status }), waitsFor })
  }

  /** What keeps the running task, or the queue behind it, from going on. */
  #currentWait({ sessionId, status }: TaskQueueState, task: TaskItem): TaskWaitsFor | undefined {
    const agent = this.#sensing.agent(sessionId)
    // some show their question, and take no answer before their user has sent or deleted what he has begun to write
    if (agent.waitsForAnswer) return agent.boxText === '' ? 'answer' : 'draft'
    if (this.#table.runtime(sessionId).isAgentAsleep) return 'sleep'
    if (agent.awaitsLimit) return 'limit'
    return this.#submissions.heldBy(sessionId, task.id) ?? (status === 'paused' ? 'resume' : undefined)
  }

  /** Ends the running task by the user's wish; `interrupt`: the agent stops working on it too. */
  abortCurrent(state: TaskQueueState, result: string, interrupt: boolean): TaskQueueState {
    this.#sensing.disarmCliTask(state.sessionId)
    const task = findTask(state, state.currentTaskId)
    const next = { ...state, currentTaskId: undefined, waitsFor: undefined }
    if (!task || !isExecuting(task)) return next
    if (interrupt) this.#submissions.interrupt(state.sessionId, task.id)
    return replaceTask(next, { ...task, status: 'aborted', finishedAt: Date.now(), result })
  }
}
