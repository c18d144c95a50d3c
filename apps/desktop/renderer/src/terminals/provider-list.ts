import type { ProviderListAnswer } from '@kelvaron/shared'
import { useSyncExternalStore } from 'react'
import { callBridge, onBridgeEvent } from '../base/bridge.ts'

/**
 * One list for all terminals, read anew when the main process says that it has changed, and when the user comes back from
 * a program that may have changed the agents' settings.
 */
let list: ProviderListAnswer | undefined
const listeners = new Set<() => void>()
let stop = () => {}
let loads = 0

export async function loadProviderList(): Promise<void> {
  const load = ++loads
  const answer = await callBridge('cliProviderList')
  // an answer that was overtaken by a later one is old
  if (!answer || load !== loads) return
  list = answer
  for (const listener of listeners) listener()
}

function subscribe(listener: () => void): () => void {
  if (listeners.size === 0) {
    const load = () => void loadProviderList()
    const stopHearing = onBridgeEvent('onProvidersChanged', load)
    window.addEventListener('focus', load)
    stop = () => {
      stopHearing()
      window.removeEventListener('focus', load)
    }
    load()
  }
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
    if (listeners.size === 0) stop()
  }
}

export function useProviderList(): ProviderListAnswer | undefined {
  return useSyncExternalStore(subscribe, () => list)
}
