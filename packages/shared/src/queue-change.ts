import type { TaskItem, TaskQueueState } from './tasks.ts'

/** So many tasks in a row, from this place on, that whoever gets the change has already. */
type Run = readonly [first: number, count: number]

/** A queue for somebody who has an earlier state of it: new and changed tasks as they are, all others by their old place. */
interface TaskQueueChange extends Omit<TaskQueueState, 'items'> {
  /** `updatedAt` of that earlier state. */
  readonly since: number
  readonly items: readonly (TaskItem | Run)[]
}

/** What a page gets of a queue: all of it, or what is new to a page that follows it. */
export type TaskQueueNews = TaskQueueState | TaskQueueChange

/** States are never changed in place, so a task that is the same object is the same task. */
export function changeBetween(before: TaskQueueState, now: TaskQueueState): TaskQueueChange {
  const places = new Map(before.items.map((task, place) => [task, place]))
  const items: (TaskItem | [number, number])[] = []
  for (const task of now.items) {
    const place = places.get(task)
    const last = items.at(-1)
    if (place === undefined) items.push(task)
    else if (Array.isArray(last) && last[0] + last[1] === place) last[1]++
    else items.push([place, 1])
  }
  return { ...now, items, since: before.updatedAt }
}

/** The newest state that follows from both; none where the news is a change of another state than `before`. */
export function withNews(before: TaskQueueState | undefined, news: TaskQueueNews): TaskQueueState | undefined {
  if (before && news.updatedAt <= before.updatedAt) return before
  if (!('since' in news)) return news
  const { since, ...now } = news
  if (before?.updatedAt !== since) return undefined
  const items = now.items.flatMap((entry) => (isRun(entry) ? before.items.slice(entry[0], entry[0] + entry[1]) : entry))
  return { ...now, items }
}

function isRun(entry: TaskItem | Run): entry is Run {
  return Array.isArray(entry)
}
