import type { TaskQueueState } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { keepUnchanged } from './task-list.ts'

/** One terminal's queue, kept current. Whatever asks the main process for a change hands the answer to `take`. */
export function useTaskQueue(sessionId: string) {
  const [queue, setQueue] = useState<TaskQueueState>()
  const take = (next: TaskQueueState | undefined) => {
    if (next?.sessionId === sessionId) setQueue((before) => keepUnchanged(before, next))
  }
  useBridgeEvent('onTaskState', take)
  // biome-ignore lint/correctness/useExhaustiveDependencies: `take` depends on nothing but the terminal
  useEffect(() => {
    void callBridge('taskGet', sessionId).then(take)
  }, [sessionId])
  return { queue, take }
}
