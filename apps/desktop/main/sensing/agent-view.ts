import type { CliIdleState } from '@kelvaron/shared'
import type { AgentWord } from '../agents/agent.ts'
import { COMMON_RULES } from '../agents/common.ts'
import type { ScreenRules } from '../agents/screen.ts'
import { steadyNow } from '../kit/clock.ts'
import type { AgentPast } from './agent-past.ts'
import type { AgentReports } from './agent-reports.ts'
import type { PromptWatch } from './cli-permission-watch.ts'
import { repeatsPrompt, saysNotInstalled } from './failed-start.ts'
import { type LastMessage, lastMessage } from './last-message.ts'
import type { ProgramInFront } from './program-in-front.ts'
import type { QuestionWatch } from './question-watch.ts'
import type { ScreenRound } from './round-reader.ts'
import type { ScreenModel } from './screen-model.ts'
import {
  findInputBox,
  hasBusyHint,
  hasEarlyBox,
  hasOpenMenu,
  hasQuestion,
  type InputBox,
  runningCommand,
  WORK_LINES,
} from './screen-reading.ts'

/** An agent that says it works shows it too. Some forget to say that they have finished. */
const STALE_WORD_MS = 10_000
/** A longer answer is cut off at its beginning. */
const MESSAGE_LINES = 200
/** How a command's last line ends while it waits for an answer. */
const ASKS = /[?:>›❯]$|\by(?:es)?\/no?\W*$/i
/** A program that was started and takes no pastes yet is still loading. */
const LOADING_MS = 30_000
/** The agents that we know all take them in the end, on a busy machine after minutes. */
const AGENT_LOADING_MS = 120_000
/** An agent that ends is gone by then. Until its shell is back, its input box may stand there and take nothing. */
const LEAVING_MS = 5000

/**
 * What the agent of one terminal does, by its own word, by its screen and by what the system says of its program, and what
 * was noted of it before. Each answer is of the moment in which it is asked for.
 */
export class AgentView {
  readonly #screen: ScreenModel
  readonly #reports: AgentReports
  readonly #prompts: PromptWatch
  readonly #question: QuestionWatch
  readonly #inFront: ProgramInFront
  readonly #past: Readonly<AgentPast>
  #workShownAt = 0

  constructor(options: {
    readonly screen: ScreenModel
    readonly reports: AgentReports
    readonly prompts: PromptWatch
    readonly question: QuestionWatch
    readonly past: Readonly<AgentPast>
    readonly inFront: ProgramInFront
  }) {
    this.#screen = options.screen
    this.#reports = options.reports
    this.#prompts = options.prompts
    this.#question = options.question
    this.#past = options.past
    this.#inFront = options.inFront
  }

