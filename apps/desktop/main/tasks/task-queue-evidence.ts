import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { markedTaskIds, readJson, TASK_DONE_PREFIX, type TaskItem, type TaskQueueState } from '@kelvaron/shared'
import { AGENT_OF, speakerOf } from '../agents/agents.ts'
import { spoolEvent } from '../agents/turns.ts'
import { logOf } from '../kit/log.ts'
import { isPromptOf } from './task-prompt.ts'
import { capResultDetail, isExecuting, isWaiting } from './task-queue-rules.ts'

const log = logOf('TaskQueue')

/** The end of an agent's turn, as its hook wrote it down. */
interface AgentStop {
  readonly at: number
  readonly text: string
  /** What the turn answered, where the agent says it. */
  readonly prompt?: string
}

interface SpoolScan {
  /** Turns of agents that report nothing but their user's. */
  readonly stops: readonly AgentStop[]
  readonly turns: readonly AgentStop[]
  /** The last turn that closed with the marker of a task, by the task's id. */
  readonly evidence: ReadonlyMap<string, AgentStop>
}

const NOTHING: SpoolScan = { stops: [], turns: [], evidence: new Map() }

/** What earlier versions wrote as the result of typed instructions. */
const LEGACY_CLI_HINT = '在终端里直接输入执行（未走队列）'

/** The agents' event files outlive this application, so they tell what was finished while nobody was listening. */
export function scanSpool(spoolFolder: string, sessionId: string): SpoolScan {
  // ids come from pages too, and must not lead to other files
  if (!spoolFolder || !/^[\w-]+$/.test(sessionId)) return NOTHING
  let text: string
  try {
    text = readFileSync(join(spoolFolder, `spool-${sessionId}.jsonl`), 'utf8')
  } catch {
    // no agent has reported anything here
    return NOTHING
  }
  const stops: AgentStop[] = []
  const turns: AgentStop[] = []
  const evidence = new Map<string, AgentStop>()
  for (const line of text.split('\n')) {
    if (!line.includes(TASK_DONE_PREFIX) && !line.includes('"Stop"')) continue
    const turn = readTurnEnd(line)
    if (!turn) continue
    turns.push(turn.stop)
    if (turn.isStop) stops.push(turn.stop)
    for (const taskId of markedTaskIds(turn.stop.text)) evidence.set(taskId, turn.stop)
  }
  return { stops, turns, evidence }
}

/** Codex reports its turns in a form of its own; its answers prove finished tasks just as well. */
function readTurnEnd(line: string): { isStop: boolean; stop: AgentStop } | undefined {
  const event = readJson(spoolEvent, line)
  const cli = event && speakerOf(event)
  const last = cli && AGENT_OF[cli].turns?.last(event)
  return last && { isStop: last.prompt === undefined, stop: { at: event._at ?? 0, ...last } }
}

/** An answer from before the task's start belongs to an earlier run of the same task. */
export function answerOf(task: TaskItem, scan: SpoolScan): AgentStop | undefined {
  const stop = scan.evidence.get(task.id)
  return stop && !(task.startedAt && stop.at < task.startedAt) ? stop : undefined
}

/**
 * The last answer since the task began, when the agent has forgotten the marker. Codex also reports the turns in which it
 * makes up titles; their prompts only quote the task's.
 */
export function unmarkedAnswerOf(task: TaskItem, { turns }: SpoolScan): AgentStop | undefined {
  const since = task.startedAt ?? 0
  return turns.findLast(
    (turn) =>
      turn.at >= since &&
      turn.text.trim() !== '' &&
      !stopBelongsToOtherTask(turn, task.id) &&
      (turn.prompt === undefined || isPromptOf(task.id, turn.prompt)),
  )
}

/** Settles what a queue left open from the event file of the terminal it ran in. */
export function recoverFromCliEvents(
  state: TaskQueueState,
  spoolFolder: string,
  sessionId: string,
  now: number,
): TaskQueueState {
  if (!state.items.some(canLearn)) return state
  const scan = scanSpool(spoolFolder, sessionId)
  if (!scan.stops.length && !scan.evidence.size) return state
  const settled = state.items.map((task) => settleTask(task, scan, sessionId, now))
  return {
    ...state,
    items: settled.map((task) => (isTyped(task) ? settleTyped(task, settled, scan, sessionId) : task)),
  }
}

function canLearn(task: TaskItem): boolean {
  return needsCompletionEvidence(task) || (task.status === 'done' && !task.resultDetail) || isTyped(task)
}

function needsCompletionEvidence(task: TaskItem): boolean {
  return isExecuting(task) || isWaiting(task)
}

