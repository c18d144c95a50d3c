import { isClaudeCommand } from '@kelvaron/shared'
import { isPaneBusy, type PanelAccess, without } from './panel-state.ts'

/** Terminals that wait for a restart are looked at again once things have been quiet for this long. */
const REFRESH_MS = 400

/** A provider was changed in the models view. */
interface ProviderUpdate {
  readonly id?: string
  readonly cli?: string
  /** The agent's own configuration has changed with it. */
  readonly global?: boolean
}

interface Restarting {
  isRestarting(sessionId: string): boolean
  restart(sessionId: string): void
}

/** An agent reads its provider when it starts, so the terminals concerned restart, each as soon as it is idle. */
export class ProviderRestarts {
  readonly #panel: PanelAccess
  readonly #terminals: Restarting
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(panel: PanelAccess, terminals: Restarting) {
    this.#panel = panel
    this.#terminals = terminals
  }

  start(): () => void {
    const onUpdate = (event: Event) => this.#updated((event as CustomEvent<ProviderUpdate>).detail)
    window.addEventListener('kelvaron:cli-provider-updated', onUpdate)
    return () => {
      window.removeEventListener('kelvaron:cli-provider-updated', onUpdate)
      clearTimeout(this.#timer)
    }
  }

  /** Something has changed in the panel: a terminal may have become idle. */
  lookSoon(): void {
    if (this.#panel.state().refreshing.size === 0) return
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => this.#restartIdle(), REFRESH_MS)
  }

  #updated(update: ProviderUpdate | undefined): void {
    if (!update?.id || update.cli !== 'claude') return
    const { panes, refreshing } = this.#panel.state()
    const concerned = panes.filter(
      ({ sessionId, kind, meta, providerId }) =>
        kind === 'cli' &&
        isClaudeCommand(meta?.cmd ?? '') &&
        (providerId ? providerId === update.id : update.global === true) &&
        !this.#terminals.isRestarting(sessionId),
    )
    if (concerned.length === 0) return
    this.#panel.set({ refreshing: new Set([...refreshing, ...concerned.map((pane) => pane.sessionId)]) })
    this.#restartIdle()
  }

  #restartIdle(): void {
    const state = this.#panel.state()
    for (const sessionId of state.refreshing) {
      const pane = state.panes.find((other) => other.sessionId === sessionId)
      if (!pane || isPaneBusy(state, pane)) continue
      this.#panel.set({ refreshing: without(this.#panel.state().refreshing, sessionId) })
      this.#terminals.restart(sessionId)
    }
  }
}
