import { steadyNow } from '../kit/clock.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { LineEnd } from '../terminals/typed-line.ts'
import { type BoxTerminals, BoxVisit, countEchoes, hasRead, USER_TYPE_GUARD_MS } from './box-visit.ts'
import { isFromPrompt } from './task-prompt.ts'

/**
 * Where a text is. `unread`: its agent has yet to take it in. `blocked`: something is in the way, and would get the Enter.
 * `taken`: its agent has it, as somebody else has sent it. `lost`: it has left the box along with something else, and is still
 * wanted. `refused`: its user doesn't want it, or its agent has never read it. `gone`: the agent has ended.
 */
export type Place = 'unread' | 'blocked' | 'box' | 'taken' | 'lost' | 'refused' | 'gone'

/** A task's text on its way into its agent, and what can be told of it at the moment. */
export class PastedText extends BoxVisit {
  readonly taskId: string
  /** How many such texts were on the screen before. */
  readonly #echoesBefore: number
  /** What the user had typed before. */
  readonly #typedBefore: string
  /** What has stood beside the text, and may have taken it along when it went. */
  #company: 'question' | 'letters' | undefined
  /** How many keys were pressed that may send it. */
  presses = 0
  /** When the last one was, and what there was then. */
  pressedAt = 0
  #pressedLines: readonly string[] = []
  #failureBefore: string | undefined

  constructor(sessionId: string, taskId: string, terminals: BoxTerminals, sensing: Pick<Sensing, 'agent'>) {
    super(sessionId, terminals, sensing)
    this.taskId = taskId
    this.#echoesBefore = countEchoes(this.agent)
    this.#typedBefore = this.terminal.typedLine.text
  }

  notePress(): void {
    const { agent } = this
    this.presses++
    this.pressedAt = steadyNow()
    this.#pressedLines = agent.boxLines
    this.#failureBefore = agent.failure
  }

  get isRead(): boolean {
    return hasRead(this.agent, this.#echoesBefore)
  }

  /** The agent never took the text: it still sits in the input box, and the user hasn't touched it. */
  get isUnsent(): boolean {
    return this.presses === 0 || (!this.hasTyped && this.agent.hasUnsentInput)
  }

  /** The agent has got its Enter, from us or from its user. */
  get isSent(): boolean {
    return this.presses > 0 || (this.#lineEnd === 'sent' && this.hasWorked === true)
  }

  /** Nothing: nobody can tell. */
  get hasWorked(): boolean | undefined {
    return this.agent.hasWorkedSince(this.startedAt)
  }

  /** Beside the task's text stands something that the user has written: since then, or before, and was drawn only now. */
  get hasLetters(): boolean {
    const { agent } = this
    const { text } = this.terminal.typedLine
    // a text that fills the pane leaves no edge of the box there
    const mayStand = !agent.hasInputBox || agent.hasUnsentInput
    if (text === '' || !mayStand) return false
    return text !== this.#typedBefore || agent.boxText.startsWith(text)
  }

  /** The only proof that an Enter was read and has not sent the text: behind it stands an empty line that wasn't there. */
  get hasBrokenLine(): boolean {
    const { boxLines } = this.agent
    const broken = [...this.#pressedLines, ''].slice(-boxLines.length)
    return this.#pressedLines.length > 0 && boxLines.length > 1 && boxLines.join('\n') === broken.join('\n')
  }

  /** The turn before may have failed as well. */
  get hasFailed(): boolean {
    const { failure } = this.agent
    return failure !== undefined && failure !== this.#failureBefore
  }

  /** Where the text is, until Enter is pressed for it. What comes and goes meanwhile is noted: look often. */
  look(): Place {
    const { agent, hasWorked } = this
    const { presence } = agent
    if (presence === 'gone') return 'gone'
    // a box on the screen may still be that of an agent which was killed, and has been started again since
    if (presence !== 'asleep' && this.terminal.isPasteLost) return 'refused'
    this.#noteCompany()
    if (this.isSent) return 'taken'
    if (presence === 'asleep' || agent.hasDialog || agent.isLeaving || this.#isTyping) return 'blocked'
    if (this.isRead && !this.#isUsersNext) return 'box'

    // the agent may still be starting again after the question that took the text with it
    const lost = agent.hasEmptyBox ? 'lost' : 'blocked'
    // its answer has sent the text as well, unless the question has taken that with it
    if (this.#company === 'question') return hasWorked === false ? lost : 'taken'
    const end = this.#lineEnd
    // Ctrl+C takes the text out of the box, and its user may have sent a message of his own since
    const isCleared = end === 'cleared' || (end === undefined && !hasWorked)
    if (this.#company === 'letters' && isCleared) return lost
    if (end === 'cleared') return 'refused'
    // who has typed has sent the text as well
    if (this.hasTyped && hasWorked !== false) return 'taken'
    return this.isLate && agent.hasEmptyBox ? 'refused' : 'unread'
  }

  #noteCompany(): void {
    const { agent } = this
    if (agent.hasDialog || agent.wasAnsweredSince(this.startedAt)) this.#company = 'question'
    // what he writes after Enter or Ctrl+C is his own
    else if (!this.#lineEnd && this.hasLetters) this.#company ??= 'letters'
  }

  /** The user is still busy with a prompt that came in between, or with a message of his own that Enter would send too. */
  get #isTyping(): boolean {
    const typedAt = this.terminal.lastUserStdinAt
    return (this.hasTyped && steadyNow() - typedAt < USER_TYPE_GUARD_MS) || this.hasLetters
  }

  /** What its user has made of the text. */
  get #lineEnd(): LineEnd | undefined {
    return this.terminal.typedLine.endSince(this.startedAt)
  }

  /** He has sent the text himself, and writes his next message while the agent works. */
  get #isUsersNext(): boolean {
    const { boxText, boxLines } = this.agent
    // of a text that is taller than the box, its end is in sight
    const isOurs = isFromPrompt(boxText) || isFromPrompt(boxLines.join(''))
    return boxText !== '' && this.hasTyped && !isOurs
  }
}