  get #rules(): ScreenRules {
    return this.#inFront.rules
  }

  /** `unknown`: it has shown nothing of its own yet. */
  get state(): CliIdleState {
    return this.#past.state
  }

  /** Empty when no task is armed. */
  get armedTaskId(): string {
    return this.#past.armedTaskId
  }

  get lastRound(): ScreenRound | undefined {
    return this.#past.lastRound
  }

  /**
   * Whether it reads what is written now. `asleep`: not before its user wakes it up, and its shell may get the keys. `gone`:
   * it has ended, and a task would run as commands. `replaced`: another program has its place, such as a pager. Some systems
   * take long to answer.
   */
  get presence(): 'there' | 'asleep' | 'gone' | 'replaced' {
    const { presence } = this.#inFront
    // an agent that only its user knows still shows its box
    const isReplaced = presence === 'there' && !this.hasInputBox && this.#inFront.agent === 'no'
    return isReplaced ? 'replaced' : presence
  }

  /** It has ended, and the prompt of its shell is there, as far as its form is known. */
  get isAtShell(): boolean {
    return this.#inFront.isShell
  }

  /** Its shell has just said that it doesn't know the agent's command. */
  get isNotInstalled(): boolean {
    return !this.#inFront.isOpening && saysNotInstalled(this.tail())
  }

  /** Its command has run: the shell has drawn the prompt at which it was typed once more, whatever its form. */
  get isBackAtPrompt(): boolean {
    return !this.#inFront.isOpening && repeatsPrompt(this.tail())
  }

  /** The agent's own word on what it does, as long as it can be believed. */
  get word(): AgentWord | undefined {
    const { word, at } = this.#reports
    if (word === 'ready' && this.awaitsLimit) return 'working'
    if (word === 'asking' && this.#runsSilently) return 'working'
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
    return lastMessage(this.#screen.tail(MESSAGE_LINES), this.#rules)
  }

  /** Why its last turn has failed, empty where it gives no reason; nothing when it hasn't. */
  get failure(): string | undefined {
    if (this.awaitsLimit) return undefined
    const told = this.#reports.failure
    // some only tell that they failed, and draw the reason
    return told || (this.lastMessage.failure ?? told)
  }

  /** Its turn ended unfinished, as it was refused something or interrupted. */
  get wasStopped(): boolean {
    return this.#reports.wasStopped || this.lastMessage.wasStopped
  }

  /** Its user has refused a part of the task, and it went on without that: whatever it says of the task, nobody knows. */
  get wasRefused(): boolean {
    const { refusal } = this.#past
    return refusal === 'seen' || (refusal === 'none' && this.lastMessage.wasRefused === true)
  }

  /**
   * Whether it was seen at work after that time. Nothing is known of agents that don't report their state: they may have
   * been done too quickly.
   */
  hasWorkedSince(time: number): boolean | undefined {
    if (this.#past.workedAt > time) return true
    return this.#reports.word ? false : undefined
  }

  /** Whether its user has pressed a key at a question after that time, which it may have asked and forgotten since. */
  wasAnsweredSince(time: number): boolean {
    return this.#past.answeredAt > time
  }

  /** Whether it has drawn anything after that time by itself. */
  hasDrawnSince(time: number): boolean {
    return this.#past.drewAt > time
  }

  /** The end of all that it has shown. */
  tail(maxLines = 160, maxChars = 2400): string {
    return this.#screen.tail(maxLines).join('\n').trimEnd().slice(-maxChars).trim()
  }

  /** How often this stands on the screen, wherever the pane has broken its lines. */
  countOnScreen(text: string): number {
    const plain = (text: string) => text.replace(/[\s│]/g, '')
    return plain(this.#screen.view().join('')).split(plain(text)).length - 1
  }

  get hasBusyHint(): boolean {
    return hasBusyHint(this.#screen.bottomLines(WORK_LINES), this.#rules) || this.#commandWords !== undefined
  }

  get #commandWords(): string | undefined {
    return runningCommand(this.#screen.view(), this.#rules)
  }

  /** Some call it a question of theirs when a command prints nothing for half a minute, as many builds do. */
  get #runsSilently(): boolean {
    const words = this.#commandWords
    return words !== undefined && this.hasInputBox && !ASKS.test(words)
  }

  /** Which programs it has left running, in its own words; empty without any. When one ends, it goes on by itself. */
  get leftRunning(): string {
    return this.#rules.leftRunning?.exec(this.#screen.bottomLines(WORK_LINES).join('\n'))?.[0] ?? ''
  }

  /** Its account's limit keeps it from its work, and it goes on by itself once that is over. */
  get awaitsLimit(): boolean {
    return this.#screen.bottomLines(WORK_LINES).some((line) => this.#rules.awaitsLimit?.test(line))
  }

  get isBlank(): boolean {
    return this.#screen.bottomLines(1).length === 0
  }

  /** A permission or notice prompt stands on its screen. */
  get hasPrompt(): boolean {
    return this.#prompts.isPending
  }

  /** That very prompt still waits for its answer: the one moment at which a key may be written for it. */
  isPromptOpen(promptId: string): boolean {
    return this.#prompts.isOpen(promptId)
  }

  /** The cursor of the prompt's menu has left the first entry, so Enter would choose something else. */
  get isPromptCursorAway(): boolean {
    return this.#prompts.isCursorAway
  }

  get isWorking(): boolean {
    if (this.isAtShell) return false
    const { word } = this
    return word ? word === 'working' : this.hasBusyHint
  }

  /** Whatever is pressed now goes to a question, or to a panel that its user has opened. */
  get hasDialog(): boolean {
    // what an agent has left above the prompt of its shell asks nobody any more
    if (this.isAtShell) return false
    return this.hasPrompt || this.word === 'asking' || hasOpenMenu(this.#screen.view(), this.#rules)
  }

  /**
   * The dialog is a question of its own. Some call themselves ready, and ask then whether they may trust the folder or read
   * a file, or whether they should go on.
   */
  get asksItself(): boolean {
    if (this.isAtShell) return false
    const view = this.#screen.view()
    // its user opens a menu with a command
    const isOwnMenu = this.#past.isNew && hasOpenMenu(view, this.#rules)
    return this.hasPrompt || this.word === 'asking' || isOwnMenu || hasQuestion(view, this.#rules)
  }

  /** The dialog is something that its user has opened, such as the list of models. */
  get hasPanel(): boolean {
    return this.hasDialog && !this.asksItself
  }

  /** Its user has been told of a question, and is yet to answer it. */
  get waitsForAnswer(): boolean {
    return this.hasPrompt || this.#question.isOpen
  }

  /** It has put a question to its user beside its work, and he hasn't answered. Its turn may have ended since. */
  get hasAsked(): boolean {
    return this.#past.unanswered > 0
  }

  /** He still can, while it works on. */
  get asksBeside(): boolean {
    return this.hasAsked && this.state === 'busy'
  }

  /** Its turn isn't over. */
  get isInTurn(): boolean {
    // a question beside its work hides every sign of that once its user has opened it
    return this.isWorking || this.asksItself || (this.asksBeside && this.hasPanel)
  }

  /** Its input box is known, so what stands in there is certain. */
  get hasInputBox(): boolean {
    return this.#box !== undefined
  }

  /** While an agent loads, the one before it may have left its box there; on Windows as soon as that has ended. */
  get #box(): InputBox | undefined {
    if (this.isLoading && (this.#rules !== COMMON_RULES || isOnWindows())) return undefined
    return findInputBox(this.#screen.view(), this.#rules)
  }

  /** What stands in its input box, empty where only its placeholder does; of a text that fits into it only the first line. */
  get boxText(): string {
    const box = this.#box
    if (!box) return ''
    const { row, column } = this.#screen.cursor
    const isBeforeText = row === box.row && column <= box.column
    // whoever has gone back to the beginning of a message has still written it; the first letter may be the cursor's
    // some draw all of the box faintly while their user is elsewhere, the sign before the text as well
    return isBeforeText && this.#screen.isFainter(row, box.column + 1, box.column - 2) ? '' : box.text
  }

  /** All its lines that are in sight. */
  get boxLines(): readonly string[] {
    return this.#box?.lines ?? []
  }

  /** Text still sits in the box, and no sign of work came. */
  get hasUnsentInput(): boolean {
    return !this.isAtShell && !this.isWorking && !this.hasDialog && this.boxText !== ''
  }

  /** Nothing works, asks or waits for its user there. What it has left running goes on by itself. */
  get isAtRest(): boolean {
    return this.state !== 'busy' && !this.isWorking && !this.hasDialog && !this.hasUnsentInput
  }

  /** It waits for a prompt, and none was begun. */
  get hasEmptyBox(): boolean {
    return this.hasInputBox && !this.isWorking && !this.hasBusyHint && !this.hasDialog && this.boxText === ''
  }

  /**
   * It rests, yet something lies over its input box, such as the editor in which its user writes on. Of an agent that we
   * don't know nobody can tell; on Windows it may even have ended, and its shell would run a task.
   */
  get isCovered(): boolean {
    return !this.hasInputBox && (this.word === 'ready' || this.#rules !== COMMON_RULES || isOnWindows())
  }

  /** The agents that we know keep their input box while they work, and take it away to ask. */
  get hasTakenBoxAway(): boolean {
    if (this.hasInputBox || this.isWorking || this.word === 'ready' || this.#rules === COMMON_RULES) return false
    return !this.isAtShell && !this.isBlank
  }

  get isLoading(): boolean {
    return this.#past.hadPastes && !this.#screen.takesPastes
  }

  /** On Windows shells take no pastes either: there it has ended, or lies under an editor. */
  get #isOnItsWay(): boolean {
    return this.isLoading && !isOnWindows()
  }

  /** Some never take pastes: after so long without a change they aren't loading any more. */
  isLoadingSince(stillMs: number): boolean {
    return this.#isOnItsWay && stillMs < (this.#rules === COMMON_RULES ? LOADING_MS : AGENT_LOADING_MS)
  }

  /** Its input box is there before it takes a prompt, on a busy machine for long, and a question may still come. */
  get isStarting(): boolean {
    return !this.#reports.word && hasEarlyBox(this.#screen.bottomLines(2), this.#rules)
  }

  /** It was started, maybe once more, and takes no text yet. */
  get isGettingReady(): boolean {
    return this.#isOnItsWay || this.isStarting
  }

  /** It has said good-bye, or has given the keyboard back, and its shell isn't there yet. */
  get isLeaving(): boolean {
    const leftAt = Math.max(
      this.#reports.hasLeft ? this.#reports.at : Number.NEGATIVE_INFINITY,
      this.isLoading ? this.#past.pastesEndedAt : Number.NEGATIVE_INFINITY,
    )
    return steadyNow() - leftAt < LEAVING_MS
  }
}

/** Nobody names the program in front there. */
function isOnWindows(): boolean {
  return process.platform === 'win32'
}
