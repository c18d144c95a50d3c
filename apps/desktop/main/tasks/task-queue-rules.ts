import {
  cutText,
  hasOwnTitle,
  isHeld,
  makeId,
  moveBeside,
  type TaskCorrection,
  type TaskInput,
  type TaskItem,
  type TaskQueueState,
  type TaskWaitsFor,
  titleFromText,
} from '@kelvaron/shared'

/** A title is one line in a list; the whole text stands in the detail. */
const TITLE_MAX = 120

/** Hundreds of results travel with every published state of a queue. */
const RESULT_DETAIL_MAX = 6000

/** The results of tasks that their user has ended himself. */
export const ENDED_BY_USER = {
  stopped: '已终止（停止队列时打断）',
  untracked: '队列已停止（任务仍在终端里继续跑，不再跟踪）',
  skipped: '已跳过',
} as const

/** What a queue waits for, in the words that phones and other versions know. */
const BLOCKED_REASONS = {
  answer: 'permission',
  panel: 'permission',
  start: 'cli_busy',
  work: 'cli_busy',
  limit: 'cli_busy',
  draft: 'manual',
  letters: 'manual',
  enter: 'manual',
  program: 'manual',
  edit: 'manual',
  sleep: 'manual',
  resume: 'manual',
} as const satisfies Readonly<Record<TaskWaitsFor, string>>

export function blockedReasonOf({ items, waitsFor }: TaskQueueState) {
  // the draft keeps its user from answering a question
  if (waitsFor === 'draft' && items.some(({ status }) => status === 'needs_review')) return 'permission'
  return waitsFor && BLOCKED_REASONS[waitsFor]
}

export function makeEmpty(sessionId: string, now: number): TaskQueueState {
  return { sessionId, items: [], status: 'idle', updatedAt: now }
}

export function makeTask(input: TaskInput, order: number, now: number): TaskItem {
  const sourceFile = trimmed(input.sourceFile)
  const { images, parts, quote } = input
  return {
    id: input.id ?? nextId(now),
    title: cutText(trimmed(input.title), TITLE_MAX),
    detail: trimmed(input.detail),
    ...(sourceFile && { sourceFile }),
    ...(images?.length && { images }),
    ...(parts?.length && { parts }),
    ...(quote && { quote }),
    origin: input.origin ?? 'manual',
    status: 'queued',
    order,
    createdAt: now,
    ...(input.userId && { userId: input.userId }),
  }
}

function nextId(now: number): string {
  return makeId('t', 4, now)
}

export function hasTitle(input: TaskInput): boolean {
  return trimmed(input.title) !== ''
}

/**
 * A title that was made from the old text goes with it: the agent is told both. A new detail without new parts makes the
 * old parts wrong: they go.
 */
export function patchTask(task: TaskItem, patch: TaskCorrection, now: number): TaskItem {
  const detail = patch.detail === undefined ? task.detail : trimmed(patch.detail)
  const hasImages = (patch.images ?? task.images ?? []).length > 0
  const given = cutText(trimmed(patch.title), TITLE_MAX)
  const isNamed = patch.title !== undefined && given !== task.title
  const keepsTitle = isNamed ? !given && !detail && !hasImages : hasOwnTitle(task) || detail === task.detail
  return {
    ...task,
    textAt: now,
    // it was the correction that is saved now
    ...(patch.textAt !== undefined && { correction: undefined }),
    title: keepsTitle ? task.title : (isNamed && given) || titleFromText(detail, hasImages),
    ...(patch.detail !== undefined && { detail: trimmed(patch.detail), parts: undefined }),
    ...(patch.images !== undefined && { images: patch.images.length ? patch.images : undefined }),
    ...(patch.parts !== undefined && { parts: patch.parts.length ? patch.parts : undefined }),
  }
}

function trimmed(text = ''): string {
  return text.trim()
}

/** Held back until the user lets the queue go on. */
export function hold(task: TaskItem): TaskItem {
  return task.status === 'queued' ? { ...task, status: 'paused', held: true } : task
}

/**
 * What waits behind a failed task may build on it, so it goes on waiting for the user's word whatever else starts the
 * queue. Only the failed task itself takes it along. `next`: the task that is to run now, where it was there before.
 */
export function holdBehindFailure(state: TaskQueueState, next?: TaskItem): TaskQueueState {
  if (state.status !== 'stopped') return state
  const failed = state.items.filter(({ status }) => status === 'aborted')
  const isNewest = next?.finishedAt === Math.max(...failed.map(({ finishedAt = 0 }) => finishedAt))
  // one that has failed in another terminal comes last
  const first = state.items.find(({ status }) => status === 'queued')
  if (next && isNewest && (!first || next.order < first.order)) return state
  return { ...state, items: state.items.map(hold) }
}

