import { cutText, TASK_DONE_PREFIX } from '@kelvaron/shared'

const MAX_CODEX_QUESTION = 2000
/** An answer may talk about the marker; only at its end does it mean that the task is done. */
const MARKER_LINES = 2

export function endsWithMarker(answer: string, taskId: string): boolean {
  return answer
    .split('\n')
    .filter((line) => line.trim() !== '')
    .slice(-MARKER_LINES)
    .some((line) => line.includes(TASK_DONE_PREFIX + taskId))
}

/** Claude Code wraps what was pasted and shown folded. */
export function promptText(prompt = ''): string {
  return prompt.replace(/<\/?pasted_content\b[^>]*>/g, '').trim()
}

/** The last thing that the user said before the answer. */
export function codexQuestion(messages: readonly string[] = []): string {
  return cutText(messages.findLast((message) => message.trim() !== '')?.trim() ?? '', MAX_CODEX_QUESTION)
}
