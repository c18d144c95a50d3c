/** An agent ends a task by writing this, joined to the task's id. */
export const TASK_DONE_PREFIX = 'TASK_DONE_'

/** The ids behind all joined markers of a text, in their order. */
export function markedTaskIds(text: string): string[] {
  return Array.from(text.matchAll(/TASK_DONE_(t_[A-Za-z0-9_]+)/g), (match) => match[1]!)
}
