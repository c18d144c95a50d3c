import type { CloudReminder, ScheduledPlan } from '@kelvaron/shared'
import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from '../base/bridge.ts'
import { whileShown } from '../base/rest.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'

const REMINDERS_EVERY_MS = 30_000
const SECOND = 1000
const MINUTE = 60 * SECOND

/** The plans as they are now. */
export function usePlans() {
  const [plans, setPlans] = useState<readonly ScheduledPlan[]>([])
  /** Until then an empty list means nothing. */
  const [isLoaded, setIsLoaded] = useState(false)
  const load = useStableCallback(async () => {
    const answer = await callBridge('planList')
    if (answer) setPlans(answer.plans)
    setIsLoaded(true)
  })
  useBridgeEvent('onPlanState', setPlans)
  useEffect(() => void load(), [load])
  const replace = (plan: ScheduledPlan) => setPlans((now) => now.map((other) => (other.id === plan.id ? plan : other)))
  return { plans, isLoaded, load, replace }
}

/** The cloud says nothing by itself, so it is asked again and again. */
export function useReminders() {
  const [reminders, setReminders] = useState<readonly CloudReminder[]>([])
  const load = useStableCallback(async () => {
    const answer = await callBridge('planCloudList')
    if (answer) setReminders(answer.tasks)
  })
  useEffect(
    () =>
      whileShown(() => {
        void load()
        const timer = setInterval(load, REMINDERS_EVERY_MS)
        return () => clearInterval(timer)
      }),
    [load],
  )
  return { reminders, load }
}

/** The time, as exactly as the list needs it: in the last minute before a plan runs, its seconds are counted. */
export function useNow(active: boolean, plans: readonly ScheduledPlan[]): number {
  const [now, setNow] = useState(Date.now)
  const isSoon = plans.some(({ nextFireAt = 0 }) => nextFireAt > now - SECOND && nextFireAt < now + MINUTE + SECOND)
  // biome-ignore lint/correctness/useExhaustiveDependencies: a changed plan has changed now
  useEffect(() => {
    if (!active) return
    return whileShown(() => {
      setNow(Date.now())
      const timer = setInterval(() => setNow(Date.now()), isSoon ? SECOND : MINUTE / 2)
      return () => clearInterval(timer)
    })
  }, [active, isSoon, plans])
  return now
}
