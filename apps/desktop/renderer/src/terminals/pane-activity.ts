import { callBridge } from '../base/bridge.ts'
import { type AgentState, type PanelAccess, without } from './panel-state.ts'

/** A terminal counts as working until it has been silent for this long. */
const PRINTING_MS = 800

/** Which terminals work, ask something or have ended. */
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

  setAgentState(sessionId: string, state: AgentState): void {
    const { agentStates } = this.#panel.state()
    if (agentStates.get(sessionId) === state) return
    this.#panel.set({ agentStates: new Map(agentStates).set(sessionId, state) })
  }

  async askAgentState(sessionId: string): Promise<void> {
    const answer = await callBridge('cliIdleStateGet', sessionId)
    if (!answer) return
    if (!this.#panel.state().agentStates.has(sessionId)) this.setAgentState(sessionId, answer.state)
    // it may have asked before this page was there
    if (answer.isAsking) this.setAsking(sessionId, true)
    this.#setBare(sessionId, answer.isGone)
  }

  /** What an agent leaves behind when it ends looks just like one that waits. */
  async #lookForAgent(sessionId: string): Promise<void> {
    if (this.#panel.state().panes.find((pane) => pane.sessionId === sessionId)?.kind !== 'cli') return
    const answer = await callBridge('cliIdleStateGet', sessionId)
    if (answer) this.#setBare(sessionId, answer.isGone)
  }

  #setBare(sessionId: string, isBare: boolean | undefined): void {
    const { bare } = this.#panel.state()
    if (isBare === undefined || bare.has(sessionId) === isBare) return
    this.#panel.set({ bare: isBare ? new Set(bare).add(sessionId) : without(bare, sessionId) })
  }

  setAsking(sessionId: string, isAsking: boolean): void {
    const { asking } = this.#panel.state()
    const others = without(asking, sessionId)
    if (isAsking || others !== asking) this.#panel.set({ asking: isAsking ? new Set(others).add(sessionId) : others })
  }

  notePrinting(sessionId: string): void {
    clearTimeout(this.#silence.get(sessionId))
    this.#silence.set(
      sessionId,
      setTimeout(() => {
        this.#endPrinting(sessionId)
        void this.#lookForAgent(sessionId)
      }, PRINTING_MS),
    )
    const { printing } = this.#panel.state()
    if (!printing.has(sessionId)) this.#panel.set({ printing: new Set(printing).add(sessionId) })
  }

  ended(sessionId: string, state: 'timeout' | 'exited'): void {
    this.#endPrinting(sessionId)
    this.setAsking(sessionId, false)
    this.setAgentState(sessionId, state)
  }

  #endPrinting(sessionId: string): void {
    clearTimeout(this.#silence.get(sessionId))
    this.#silence.delete(sessionId)
    this.#panel.set({ printing: without(this.#panel.state().printing, sessionId) })
  }
}
