import type { CliKind } from '@kelvaron/shared'
import { knownAgent } from '../agents/agents.ts'
import { COMMON_RULES } from '../agents/common.ts'
import type { ScreenRules } from '../agents/screen.ts'
import { steadyNow } from '../kit/clock.ts'
import type { AgentInFront } from '../terminals/terminals.ts'

/** Some systems take long to name the program in front. Before a key is written they are asked anew. */
const ANSWER_LASTS_MS = 1000

/** Who draws in a terminal, and by whose rules its screen is read. */
export class ProgramInFront {
  readonly #ask: () => AgentInFront
  /** The agent that reports its state there, where it says who it is. */
  readonly #speaker: () => CliKind | undefined
  #answer: AgentInFront = 'unknown'
  #until = 0

  constructor(ask: () => AgentInFront, speaker: () => CliKind | undefined) {
    this.#ask = ask
    this.#speaker = speaker
  }

  get agent(): AgentInFront {
    const now = steadyNow()
    if (now >= this.#until) {
      this.#answer = this.#ask()
      this.#until = now + ANSWER_LASTS_MS
    }
    return this.#answer
  }

  get rules(): ScreenRules {
    const agent = knownAgent(this.agent) ?? knownAgent(this.#speaker() ?? '')
    return agent?.screen ?? COMMON_RULES
  }

  forget(): void {
    this.#until = 0
  }
}
