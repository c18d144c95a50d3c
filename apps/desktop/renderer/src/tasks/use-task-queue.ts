import {
  type DropPlace,
  moveBeside,
  type TaskItem,
  type TaskQueueNews,
  type TaskQueueState,
  withNews,
} from '@kelvaron/shared'
import { useEffect, useMemo, useRef, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import type { SentTask } from '../compose/composer.ts'
import { sentTask } from './task-list.ts'

/**
 * One terminal's queue, kept current, and whether the terminal is still there. Whatever asks the main process for a
 * change hands the answer to `take` and gets the queue with it. What is on its way there is shown already: a moved task
 * in its new place, and a new one at the end, from `showSent` to `settle`.
 */
export function useTaskQueue(sessionId: string) {
  const [shown, show] = useState<TaskQueueState>()
  const [sent, setSent] = useState<readonly TaskItem[]>([])
  const [moves, setMoves] = useState<readonly Move[]>([])
  const queue = useMemo(() => shown && withMoves(withSent(shown, sent), moves), [shown, sent, moves])
  const told = useRef<TaskQueueState>(undefined)
  const [isAlive, setIsAlive] = useState(true)
  const take = (news: TaskQueueNews | undefined) => {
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
    async move(taskId: string, drop: DropPlace) {
      const move = { taskId, drop }
      setMoves((others) => [...others, move])
      take(await callBridge('taskMoveTo', sessionId, taskId, drop.referenceId, drop.place))
      setMoves((others) => others.filter((other) => other !== move))
    },
    showSent: (task: SentTask) => setSent((others) => [...others, sentTask(task)]),
    settle: (taskId: string) => setSent((others) => others.filter(({ id }) => id !== taskId)),
  }
}

interface Move {
  readonly taskId: string
  readonly drop: DropPlace
}

function withMoves(queue: TaskQueueState, moves: readonly Move[]): TaskQueueState {
  if (moves.length === 0) return queue
  return { ...queue, items: moves.reduce((items, { taskId, drop }) => moveBeside(items, taskId, drop), queue.items) }
}

function withSent(queue: TaskQueueState, sent: readonly TaskItem[]): TaskQueueState {
  const ahead = sent.filter(({ id }) => !queue.items.some((task) => task.id === id))
  if (ahead.length === 0) return queue
  // they start a queue that stands still
  return { ...queue, status: queue.status === 'paused' ? 'paused' : 'running', items: [...queue.items, ...ahead] }
}
