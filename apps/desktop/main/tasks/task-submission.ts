import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { AgentReading, Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { LineEnd } from '../terminals/typed-line.ts'
import { isFromPrompt, PROMPT_ECHOES } from './task-prompt.ts'

const log = logOf('TaskQueue')

export const ENTER = '\r'
/** In the form in which agents tell it from Enter. */
const CTRL_ENTER = '\x1b[13;5u'
/**
 * Each follows only where the one before has visibly become a line break. The first Enter may have come too early; where the
 * second one breaks the line as well, its user has bound it so, as many do who write with an input method.
 */
const SENDING_KEYS = [ENTER, ENTER, CTRL_ENTER]
const ESCAPE = '\x1b'
const CTRL_C = '\x03'

/** How often the agent's box is looked at until it has taken the text. */
const LOOK_MS = 200

/**
 * For a moment after a paste some agents take Enter for a part of it. That moment is as long as they are slow, so Enter
 * comes after the text has stood in the box for longer than it took to get there.
 */
const SHORTEST_STAND_MS = 600
const LONGEST_STAND_MS = 5000

/** An Enter that hasn't been taken for so long may be lost, which its user can see. */
const SLOW_ENTER_MS = 30_000

/** An agent that has taken a prompt shows it by then. */
const ENTER_CHECK_MS = 3500

/** Questions at an agent's start take with them what was pasted before. */
const PASTES = 3

/** An agent that has drawn its box may still be loading, and read its keys only later. */
const SLOW_READER_MS = 5000
const NO_READER_MS = 120_000

/** One that draws has drawn by then what its user has typed. */
const SLOW_DRAWING_MS = 10_000

/** A prompt came up before the key, or the agent was put to sleep: look again this often. */
const POSTPONE_MS = 1000

/** A turn that has just begun may miss the first Esc. */
const STOP_CHECK_MS = 1500
const STOP_RETRIES = 2

/** In an agent whose input box isn't known, what looks like a half-written message is none after this long. */
const DRAFT_GUARD_MS = 30_000

/** Whoever typed less than this long ago is still typing. */
export const USER_TYPE_GUARD_MS = 3000

export type SubmissionTerminals = Pick<
  Terminals,
  'terminal' | 'shellStreamStdin' | 'shellStreamPaste' | 'shellStreamPasteRead'
>

/** The queue that the tasks come from. */
interface TaskSource {
  isRunning(sessionId: string, taskId: string): boolean
  /** The text was pasted and never sent: the agent has ended. */
  onAgentGone(sessionId: string, taskId: string): void
  /** However often it was pasted, the text never stayed. */
  onRefused(sessionId: string, taskId: string): void
  /** Only now can the agent begin: an idle screen a moment later is no end of the task. */
  onEnter(sessionId: string, taskId: string): void
}

interface Submission {
  readonly sessionId: string
  readonly taskId: string
  startedAt: number
  /**
   * `pasted`: the text waits for Enter. `entered`: we don't know yet whether the agent has taken it. `stopping`: the user
   * wants the agent to stop, or its box is being cleared.
   */
  stage: 'pasted' | 'entered' | 'stopping'
  /** A prompt has come up since. Once it is answered, whatever was typed before it is read. */
  wasAsked: boolean
  /** Its user has written something behind the text. */
  hadLetters: boolean
  /** Since then nothing but the agent itself has kept the text from its box. */
  freeSince: number
  /** When it was first seen there. */
  stoodAt?: number
  /** How many of the keys were pressed that may send it. */
  presses: number
  /** When the last one was. */
  sentAt: number
  /** What stood in the box then. */
  sentLines: readonly string[]
  /** Why the agent's turn before had failed. */
  oldFailure?: string | undefined
  /** How many such texts were on the screen before. */
  readonly echoes: number
  /** What the user had typed before. */
  readonly typedText: string
  retries: number
  timer?: NodeJS.Timeout
  /** False as for `paste`. */
  pasteAgain?: () => boolean
}

/**
 * Puts a prompt into an agent's input box and sends it. Whatever is pressed here late asks first whether the screen is
 * still the one it was meant for: the same Enter would answer a prompt, or run the text in a shell.
 */
export class TaskSubmissions {
  readonly #terminals: SubmissionTerminals
  readonly #sensing: Pick<Sensing, 'agent'>
  readonly #source: TaskSource
  readonly #open = new Map<string, Submission>()
  /** When our last text went into the box of a terminal. */
  readonly #lastPastes = new Map<string, number>()

  constructor(terminals: SubmissionTerminals, sensing: Pick<Sensing, 'agent'>, source: TaskSource) {
    this.#terminals = terminals
    this.#sensing = sensing
    this.#source = source
  }

  /** False: the terminal is gone, or its agent. */
  paste(sessionId: string, taskId: string, prompt: string, pastesLeft = PASTES): boolean {
    this.forget(sessionId)
    const submission = this.#begin(sessionId, taskId, 'pasted')
    if (!this.#terminals.shellStreamPaste(sessionId, prompt, `task ${taskId}`)) {
      this.forget(sessionId)
      return false
    }
    if (pastesLeft > 1) submission.pasteAgain = () => this.paste(sessionId, taskId, prompt, pastesLeft - 1)
    this.#lastPastes.set(sessionId, submission.startedAt)
    this.#later(submission, LOOK_MS, () => this.#enter(submission))
    return true
  }

  /** Whether a new text would stand alone in the input box. `draft`: the user has begun a message there. */
  inputBox(sessionId: string): 'free' | 'taken' | 'draft' {
    const stage = this.#open.get(sessionId)?.stage
    if (stage === 'pasted' || stage === 'stopping') return 'taken'
    const agent = this.#sensing.agent(sessionId)
    if (!agent.hasUnsentInput) return this.#hasUndrawn(sessionId) ? 'taken' : 'free'
    // our Enter may still be on its way
    if (stage === 'entered') return 'taken'
    const { lastUserStdinAt: typedAt, typedLine } = this.#terminals.terminal(sessionId)
    const pastedAt = this.#lastPastes.get(sessionId) ?? 0
    // whoever has stopped the agent has typed, but no text; otherwise he has fetched the old task himself
    const isUntouched = typedAt <= pastedAt || (agent.wasStopped && typedLine.text === '')
    if (pastedAt > 0 && isUntouched && isFromPrompt(agent.boxText)) {
      // agents give a prompt back when they are stopped early; once only, as a second Ctrl+C ends them
      this.#lastPastes.delete(sessionId)
      this.clearBox(sessionId, 'clears a prompt that the agent gave back')
      return 'taken'
    }
    const isDraft = Math.max(typedAt, pastedAt) > 0 && agent.hasInputBox
    return isDraft || steadyNow() - typedAt < DRAFT_GUARD_MS ? 'draft' : 'free'
  }

  /** The same for a line that may come while the agent works. */
  inputBoxAtWork(sessionId: string): ReturnType<TaskSubmissions['inputBox']> {
    const agent = this.#sensing.agent(sessionId)
    const hasTyped = this.#terminals.terminal(sessionId).typedLine.text !== ''
    // nobody knows while the box is being drawn
    if (hasTyped && !agent.hasInputBox) return 'taken'
    return hasTyped && agent.boxText !== '' ? 'draft' : this.inputBox(sessionId)
  }

  /** A busy agent draws letters later, and they stand in its box then. */
  #hasUndrawn(sessionId: string): boolean {
    const { lastUserStdinAt: typedAt, typedLine } = this.#terminals.terminal(sessionId)
    if (typedLine.text === '') return false
    const drawMs = this.#sensing.agent(sessionId).hasDrawnSince(typedAt) ? SLOW_DRAWING_MS : NO_READER_MS
    return steadyNow() - typedAt < drawMs
  }

  /** Whether the agent has begun with the text, as far as can be told. */
  isTaken(sessionId: string, taskId: string): boolean {
    const submission = this.#open.get(sessionId)
    if (submission?.taskId !== taskId) return true
    return !this.#isUnsent(submission) && this.#hasWorked(submission) !== false
  }

  /**
   * Why the agent hasn't begun with the text: its user has opened a panel, or has written behind it, or the agent hasn't
   * read it yet, or not its Enter.
   */
  heldBy(sessionId: string): 'panel' | 'letters' | 'start' | 'enter' | undefined {
    const submission = this.#open.get(sessionId)
    if (!submission || submission.stage === 'stopping') return undefined
    const now = steadyNow()
    if (submission.stage === 'entered') {
      return now - submission.sentAt > SLOW_ENTER_MS && this.#isUnsent(submission) ? 'enter' : undefined
    }
    const agent = this.#sensing.agent(sessionId)
    if (agent.hasPanel) return 'panel'
    if (this.#hasLetters(submission)) return 'letters'
    return now - submission.startedAt > SLOW_READER_MS && !hasRead(agent, submission.echoes) ? 'start' : undefined
  }

  /** The agent never took the text: it still sits in the input box, and the user hasn't touched it. */
  #isUnsent(submission: Submission): boolean {
    return submission.stage === 'pasted' || (!this.#hasTyped(submission) && this.#agent(submission).hasUnsentInput)
  }

  /** Stops the agent's turn, or takes back the text that was not sent yet. */
  interrupt(sessionId: string, taskId: string): void {
    const open = this.#open.get(sessionId)
    const submission = open?.taskId === taskId ? open : this.#begin(sessionId, taskId, 'entered')
    const wasSent = submission.stage !== 'pasted'
    const isUsers = this.#hasTyped(submission)
    submission.stage = 'stopping'
    submission.startedAt = steadyNow()
    if (wasSent) this.#stopTurn(submission, isUsers)
    else this.#takeBack(submission)
  }

  /** A key that the agent reads only later would answer whatever it asks until then: the text has to be there first. */
  #takeBack(submission: Submission): void {
    const agent = this.#agent(submission)
    const { presence } = agent
    const isThere = presence === 'gone' || (!agent.hasDialog && hasRead(agent, submission.echoes))
    if (presence === 'asleep' || (!isThere && !isLate(submission))) {
      this.#later(submission, LOOK_MS, () => this.#takeBack(submission))
    } else if (isThere) this.#clear(submission, `stops task ${submission.taskId}`)
    else this.forget(submission.sessionId)
  }

  /** The same for the Enter that has sent it. `isUsers`: what stands in the box is no longer the task's text. */
  #stopTurn(submission: Submission, isUsers: boolean): void {
    const { sessionId, taskId } = submission
    const agent = this.#agent(submission)
    const { presence } = agent
    const isInBox = !agent.hasDialog && !isUsers && agent.hasUnsentInput
    const isUnread = isInBox && !hasBrokenLine(agent, submission)
    if (presence === 'asleep' || (presence !== 'gone' && isUnread && !isLate(submission))) {
      this.#later(submission, LOOK_MS, () => this.#stopTurn(submission, isUsers))
      return
    }
    // two Esc in a waiting agent, or Ctrl+C in a working one, open menus
    if (isInBox) this.#clear(submission, `stops task ${taskId}`)
    // a shell would take Esc for the beginning of what the user types next
    else if (presence === 'gone') this.forget(sessionId)
    else {
      this.#terminals.shellStreamStdin(sessionId, ESCAPE, `stops task ${taskId}`)
      this.#later(submission, STOP_CHECK_MS, () => this.#checkStopped(submission, steadyNow()))
    }
  }

  /** Takes out what the agent has given back. */
  clearBox(sessionId: string, reason: string): void {
    this.#clear(this.#begin(sessionId, '', 'stopping'), reason)
  }

  /** Nothing else is written until the box is empty: an agent that reads two Ctrl+C at once ends. */
  #clear(submission: Submission, reason: string): void {
    this.#terminals.shellStreamStdin(submission.sessionId, CTRL_C, reason)
    const check = () => {
      const isOver = isLate(submission) || this.#hasTyped(submission) || !this.#agent(submission).hasUnsentInput
      if (isOver) this.forget(submission.sessionId)
      else this.#later(submission, LOOK_MS, check)
    }
    this.#later(submission, STOP_CHECK_MS, check)
  }

  /** `since`: the last look. An agent that has drawn after each of two has read its keys, and missed this one. */
  #checkStopped(submission: Submission, since: number, hasDrawn = false): void {
    const { sessionId } = submission
    const agent = this.#agent(submission)
    const isAtWork = agent.state === 'busy' || agent.hasDialog
    const isGone = agent.presence === 'gone'
    if (!isAtWork || isGone || this.#hasTyped(submission) || submission.retries >= STOP_RETRIES) {
      this.forget(sessionId)
      return
    }
    const draws = agent.hasDrawnSince(since)
    const hasMissed = draws && hasDrawn
    if (hasMissed) {
      submission.retries++
      this.#terminals.shellStreamStdin(sessionId, ESCAPE, `stops task ${submission.taskId}, still at work`)
    }
    const now = steadyNow()
    const check = () => this.#checkStopped(submission, now, draws && !hasMissed)
    this.#later(submission, STOP_CHECK_MS, check)
  }

  forget(sessionId: string): void {
    this.#terminals.shellStreamPasteRead(sessionId)
    clearTimeout(this.#open.get(sessionId)?.timer)
    this.#open.delete(sessionId)
  }

  dispose(): void {
    for (const sessionId of [...this.#open.keys()]) this.forget(sessionId)
  }

  #begin(sessionId: string, taskId: string, stage: Submission['stage']): Submission {
    const now = steadyNow()
    const submission: Submission = {
      sessionId,
      taskId,
      startedAt: now,
      freeSince: now,
      stage,
      wasAsked: false,
      hadLetters: false,
      presses: 0,
      sentAt: now,
      sentLines: [],
      echoes: countEchoes(this.#sensing.agent(sessionId)),
      typedText: this.#terminals.terminal(sessionId).typedLine.text,
      retries: 0,
    }
    this.#open.set(sessionId, submission)
    return submission
  }

  #enter(submission: Submission): void {
    const { sessionId, taskId } = submission
    const agent = this.#agent(submission)
    const { presence } = agent
    if (presence === 'gone') {
      this.forget(sessionId)
      // the shell has the text at its prompt, one Enter away from running it
      this.#terminals.shellStreamStdin(sessionId, CTRL_C, 'takes a task out of the shell’s prompt')
      this.#source.onAgentGone(sessionId, taskId)
      return
    }
    // a box on the screen may still be that of an agent which was killed, and has been started again since
    if (presence !== 'asleep' && this.#terminals.terminal(sessionId).isPasteLost) {
      this.#refuse(submission)
      return
    }
    submission.wasAsked ||= agent.hasDialog || agent.wasAnsweredSince(submission.startedAt)
    // what he writes after Ctrl+C is his own
    submission.hadLetters ||= !this.#lineEnd(submission) && this.#hasLetters(submission)
    const mustWait = presence === 'asleep' || agent.hasDialog || agent.isLeaving
    if (mustWait || this.#isTyping(submission)) {
      this.#postpone(submission)
      return
    }
    if (!hasRead(agent, submission.echoes) || this.#isUsersNext(submission)) {
      this.#lookForText(submission)
      return
    }
    const now = steadyNow()
    submission.stoodAt ??= now
    const tookMs = submission.stoodAt - submission.freeSince
    const standMs = Math.min(LONGEST_STAND_MS, Math.max(SHORTEST_STAND_MS, 2 * tookMs))
    if (now - submission.stoodAt < standMs) {
      this.#later(submission, LOOK_MS, () => this.#enter(submission))
      return
    }
    submission.stage = 'entered'
    this.#terminals.shellStreamPasteRead(sessionId)
    this.#press(submission, `sends task ${taskId}`)
  }

  #press(submission: Submission, reason: string): void {
    const { sessionId, taskId } = submission
    const agent = this.#agent(submission)
    submission.sentAt = steadyNow()
    submission.sentLines = agent.boxLines
    submission.oldFailure = agent.failure
    this.#source.onEnter(sessionId, taskId)
    this.#terminals.shellStreamStdin(sessionId, SENDING_KEYS[submission.presses++] ?? ENTER, reason)
    this.#later(submission, ENTER_CHECK_MS, () => this.#check(submission))
  }

  /** An Enter that the agent reads only later would answer whatever it asks until then. */
  #lookForText(submission: Submission): void {
    delete submission.stoodAt
    const hasWorked = this.#hasWorked(submission)
    if (submission.wasAsked) {
      // its answer has sent the text as well, unless the question has taken that with it
      if (hasWorked === false) this.#pasteAgainOnceEmpty(submission)
      else this.forget(submission.sessionId)
      return
    }
    // Ctrl+C takes the text out of the box, and its user may have sent a message of his own since
    const end = this.#lineEnd(submission)
    const isCleared = end === 'cleared' || (end === undefined && !hasWorked)
    if (submission.hadLetters && isCleared) this.#pasteAgainOnceEmpty(submission)
    else if (end === 'cleared') this.#refuse(submission)
    // who has typed has sent the text as well
    else if (this.#hasTyped(submission) && hasWorked !== false) this.forget(submission.sessionId)
    else if (!isLate(submission) || !this.#agent(submission).hasEmptyBox) {
      this.#later(submission, LOOK_MS, () => this.#enter(submission))
    } else this.#refuse(submission)
  }

  /** What its user has made of the text. */
  #lineEnd({ sessionId, startedAt }: Submission): LineEnd | undefined {
    return this.#terminals.terminal(sessionId).typedLine.endSince(startedAt)
  }

  #postpone(submission: Submission): void {
    delete submission.stoodAt
    submission.freeSince = steadyNow() + POSTPONE_MS
    this.#later(submission, POSTPONE_MS, () => this.#enter(submission))
  }

  #check(submission: Submission): void {
    const { sessionId, taskId } = submission
    const check = () => this.#check(submission)
    const agent = this.#agent(submission)
    const { presence } = agent
    if (presence === 'asleep') {
      this.#later(submission, ENTER_CHECK_MS, check)
      return
    }
    const isOurs = this.#source.isRunning(sessionId, taskId) && !this.#hasTyped(submission)
    const hasWorked = this.#hasWorked(submission)
    if (hasWorked || !isOurs || presence === 'gone') {
      this.forget(sessionId)
      return
    }
    if (agent.hasDialog) {
      submission.wasAsked = true
      this.#later(submission, ENTER_CHECK_MS, check)
      return
    }
    if (submission.presses < SENDING_KEYS.length && hasBrokenLine(agent, submission)) {
      this.#press(submission, `sends task ${taskId}, whose Enter was taken for a line break`)
      return
    }
    const { failure } = agent
    const hasFailed = failure !== undefined && failure !== submission.oldFailure
    const isOver = hasWorked === undefined || hasFailed || isLate(submission)
    // it has the text, and may only be slow to show that it works
    if (isOver && !agent.hasUnsentInput) this.forget(sessionId)
    else this.#later(submission, ENTER_CHECK_MS, check)
  }

  /** The agent may still be starting again after the question that took the text with it. */
  #pasteAgainOnceEmpty(submission: Submission): void {
    if (!this.#agent(submission).hasEmptyBox) {
      this.#postpone(submission)
      return
    }
    if (!submission.pasteAgain) {
      this.#refuse(submission)
      return
    }
    const { sessionId, taskId } = submission
    log.info(`text lost, pasting task ${taskId} again (${sessionId})`)
    if (!submission.pasteAgain()) this.#source.onAgentGone(sessionId, taskId)
  }

  #refuse({ sessionId, taskId }: Submission): void {
    this.forget(sessionId)
    this.#source.onRefused(sessionId, taskId)
  }

  /** He has sent the text himself, and writes his next message while the agent works. */
  #isUsersNext(submission: Submission): boolean {
    const { boxText, boxLines } = this.#agent(submission)
    // of a text that is taller than the box, its end is in sight
    const isOurs = isFromPrompt(boxText) || isFromPrompt(boxLines.join(''))
    return boxText !== '' && this.#hasTyped(submission) && !isOurs
  }

  #agent({ sessionId }: Submission): AgentReading {
    return this.#sensing.agent(sessionId)
  }

  #hasWorked(submission: Submission): boolean | undefined {
    return this.#agent(submission).hasWorkedSince(submission.startedAt)
  }

  #hasTyped(submission: Submission): boolean {
    return this.#terminals.terminal(submission.sessionId).lastUserStdinAt > submission.startedAt
  }

  /** The user is still busy with a prompt that came in between, or with a message of his own that Enter would send too. */
  #isTyping(submission: Submission): boolean {
    const typedAt = this.#terminals.terminal(submission.sessionId).lastUserStdinAt
    return (this.#hasTyped(submission) && steadyNow() - typedAt < USER_TYPE_GUARD_MS) || this.#hasLetters(submission)
  }

  /** Beside the task's text stands something that the user has written: since then, or before, and was drawn only now. */
  #hasLetters(submission: Submission): boolean {
    const { text } = this.#terminals.terminal(submission.sessionId).typedLine
    const agent = this.#agent(submission)
    // a text that fills the pane leaves no edge of the box there
    const mayStand = !agent.hasInputBox || agent.hasUnsentInput
    if (text === '' || !mayStand) return false
    return text !== submission.typedText || agent.boxText.startsWith(text)
  }

  #later(submission: Submission, delay: number, run: () => void): void {
    clearTimeout(submission.timer)
    submission.timer = setTimeout(() => {
      if (this.#open.get(submission.sessionId) === submission) run()
    }, delay)
    submission.timer.unref()
  }
}

function isLate({ startedAt }: Submission): boolean {
  return steadyNow() - startedAt > NO_READER_MS
}

/** The agent has read the text. A small pane may leave no room for the edges of its box. */
export function hasRead(agent: AgentReading, echoesBefore: number, words?: readonly string[]): boolean {
  return agent.hasInputBox ? agent.boxText !== '' : countEchoes(agent, words) > echoesBefore
}

export function countEchoes(agent: AgentReading, words: readonly string[] = PROMPT_ECHOES): number {
  return words.reduce((sum, echo) => sum + agent.countOnScreen(echo), 0)
}

/** The only proof that an Enter was read and has not sent the text: behind it stands an empty line that wasn't there. */
function hasBrokenLine({ boxLines }: AgentReading, { sentLines }: Submission): boolean {
  const broken = [...sentLines, ''].slice(-boxLines.length)
  return sentLines.length > 0 && boxLines.length > 1 && boxLines.join('\n') === broken.join('\n')
}
