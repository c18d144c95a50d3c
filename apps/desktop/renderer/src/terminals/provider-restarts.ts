import type { CliKind } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { onPageEvent } from '../base/page-events.ts'
import { isPaneBusy, type PanelAccess, without } from './panel-state.ts'
import { agentWithProvider } from './panes.ts'

/** Terminals that wait for a restart are looked at again once things have been quiet for this long. */
const REFRESH_MS = 400
/** Nothing tells when a message that was begun there is sent or deleted, or when a server ends. */
const HELD_MS = 2000

interface Restarting {
  isRestarting(sessionId: string): boolean
  restart(sessionId: string): void
}

/**
 * An agent that stays with a provider has read it when it started, so it restarts with the changed one as soon as it is
 * idle and nothing would be lost by that. Those that go along with the settings read them anew by themselves.
 */
export class ProviderRestarts {
  readonly #panel: PanelAccess
  readonly #terminals: Restarting
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(panel: PanelAccess, terminals: Restarting) {
    this.#panel = panel
    this.#terminals = terminals
  }

  start(): () => void {
    const stop = onPageEvent('kelvaron:cli-provider-updated', ({ id, cli, global }) => this.#updated(id, cli, global))
    return () => {
      stop()
      clearTimeout(this.#timer)
    }
  }

  /** Something has changed in the panel: a terminal may have become idle. */
  lookSoon(): void {
    if (this.#panel.state().refreshing.size > 0) this.#lookAfter(REFRESH_MS)
  }

  #lookAfter(delay: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#restartIdle(), delay)
  }

  #updated(id: string, cli: CliKind, isForAll: boolean): void {
    const { panes, refreshing } = this.#panel.state()
    const concerned = panes.filter(
      (pane) =>
        agentWithProvider(pane) === cli &&
        (pane.providerId ?? pane.effectiveProviderId) === id &&
        (pane.providerId !== null || isForAll) &&
        !this.#terminals.isRestarting(pane.sessionId),
    )
    if (concerned.length === 0) return
    this.#panel.set({ refreshing: new Set([...refreshing, ...concerned.map((pane) => pane.sessionId)]) })
    this.#restartIdle()
  }

  #restartIdle(): void {
    for (const sessionId of this.#panel.state().refreshing) {
      if (this.#isIdle(sessionId)) void this.#restartWithoutLoss(sessionId)
    }
  }

  #isIdle(sessionId: string): boolean {
    const state = this.#panel.state()
    const pane = state.panes.find((other) => other.sessionId === sessionId)
    return pane !== undefined && state.refreshing.has(sessionId) && !isPaneBusy(state, pane)
  }

  async #restartWithoutLoss(sessionId: string): Promise<void> {
    const { isGone = false, mayEnd = false } = (await callBridge('cliIdleStateGet', sessionId)) ?? {}
    if (!this.#isIdle(sessionId)) return
    if (!isGone && !mayEnd) return this.#lookAfter(HELD_MS)
    this.#panel.set({ refreshing: without(this.#panel.state().refreshing, sessionId) })
    // who has left the agent works in its shell
    if (!isGone) this.#terminals.restart(sessionId)
  }
}
