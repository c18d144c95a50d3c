import { type TaskQueueNews, type TaskQueueState, withNews } from '@kelvaron/shared'
import { useEffect, useRef, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'

/**
 * One terminal's queue, kept current, and whether the terminal is still there. Whatever asks the main process for a
 * change hands the answer to `take` and gets the queue with it. `show` is for what the main process is about to say.
 */
export function useTaskQueue(sessionId: string) {
  const [queue, show] = useState<TaskQueueState>()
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
  return { queue, isAlive, take, show }
}
