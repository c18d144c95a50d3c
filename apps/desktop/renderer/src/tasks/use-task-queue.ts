import type { TaskQueueState } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { keepUnchanged } from './task-list.ts'

/**
 * One terminal's queue, kept current, and whether the terminal is still there. Whatever asks the main process for a
 * change hands the answer to `take`.
 */
export function useTaskQueue(sessionId: string) {
  const [queue, setQueue] = useState<TaskQueueState>()
  const [isAlive, setIsAlive] = useState(true)
  const take = (next: TaskQueueState | undefined) => {
    if (next?.sessionId === sessionId) setQueue((before) => keepUnchanged(before, next))
  }
  const askAlive = async () => setIsAlive((await callBridge('taskSessionAlive', sessionId))?.ok !== false)
  useBridgeEvent('onTaskState', take)
  useBridgeEvent('onTaskWindowState', askAlive)
  // biome-ignore lint/correctness/useExhaustiveDependencies: both depend on nothing but the terminal
  useEffect(() => {
    void callBridge('taskGet', sessionId).then(take)
    void askAlive()
  }, [sessionId])
  return { queue, isAlive, take }
}
