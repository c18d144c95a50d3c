import { TASK_DONE_PREFIX, type TaskDetailPayload, type TaskItem } from '@kelvaron/shared'

/** The short result line and the captured output, each once. */
export function resultTextOf({ result, resultDetail }: Pick<TaskDetailPayload, 'result' | 'resultDetail'>): string {
  if (!resultDetail) return result ?? ''
  return !result || resultDetail.includes(result) ? resultDetail : `${result}\n\n${resultDetail}`
}

/** Why a task was given up before it began, in its first sentence. */
export function reasonOf({ status, startedAt, result }: Pick<TaskItem, 'status' | 'startedAt' | 'result'>): string {
  if (status !== 'aborted' || startedAt) return ''
  return /^\s*(.+?)(?:[。！？]|[.!?](?=\s|$)|\n|$)/.exec(result ?? '')?.[1] ?? ''
}

export interface TaskResult {
  readonly output: string
  /** What the agent wrote behind its completion marker. */
  readonly summary: string
}

/** Splits at the last marker of the task; without an id, at the last marker of any. */
export function splitTaskDoneSummary(text: string, taskId: string): TaskResult {
  const id = taskId.trim().replace(/[^\w-]/g, '\\$&') || '[A-Za-z0-9_-]+'
  const marker = new RegExp(`${TASK_DONE_PREFIX}${id}.*`, 'g')
  const match = [...text.matchAll(marker)].at(-1)
  if (!match) return { output: text, summary: '' }
  const [line] = match
  const sameLine = line.replace(/^[A-Za-z0-9_-]+/, '').trim()
  const below = text.slice(match.index + line.length).replace(/^(?:\s*\n)+/, '')
  return {
    output: text.slice(0, match.index).trimEnd(),
    summary: [sameLine, below]
      .filter((piece) => piece.trim())
      .join('\n')
      .trim(),
  }
}
