import { splitAtMarker, type TaskDetailPayload, type TaskItem } from '@kelvaron/shared'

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

interface TaskResult {
  readonly output: string
  /** What the agent wrote behind its completion marker. */
  readonly summary: string
}

/** Splits at the last marker of the task; without an id, at the last marker of any. */
export function splitTaskDoneSummary(text: string, taskId: string): TaskResult {
  const parts = splitAtMarker(text, taskId.trim())
  if (!parts) return { output: text, summary: '' }
  return {
    output: parts.before.trimEnd(),
    summary: [parts.sameLine.trim(), parts.below.replace(/^(?:\s*\n)+/, '')]
      .filter((piece) => piece.trim())
      .join('\n')
      .trim(),
  }
}
