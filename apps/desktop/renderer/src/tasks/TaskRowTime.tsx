import './tasks.css'
import { memo, useEffect, useReducer } from 'react'
import { isTicking, type TaskTimes, taskRowTimeOf } from './row-time.ts'

interface TaskRowTimeProps extends TaskTimes {
  /** Why the task ended before it began. */
  readonly reason: string
}

/** Draws the component again with each second. */
export function useSeconds(isTicking: boolean): void {
  const [, tick] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (!isTicking) return
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [isTicking])
}

/** When a task started and ended and how long it ran. Ticks by itself, so that its list need not be drawn again. */
export const TaskRowTime = memo(function TaskRowTime({ startedAt, finishedAt, status, reason }: TaskRowTimeProps) {
  useSeconds(isTicking({ startedAt, finishedAt, status }))
  const time = taskRowTimeOf({ startedAt, finishedAt, status })
  if (!time) return null
  return (
    <div className={time.running ? 'task__time is-running' : 'task__time'}>
      {time.start ? (
        <>
          <span title="开始执行时间">开始 {time.start}</span>·
        </>
      ) : reason ? (
        <>
          <span className="cut" title={reason}>
            {reason}
          </span>
          ·
        </>
      ) : (
        <i title="这条任务来自旧存档：开始时间没有记录（新任务会完整记录）">开始时间未记录</i>
      )}
      <span title="结束时间">结束 {time.end}</span>
      {time.dur ? (
        <>
          ·<span title="执行时长">{time.running ? <b>用时 {time.dur} …</b> : `用时 ${time.dur}`}</span>
        </>
      ) : null}
    </div>
  )
})