function isTyped(task: TaskItem): boolean {
  return task.status === 'logged' && Boolean(task.startedAt)
}

function settleTask(task: TaskItem, scan: SpoolScan, sessionId: string, now: number): TaskItem {
  const stop = scan.evidence.get(task.id)
  if (!stop) return task
  if (!answerOf(task, scan)) {
    log.info(`忽略过期完成证据：${task.id}（Stop ${stop.at} 早于本轮开始 ${task.startedAt}）`)
    return task
  }
  let settled = task
  if (needsCompletionEvidence(task)) {
    settled = {
      ...task,
      status: 'done',
      finishedAt: stop.at || now,
      result: '已由终端执行完成（重启前跑完，按 CLI 事件确认）',
      interruptedAt: undefined,
    }
    log.info(`完成任务回收：${task.id}（会话 ${sessionId}，按 CLI 事件确认已完成）`)
  }
  if (settled.status !== 'done' || settled.resultDetail || !stop.text.trim()) return settled
  log.info(`回填执行输出：${task.id}（会话 ${sessionId}，取自 CLI Stop 事件）`)
  return { ...settled, resultDetail: capResultDetail(stop.text) }
}

function settleTyped(task: TaskItem, items: readonly TaskItem[], scan: SpoolScan, sessionId: string): TaskItem {
  const own = findCliLogStop(task, items, scan.stops, Number.POSITIVE_INFINITY)
  if (own?.text.trim()) {
    const resultDetail = capResultDetail(own.text)
    const finishedAt = task.finishedAt ?? own.at
    if (resultDetail === task.resultDetail) return { ...task, finishedAt }
    const action = task.resultDetail ? '纠正' : '回填'
    log.info(`${action}手敲指令输出：${task.id}（会话 ${sessionId}，取自窗口内第一轮 Stop）`)
    return { ...task, resultDetail, finishedAt }
  }
  const isForeign = scan.stops.some(
    (stop) => stopBelongsToOtherTask(stop, task.id) && capResultDetail(stop.text) === task.resultDetail,
  )
  if (!task.resultDetail || !isForeign) return task
  log.info(`清掉串轮的手敲指令输出：${task.id}（会话 ${sessionId}，窗口内无自己的 Stop）`)
  return { ...task, resultDetail: undefined }
}

/** The first turn that ended between the instruction and whatever started next, and was no other task's turn. */
export function findCliLogStop(
  task: TaskItem,
  items: readonly TaskItem[],
  stops: readonly AgentStop[],
  upperBound: number,
): AgentStop | undefined {
  const from = task.startedAt ?? 0
  const to = cliLogWindowEnd(task, items, upperBound)
  return stops.find((stop) => stop.at >= from && stop.at <= to && !stopBelongsToOtherTask(stop, task.id))
}

function cliLogWindowEnd(task: TaskItem, items: readonly TaskItem[], upperBound: number): number {
  const from = task.startedAt ?? 0
  const laterStarts = items.flatMap((other) =>
    other !== task && other.startedAt && other.startedAt > from ? [other.startedAt] : [],
  )
  return laterStarts.length ? Math.min(...laterStarts) : upperBound
}

function stopBelongsToOtherTask(stop: AgentStop, taskId: string): boolean {
  return markedTaskIds(stop.text).some((id) => id !== taskId)
}

/** Makes a stored queue ready to go on: what the agent finished is done, what it was at waits again. */
export function hydrateLoadedQueue(state: TaskQueueState, spoolFolder: string, now: number): TaskQueueState {
  const withoutHints = { ...state, items: state.items.map(stripLegacyCliHint) }
  return sanitizeOnResume(recoverFromCliEvents(withoutHints, spoolFolder, state.sessionId, now), now)
}

function stripLegacyCliHint(task: TaskItem): TaskItem {
  return task.result?.trim() === LEGACY_CLI_HINT ? { ...task, result: undefined } : task
}

export function sanitizeOnResume(state: TaskQueueState, now: number): TaskQueueState {
  const status =
    state.status === 'running' || state.status === 'paused' || state.status === 'stopped' ? state.status : 'idle'
  return {
    ...state,
    items: state.items.map((task) => {
      const stale = task.startedAt ? { ...task, anchorStale: true } : task
      return isExecuting(task)
        ? { ...stale, status: 'queued', finishedAt: undefined, result: undefined, interruptedAt: now }
        : stale
    }),
    status,
    currentTaskId: undefined,
    waitsFor: status === 'paused' ? 'resume' : undefined,
  }
}
