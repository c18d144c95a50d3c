import {
  commandWithoutKeys,
  followClock,
  messageOf,
  missingKeyText,
  type Outcome,
  type PlanProgress,
  type PlanRun,
  type ScheduledPlan,
  type TaskQueueState,
  type TermPresetGroup,
  type UserNotice,
} from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { TerminalOwner } from '../terminals/terminals.ts'
import { matchPlanPreset } from './plan-preset-match.ts'
import { advanceAfterFire, isComplete, isDue, lastDueAt } from './plan-rules.ts'
import { leftOf, type PlanRunEnd, PlanRunTracker } from './plan-run.ts'
import { isLeftOver, PlanTerminals, type PlanTerminalsDeps } from './plan-terminals.ts'
import type { ScheduledPlans } from './scheduled-plans.ts'

const log = logOf('ScheduledPlans')

/** Plans name whole minutes, and ticks fall on them. In between nothing runs. */
const TICK_MS = 30_000
/** By then the main window is there, and terminals can be opened. */
const START_DELAY_MS = 3000
/** A plan that came due so shortly before the start still runs; an older one is history. */
const CATCH_UP_WINDOW_MS = 120_000

/** How long an agent may take to start. While it asks its user something, no time passes. */
const START_LIMIT_MS = 120_000
const LOOK_MS = 2000
/** A terminal that is only started anew has its successor by then. */
const SUCCESSOR_MS = 3000
/** A shell that says for so long that it doesn't know the command no longer starts it. */
const MISSING_MS = 20_000
/** Most questions of an agent that may answer them itself are gone by then. */
const ASKING_SETTLE_MS = 5000

const WAITS_FOR_ANSWER = '在等你回答'
const SEE_TERMINAL = '可到终端查看进度'
const INCOMPLETE = '计划配置不完整（缺 CLI 或任务为空）'

interface PlanEngineDeps extends PlanTerminalsDeps {
  readonly plans: ScheduledPlans
  readonly queue: Pick<
    TaskQueue,
    | 'taskQueueAdoptForSession'
    | 'taskQueuePeek'
    | 'taskQueueRemove'
    | 'taskQueueAddBulk'
    | 'taskQueueStart'
    | 'taskQueueMarkMachineSession'
    | 'taskQueueSessionAlive'
    | 'taskQueueAgentMissing'
    | 'waitCliReady'
  >
  readonly presetGroups: () => readonly TermPresetGroup[]
  /** Terminals belong to the main window. */
  readonly mainWindow: () => TerminalOwner | undefined
  readonly tell: (notice: UserNotice) => void
}

type RunnablePlan = ScheduledPlan & { readonly cli: NonNullable<ScheduledPlan['cli']> }

/** Brings due plans into terminals and writes down what came of them. */
export class ScheduledPlanEngine {
  readonly #deps: PlanEngineDeps
  readonly #plans: ScheduledPlans
  readonly #terminals: PlanTerminals
  /** By plan. */
  readonly #runs = new Map<string, PlanRunTracker>()
  /** By saved terminal: whoever comes second waits until the first has handed over its tasks. */
  readonly #handovers = new Map<string, Promise<void>>()
  readonly #askingTimers = new Map<string, NodeJS.Timeout>()
  #closedTimer: NodeJS.Timeout | undefined
  #timer: NodeJS.Timeout | undefined
  #lastTickAt = 0
  #isOver = false

  constructor(deps: PlanEngineDeps) {
    this.#deps = deps
    this.#plans = deps.plans
    this.#terminals = new PlanTerminals(deps)
  }

