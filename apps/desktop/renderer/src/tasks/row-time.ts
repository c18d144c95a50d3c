import { exactClockText, type TaskStatus, twoDigits } from '@kelvaron/shared'

export interface TaskTimes {
  readonly startedAt?: number
  readonly finishedAt?: number
  readonly status: TaskStatus
}

interface TaskRowTimeInfo {
  /** Missing for tasks of an old store, which kept only their end. */
  readonly start?: string
  readonly end: string
  readonly dur: string | null
  readonly running: boolean
}

const NO_END = '—'

export function formatRunDuration(ms: number): string {
  if (ms < 1000) return '<1s'
  const seconds = Math.floor(ms / 1000)
  const hours = Math.floor(seconds / 3600)
  const minutes = Math.floor((seconds % 3600) / 60)
  const rest = seconds % 60
  if (hours > 0) return `${hours}h${twoDigits(minutes)}m${twoDigits(rest)}s`
  return minutes > 0 ? `${minutes}m${twoDigits(rest)}s` : `${rest}s`
}

export function isTicking({ startedAt, finishedAt, status }: TaskTimes): boolean {
  return Boolean(startedAt) && !finishedAt && status === 'executing'
}

/** Nothing for a task that never ran. */
export function taskRowTimeOf(task: TaskTimes, now = Date.now()): TaskRowTimeInfo | undefined {
  const { startedAt, finishedAt } = task
  if (!startedAt && !finishedAt) return undefined
  const running = isTicking(task)
  const until = running ? now : finishedAt
  return {
    start: startedAt ? exactClockText(startedAt) : undefined,
    end: finishedAt ? exactClockText(finishedAt) : NO_END,
    // nobody knows it where the system's clock was set back meanwhile
    dur: startedAt && until && until >= startedAt ? formatRunDuration(until - startedAt) : null,
    running,
  }
}
