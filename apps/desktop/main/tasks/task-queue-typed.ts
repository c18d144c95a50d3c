import { collapseSpace, cutText, isTypedAtWork, type TaskItem } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import { SHORTEST_INSTRUCTION } from '../terminals/typed-line.ts'
import { findCliLogStop, scanSpool } from './task-queue-evidence.ts'
import { capResultDetail, findTask, makeTask, nextOrder, replaceTask, sortByOrder } from './task-queue-rules.ts'
import type { QueueTable } from './task-queue-table.ts'

const log = logOf('TaskQueue')

/** Typed instructions are a record, not a list to work through: the oldest go. */
const CLI_LOG_CAP = 100

const TITLE_LENGTH = 30

/** An agent that has anything to do shows it by then. Commands such as `/clear` give it nothing to do. */
const WORK_CHECK_MS = 5000

/** Keeps what the user typed straight into the agents, with the answers. None of it is ever fed. */
export class TypedInstructions {
  readonly #table: QueueTable
  readonly #sensing: Pick<Sensing, 'agent'>
  readonly #checks = new Map<string, NodeJS.Timeout>()

  constructor(table: QueueTable, sensing: Pick<Sensing, 'agent'>) {
    this.#table = table
    this.#sensing = sensing
  }

  dispose(): void {
    for (const check of this.#checks.values()) clearTimeout(check)
  }

  add(sessionId: string, instruction: string): void {
    const text = collapseSpace(instruction)
    if (text.length < SHORTEST_INSTRUCTION) return
    // the answer to the previous instruction can't come any more once the next one stands
    this.capturePendingCliLog(sessionId, '新指令接棒', true)
    this.#end(sessionId, Date.now())
    const now = Date.now()
    const state = this.#table.getQueue(sessionId)
    const input = { title: cutText(text, TITLE_LENGTH), detail: text, origin: 'cli' }
    const logged: TaskItem = {
      ...makeTask(input, nextOrder(state.items), now),
      status: 'logged',
      startedAt: now,
    }
    this.#table.runtime(sessionId).pendingLogId = logged.id
    const items = [...state.items, logged]
    let surplus = items.filter((task) => task.status === 'logged').length - CLI_LOG_CAP
    const kept = items.filter((task) => task.status !== 'logged' || surplus-- <= 0)
    this.#table.emit({ ...state, items: sortByOrder(kept) })
    this.#checkWork(sessionId, now)
  }

  /** The agent has gone from working to waiting. */
  roundEnded(sessionId: string): void {
    this.#end(sessionId, Date.now())
    this.capturePendingCliLog(sessionId, 'CLI 一轮完成', false)
  }

  /** The end of a round may never be told: of a command that needs no work, or in a terminal that is closed meanwhile. */
  #checkWork(sessionId: string, lastWorkAt: number): void {
    clearTimeout(this.#checks.get(sessionId))
    const check = () => {
      if (this.#sensing.agent(sessionId).state === 'busy') this.#checkWork(sessionId, Date.now())
      else this.#end(sessionId, lastWorkAt)
    }
    this.#checks.set(sessionId, setTimeout(check, WORK_CHECK_MS).unref())
  }

  #end(sessionId: string, finishedAt: number): void {
    clearTimeout(this.#checks.get(sessionId))
    this.#checks.delete(sessionId)
    const state = this.#table.peek(sessionId)
    const task = state?.items.findLast(isTypedAtWork)
    if (state && task) this.#table.emit(replaceTask(state, { ...task, finishedAt }))
  }

  /** Looks for the agent's answer to the last instruction. `final`: it won't be looked for again. */
  capturePendingCliLog(sessionId: string, cause: string, final: boolean): void {
    const state = this.#table.peek(sessionId)
    if (!state) return
    const runtime = this.#table.runtime(sessionId)
    const task = findTask(state, runtime.pendingLogId)
    if (task?.status !== 'logged' || task.resultDetail) {
      runtime.pendingLogId = undefined
      return
    }
    const { stops } = scanSpool(this.#table.spoolFolder, sessionId)
    const stop = findCliLogStop(task, state.items, stops, Date.now())
    if (stop || final) runtime.pendingLogId = undefined
    const resultDetail = capResultDetail(stop?.text ?? '')
    if (!resultDetail) return
    log.info(`记下 CLI 手敲指令的输出：${task.id}（${cause}，来源 CLI Stop 事件，${resultDetail.length} 字）`)
    this.#table.emit(replaceTask(state, { ...task, resultDetail }))
  }
}