/** Nothing when no task is held. What the user has paused by itself stays so. */
export function releaseHeld(state: TaskQueueState): TaskQueueState | undefined {
  if (!state.items.some(isHeld)) return undefined
  return { ...state, items: state.items.map((task) => (isHeld(task) ? release(task) : task)) }
}

/** As it was before it was held. */
export function release(task: TaskItem): TaskItem {
  return { ...task, status: 'queued', held: undefined, finishedAt: undefined, result: undefined }
}

export function capResultDetail(text: string): string {
  const clean = text.replaceAll('\r', '').trim()
  return clean.length > RESULT_DETAIL_MAX ? `${cutText(clean, RESULT_DETAIL_MAX)}\n…（输出过长，已截断）` : clean
}

export function nextOrder(items: readonly TaskItem[]): number {
  return items.reduce((highest, task) => Math.max(highest, task.order), -1) + 1
}

export function sortByOrder(items: readonly TaskItem[]): readonly TaskItem[] {
  return items.toSorted((a, b) => a.order - b.order)
}

export function findTask(state: TaskQueueState, taskId: string | undefined): TaskItem | undefined {
  return taskId ? state.items.find((task) => task.id === taskId) : undefined
}

/** The task that the agent works on right now. */
export function currentTask(state: TaskQueueState): TaskItem | undefined {
  const task = findTask(state, state.currentTaskId)
  return task && isExecuting(task) ? task : undefined
}

export function isExecuting(task: TaskItem): boolean {
  return task.status === 'executing' || task.status === 'needs_review'
}

/** Still to be run, now or after the user's word. */
export function isWaiting(task: TaskItem): boolean {
  return task.status === 'queued' || task.status === 'paused'
}

export function replaceTask(state: TaskQueueState, task: TaskItem): TaskQueueState {
  return { ...state, items: state.items.map((other) => (other.id === task.id ? task : other)) }
}

/** Nothing when the task is already there or can't be moved. */
export function moveTaskBeside(
  state: TaskQueueState,
  taskId: string,
  referenceId: string,
  place: 'before' | 'after',
): TaskQueueState | undefined {
  const moved = findTask(state, taskId)
  if (!moved || isExecuting(moved)) return undefined
  const items = moveBeside(state.items, taskId, { referenceId, place })
  if (items.every((task, index) => task === state.items[index])) return undefined
  return { ...state, items: items.map((task, order) => (task.order === order ? task : { ...task, order })) }
}

/** Nothing when there is no neighbour on that side or one of the two is running. */
export function swapWithNeighbour(state: TaskQueueState, taskId: string, delta: number): TaskQueueState | undefined {
  const index = state.items.findIndex((task) => task.id === taskId)
  const moved = state.items[index]
  const neighbour = state.items[index + delta]
  if (!moved || !neighbour || isExecuting(moved) || isExecuting(neighbour)) return undefined
  const items = state.items.map((task) => {
    if (task === moved) return { ...task, order: neighbour.order }
    if (task === neighbour) return { ...task, order: moved.order }
    return task
  })
  return { ...state, items: sortByOrder(items) }
}

/** A waiting task leaves the traces of its last run behind; a paused or aborted one keeps its history. */
export function taskForOtherQueue(task: TaskItem, target: TaskQueueState, now: number): TaskItem {
  const moved = {
    ...task,
    id: findTask(target, task.id) ? nextId(now) : task.id,
    order: nextOrder(target.items),
  }
  return task.status === 'queued' ? withoutRun(moved) : moved
}

function withoutRun(task: TaskItem): TaskItem {
  return {
    ...task,
    startedAt: undefined,
    finishedAt: undefined,
    result: undefined,
    resultDetail: undefined,
    interruptedAt: undefined,
  }
}

export function markDoneByHand(
  state: TaskQueueState,
  taskIds: readonly string[],
  now: number,
): TaskQueueState | undefined {
  const wanted = new Set(taskIds)
  let changed = false
  const items = state.items.map((task): TaskItem => {
    if (!wanted.has(task.id) || !(isWaiting(task) || task.status === 'aborted')) return task
    changed = true
    return {
      ...task,
      status: 'done',
      finishedAt: now,
      result: '手动标记为已完成（未走队列执行）',
      interruptedAt: undefined,
      resumedAt: undefined,
    }
  })
  if (!changed) return undefined
  const isOver = !state.currentTaskId && !items.some((task) => task.status === 'queued') && state.status !== 'stopped'
  return isOver ? { ...state, items, status: 'idle', waitsFor: undefined } : { ...state, items }
}
