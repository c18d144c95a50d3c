import { callBridge } from '../base/bridge.ts'
import type { PanelAccess } from './panel-state.ts'

/** A terminal counts as working until it has been silent for this long. */
const PRINTING_MS = 800

/** Which terminals print, ask something or have ended. */
export class PaneActivity {
  readonly #panel: PanelAccess
  readonly #silence = new Map<string, ReturnType<typeof setTimeout>>()

  constructor(panel: PanelAccess) {
    this.#panel = panel
  }

  stop(): void {
    for (const timer of this.#silence.values()) clearTimeout(timer)
    this.#silence.clear()
  }

  /**
   * What an agent leaves behind when it ends looks just like one that waits. And what a new pane's agent does may have
   * been told before.
   */
  async lookAtAgent(sessionId: string): Promise<void> {
    if (this.#panel.pane(sessionId)?.kind !== 'cli') return
    const answer = await callBridge('cliIdleStateGet', sessionId)
    const pane = this.#panel.pane(sessionId)
    if (!answer || !pane) return
    const { agentState = answer.state, isAsking = answer.isAsking } = pane
    this.#panel.changePane(sessionId, { agentState, isAsking, isGone: answer.isGone ?? pane.isGone })
  }

  notePrinting(sessionId: string): void {
    clearTimeout(this.#silence.get(sessionId))
    this.#silence.set(
      sessionId,
      setTimeout(() => {
        this.#endPrinting(sessionId)
        void this.lookAtAgent(sessionId)
      }, PRINTING_MS),
    )
    this.#panel.changePane(sessionId, { isPrinting: true })
  }

  ended(sessionId: string, agentState: 'timeout' | 'exited'): void {
    this.#endPrinting(sessionId)
    this.#panel.changePane(sessionId, { agentState, isAsking: false })
  }

  #endPrinting(sessionId: string): void {
    clearTimeout(this.#silence.get(sessionId))
    this.#silence.delete(sessionId)
    this.#panel.changePane(sessionId, { isPrinting: false })
  }
}
