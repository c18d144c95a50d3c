import type { CliKind } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'
import { onPageEvent } from '../base/page-events.ts'
import type { PanelAccess } from './panel-state.ts'
import { agentWithProvider, isPaneBusy, type PaneRecord } from './panes.ts'

/** Terminals that wait for a restart are looked at again once things have been quiet for this long. */
const REFRESH_MS = 400
/** Nothing tells when a message that was begun there is sent or deleted, or when a server ends. */
const HELD_MS = 2000

/**
 * An agent that stays with a provider has read it when it started, so it restarts with the changed one as soon as it is
 * idle and nothing would be lost by that. Those that go along with the settings read them anew by themselves.
 */
export class ProviderRestarts {
  readonly #panel: PanelAccess
  readonly #restart: (sessionId: string) => void
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(panel: PanelAccess, restart: (sessionId: string) => void) {
    this.#panel = panel
    this.#restart = restart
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
    if (this.#panel.state().panes.some((pane) => pane.configPending)) this.#lookAfter(REFRESH_MS)
  }

  #lookAfter(delay: number): void {
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#restartIdle(), delay)
  }

  #updated(id: string, cli: CliKind, isForAll: boolean): void {
    for (const pane of this.#panel.state().panes) {
      const { sessionId, providerId, effectiveProviderId, isRestarting } = pane
      const isUsed = agentWithProvider(pane) === cli && (providerId ?? effectiveProviderId) === id
      const isConcerned = isUsed && (providerId !== null || isForAll) && !isRestarting
      if (isConcerned) this.#panel.changePane(sessionId, { configPending: true })
    }
    this.#restartIdle()
  }

  #restartIdle(): void {
    for (const pane of this.#panel.state().panes) {
      if (canRestart(pane)) void this.#restartWithoutLoss(pane.sessionId)
    }
  }

  async #restartWithoutLoss(sessionId: string): Promise<void> {
    const { isGone = false, mayEnd = false } = (await callBridge('cliIdleStateGet', sessionId)) ?? {}
    if (!canRestart(this.#panel.pane(sessionId))) return
    if (!isGone && !mayEnd) return this.#lookAfter(HELD_MS)
    this.#panel.changePane(sessionId, { configPending: false })
    // who has left the agent works in its shell
    if (!isGone) this.#restart(sessionId)
  }
}

function canRestart(pane: PaneRecord | undefined): boolean {
  return pane !== undefined && pane.configPending === true && !isPaneBusy(pane)
}
