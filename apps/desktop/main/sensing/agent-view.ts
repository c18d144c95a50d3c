import type { AgentWord } from '../agents/agent.ts'
import { COMMON_RULES } from '../agents/common.ts'
import type { ScreenRules } from '../agents/screen.ts'
import { steadyNow } from '../kit/clock.ts'
import type { AgentReports } from './agent-reports.ts'
import type { PromptWatch } from './cli-permission-watch.ts'
import { type LastMessage, lastMessage } from './last-message.ts'
import type { ScreenModel } from './screen-model.ts'
import {
  findInputBox,
  hasBusyHint,
  hasEarlyBox,
  hasOpenMenu,
  hasQuestion,
  type InputBox,
  isAtShell,
  WORK_LINES,
} from './screen-reading.ts'

/** An agent that says it works shows it too. Some forget to say that they have finished. */
const STALE_WORD_MS = 10_000
/** A longer answer is cut off at its beginning. */
const MESSAGE_LINES = 200
/** A program that was started and takes no pastes yet is still loading. */
const LOADING_MS = 30_000
/** The agents that we know all take them in the end, on a busy machine after minutes. */
const AGENT_LOADING_MS = 120_000
/** An agent that ends is gone by then. Until its shell is back, its input box may stand there and take nothing. */
const LEAVING_MS = 5000

const TAKES_PASTES = '\x1b[?2004h'
const TAKES_NO_PASTES = '\x1b[?2004l'

/** What the agent of one terminal is doing right now, by its own word and by its screen. */
export class AgentView {
  readonly #screen: ScreenModel
  readonly #reports: AgentReports
  readonly #prompts: PromptWatch
  #workShownAt = 0
  /** A shell took pastes here, so a program that doesn't is still loading. */
  #hadPastes = false
  #pastesEndedAt = Number.NEGATIVE_INFINITY

  readonly rules: () => ScreenRules

  constructor(screen: ScreenModel, reports: AgentReports, prompts: PromptWatch, rules: () => ScreenRules) {
    this.rules = rules
    this.#screen = screen
    this.#reports = reports
    this.#prompts = prompts
  }

  /** The start command follows its shell's prompt too soon for a look at the screen in between. */
  outputComes(data: string): void {
    this.#hadPastes ||= data.includes(TAKES_PASTES)
    if (data.includes(TAKES_NO_PASTES)) this.#pastesEndedAt = steadyNow()
  }

