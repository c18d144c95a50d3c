import { useEffect, useRef, useState, useSyncExternalStore } from 'react'
import { useBridgeEvent } from '../base/bridge.ts'
import { useStableCallback } from '../base/use-stable-callback.ts'
import { AgentPrograms } from './agent-programs.ts'
import { ModelsStore } from './models-state.ts'
import { ProviderActions } from './provider-actions.ts'
import { ProviderImports } from './provider-imports.ts'

/** Everything behind the models screen, which stays for the life of the page. */
export function useProviders(active: boolean, onGotoTerminal: () => void) {
  const gotoTerminal = useStableCallback(onGotoTerminal)
  const [parts] = useState(() => {
    const store = new ModelsStore()
    const actions = new ProviderActions(store)
    const imports = new ProviderImports(store)
    return { store, actions, imports, programs: new AgentPrograms(store, gotoTerminal) }
  })
  const { store, imports, programs } = parts
  const state = useSyncExternalStore(store.subscribe, store.state)

  useEffect(() => {
    void store.refresh()
    void programs.detect(store.state().runtimes === undefined)
    void imports.start()
    return () => programs.stop()
  }, [store, imports, programs])

  // the phone switches providers too
  useBridgeEvent('onProvidersChanged', () => {
    if (active) void store.refresh()
  })

  // What other programs and windows did meanwhile shows when the user comes back.
  const wasActive = useRef(active)
  useEffect(() => {
    if (active && !wasActive.current) {
      void store.refresh()
      void programs.detectChanges()
      void imports.start()
    }
    wasActive.current = active
  }, [active, store, imports, programs])

  useEffect(() => {
    if (!active) return
    const refresh = () => void store.refresh()
    window.addEventListener('focus', refresh)
    return () => window.removeEventListener('focus', refresh)
  }, [active, store])

  return { ...parts, state }
}

export type Providers = ReturnType<typeof useProviders>
