import type { Clock } from '../kit/clock.ts'
import type { AgentView } from './agent-view.ts'
import type { PromptWatch } from './cli-permission-watch.ts'
import { BORDERS, FIRST_ENTRY } from './prompt-reading.ts'

/** A menu that is answered at once needs nobody else. */
const STANDS_MS = 1500

/** Notices when an agent lets somebody choose in the middle of a task. There is no key that would suit everyone. */
export class QuestionWatch {
  readonly #agent: AgentView
  readonly #prompts: PromptWatch
  readonly #clock: Clock
  readonly #onChange: (isAsking: boolean) => void
  #since: number | undefined
  #isOpen = false

  constructor(options: {
    readonly agent: AgentView
    readonly prompts: PromptWatch
    readonly clock: Clock
    readonly onChange: (isAsking: boolean) => void
  }) {
    this.#agent = options.agent
    this.#prompts = options.prompts
    this.#clock = options.clock
    this.#onChange = options.onChange
  }

  get isOpen(): boolean {
    return this.#isOpen
  }

  /** Once a second while the agent is at work, and until the question has gone. */
  look(isAtWork: boolean): void {
    const now = this.#clock.now()
    const isAsking = isAtWork && this.#agent.offersChoice && !this.#prompts.isPending
    this.#since = isAsking ? (this.#since ?? now) : undefined
    const isOpen = this.#since !== undefined && now - this.#since >= STANDS_MS
    if (isOpen === this.#isOpen) return
    this.#isOpen = isOpen
    this.#onChange(isOpen)
  }
}

/** The line above the first choice, where there is one. */
export function questionAbove(view: readonly string[]): string {
  const menu = view.findLastIndex((line) => FIRST_ENTRY.test(line))
  const above = view.slice(0, Math.max(0, menu)).map((line) => line.replace(BORDERS, ''))
  return above.findLast((line) => line !== '') ?? ''
}
