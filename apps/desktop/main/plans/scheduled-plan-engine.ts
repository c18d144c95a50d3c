import { existsSync } from 'node:fs'
import {
  followClock,
  messageOf,
  type Outcome,
  type PlanNotice,
  type PlanRun,
  type ScheduledPlan,
  type TaskQueueState,
  type TermPresetGroup,
} from '@kelvaron/shared'
import { type Clock, systemClock } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import { isAsking } from '../tasks/agent-presence.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { TerminalOwner, Terminals } from '../terminals/terminals.ts'
import { matchPlanPreset, normPresetCmd, type PresetMatch } from './plan-preset-match.ts'
import { advanceAfterFire, isComplete, isDue } from './plan-rules.ts'
import { type PlanRunEnd, PlanRunTracker } from './plan-run.ts'
import type { ScheduledPlans } from './scheduled-plans.ts'

const log = logOf('ScheduledPlans')

/** Plans name whole minutes, and ticks fall on them. In between nothing runs. */
const TICK_MS = 30_000
/** By then the main window is there, and terminals can be opened. */
const START_DELAY_MS = 3000
/** A plan that came due so shortly before the start still runs; an older one is history. */
const CATCH_UP_WINDOW_MS = 120_000

const INCOMPLETE = '计划配置不完整（缺 CLI 或任务为空）'

export interface PlanEngineDeps {
  readonly plans: ScheduledPlans
  readonly terminals: Pick<
    Terminals,
    'shellStreamList' | 'spawnFromRequest' | 'shellStreamKill' | 'shellStreamLastUserStdinAt'
  >
  readonly queue: Pick<
    TaskQueue,
    | 'taskQueueAdoptForSession'
    | 'taskQueuePeek'
    | 'taskQueueRemove'
    | 'taskQueueAddBulk'
    | 'taskQueueStart'
    | 'taskQueueMarkMachineSession'
    | 'taskQueueSessionAlive'
    | 'waitCliReady'
  >
  readonly screens: Pick<Sensing, 'isCliPromptPending' | 'isMenuOpen'>
  readonly presetGroups: () => readonly TermPresetGroup[]
  readonly projectOf: (cwd: string, command: string) => string | undefined
  /** Terminals belong to the main window. */
  readonly mainWindow: () => TerminalOwner | undefined
  readonly notify: (notice: PlanNotice) => void
  readonly clock?: Clock
}

/** Brings due plans into terminals and writes down what came of them. */
export class ScheduledPlanEngine {
  readonly #deps: PlanEngineDeps
  readonly #plans: ScheduledPlans
  readonly #clock: Clock
  /** By plan. */
  readonly #runs = new Map<string, PlanRunTracker>()
  #timer: NodeJS.Timeout | undefined
  #lastTickAt = 0
  #isOver = false

  constructor(deps: PlanEngineDeps) {
    this.#deps = deps
    this.#plans = deps.plans
    this.#clock = deps.clock ?? systemClock
  }