  /** The agent's own word on what it does, as long as it can be believed. */
  get word(): AgentWord | undefined {
    const { word, at } = this.#reports
    if (word !== 'working') return word
    const now = steadyNow()
    if (this.hasBusyHint) this.#workShownAt = now
    return now - Math.max(at, this.#workShownAt) > STALE_WORD_MS ? undefined : word
  }

  /** Whether the agent has called itself ready since then. */
  saidReadySince(time: number): boolean {
    return this.word === 'ready' && this.#reports.at > time
  }

  get lastMessage(): LastMessage {
    return lastMessage(this.#screen.tail(MESSAGE_LINES), this.rules())
  }

  get failure(): string | undefined {
    const told = this.#reports.failure
    // some only tell that they failed, and draw the reason
    return told || (this.lastMessage.failure ?? told)
  }

  /** Its turn ended unfinished. */
  get wasStopped(): boolean {
    return this.#reports.wasStopped || this.lastMessage.wasStopped
  }

  get hasBusyHint(): boolean {
    return hasBusyHint(this.#screen.bottomLines(WORK_LINES), this.rules())
  }

  /** As its screen counts them; empty without any. */
  get leftRunning(): string {
    return this.rules().leftRunning?.exec(this.#screen.bottomLines(WORK_LINES).join('\n'))?.[0] ?? ''
  }

  get isBlank(): boolean {
    return this.#screen.bottomLines(1).length === 0
  }

  get isWorking(): boolean {
    if (isAtShell(this.#screen)) return false
    const { word } = this
    return word ? word === 'working' : this.hasBusyHint
  }

  /** What an agent has left above the prompt of its shell asks nobody any more. */
  get isMenuOpen(): boolean {
    if (isAtShell(this.#screen)) return false
    return this.word === 'asking' || hasOpenMenu(this.#screen.view(), this.rules())
  }

  /** The agent itself has put up a menu. What its user opens meanwhile is no question. */
  get offersChoice(): boolean {
    if (isAtShell(this.#screen)) return false
    const { word } = this
    return word ? word === 'asking' : hasQuestion(this.#screen.view(), this.rules())
  }

  /**
   * By its look alone: some agents call themselves ready, and ask then whether they may trust the folder or read a file, or
   * whether they should go on.
   */
  get looksAsking(): boolean {
    return !isAtShell(this.#screen) && hasQuestion(this.#screen.view(), this.rules())
  }

  /** The question is its own, and not a panel that its user has opened. */
  get asksItself(): boolean {
    return this.#prompts.isPending || this.offersChoice
  }

  /** It waits for an answer, or for its user to leave what he has opened. */
  get isAsking(): boolean {
    return this.#prompts.isPending || this.isMenuOpen
  }

  /** A list that the user has opened, such as that of the models. */
  get hasMenuOfUser(): boolean {
    return this.isMenuOpen && !this.asksItself
  }

  /** The same by its look: at the start some agents call themselves ready, and ask then. */
  get hasPanel(): boolean {
    return this.hasMenuOfUser && !hasQuestion(this.#screen.view(), this.rules())
  }

  /** Its turn isn't over. */
  get isInTurn(): boolean {
    return this.isWorking || this.asksItself
  }

  get isOccupied(): boolean {
    return this.isWorking || this.isAsking
  }

  get hasInputBox(): boolean {
    return this.#box !== undefined
  }

  /** While an agent loads, the one before it may have left its box there. */
  get #box(): InputBox | undefined {
    const rules = this.rules()
    return this.isLoading && rules !== COMMON_RULES ? undefined : findInputBox(this.#screen.view(), rules)
  }

  /** What stands in the agent's input box; empty where only its placeholder does. */
  get boxText(): string {
    const box = this.#box
    if (!box) return ''
    const { row, column } = this.#screen.cursor
    const isBeforeText = row === box.row && column <= box.column
    // whoever has gone back to the beginning of a message has still written it; the first letter may be the cursor's
    return isBeforeText && this.#screen.isFaint(row, box.column + 1) ? '' : box.text
  }

  get boxLines(): readonly string[] {
    return this.#box?.lines ?? []
  }

  get hasUnsentInput(): boolean {
    return !isAtShell(this.#screen) && !this.isWorking && !this.isMenuOpen && this.boxText !== ''
  }

  /** It waits for a prompt, and none was begun. */
  get hasEmptyBox(): boolean {
    return this.hasInputBox && !this.isOccupied && !this.hasBusyHint && this.boxText === ''
  }

  /**
   * It rests, yet something lies over its input box, such as the editor in which its user writes on. Of an agent that we
   * don't know nobody can tell.
   */
  get isCovered(): boolean {
    return !this.hasInputBox && (this.word === 'ready' || this.rules() !== COMMON_RULES)
  }

  /** The agents that we know keep their input box while they work, and take it away to ask. */
  get hasTakenBoxAway(): boolean {
    if (this.hasInputBox || this.isWorking || this.word === 'ready' || this.rules() === COMMON_RULES) return false
    return !isAtShell(this.#screen) && !this.isBlank
  }

  get isLoading(): boolean {
    return this.#hadPastes && !this.#screen.takesPastes
  }

  isLoadingSince(stillMs: number): boolean {
    return this.isLoading && stillMs < (this.rules() === COMMON_RULES ? LOADING_MS : AGENT_LOADING_MS)
  }

  /** Its input box is there before it takes a prompt, on a busy machine for long, and a question may still come. */
  get isStarting(): boolean {
    return !this.#reports.word && hasEarlyBox(this.#screen.bottomLines(2), this.rules())
  }

  /** It has said good-bye, or has given the keyboard back, and its shell isn't there yet. */
  get isLeaving(): boolean {
    const leftAt = Math.max(
      this.#reports.hasLeft ? this.#reports.at : Number.NEGATIVE_INFINITY,
      this.isLoading ? this.#pastesEndedAt : Number.NEGATIVE_INFINITY,
    )
    return steadyNow() - leftAt < LEAVING_MS
  }
}
