/** An agent ends a task by writing this, joined to the task's id, on a line that may go on with a summary. */
export const TASK_DONE_PREFIX = 'TASK_DONE_'

/** Whatever stands joined to the prefix: an agent may also write of something that is no task. */
const ANY_MARKER = /TASK_DONE_([A-Za-z0-9_-]+)/g

/** The ids behind all joined markers of a text, in their order. */
export function markedTaskIds(text: string): string[] {
  return Array.from(text.matchAll(/TASK_DONE_(t_[A-Za-z0-9_]+)/g), (match) => match[1]!)
}

export function countMarkers(text: string, taskId: string): number {
  return Array.from(text.matchAll(ANY_MARKER)).filter((match) => match[1] === taskId).length
}

export function withoutMarkers(text: string): string {
  return text.replace(/TASK_DONE_[A-Za-z0-9_]*/g, '').trim()
}

/** A text around the last marker line of a task, or of any where the id is unknown; nothing without one. */
export function splitAtMarker(
  text: string,
  taskId: string,
): { readonly before: string; readonly sameLine: string; readonly below: string } | undefined {
  const id = taskId.replace(/[^\w-]/g, '\\$&') || '[A-Za-z0-9_-]+'
  const match = [...text.matchAll(new RegExp(`${TASK_DONE_PREFIX}${id}.*`, 'g'))].at(-1)
  if (!match) return undefined
  const [line] = match
  return {
    before: text.slice(0, match.index),
    sameLine: line.replace(/^[A-Za-z0-9_-]+/, ''),
    below: text.slice(match.index + line.length),
  }
}