  /** Writes down what was interrupted or missed while Pelora was away, and begins to look at the time. */
  initScheduledPlans(): void {
    const now = this.#clock.now()
    this.#lastTickAt = now
    this.#followClock(now)
    const missed = this.#plans.scheduledPlanList().filter((plan) => this.#settleAbsence(plan, now))
    this.#timer = setTimeout(() => {
      this.#waitForNextTick()
      if (missed.length > 0) {
        const names = missed.map(({ name }) => name).join('、')
        const body = `${names} 共 ${missed.length} 个计划在应用关闭期间到点，已跳过（不补跑）`
        this.#tell('错过的定时计划', body, 'schedule')
      }
      this.tick()
    }, START_DELAY_MS).unref()
  }

  dispose(): void {
    this.#isOver = true
    clearTimeout(this.#timer)
  }

  #waitForNextTick(): void {
    const delay = TICK_MS - (this.#clock.now() % TICK_MS)
    this.#timer = setTimeout(() => {
      this.#waitForNextTick()
      this.tick()
    }, delay).unref()
  }

  tick(): void {
    const now = this.#clock.now()
    if (now < this.#lastTickAt) this.#followClock(now)
    this.#lastTickAt = now
    this.#endRunsOfClosedTerminals()
    const due = this.#plans.scheduledPlanList().filter((plan) => isDue(plan, now))
    if (due.length === 0) return
    for (const plan of due) {
      log.info(`tick 到点触发: ${plan.name} (${plan.kind}) due=${new Date(plan.nextFireAt ?? now).toLocaleString()}`)
      this.#plans.put(advanceAfterFire(plan, now))
    }
    const starting = due.filter(({ id }) => !this.#runs.has(id) && !this.#plans.isFiring(id))
    for (const { id } of starting) this.#plans.setFiring(id, true)
    // from here on a crash must not let them run again
    this.#plans.flush()
    for (const { id } of due) if (this.#runs.has(id)) this.#skip(id)
    for (const { id } of starting) void this.#start(id)
  }

  /** Also for a plan that is switched off. What comes of it is told later. */
  scheduledPlanRunNow(id: string): Outcome {
    if (!this.#plans.get(id)) return { ok: false, error: '计划不存在' }
    if (this.#plans.isFiring(id)) return { ok: false, error: '正在触发中，请稍候' }
    this.#endRunsOfClosedTerminals()
    if (this.#runs.has(id)) return { ok: false, error: '上一轮任务还在执行中' }
    this.#plans.setFiring(id, true)
    void this.#start(id)
    return { ok: true }
  }

  /** Each state of each queue; comes also while tasks are being added. */
  scheduledPlanHandleQueueState(sessionId: string, state: TaskQueueState): void {
    if (this.#isOver) return
    for (const [planId, run] of this.#runs) {
      this.#followRestart(planId, run, state)
      const end = run.sessionId === sessionId && run.see(state)
      if (end) this.#endRun(planId, end)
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
    const { id, name, tasks, nextFireAt = now } = plan
    const total = tasks.length
    const wasFiring = this.#plans.isFiring(id)
    let settled = plan
    if (wasFiring || plan.activeRunSessionId) {
      const lastRun = { at: now, summary: '中断（应用重启）', done: 0, aborted: 0, total, stopped: true }
      settled = { ...settled, activeRunSessionId: undefined, lastRun }
    }
    const lateMs = now - nextFireAt
    const isMissed = isDue(plan, now) && lateMs > CATCH_UP_WINDOW_MS
    if (isMissed) {
      log.info(`错过: ${name}，迟了 ${Math.round(lateMs / 1000)}s`)
      const lastRun = { at: now, summary: '错过（应用未运行，不补跑）', done: 0, aborted: 0, total, missed: true }
      settled = { ...advanceAfterFire(settled, now), lastRun }
    }
    if (settled !== plan) this.#plans.put(settled)
    if (wasFiring) this.#plans.setFiring(id, false)
    return isMissed
  }

  /** Only the plan's id outlives a wait: meanwhile the cloud may replace the plan, or the user delete it. */
  async #start(id: string): Promise<void> {
    try {
      await this.#bringIntoTerminal(id)
    } catch (error) {
      this.#fail(id, messageOf(error) || '终端创建失败')
    }
    this.#plans.setFiring(id, false)
  }

  /** Throws with a text for the user. */
  async #bringIntoTerminal(id: string): Promise<void> {
    const { queue, presetGroups, mainWindow } = this.#deps
    const plan = this.#planToRun(id)
    if (!plan) return
    const window = mainWindow()
    if (!window) throw new Error('主窗口不可用（应用可能已退到托盘且窗口已销毁）')
    const match = matchPlanPreset(plan, presetGroups())
    const label = plan.cli.label || plan.cli.cmd
    const open = match?.isBound && this.#openTerminalOf(match, plan.cli.cmd)
    if (open) {
      this.#enqueue(
        plan,
        open,
        `${label} · ${plan.tasks.length} 项任务，已加入「${match.preset.name || '已建会话'}」的终端清单`,
      )
      return
    }

    const sessionId = this.#openTerminal(plan, match, window)
    if (match?.isBound) this.#dropEarlierRun(plan, sessionId)
    else queue.taskQueueMarkMachineSession(sessionId)
    try {
      const isReady = await queue.waitCliReady(sessionId)
      if (this.#isOver) return
      if (!isReady) {
        // such as whether it may trust the folder, which nobody but the user can say
        const reason = isAsking(this.#deps.screens, sessionId) ? '，它在等你确认：请先在这个目录手动打开一次' : ''
        throw new Error(`CLI ${label} 启动超时/失败（120s 未就绪${reason}）`)
      }
      const current = this.#planToRun(id)
      if (current) this.#enqueue(current, sessionId, `${label} · ${current.tasks.length} 项任务，可到终端查看进度`)
      else this.#closeUnused(sessionId)
    } catch (error) {
      const isClosed = this.#closeUnused(sessionId)
      throw new Error(`${messageOf(error)}${isClosed ? '，已关闭终端' : ''}`)
    }
  }

  /** The user may have come to help, as with a login that the agent asked for. */
  #closeUnused(sessionId: string): boolean {
    const { terminals } = this.#deps
    return terminals.shellStreamLastUserStdinAt(sessionId) === 0 && terminals.shellStreamKill(sessionId)
  }

  /** Nothing when it is gone; throws when it can't run. */
  #planToRun(id: string): (ScheduledPlan & { readonly cli: NonNullable<ScheduledPlan['cli']> }) | undefined {
    const plan = this.#plans.get(id)
    if (!plan) return undefined
    if (plan.kind === 'chat') throw new Error('会话任务（chat）类型已随对话功能下线，请改成终端任务')
    if (!plan.cli || !isComplete(plan)) throw new Error(INCOMPLETE)
    return { ...plan, cli: plan.cli }
  }

  #openTerminalOf({ preset }: PresetMatch, command: string): string | undefined {
    return this.#deps.terminals
      .shellStreamList()
      .find(
        ({ kind, presetId, meta }) =>
          kind === 'cli' && presetId === preset.id && normPresetCmd(meta?.cmd) === normPresetCmd(command),
      )?.sessionId
  }

  #openTerminal(
    { cwd = '', cli, name, labelPrefix, idleTimeoutMs, permMode }: ScheduledPlan,
    match: PresetMatch | undefined,
    window: TerminalOwner,
  ): string {
    if (cwd && !existsSync(cwd)) throw new Error(`目录不存在：${cwd}`)
    const cmd = cli?.cmd ?? ''
    log.info(`为「${name}」打开终端: ${cmd} @ ${cwd || '默认目录'}`)
    const { sessionId, error } = this.#deps.terminals.spawnFromRequest(window, {
      cwd,
      kind: 'cli',
      meta: { cmd },
      initialCommand: cmd,
      label: (match?.isBound && match.preset.name) || labelPrefix || `定时·${name}`,
      group: match?.isBound ? match.group : undefined,
      presetId: match?.preset.id,
      projectId: this.#deps.projectOf(cwd, cmd),
      idleTimeoutMs,
      permMode,
    })
    if (!sessionId) throw new Error(error)
    return sessionId
  }

  #enqueue(plan: ScheduledPlan, sessionId: string, started: string): void {
    const { queue } = this.#deps
    this.#dropEarlierRun(plan, sessionId)
    const run = new PlanRunTracker(sessionId, queue.taskQueuePeek(sessionId)?.items ?? [])
    this.#runs.set(plan.id, run)
    this.#plans.put({ ...plan, activeRunSessionId: sessionId })
    const tasks = plan.tasks.map(({ title, detail, images, parts }) => ({
      title,
      detail,
      images,
      parts,
      origin: 'plan',
    }))
    const state = queue.taskQueueAddBulk(sessionId, tasks)
    // the queue may have stopped at the first task already
    if (this.#runs.get(plan.id) !== run) return
    run.queued(state)
    this.#tell(`定时任务已开始：${plan.name}`, started, 'terminal')
    this.scheduledPlanHandleQueueState(sessionId, queue.taskQueueStart(sessionId))
  }

  /**
   * A saved terminal first takes over the tasks that it had left behind. What an earlier run of the plan didn't get to, as
   * after a crash, is about to be queued anew.
   */
  #dropEarlierRun({ tasks }: ScheduledPlan, sessionId: string): void {
    const { queue } = this.#deps
    queue.taskQueueAdoptForSession(sessionId)
    for (const { id, origin, status, title, detail } of queue.taskQueuePeek(sessionId)?.items ?? []) {
      const isWaiting = status === 'queued' || status === 'paused'
      const isPlanned = tasks.some((task) => task.title.trim() === title && task.detail.trim() === detail)
      if (origin === 'plan' && isWaiting && isPlanned) queue.taskQueueRemove(sessionId, id)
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

  /** Nobody else would tell how they ended. */
  #endRunsOfClosedTerminals(): void {
    for (const [planId, run] of this.#runs) {
      if (!this.#deps.queue.taskQueueSessionAlive(run.sessionId)) this.#endRun(planId, run.closed())
    }
  }

  #endRun(planId: string, end: PlanRunEnd): void {
    this.#runs.delete(planId)
    const title = end.stopped ? '定时任务已停止' : '定时任务完成'
    this.#record(planId, end, title, 'terminal')
  }

  #skip(planId: string): void {
    const plan = this.#plans.get(planId)
    if (!plan) return
    const lastRun = { at: this.#clock.now(), ...nothingDone(plan, '上一轮仍在执行，本次到点跳过') }
    this.#plans.putChanged({ ...plan, lastRun })
    this.#tell(`定时计划跳过：${plan.name}`, '上一轮任务还没跑完，本次到点已跳过', 'terminal')
  }

  #fail(planId: string, summary: string): void {
    this.#runs.delete(planId)
    const plan = this.#plans.get(planId)
    if (plan) this.#record(planId, nothingDone(plan, summary), '定时任务失败', 'schedule')
  }

  #record(planId: string, end: Omit<PlanRun, 'at'>, title: string, clickNav: PlanNotice['clickNav']): void {
    const plan = this.#plans.get(planId)
    if (!plan) return
    this.#plans.putChanged({ ...plan, activeRunSessionId: undefined, lastRun: { at: this.#clock.now(), ...end } })
    this.#tell(`${title}：${plan.name}`, end.summary, clickNav)
  }

  #tell(title: string, body: string, clickNav: PlanNotice['clickNav']): void {
    if (!this.#isOver) this.#deps.notify({ title, body, clickNav })
  }
}

function nothingDone({ tasks }: ScheduledPlan, summary: string): PlanRunEnd {
  return { summary, done: 0, aborted: 0, total: tasks.length }
}
