import type { Outcome } from '@kelvaron/shared'
import { knownAgent } from '../agents/agents.ts'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { isAgentGone, isAsking, isOtherInFront } from './agent-presence.ts'
import { isFromPrompt, PROMPT_ECHOES } from './task-prompt.ts'

const log = logOf('TaskQueue')

const REFUSED_AT_WORK = 'CLI 工作时不接受这个命令，等它忙完再发'

const ENTER = '\r'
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

/** A prompt came up before the key, or the agent was put to sleep: look again this often. */
const POSTPONE_MS = 1000

/** How long a command waits for a task whose text is just being sent. */
const COMMAND_PATIENCE_MS = 10_000
const COMMAND_CHECK_MS = 200
/** An agent that hasn't read a command by then has lost it. */
const UNREAD_COMMAND_MS = 60_000

/** A turn that has just begun may miss the first Esc. */
const STOP_CHECK_MS = 1500
const STOP_RETRIES = 2

/** In an agent whose input box isn't known, what looks like a half-written message is none after this long. */
const DRAFT_GUARD_MS = 30_000

/** Whoever typed less than this long ago is still typing. */
export const USER_TYPE_GUARD_MS = 3000

export type SubmissionTerminals = Pick<
  Terminals,
  | 'shellStreamStdin'
  | 'shellStreamPaste'
  | 'shellStreamPasteRead'
  | 'shellStreamIsPasteLost'
  | 'shellStreamRunCommand'
  | 'shellStreamGetKind'
  | 'shellStreamLastUserStdinAt'
  | 'shellStreamTypedText'
  | 'shellStreamForegroundProgram'
  | 'shellStreamAgentInFront'
  | 'shellStreamHasSleepingAgent'
>
export type SubmissionSensing = Pick<
  Sensing,
  | 'isCliPromptPending'
  | 'isMenuOpen'
  | 'isPanelOpen'
  | 'isAgentLeaving'
  | 'hasUnsentInput'
  | 'getInputText'
  | 'getInputLines'
  | 'countOnScreen'
  | 'wasStopped'
  | 'hasInputBox'
  | 'isInputCovered'
  | 'hasEmptyInput'
  | 'hasWorkedSince'
  | 'hasDrawnSince'
  | 'wasAnsweredSince'
  | 'getCliFailure'
  | 'looksLikeBareShell'
  | 'getCliIdleState'
>

interface Submission {
  readonly taskId: string
  startedAt: number
  /**
   * `pasted`: the text waits for Enter. `entered`: we don't know yet whether the agent has taken it. `stopping`: the user
   * wants the agent to stop.
   */
  stage: 'pasted' | 'entered' | 'stopping'
  /** A prompt has come up since. Once it is answered, whatever was typed before it is read. */
  wasAsked: boolean
  /** Since then nothing but the agent itself has kept the text from its box. */
  freeSince: number
  /** When it was first seen there. */
  stoodAt?: number
  /** When Enter was pressed. */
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
  readonly #sensing: SubmissionSensing
  readonly #isRunning: (sessionId: string, taskId: string) => boolean
  readonly #onAgentGone: (sessionId: string, taskId: string) => void
  readonly #onRefused: (sessionId: string, taskId: string) => void
  readonly #onEnter: (sessionId: string, taskId: string) => void
  readonly #open = new Map<string, Submission>()
  /** Terminals whose agent is yet to read a command. */
  readonly #commands = new Set<string>()
  /** When our last text went into the box of a terminal. */
  readonly #lastPastes = new Map<string, number>()

  constructor(options: {
    readonly terminals: SubmissionTerminals
    readonly sensing: SubmissionSensing
    readonly isRunning: (sessionId: string, taskId: string) => boolean
    /** The text was pasted and never sent: the agent has ended. */
    readonly onAgentGone: (sessionId: string, taskId: string) => void
    /** However often it was pasted, the text never stayed. */
    readonly onRefused: (sessionId: string, taskId: string) => void
    /** Only now can the agent begin: an idle screen a moment later is no end of the task. */
    readonly onEnter: (sessionId: string, taskId: string) => void
  }) {
    this.#terminals = options.terminals
    this.#sensing = options.sensing
    this.#isRunning = options.isRunning
    this.#onAgentGone = options.onAgentGone
    this.#onRefused = options.onRefused
    this.#onEnter = options.onEnter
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
    this.#later(sessionId, submission, LOOK_MS, () => this.#enter(sessionId, submission))
    return true
  }

