import { steadyNow } from '../kit/clock.ts'
import type { AgentReading, Sensing } from '../sensing/sensing.ts'
import type { Terminal, Terminals } from '../terminals/terminals.ts'
import { PROMPT_ECHOES } from './task-prompt.ts'

export const ENTER = '\r'
export const CTRL_C = '\x03'

/** How often an agent's box is looked at until it shows what was written. */
export const LOOK_MS = 200

/** An agent has read a key by then, unless it is slow. */
export const KEY_CHECK_MS = 1500

/** An agent that has drawn its box may still be loading, and read its keys only later. */
export const NO_READER_MS = 120_000

/** Whoever typed less than this long ago is still typing. */
export const USER_TYPE_GUARD_MS = 3000

export type BoxTerminals = Pick<
  Terminals,
  'terminal' | 'shellStreamStdin' | 'shellStreamPaste' | 'shellStreamPasteRead'
>

/**
 * We have something to write in the input box of an agent. It may read that only later, and until then anything may come up
 * there: the same Enter would answer a question, or run the text in a shell. So whoever has waited looks again before he
 * presses a key.
 */
export class BoxVisit {
  readonly sessionId: string
  readonly startedAt = steadyNow()
  readonly #terminals: BoxTerminals
  readonly #sensing: Pick<Sensing, 'agent'>
  #isOver = false

  constructor(sessionId: string, terminals: BoxTerminals, sensing: Pick<Sensing, 'agent'>) {
    this.sessionId = sessionId
    this.#terminals = terminals
    this.#sensing = sensing
  }

  get agent(): AgentReading {
    return this.#sensing.agent(this.sessionId)
  }

  get terminal(): Readonly<Terminal> {
    return this.#terminals.terminal(this.sessionId)
  }

  /** Its user has typed since. */
  get hasTyped(): boolean {
    return this.terminal.lastUserStdinAt > this.startedAt
  }

  /** Whoever hasn't read by now what was written never will. */
  get isLate(): boolean {
    return steadyNow() - this.startedAt > NO_READER_MS
  }

  press(key: string, reason: string): void {
    this.#terminals.shellStreamStdin(this.sessionId, key, reason)
  }

  /** Until its agent has read a text, the shells behind it stand still. */
  noteRead(): void {
    this.#terminals.shellStreamPasteRead(this.sessionId)
  }

  /** Whoever waits here when the visit ends never comes back: what he was about to do is no longer wanted. */
  pause(ms: number): Promise<void> {
    return new Promise((resolve) => {
      setTimeout(() => {
        if (!this.#isOver) resolve()
      }, ms).unref()
    })
  }

  end(): void {
    this.#isOver = true
  }

  /** Nothing else is written until the box is empty: an agent that reads two Ctrl+C at once ends. */
  async clearBox(reason: string): Promise<void> {
    this.press(CTRL_C, reason)
    await this.pause(KEY_CHECK_MS)
    while (!this.isLate && !this.hasTyped && this.agent.hasUnsentInput) await this.pause(LOOK_MS)
  }
}

/** The agent has read the text. A small pane may leave no room for the edges of its box. */
export function hasRead(agent: AgentReading, echoesBefore: number, words?: readonly string[]): boolean {
  return agent.hasInputBox ? agent.boxText !== '' : countEchoes(agent, words) > echoesBefore
}

export function countEchoes(agent: AgentReading, words: readonly string[] = PROMPT_ECHOES): number {
  return words.reduce((sum, echo) => sum + agent.countOnScreen(echo), 0)
}
