import { TASK_DONE_PREFIX } from '@kelvaron/shared'

/** An answer may talk about the marker; only at its end does it mean that the task is done. */
const MARKER_LINES = 2

export function endsWithMarker(answer: string, taskId: string): boolean {
  return answer
    .split('\n')
    .filter((line) => line.trim() !== '')
    .slice(-MARKER_LINES)
    .some((line) => line.includes(TASK_DONE_PREFIX + taskId))
}