  /** Whether a new text would stand alone in the input box. `draft`: the user has begun a message there. */
  inputBox(sessionId: string): 'free' | 'taken' | 'draft' {
    const stage = this.#open.get(sessionId)?.stage
    if (stage === 'pasted' || stage === 'stopping' || this.#commands.has(sessionId)) return 'taken'
    if (!this.#sensing.hasUnsentInput(sessionId)) return this.#hasUndrawn(sessionId) ? 'taken' : 'free'
    // our Enter may still be on its way
    if (stage === 'entered') return 'taken'
    const typedAt = this.#terminals.shellStreamLastUserStdinAt(sessionId)
    const pastedAt = this.#lastPastes.get(sessionId)
    // whoever has stopped the agent has typed, but no text; otherwise he has fetched the old task himself
    const wasOnlyStopped = () =>
      this.#sensing.wasStopped(sessionId) && this.#terminals.shellStreamTypedText(sessionId) === ''
    const isGivenBack =
      pastedAt !== undefined &&
      (typedAt <= pastedAt || wasOnlyStopped()) &&
      isFromPrompt(this.#sensing.getInputText(sessionId))
    if (!isGivenBack) {
      const isDraft = Math.max(typedAt, pastedAt ?? 0) > 0 && this.#sensing.hasInputBox(sessionId)
      return isDraft || steadyNow() - typedAt < DRAFT_GUARD_MS ? 'draft' : 'free'
    }
    // agents give a prompt back when they are stopped early; once only, as a second Ctrl+C ends them
    this.#lastPastes.delete(sessionId)
    this.#clear(sessionId, this.#begin(sessionId, '', 'stopping'), 'clears a prompt that the agent gave back')
    return 'taken'
  }

  /** Sends the agent a line such as `/compact`, which must neither join what stands in its box nor answer a question. */
  async runCommand(sessionId: string, command: string): Promise<Outcome> {
    const since = steadyNow()
    while (this.#terminals.shellStreamGetKind(sessionId)) {
      if (isAsking(this.#sensing, sessionId)) return { ok: false, error: 'CLI 正在等你回答，先处理它的提问' }
      if (this.#isAsleep(sessionId)) return { ok: false, error: 'CLI 被 Ctrl+Z 挂起了，先输入 fg 让它继续' }
      if (isAgentGone(this.#terminals, this.#sensing, sessionId)) return { ok: false, error: 'CLI 没有在运行' }
      if (isOtherInFront(this.#terminals, this.#sensing, sessionId)) {
        return { ok: false, error: '终端里开着别的程序，先关掉它' }
      }
      const box = this.#draft(sessionId) ?? this.inputBox(sessionId)
      if (box === 'free' && this.#refuses(sessionId, command)) return { ok: false, error: REFUSED_AT_WORK }
      if (box === 'free') return { ok: this.#sendCommand(sessionId, command) }
      if (box === 'draft' || steadyNow() - since > COMMAND_PATIENCE_MS) {
        return { ok: false, error: '终端的输入框里还有没发送的文字' }
      }
      await new Promise((resolve) => setTimeout(resolve, COMMAND_CHECK_MS).unref())
    }
    return { ok: false }
  }

  /** An Enter that the agent reads only later would answer whatever it asks until then. */
  #sendCommand(sessionId: string, command: string): boolean {
    const echoes = this.#echoes(sessionId, [command])
    if (!this.#terminals.shellStreamRunCommand(sessionId, command)) return false
    const sentAt = steadyNow()
    const typedAt = this.#terminals.shellStreamLastUserStdinAt(sessionId)
    this.#commands.add(sessionId)
    const look = setInterval(() => {
      const isRead = this.#stands(sessionId, { echoes }, [command])
      // whoever types now has sent it himself, or would have his own text sent
      const isTouched = this.#terminals.shellStreamLastUserStdinAt(sessionId) !== typedAt
      const isGone = isAgentGone(this.#terminals, this.#sensing, sessionId)
      const isLate = steadyNow() - sentAt > UNREAD_COMMAND_MS
      const isOver = isTouched || isGone || isLate || this.#sensing.isMenuOpen(sessionId)
      if (!isRead && !isOver) return
      clearInterval(look)
      this.#commands.delete(sessionId)
      this.#terminals.shellStreamPasteRead(sessionId)
      if (!isOver) this.#terminals.shellStreamStdin(sessionId, ENTER, 'sends the command')
    }, COMMAND_CHECK_MS).unref()
    return true
  }

  /** What the user has typed and not sent, also while the agent works. Nobody knows while the box is being drawn. */
  #draft(sessionId: string): 'draft' | 'taken' | undefined {
    if (this.#terminals.shellStreamTypedText(sessionId) === '') return undefined
    if (!this.#sensing.hasInputBox(sessionId)) return 'taken'
    if (this.#sensing.getInputText(sessionId) !== '') return 'draft'
    return this.#hasUndrawn(sessionId) ? 'taken' : undefined
  }

  /** A busy agent draws letters later, and they stand in its box then. */
  #hasUndrawn(sessionId: string): boolean {
    if (this.#terminals.shellStreamTypedText(sessionId) === '') return false
    const typedAt = this.#terminals.shellStreamLastUserStdinAt(sessionId)
    const drawMs = this.#sensing.hasDrawnSince(sessionId, typedAt) ? COMMAND_PATIENCE_MS : NO_READER_MS
    return steadyNow() - typedAt < drawMs
  }

  /** Some agents take a command at work only to leave it in their input box. */
  #refuses(sessionId: string, command: string): boolean {
    if (!command.startsWith('/') || this.#sensing.getCliIdleState(sessionId) !== 'busy') return false
    const taken = knownAgent(this.#terminals.shellStreamAgentInFront(sessionId))?.commandsAtWork
    return taken !== undefined && !taken.test(command)
  }

  /** Whether the agent has begun with the text, as far as can be told. */
  isTaken(sessionId: string, taskId: string): boolean {
    const submission = this.#open.get(sessionId)
    if (submission?.taskId !== taskId) return true
    return !this.isUnsent(sessionId, taskId) && this.#hasWorked(sessionId, submission) !== false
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
      const isLost = now - submission.sentAt > SLOW_ENTER_MS && this.isUnsent(sessionId, submission.taskId)
      return isLost ? 'enter' : undefined
    }
    if (this.#sensing.isPanelOpen(sessionId)) return 'panel'
    if (this.#hasLetters(sessionId, submission)) return 'letters'
    return now - submission.startedAt > SLOW_READER_MS && !this.#stands(sessionId, submission) ? 'start' : undefined
  }

  /** The agent never took the text: it still sits in the input box, and the user hasn't touched it. */
  isUnsent(sessionId: string, taskId: string): boolean {
    const submission = this.#open.get(sessionId)
    if (submission?.taskId !== taskId) return false
    return (
      submission.stage === 'pasted' ||
      (!this.#hasTyped(sessionId, submission) && this.#sensing.hasUnsentInput(sessionId))
    )
  }

  /** Stops the agent's turn, or takes back the text that was not sent yet. */
  interrupt(sessionId: string, taskId: string): void {
    const open = this.#open.get(sessionId)
    const submission = open?.taskId === taskId ? open : this.#begin(sessionId, taskId, 'entered')
    const wasSent = submission.stage !== 'pasted'
    const isUsers = this.#hasTyped(sessionId, submission)
    submission.stage = 'stopping'
    submission.startedAt = steadyNow()
    this.#stop(sessionId, submission, { wasSent, isUsers })
  }

  /** A key that the agent reads only later would answer whatever it asks until then, or stop something else. */
  #stop(sessionId: string, submission: Submission, text: { wasSent: boolean; isUsers: boolean }): void {
    const isAsleep = this.#isAsleep(sessionId)
    const isGone = !isAsleep && isAgentGone(this.#terminals, this.#sensing, sessionId)
    const isAsked = isAsking(this.#sensing, sessionId)
    const isInBox = text.wasSent
      ? !isAsked && !text.isUsers && this.#sensing.hasUnsentInput(sessionId)
      : isGone || (!isAsked && this.#stands(sessionId, submission))
    // either the text is still on its way, or its Enter
    const isUnread = text.wasSent ? isInBox && !this.#hasBrokenLine(sessionId, submission) : !isInBox
    const isLate = steadyNow() - submission.startedAt > NO_READER_MS
    if (isAsleep || (isUnread && !isGone && !isLate)) {
      this.#later(sessionId, submission, LOOK_MS, () => this.#stop(sessionId, submission, text))
      return
    }
    // a shell would take Esc for the beginning of what the user types next
    if (!isInBox && (isGone || !text.wasSent)) {
      this.forget(sessionId)
      return
    }
    const reason = `stops task ${submission.taskId}`
    // two Esc in a waiting agent, or Ctrl+C in a working one, open menus
    if (isInBox) {
      this.#clear(sessionId, submission, reason)
      return
    }
    this.#terminals.shellStreamStdin(sessionId, ESCAPE, reason)
    this.#later(sessionId, submission, STOP_CHECK_MS, () => this.#checkStopped(sessionId, submission, steadyNow()))
  }

  /** Nothing else is written until the box is empty: an agent that reads two Ctrl+C at once ends. */
  #clear(sessionId: string, submission: Submission, reason: string): void {
    this.#terminals.shellStreamStdin(sessionId, CTRL_C, reason)
    const check = () => {
      const isLate = steadyNow() - submission.startedAt > NO_READER_MS
      const isOver = isLate || this.#hasTyped(sessionId, submission) || !this.#sensing.hasUnsentInput(sessionId)
      if (isOver) this.forget(sessionId)
      else this.#later(sessionId, submission, LOOK_MS, check)
    }
    this.#later(sessionId, submission, STOP_CHECK_MS, check)
  }

  /** `since`: the last look. An agent that has drawn after each of two has read its keys, and missed this one. */
  #checkStopped(sessionId: string, submission: Submission, since: number, hasDrawn = false): void {
    const isAtWork = this.#sensing.getCliIdleState(sessionId) === 'busy' || isAsking(this.#sensing, sessionId)
    const isGone = isAgentGone(this.#terminals, this.#sensing, sessionId) && !this.#isAsleep(sessionId)
    if (!isAtWork || isGone || this.#hasTyped(sessionId, submission) || submission.retries >= STOP_RETRIES) {
      this.forget(sessionId)
      return
    }
    const draws = this.#sensing.hasDrawnSince(sessionId, since)
    const hasMissed = draws && hasDrawn
    if (hasMissed) {
      submission.retries++
      this.#terminals.shellStreamStdin(sessionId, ESCAPE, `stops task ${submission.taskId}, still at work`)
    }
    const now = steadyNow()
    const check = () => this.#checkStopped(sessionId, submission, now, draws && !hasMissed)
    this.#later(sessionId, submission, STOP_CHECK_MS, check)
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
      taskId,
      startedAt: now,
      freeSince: now,
      stage,
      wasAsked: false,
      sentAt: now,
      sentLines: [],
      echoes: this.#echoes(sessionId),
      typedText: this.#terminals.shellStreamTypedText(sessionId),
      retries: 0,
    }
    this.#open.set(sessionId, submission)
    return submission
  }

  #enter(sessionId: string, submission: Submission): void {
    const isAsleep = this.#isAsleep(sessionId)
    if (!isAsleep && isAgentGone(this.#terminals, this.#sensing, sessionId)) {
      this.forget(sessionId)
      // the shell has the text at its prompt, one Enter away from running it
      this.#terminals.shellStreamStdin(sessionId, CTRL_C, 'takes a task out of the shell’s prompt')
      this.#onAgentGone(sessionId, submission.taskId)
      return
    }
    // a box on the screen may still be that of an agent which was killed, and has been started again since
    if (!isAsleep && this.#terminals.shellStreamIsPasteLost(sessionId)) {
      this.#refuse(sessionId, submission)
      return
    }
    const isAsked = isAsking(this.#sensing, sessionId)
    submission.wasAsked ||= isAsked || this.#sensing.wasAnsweredSince(sessionId, submission.startedAt)
    const mustWait = isAsleep || isAsked || this.#sensing.isAgentLeaving(sessionId)
    if (mustWait || this.#isTyping(sessionId, submission)) {
      this.#postpone(sessionId, submission)
      return
    }
    if (!this.#stands(sessionId, submission) || this.#isUsersNext(sessionId, submission)) {
      this.#lookForText(sessionId, submission)
      return
    }
    const now = steadyNow()
    submission.stoodAt ??= now
    const tookMs = submission.stoodAt - submission.freeSince
    const standMs = Math.min(LONGEST_STAND_MS, Math.max(SHORTEST_STAND_MS, 2 * tookMs))
    if (now - submission.stoodAt < standMs) {
      this.#later(sessionId, submission, LOOK_MS, () => this.#enter(sessionId, submission))
      return
    }
    submission.stage = 'entered'
    this.#terminals.shellStreamPasteRead(sessionId)
    this.#press(sessionId, submission, `sends task ${submission.taskId}`)
  }

  #press(sessionId: string, submission: Submission, reason: string): void {
    submission.sentAt = steadyNow()
    submission.sentLines = this.#sensing.getInputLines(sessionId)
    submission.oldFailure = this.#sensing.getCliFailure(sessionId)
    this.#onEnter(sessionId, submission.taskId)
    this.#terminals.shellStreamStdin(sessionId, ENTER, reason)
    this.#later(sessionId, submission, ENTER_CHECK_MS, () => this.#check(sessionId, submission))
  }

  /** An Enter that the agent reads only later would answer whatever it asks until then. */
  #lookForText(sessionId: string, submission: Submission): void {
    delete submission.stoodAt
    const hasWorked = this.#hasWorked(sessionId, submission)
    const isTouched = submission.wasAsked || this.#hasTyped(sessionId, submission)
    if (submission.wasAsked && hasWorked === false) this.#pasteAgainOnceEmpty(sessionId, submission)
    // who answered the prompt, or typed, has sent the text as well
    else if (isTouched && hasWorked !== false) this.forget(sessionId)
    else if (steadyNow() - submission.startedAt < NO_READER_MS || !this.#sensing.hasEmptyInput(sessionId)) {
      this.#later(sessionId, submission, LOOK_MS, () => this.#enter(sessionId, submission))
    } else this.#refuse(sessionId, submission)
  }

  #postpone(sessionId: string, submission: Submission): void {
    delete submission.stoodAt
    submission.freeSince = steadyNow() + POSTPONE_MS
    this.#later(sessionId, submission, POSTPONE_MS, () => this.#enter(sessionId, submission))
  }

  #check(sessionId: string, submission: Submission): void {
    const check = () => this.#check(sessionId, submission)
    if (this.#isAsleep(sessionId)) {
      this.#later(sessionId, submission, ENTER_CHECK_MS, check)
      return
    }
    const isOurs = this.#isRunning(sessionId, submission.taskId) && !this.#hasTyped(sessionId, submission)
    const hasWorked = this.#hasWorked(sessionId, submission)
    if (hasWorked || !isOurs || isAgentGone(this.#terminals, this.#sensing, sessionId)) {
      this.forget(sessionId)
      return
    }
    if (isAsking(this.#sensing, sessionId)) {
      submission.wasAsked = true
      this.#later(sessionId, submission, ENTER_CHECK_MS, check)
      return
    }
    if (this.#hasBrokenLine(sessionId, submission)) {
      this.#press(sessionId, submission, `sends task ${submission.taskId}, whose Enter was taken for a line break`)
      return
    }
    const isLate = steadyNow() - submission.startedAt > NO_READER_MS
    const failure = this.#sensing.getCliFailure(sessionId)
    const hasFailed = failure !== undefined && failure !== submission.oldFailure
    const isOver = hasWorked === undefined || hasFailed || isLate
    // it has the text, and may only be slow to show that it works
    if (isOver && !this.#sensing.hasUnsentInput(sessionId)) this.forget(sessionId)
    else this.#later(sessionId, submission, ENTER_CHECK_MS, check)
  }

  /** The only proof that an Enter was read and has not sent the text: behind it stands an empty line that wasn't there. */
  #hasBrokenLine(sessionId: string, { sentLines }: Submission): boolean {
    const lines = this.#sensing.getInputLines(sessionId)
    const broken = [...sentLines, ''].slice(-lines.length)
    return sentLines.length > 0 && lines.length > 1 && lines.join('\n') === broken.join('\n')
  }

  /** The agent may still be starting again after the question that took the text with it. */
  #pasteAgainOnceEmpty(sessionId: string, submission: Submission): void {
    if (!this.#sensing.hasEmptyInput(sessionId)) {
      this.#postpone(sessionId, submission)
      return
    }
    if (!submission.pasteAgain) {
      this.#refuse(sessionId, submission)
      return
    }
    log.info(`text lost, pasting task ${submission.taskId} again (${sessionId})`)
    if (!submission.pasteAgain()) this.#onAgentGone(sessionId, submission.taskId)
  }

  #refuse(sessionId: string, { taskId }: Submission): void {
    this.forget(sessionId)
    this.#onRefused(sessionId, taskId)
  }

  /** The agent has read the text. A small pane may leave no room for the edges of its box. */
  #stands(sessionId: string, { echoes }: Pick<Submission, 'echoes'>, words?: readonly string[]): boolean {
    if (this.#sensing.hasInputBox(sessionId)) return this.#sensing.getInputText(sessionId) !== ''
    return this.#echoes(sessionId, words) > echoes
  }

  /** He has sent the text himself, and writes his next message while the agent works. */
  #isUsersNext(sessionId: string, submission: Submission): boolean {
    const text = this.#sensing.getInputText(sessionId)
    return text !== '' && this.#hasTyped(sessionId, submission) && !isFromPrompt(text)
  }

  #echoes(sessionId: string, words: readonly string[] = PROMPT_ECHOES): number {
    return words.reduce((sum, echo) => sum + this.#sensing.countOnScreen(sessionId, echo), 0)
  }

  /** The text lies in its box until it wakes up, and a shell may get the keys. */
  #isAsleep(sessionId: string): boolean {
    return this.#terminals.shellStreamHasSleepingAgent(sessionId)
  }

  #hasWorked(sessionId: string, submission: Submission): boolean | undefined {
    return this.#sensing.hasWorkedSince(sessionId, submission.startedAt)
  }

  #hasTyped(sessionId: string, submission: Submission): boolean {
    return this.#terminals.shellStreamLastUserStdinAt(sessionId) > submission.startedAt
  }

  /** The user is still busy with a prompt that came in between, or with a message of his own that Enter would send too. */
  #isTyping(sessionId: string, submission: Submission): boolean {
    const typedAt = this.#terminals.shellStreamLastUserStdinAt(sessionId)
    return (
      (this.#hasTyped(sessionId, submission) && steadyNow() - typedAt < USER_TYPE_GUARD_MS) ||
      this.#hasLetters(sessionId, submission)
    )
  }

  /** Beside the task's text stands something that the user has written: since then, or before, and was drawn only now. */
  #hasLetters(sessionId: string, submission: Submission): boolean {
    const text = this.#terminals.shellStreamTypedText(sessionId)
    // a text that fills the pane leaves no edge of the box there
    const mayStand = !this.#sensing.hasInputBox(sessionId) || this.#sensing.hasUnsentInput(sessionId)
    if (text === '' || !mayStand) return false
    return text !== submission.typedText || this.#sensing.getInputText(sessionId).startsWith(text)
  }

  #later(sessionId: string, submission: Submission, delay: number, run: () => void): void {
    clearTimeout(submission.timer)
    submission.timer = setTimeout(() => {
      if (this.#open.get(sessionId) === submission) run()
    }, delay)
    submission.timer.unref()
  }
}
