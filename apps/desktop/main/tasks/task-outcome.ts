import { collapseSpace, cutText, markedTaskIds, type TaskItem } from '@kelvaron/shared'
import type { AgentReading } from '../sensing/sensing.ts'
import { textBelowPrompt } from './task-prompt.ts'
import { answerOf, scanSpool, unmarkedAnswerOf } from './task-queue-evidence.ts'

/** An agent's reason for a failure is a sentence or two. */
const FAILURE_MAX = 300

export const AGENT_ENDED = 'CLI 已经退出，任务没有做完'
export const STOPPED = '请求被拒绝或中途被打断，任务没有做完'
const ASKS_PLAINLY =
  'CLI 停了下来，它问了一个问题，没有给出完成标记。看一下它的回答：已经做完就标记完成，否则继续执行。'
const REFUSED = 'CLI 说任务做完了，但它途中请求的操作有被拒绝的。看一下它的回答：已经做完就标记完成，否则继续执行。'
export const STILL_RUNNING =
  'CLI 停了下来，它在后台启动的程序一直没有结束，也没有给出完成标记。看一下它的回答：已经做完就标记完成，否则继续执行。'
/** Its screen may have changed so much that we don't see it work: then it may do so still. */
const NEVER_AT_WORK =
  'CLI 没有给出完成标记，也看不出它是否做过这个任务（可能是 Pelora 还不认识的 CLI 版本）。看一下终端：已经做完就标记完成，否则继续执行。'
const AGENT_GONE =
  'CLI 已经退出（终端已回到系统命令行），任务未执行。请重新打开这个终端，或在终端里手动确认启动命令。（如果这个会话本来就没有交互界面，比如 `claude -p` / `codex exec` 这类一次性命令，请手动跑一次。）'
/** The user decides by the agent's answer, so it is kept. */
export const LEFT_TO_USER: readonly string[] = [ASKS_PLAINLY, REFUSED, STILL_RUNNING]
const NOT_INSTALLED =
  '启动命令找不到（command not found），这个 CLI 没有安装或不在 PATH 里。请先安装它，再重新打开这个终端。'

/** Agents forget the marker, also after good work. Only where they ask something would the next task be the answer. */
const QUESTION = /[?？][\s*_"”」』)）]*$/

interface AgentAnswer {
  readonly text: string
  readonly source: string
  /** It closes with the task's marker, so the task is finished. */
  readonly isMarked: boolean
}

/** The agent's own last message; what stands on its screen where it doesn't report any. */
export function readAnswer(agent: AgentReading, spoolFolder: string, sessionId: string, task: TaskItem): AgentAnswer {
  const scan = scanSpool(spoolFolder, sessionId)
  const marked = answerOf(task, scan)
  const isMarked = Boolean(marked) || markedTaskIds(agent.tail(200, 8000)).includes(task.id)
  const reported = marked?.text.trim() ? marked : unmarkedAnswerOf(task, scan)
  return reported
    ? { text: reported.text, source: 'CLI Stop 事件', isMarked }
    : { text: textBelowPrompt(agent.lastMessage.text).trim(), source: '屏幕尾部', isMarked }
}

/** Why an agent that works no longer has not finished its task, begun at `since`; nothing where it says that it has. */
export function whyUnfinished(agent: AgentReading, answer: AgentAnswer, since: number): string | undefined {
  if (answer.isMarked) return agent.wasRefused ? REFUSED : undefined
  const { presence } = agent
  if (presence === 'gone' || presence === 'replaced') return AGENT_ENDED
  if (agent.wasStopped) return STOPPED
  const { failure } = agent
  if (failure === undefined) {
    if (agent.hasAsked || QUESTION.test(answer.text)) return ASKS_PLAINLY
    return agent.hasWorkedSince(since) ? undefined : NEVER_AT_WORK
  }
  // some put a sign before it
  const reason = collapseSpace(failure || answer.text).replace(/^[^\p{L}\p{N}]+/u, '')
  return `CLI 执行出错：${cutText(reason, FAILURE_MAX) || '没有说明原因'}`
}

/** Why a shell stands where a task was to be given to an agent. */
export function whyGone({ isNotInstalled }: AgentReading): string {
  return isNotInstalled ? NOT_INSTALLED : AGENT_GONE
}