  /** Writes down what was interrupted or missed while Pelora was away, and begins to look at the time. */
  initScheduledPlans(): void {
    const now = Date.now()
    this.#lastTickAt = now
    this.#followClock(now)
    const before = this.#plans.scheduledPlanList()
    const missed = before.filter((plan) => this.#settleAbsence(plan, now))
    const isMissed = ({ id }: ScheduledPlan) => missed.some((plan) => plan.id === id)
    const interrupted = this.#plans.scheduledPlanList().filter((plan) => !before.includes(plan) && !isMissed(plan))
    this.#timer = setTimeout(() => {
      this.#waitForNextTick()
      for (const { name, lastRun } of interrupted) {
        this.#tell(`定时任务已停止：${name}`, lastRun?.summary ?? '', { kind: 'failed' })
      }
      if (missed.length > 0) {
        const names = missed.map(({ name }) => name).join('、')
        const body = `${names} 共 ${missed.length} 个计划在应用关闭期间到点，已跳过（不补跑）`
        this.#tell('错过的定时计划', body, { kind: 'failed' })
      }
      this.tick()
    }, START_DELAY_MS).unref()
  }

  dispose(): void {
    this.#isOver = true
    clearTimeout(this.#timer)
    clearTimeout(this.#closedTimer)
    for (const timer of this.#askingTimers.values()) clearTimeout(timer)
  }

  #waitForNextTick(): void {
    const delay = TICK_MS - (Date.now() % TICK_MS)
    this.#timer = setTimeout(() => {
      this.#waitForNextTick()
      this.tick()
    }, delay).unref()
  }

  tick(): void {
    const now = Date.now()
    if (now < this.#lastTickAt) this.#followClock(now)
    this.#lastTickAt = now
    this.#leaveClosedTerminals()
    const due = this.#plans.scheduledPlanList().filter((plan) => isDue(plan, now))
    if (due.length === 0) return
    for (const plan of due) {
      log.info(`tick 到点触发: ${plan.name} (${plan.kind}) due=${new Date(plan.nextFireAt ?? now).toLocaleString()}`)
      this.#plans.put(advanceAfterFire(plan, now))
    }
    const starting = due.filter(({ id, activeRun }) => !this.#runs.has(id) && !activeRun)
    for (const { id } of starting) this.#showState(id, 'starting')
    // from here on a crash must neither let them run again nor lose them without a trace
    this.#plans.flush()
    for (const plan of due) if (!starting.includes(plan)) this.#skip(plan.id)
    for (const { id } of starting) void this.#start(id)
  }

  /**
   * Also for a plan that is switched off. What comes of it is told later. `onlyLeft`: without what an interrupted run had
   * done already.
   */
  scheduledPlanRunNow(id: string, onlyLeft = false): Outcome {
    const plan = this.#plans.get(id)
    if (!plan) return { ok: false, error: '计划不存在' }
    if (plan.activeRun && !this.#runs.has(id)) return { ok: false, error: '正在触发中，请稍候' }
    this.#endRunsOfClosedTerminals()
    if (this.#runs.has(id)) return { ok: false, error: '上一轮任务还在执行中' }
    void this.#start(id, onlyLeft ? plan.lastRun?.left : undefined)
    return { ok: true }
  }

  /** One of the terminals, whichever it was. */
  terminalClosed(): void {
    clearTimeout(this.#closedTimer)
    this.#closedTimer = setTimeout(() => this.#leaveClosedTerminals(), SUCCESSOR_MS).unref()
  }

  /** Each state of each queue; comes also while tasks are being added. */
  scheduledPlanHandleQueueState(sessionId: string, state: TaskQueueState): void {
    if (this.#isOver) return
    for (const [planId, run] of this.#runs) {
      this.#followRestart(planId, run, state)
      if (run.sessionId !== sessionId) continue
      const end = run.see(state)
      if (end) this.#endRun(planId, end)
      else this.#showProgress(planId, run)
    }
  }

  #followClock(now: number): void {
    for (const plan of this.#plans.scheduledPlanList()) {
      const { enabled, trigger, nextFireAt } = plan
      if (!enabled || nextFireAt === undefined || nextFireAt <= now) continue
      const next = followClock(trigger, nextFireAt, now)
      if (next !== nextFireAt) this.#plans.put({ ...plan, nextFireAt: next })
    }
  }

  /** Answers whether the plan's time has passed while Pelora was away. One just missed is left to the first tick. */
  #settleAbsence(plan: ScheduledPlan, now: number): boolean {
    const { name, tasks, nextFireAt = now, activeRun, activeRunSessionId } = plan
    const total = tasks.length
    let settled = plan
    if (activeRun || activeRunSessionId) {
      const done = activeRun?.done.length ?? 0
      const planned = activeRun?.tasks.length || total
      const summary = `中断（应用重启），完成 ${done}/${planned}`
      const counts = { done, aborted: activeRun?.aborted ?? 0, total: planned, ...(activeRun && leftOf(activeRun)) }
      const lastRun = { at: now, summary, ...counts, stopped: true }
      settled = { ...settled, activeRunSessionId: undefined, activeRun: undefined, lastRun }
    }
    const lateMs = now - nextFireAt
    const isMissed = isDue(plan, now) && lateMs > CATCH_UP_WINDOW_MS
    if (isMissed) {
      log.info(`错过: ${name}，迟了 ${Math.round(lateMs / 1000)}s`)
      const counts = { done: 0, aborted: 0, total, missed: true }
      const lastRun = { at: lastDueAt(plan, now), summary: '错过（应用未运行，不补跑）', ...counts }
      settled = { ...advanceAfterFire(settled, now), lastRun }
    }
    if (settled !== plan) this.#plans.put(settled)
    return isMissed
  }

  /** Only the plan's id outlives a wait: meanwhile the cloud may replace the plan, or the user delete it. */
  async #start(id: string, places?: readonly number[]): Promise<void> {
    const plan = this.#plans.get(id)
    const match = plan && matchPlanPreset(plan, this.#deps.presetGroups())
    const place = match?.isBound ? match.preset.id : id
    const before = this.#handovers.get(place) ?? Promise.resolve()
    const handover = before.then(async () => {
      try {
        await this.#bringIntoTerminal(id, places)
      } catch (error) {
        this.#fail(id, messageOf(error) || '终端创建失败')
      }
    })
    this.#handovers.set(place, handover)
    this.#showState(id, 'starting')
    await handover
    if (this.#handovers.get(place) === handover) this.#handovers.delete(place)
  }

  /** Throws with a text for the user. */
  async #bringIntoTerminal(id: string, places?: readonly number[]): Promise<void> {
    const { queue, presetGroups, mainWindow } = this.#deps
    const plan = this.#planToRun(id)
    if (!plan) return
    const window = mainWindow()
    if (!window) throw new Error('主窗口不可用（应用可能已退到托盘且窗口已销毁）')
    const match = matchPlanPreset(plan, presetGroups())
    const open = match?.isBound ? this.#terminals.saved(match, plan.cli.cmd) : this.#terminals.left(plan)
    if (open) {
      const where = match?.isBound ? `已加入「${match.preset.name || '已建会话'}」的终端清单` : SEE_TERMINAL
      this.#enqueue(plan, open, where, places)
      return
    }

    const sessionId = this.#terminals.open(plan, match, window)
    if (match?.isBound) this.#dropEarlierRun(plan, sessionId)
    else queue.taskQueueMarkMachineSession(sessionId)
    try {
      await this.#waitUntilReady(id, sessionId, agentLabelOf(plan))
      if (this.#isOver) return
      const current = this.#planToRun(id)
      if (current) this.#enqueue(current, sessionId, SEE_TERMINAL, places)
      else this.#terminals.closeUnused(sessionId)
    } catch (error) {
      const isClosed = this.#terminals.closeUnused(sessionId)
      throw new Error(`${messageOf(error)}${isClosed ? '，已关闭终端' : ''}`)
    }
  }

  /**
   * The agent may ask first whether it can trust the folder, which nobody but the user can say. So may the start files of
   * his shell, such as for a passphrase: where they take very long, he is asked to look.
   */
  async #waitUntilReady(planId: string, sessionId: string, label: string): Promise<void> {
    const { queue, sensing, terminals } = this.#deps
    let openingMs = 0
    let waitedMs = 0
    let missingMs = 0
    this.#showState(planId, 'starting', sessionId)
    while (!(await queue.waitCliReady(sessionId, LOOK_MS))) {
      if (this.#isOver) return
      if (!queue.taskQueueSessionAlive(sessionId)) throw new Error('终端已关闭，任务没有开始')
      missingMs = queue.taskQueueAgentMissing(sessionId) ? missingMs + LOOK_MS : 0
      // the queue then says why it gives no tasks to it
      if (missingMs >= MISSING_MS) return
      const { isOpening } = terminals.terminal(sessionId)
      if (isOpening) openingMs += LOOK_MS
      const isWaitingForUser = sensing.agent(sessionId).hasDialog || (isOpening && openingMs >= START_LIMIT_MS)
      this.#showState(planId, isWaitingForUser ? 'asking' : 'starting', sessionId)
      if (!isOpening && !isWaitingForUser) waitedMs += LOOK_MS
      if (waitedMs >= START_LIMIT_MS) throw new Error(`CLI ${label} 启动超时/失败（120s 未就绪）`)
    }
  }

  /** Nothing when it is gone; throws when it can't run. */
  #planToRun(id: string): RunnablePlan | undefined {
    const plan = this.#plans.get(id)
    if (!plan) return undefined
    if (plan.kind === 'chat') throw new Error('会话任务（chat）类型已随对话功能下线，请改成终端任务')
    if (!plan.cli || !isComplete(plan)) throw new Error(INCOMPLETE)
    const fault = missingKeyText(plan.cli.cmd)
    if (fault) throw new Error(fault)
    return { ...plan, cli: plan.cli }
  }

  /** `where`: what the user is told of the place. */
  #enqueue(plan: RunnablePlan, sessionId: string, where: string, wanted?: readonly number[]): void {
    const { queue } = this.#deps
    this.#dropEarlierRun(plan, sessionId)
    const isAll = !wanted || plan.activeRun?.isOutdated
    const places = [...plan.tasks.keys()].filter((place) => isAll || wanted.includes(place))
    const run = new PlanRunTracker(sessionId, queue.taskQueuePeek(sessionId)?.items ?? [], places)
    this.#runs.set(plan.id, run)
    this.#plans.put({ ...plan, activeRunSessionId: sessionId, activeRun: run.progress })
    const tasks = places.map((place) => {
      const { title = '', detail = '', images, parts } = plan.tasks[place] ?? {}
      return { title, detail, images, parts, origin: 'plan', userId: this.#plans.ownerOf(plan.id) }
    })
    const state = queue.taskQueueAddBulk(sessionId, tasks)
    // the queue may have stopped at the first task already
    if (this.#runs.get(plan.id) !== run) return
    run.queued(state)
    const what = `${agentLabelOf(plan)} · ${places.length} 项任务，${where}`
    // in the morning only its end counts
    this.#tell(`定时任务已开始：${plan.name}`, what, { sessionId, stays: false })
    this.scheduledPlanHandleQueueState(sessionId, queue.taskQueueStart(sessionId))
  }

  /** A saved terminal first takes over the tasks that it had left behind. */
  #dropEarlierRun(plan: ScheduledPlan, sessionId: string): void {
    // a copy of the plan has the same words, and its run may still be waiting
    const isHeld = (id: string) => [...this.#runs.values()].some((run) => run.holds(id))
    const { queue } = this.#deps
    queue.taskQueueAdoptForSession(sessionId)
    for (const task of queue.taskQueuePeek(sessionId)?.items ?? []) {
      if (isLeftOver(plan, task) && !isHeld(task.id)) queue.taskQueueRemove(sessionId, task.id)
    }
  }

  /** A terminal that was started anew, as for another model, goes on with the queue under a new id. */
  #followRestart(planId: string, run: PlanRunTracker, state: TaskQueueState): void {
    const { sessionId } = state
    if (run.sessionId === sessionId || !run.isIn(state)) return
    if (this.#deps.queue.taskQueueSessionAlive(run.sessionId)) return
    run.sessionId = sessionId
    const plan = this.#plans.get(planId)
    if (plan) this.#plans.put({ ...plan, activeRunSessionId: sessionId })
  }

  #leaveClosedTerminals(): void {
    this.#endRunsOfClosedTerminals()
    this.#forgetClosedTerminals()
  }

  /** Nobody else would tell how they ended. */
  #endRunsOfClosedTerminals(): void {
    for (const [planId, run] of this.#runs) {
      if (!this.#deps.queue.taskQueueSessionAlive(run.sessionId)) this.#endRun(planId, run.closed())
    }
  }

  /** Whoever comes back is led only to what is still there. */
  #forgetClosedTerminals(): void {
    for (const plan of this.#plans.scheduledPlanList()) {
      const { lastRun } = plan
      if (!lastRun?.sessionId || this.#terminals.isShown(lastRun.sessionId)) continue
      this.#plans.put({ ...plan, lastRun: { ...lastRun, sessionId: undefined } })
    }
  }

  #openOne(sessionId: string | undefined): string | undefined {
    return sessionId && this.#deps.queue.taskQueueSessionAlive(sessionId) ? sessionId : undefined
  }

  #endRun(planId: string, end: PlanRunEnd): void {
    this.#runs.delete(planId)
    const isOutdated = this.#plans.get(planId)?.activeRun?.isOutdated
    this.#record(planId, isOutdated ? { ...end, left: undefined } : end, titleOf(end))
  }

  #showProgress(planId: string, { sessionId, progress }: PlanRunTracker): void {
    const plan = this.#plans.get(planId)
    if (!plan) return
    const activeRun = { ...progress, isOutdated: plan.activeRun?.isOutdated }
    if (JSON.stringify(plan.activeRun) === JSON.stringify(activeRun)) return
    const isNew = plan.activeRun?.state !== progress.state
    this.#plans.put({ ...plan, activeRun })
    if (isNew) this.#tellOfQuestion(planId, sessionId)
  }

  /** On its way into the terminal. */
  #showState(planId: string, state: PlanProgress['state'], sessionId?: string): void {
    const plan = this.#plans.get(planId)
    if (!plan) return
    if (plan.activeRun?.state === state && plan.activeRunSessionId === sessionId) return
    const activeRun = { state, tasks: [], done: [], aborted: 0, isOutdated: plan.activeRun?.isOutdated }
    this.#plans.put({ ...plan, activeRunSessionId: sessionId, activeRun })
    if (sessionId) this.#tellOfQuestion(planId, sessionId)
  }

  /** Nobody may sit before the terminal, and until somebody answers nothing goes on: the phone hears of it as well. */
  #tellOfQuestion(planId: string, sessionId: string): void {
    clearTimeout(this.#askingTimers.get(planId))
    const timer = setTimeout(() => {
      const plan = this.#plans.get(planId)
      if (plan?.activeRun?.state !== 'asking') return
      const { done, aborted, tasks } = plan.activeRun
      const counts = { done: done.length, aborted, total: tasks.length || plan.tasks.length }
      const lastRun = { at: Date.now(), summary: WAITS_FOR_ANSWER, ...counts, sessionId }
      this.#plans.putChanged({ ...plan, lastRun })
      this.#tell(`定时任务${WAITS_FOR_ANSWER}：${plan.name}`, '到它的终端里处理，之后会自动继续', {
        sessionId,
        kind: 'asking',
      })
    }, ASKING_SETTLE_MS)
    this.#askingTimers.set(planId, timer.unref())
  }

  #skip(planId: string): void {
    const plan = this.#plans.get(planId)
    if (!plan) return
    const sessionId = plan.activeRunSessionId
    const why = plan.activeRun?.state === 'asking' ? `上一轮${WAITS_FOR_ANSWER}` : '上一轮仍在执行'
    const lastRun = { at: Date.now(), ...nothingDone(plan, `${why}，本次到点跳过`), missed: true, sessionId }
    this.#plans.putChanged({ ...plan, lastRun })
    this.#tell(`定时计划跳过：${plan.name}`, `${why}，本次到点已跳过`, { sessionId, kind: 'failed' })
  }

  #fail(planId: string, summary: string): void {
    this.#runs.delete(planId)
    const plan = this.#plans.get(planId)
    if (!plan) return
    const sessionId = this.#openOne(plan.activeRunSessionId)
    this.#record(planId, { ...nothingDone(plan, summary), sessionId }, '定时任务失败')
  }

  #record(planId: string, end: Omit<PlanRun, 'at'>, title: string): void {
    const plan = this.#plans.get(planId)
    if (!plan) return
    clearTimeout(this.#askingTimers.get(planId))
    const lastRun = { at: Date.now(), ...end }
    this.#plans.putChanged({ ...plan, activeRunSessionId: undefined, activeRun: undefined, lastRun })
    this.#tell(`${title}：${plan.name}`, end.summary, {
      sessionId: end.sessionId,
      ...(end.done < end.total && { kind: 'failed' }),
    })
  }

  /** Somebody may look only the next morning. */
  #tell(title: string, body: string, more: Pick<UserNotice, 'sessionId' | 'kind' | 'stays'>): void {
    if (this.#isOver) return
    this.#deps.tell({ title, body, nav: more.sessionId ? 'terminal' : 'schedule', stays: true, ...more })
  }
}

function agentLabelOf({ cli }: RunnablePlan): string {
  return commandWithoutKeys(cli.label || cli.cmd)
}

function nothingDone({ tasks }: ScheduledPlan, summary: string): PlanRunEnd {
  return { summary, done: 0, aborted: 0, total: tasks.length }
}

function titleOf({ stopped, done, total }: PlanRunEnd): string {
  if (stopped) return '定时任务已停止'
  if (done >= total) return '定时任务完成'
  return done > 0 ? '定时任务部分完成' : '定时任务失败'
}
