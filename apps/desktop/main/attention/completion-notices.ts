import {
  type CliIdleState,
  type CliIdleStateEvent,
  commandWithoutKeys,
  type TaskItem,
  type UserNotice,
} from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { appendLogLine } from '../kit/log-file.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'

const log = logOf('TaskDone')

/** A shorter piece of work is not worth a notice. */
const CLI_DONE_NOTIFY_MIN_BUSY_MS = 60_000
/** Agents pause between steps; only an idle state that lasts means done. */
const CLI_DONE_NOTIFY_SETTLE_MS = 20_000

export interface CompletionNoticesDeps {
  readonly terminals: Pick<Terminals, 'terminal' | 'describeTermSession'>
  readonly sensing: Pick<Sensing, 'agent'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
  readonly pushIdleState: (event: CliIdleStateEvent) => void
  readonly tell: (notice: UserNotice) => void
  readonly logFile: string
}

/** Tells the windows who works, and the user when something long or queued is done. One notice for one piece of work. */
export class CompletionNotices {
  readonly #deps: CompletionNoticesDeps
  readonly #busySince = new Map<string, number>()
  /** Of those that have come to rest after long work. */
  readonly #settleTimers = new Map<string, NodeJS.Timeout>()
  readonly #lastQueueEndAt = new Map<string, number>()

  constructor(deps: CompletionNoticesDeps) {
    this.#deps = deps
  }

  dispose(): void {
    for (const timer of this.#settleTimers.values()) clearTimeout(timer)
  }

  idleStateChanged(sessionId: string, state: CliIdleState): void {
    const since = this.#busySince.get(sessionId)
    this.#deps.pushIdleState({ sessionId, state, justStarted: state === 'busy' && since === undefined })
    if (state === 'busy') {
      clearTimeout(this.#settleTimers.get(sessionId))
      this.#busySince.set(sessionId, since ?? steadyNow())
      return
    }
    this.#busySince.delete(sessionId)
    if (state !== 'idle' || since === undefined) return
    const busyMs = steadyNow() - since
    if (busyMs < CLI_DONE_NOTIFY_MIN_BUSY_MS) return
    const timer = setTimeout(() => {
      try {
        this.#freeAgentDone(sessionId, since, busyMs)
      } catch (error) {
        log.warn('notice failed:', error)
      }
    }, CLI_DONE_NOTIFY_SETTLE_MS)
    this.#settleTimers.set(sessionId, timer.unref())
  }

  /** An agent that the user talks to directly has stayed idle after long work. */
  #freeAgentDone(sessionId: string, since: number, busyMs: number): void {
    const { terminals, sensing, queue } = this.#deps
    const agent = sensing.agent(sessionId)
    const { doneNotify, lastTaskSummary } = terminals.terminal(sessionId)
    // then the queue has told of the same work, mostly at its end
    const isToldByQueue = (this.#lastQueueEndAt.get(sessionId) ?? Number.NEGATIVE_INFINITY) >= since
    if (
      isToldByQueue ||
      agent.state !== 'idle' ||
      !doneNotify ||
      queue.taskQueuePeek(sessionId)?.status === 'running' ||
      agent.presence === 'asleep'
    ) {
      return
    }
    const summary = lastTaskSummary?.trim()
    const minutes = Math.max(1, Math.round(busyMs / 60_000))
    const what = summary ? `「${summary}」已跑完` : 'CLI 已空闲'
    this.#fire(sessionId, `${what}（忙碌约 ${minutes} 分钟），点击回终端查看结果`, 'free-cli')
  }

  queuedTaskEnded(sessionId: string, { status, title, origin, result = '' }: TaskItem, remaining: number): void {
    const { terminals, tell } = this.#deps
    if (!terminals.terminal(sessionId).doneNotify) return
    this.#lastQueueEndAt.set(sessionId, steadyNow())
    if (origin === 'plan') return // a plan tells of its own end
    const rest = remaining > 0 ? `队列还剩 ${remaining} 项` : '队列全部执行完毕'
    if (status === 'done') this.#fire(sessionId, `「${title}」已完成，${rest}`, 'queue')
    else {
      const body = `「${title}」：${result}`
      tell({ title: `${terminals.describeTermSession(sessionId)} 任务没有完成`, body, sessionId, kind: 'failed' })
    }
  }

  #fire(sessionId: string, body: string, source: 'queue' | 'free-cli'): void {
    const title = `✅ ${this.#deps.terminals.describeTermSession(sessionId)} 任务完成`
    this.#log(sessionId, title, body, source)
    this.#deps.tell({ title, body, sessionId })
  }

  #log(sessionId: string, title: string, body: string, source: string): void {
    try {
      const queue = this.#deps.queue.taskQueuePeek(sessionId)
      const entry = {
        at: new Date().toISOString(),
        source,
        sessionId,
        // in the whole line, a key would seem to go on to its end
        title: commandWithoutKeys(title),
        body: commandWithoutKeys(body),
        queueStatus: queue?.status,
        currentTaskId: queue?.currentTaskId,
        armedTaskId: this.#deps.sensing.agent(sessionId).armedTaskId || undefined,
      }
      appendLogLine(this.#deps.logFile, JSON.stringify(entry))
    } catch {
      // the notice matters more than its log
    }
  }
}
