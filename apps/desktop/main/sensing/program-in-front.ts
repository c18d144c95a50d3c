import type { CliKind } from '@kelvaron/shared'
import { knownAgent } from '../agents/agents.ts'
import { COMMON_RULES } from '../agents/common.ts'
import type { ScreenRules } from '../agents/screen.ts'
import { steadyNow } from '../kit/clock.ts'
import { isShell } from '../terminals/foreground-program.ts'
import { type AgentInFront, NO_TERMINAL, type Terminal } from '../terminals/terminals.ts'
import type { ScreenModel } from './screen-model.ts'
import { findInputBox, showsShell } from './screen-reading.ts'

/** Some systems take long to name the program in front. Before a key is written they are asked anew. */
const ANSWER_LASTS_MS = 1000

/** Where no system names the programs in a terminal, as on Windows. */
export const UNSEEN: Readonly<Terminal> = { ...NO_TERMINAL, agentInFront: () => 'unknown' }

/** Who draws in a terminal, and by whose rules its screen is read. */
export class ProgramInFront {
  readonly #screen: ScreenModel
  readonly #terminal: () => Readonly<Terminal>
  /** The agent that reports its state there, where it says who it is. */
  readonly #speaker: () => CliKind | undefined
  #answer: AgentInFront = 'unknown'
  #until = 0
  /** Where the prompt of a shell was seen at the last look; empty without one. */
  #promptAt = ''

  constructor(options: {
    readonly screen: ScreenModel
    readonly terminal: () => Readonly<Terminal>
    readonly speaker: () => CliKind | undefined
  }) {
    this.#screen = options.screen
    this.#terminal = options.terminal
    this.#speaker = options.speaker
  }

  get agent(): AgentInFront {
    const now = steadyNow()
    if (now >= this.#until) {
      this.#answer = this.#terminal().agentInFront()
      this.#until = now + ANSWER_LASTS_MS
    }
    return this.#answer
  }

  /**
   * The agent has ended: where the next letter goes, or at the bottom, stands the prompt of its shell. It may also stand in
   * the agent's box, where its user has copied it, so the system has the last word; where it can't tell, the box itself.
   */
  get isShell(): boolean {
    const { row, column } = this.#screen.cursor
    const place = showsShell(this.#screen) ? `${row}:${column}` : ''
    // what was answered before it came there says nothing of it
    if (place && place !== this.#promptAt) this.forget()
    this.#promptAt = place
    if (place === '') return false
    return this.agent === 'no' || (this.agent === 'unknown' && !this.#isInBox)
  }

  /** The next letter goes into an agent's input box. */
  get #isInBox(): boolean {
    const box = findInputBox(this.#screen.view(), this.rules)
    const { row } = this.#screen.cursor
    return box !== undefined && row >= box.row && row < box.row + box.lines.length
  }

  /** Who gets what is written now: the system is asked anew, and also knows a shell whose prompt nobody else does. */
  get presence(): 'there' | 'asleep' | 'gone' {
    const terminal = this.#terminal()
    if (terminal.hasSleepingAgent()) return 'asleep'
    const program = terminal.foregroundProgram()
    return this.isShell || (program !== undefined && isShell(program)) ? 'gone' : 'there'
  }

  /** Nothing was started yet: start files may greet, complain and ask whatever they like, and take long. */
  get isOpening(): boolean {
    return this.#terminal().isOpening
  }

  get rules(): ScreenRules {
    const agent = knownAgent(this.agent) ?? knownAgent(this.#speaker() ?? '')
    return agent?.screen ?? COMMON_RULES
  }

  forget(): void {
    this.#until = 0
  }
}
