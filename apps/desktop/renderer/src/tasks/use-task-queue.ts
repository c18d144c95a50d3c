import { type TaskItem, type TaskQueueNews, type TaskQueueState, withNews } from '@kelvaron/shared'
import { useEffect, useMemo, useRef, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import type { SentTask } from '../compose/composer.ts'
import { sentTask } from './task-list.ts'

/**
 * One terminal's queue, kept current, and whether the terminal is still there. Whatever asks the main process for a
 * change hands the answer to `take` and gets the queue with it. `show` is for what the main process is about to say. A
 * task that is on its way there stands at the end, from `showSent` to `settle`.
 */
export function useTaskQueue(sessionId: string) {
  const [shown, show] = useState<TaskQueueState>()
  const [sent, setSent] = useState<readonly TaskItem[]>([])
  const queue = useMemo(() => shown && withSent(shown, sent), [shown, sent])
  const told = useRef<TaskQueueState>(undefined)
  const [isAlive, setIsAlive] = useState(true)
  const take = (news: TaskQueueNews | undefined) => {
    // nobody has answered: what was shown ahead hasn't come true
    if (!news) show(told.current)
    if (news?.sessionId !== sessionId) return undefined
    const next = withNews(told.current, news)
    // something was missed, such as what came while the page was loaded
    if (!next) void follow()
    else {
      told.current = next
      show(next)
    }
    return next
  }
  const follow = async () => void take(await callBridge('taskGet', sessionId, true))
  const askAlive = async () => setIsAlive((await callBridge('taskSessionAlive', sessionId))?.ok !== false)
  useBridgeEvent('onTaskState', take)
  useBridgeEvent('onTaskWindowState', askAlive)
  // biome-ignore lint/correctness/useExhaustiveDependencies: both depend on nothing but the terminal
  useEffect(() => {
    void follow()
    void askAlive()
  }, [sessionId])
  return {
    queue,
    isAlive,
    take,
    show,
    showSent: (task: SentTask) => setSent((others) => [...others, sentTask(task)]),
    settle: (taskId: string) => setSent((others) => others.filter(({ id }) => id !== taskId)),
  }
}

function withSent(queue: TaskQueueState, sent: readonly TaskItem[]): TaskQueueState {
  const ahead = sent.filter(({ id }) => !queue.items.some((task) => task.id === id))
  return ahead.length > 0 ? { ...queue, items: [...queue.items, ...ahead] } : queue
}
