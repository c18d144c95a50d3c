import { steadyNow } from '../kit/clock.ts'
import type { Sensing } from '../sensing/sensing.ts'
import { type BoxTerminals, BoxVisit, NO_READER_MS } from './box-visit.ts'
import { PastedText } from './pasted-text.ts'
import { isFromPrompt } from './task-prompt.ts'

/** One that draws has drawn by then what its user has typed. */
const SLOW_DRAWING_MS = 10_000

/** In an agent whose input box isn't known, what looks like a half-written message is none after this long. */
const DRAFT_GUARD_MS = 30_000

/** Who may write into the agents' input boxes: one at a time, and never into what their users have begun to write. */
export class InputBoxes {
  readonly #terminals: BoxTerminals
  readonly #sensing: Pick<Sensing, 'agent'>
  readonly #visits = new Map<string, BoxVisit>()
  /** When our last text went into the box of a terminal. */
  readonly #lastPastes = new Map<string, number>()

  constructor(terminals: BoxTerminals, sensing: Pick<Sensing, 'agent'>) {
    this.#terminals = terminals
    this.#sensing = sensing
  }

  /** Pastes the text of a task. Nothing: the terminal is gone, or its agent. */
  paste(sessionId: string, taskId: string, prompt: string): PastedText | undefined {
    const text = this.#begin(new PastedText(sessionId, taskId, this.#terminals, this.#sensing))
    if (this.#terminals.shellStreamPaste(sessionId, prompt, `task ${taskId}`)) {
      this.#lastPastes.set(sessionId, text.startedAt)
      return text
    }
    this.leave(sessionId)
    return undefined
  }

  /** The text of a task, as long as it is on its way. */
  text(sessionId: string, taskId: string): PastedText | undefined {
    const visit = this.#visits.get(sessionId)
    return visit instanceof PastedText && visit.taskId === taskId ? visit : undefined
  }

  /** For whatever else is done there. */
  visit(sessionId: string, act: (visit: BoxVisit) => Promise<void>): void {
    const visit = this.#begin(new BoxVisit(sessionId, this.#terminals, this.#sensing))
    void act(visit).then(() => this.leave(sessionId))
  }

  /** Whatever was under way there ends where it waits. */
  #begin<T extends BoxVisit>(visit: T): T {
    this.#visits.get(visit.sessionId)?.end()
    this.#visits.set(visit.sessionId, visit)
    return visit
  }

  /** What stands in the box stays there. */
  leave(sessionId: string): void {
    this.#terminals.shellStreamPasteRead(sessionId)
    this.#visits.get(sessionId)?.end()
    this.#visits.delete(sessionId)
  }

  dispose(): void {
    for (const sessionId of [...this.#visits.keys()]) this.leave(sessionId)
  }

  /** Whether a new text would stand alone there. `draft`: the user has begun a message. */
  state(sessionId: string): 'free' | 'taken' | 'draft' {
    const visit = this.#visits.get(sessionId)
    const isEntered = visit instanceof PastedText && visit.presses > 0
    if (visit && !isEntered) return 'taken'
    const agent = this.#sensing.agent(sessionId)
    if (!agent.hasUnsentInput) return this.#hasUndrawn(sessionId) ? 'taken' : 'free'
    // our Enter may still be on its way
    if (visit) return 'taken'
    const { lastUserStdinAt: typedAt, typedLine } = this.#terminals.terminal(sessionId)
    const pastedAt = this.#lastPastes.get(sessionId) ?? 0
    // whoever has stopped the agent has typed, but no text; otherwise he has fetched the old task himself
    const isUntouched = typedAt <= pastedAt || (agent.wasStopped && typedLine.text === '')
    if (pastedAt > 0 && isUntouched && isFromPrompt(agent.boxText)) {
      // agents give a prompt back when they are stopped early; once only, as a second Ctrl+C ends them
      this.#lastPastes.delete(sessionId)
      this.clear(sessionId, 'clears a prompt that the agent gave back')
      return 'taken'
    }
    const isDraft = Math.max(typedAt, pastedAt) > 0 && agent.hasInputBox
    return isDraft || steadyNow() - typedAt < DRAFT_GUARD_MS ? 'draft' : 'free'
  }

  /** The same for a line that may come while the agent works. */
  stateAtWork(sessionId: string): ReturnType<InputBoxes['state']> {
    const agent = this.#sensing.agent(sessionId)
    const hasTyped = this.#terminals.terminal(sessionId).typedLine.text !== ''
    // nobody knows while the box is being drawn
    if (hasTyped && !agent.hasInputBox) return 'taken'
    return hasTyped && agent.boxText !== '' ? 'draft' : this.state(sessionId)
  }

  /** A busy agent draws letters later, and they stand in its box then. */
  #hasUndrawn(sessionId: string): boolean {
    const { lastUserStdinAt: typedAt, typedLine } = this.#terminals.terminal(sessionId)
    if (typedLine.text === '') return false
    const drawMs = this.#sensing.agent(sessionId).hasDrawnSince(typedAt) ? SLOW_DRAWING_MS : NO_READER_MS
    return steadyNow() - typedAt < drawMs
  }

  /** Takes out what the agent has given back. */
  clear(sessionId: string, reason: string): void {
    this.visit(sessionId, (visit) => visit.clearBox(reason))
  }
}
