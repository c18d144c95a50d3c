import { type CliIdleState, type CliKind, collapseSpace, stripControlSequences } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { TAKES_PASTES } from '../terminals/typed-line.ts'
import type { AgentPast } from './agent-past.ts'
import type { AgentReports } from './agent-reports.ts'
import type { AgentView } from './agent-view.ts'
import { ArmedTask, isDebugging } from './armed-task.ts'
import type { ProgramInFront } from './program-in-front.ts'
import type { QuestionWatch } from './question-watch.ts'
import { RoundReader } from './round-reader.ts'
import type { ScreenModel, ScreenSize } from './screen-model.ts'

const log = logOf('CliIdle')

/** Output arrives in many small pieces: the screen is read once they pause. */
const ANALYZE_DEBOUNCE_MS = 300
/** While the user types, the input line looks like work. */
const COMPOSING_GRACE_MS = 2000
/** An agent that never pauses is looked at while it draws. */
const STREAMING_MS = 2000
/** A working agent redraws its screen at least once a second. */
const FREEZE_IDLE_MS = 3000
/** Without its input box for this long an agent asks something, whatever that looks like. */
const BOX_AWAY_MS = 10_000
/** On a busy machine an agent draws its last words so long after it has called itself ready. */
const LAST_WORDS_MS = 2000
/** What an agent prints so soon after a change of its size is its old screen again, and no sign of work. */
const REDRAW_MS = 1000

const TAKES_NO_PASTES = '\x1b[?2004l'

export interface AgentEvents {
  stateChanged(sessionId: string, state: CliIdleState): void
  /** The agent went from working to waiting; the round's text is there. */
  roundEnded(sessionId: string): void
  taskDone(sessionId: string, taskId: string, hasMarker: boolean): void
  /** Of the questions beside its work one has come, with its text, or gone. */
  asidesChanged(sessionId: string, question?: string): void
}

/** Tells whether the agent of one terminal works or waits, and when its queued task has ended. */
export class IdleWatch {
  readonly #agent: AgentView
  readonly #past: AgentPast
  readonly #question: QuestionWatch
  readonly #sessionId: string
  readonly #screen: ScreenModel
  readonly #reports: AgentReports
  readonly #hooksInstalled: (agent: CliKind | undefined) => boolean
  readonly #events: AgentEvents
  readonly #rounds: RoundReader
  readonly #inFront: ProgramInFront
  #task: ArmedTask | undefined
  #analysis: NodeJS.Timeout | undefined
  #resizedAt = 0
  /** What an agent draws until it is ready for the first time answers nobody, so it is no round. */
  #isStarting = true
  #lastKeyAt = 0
  #boxAwaySince: number | undefined
  /** The open panel came after the work, before any key, so it is the agent's own: it offers another model, or the like. */
  #isOffer: boolean | undefined
  #lastTypedAt = 0
  #lastChangeAt: number
  #lastView: readonly string[] = []
  #hasHooks = false
  /** The screen as it was when its shell was first seen, or a question of its agent. */
  #freshShell: string | undefined

  constructor(options: {
    readonly sessionId: string
    readonly screen: ScreenModel
    readonly reports: AgentReports
    readonly agent: AgentView
    readonly past: AgentPast
    readonly question: QuestionWatch
    readonly hooksInstalled: (agent: CliKind | undefined) => boolean
    readonly events: AgentEvents
    readonly inFront: ProgramInFront
  }) {
    this.#sessionId = options.sessionId
    this.#screen = options.screen
    this.#reports = options.reports
    this.#hooksInstalled = options.hooksInstalled
    this.#events = options.events
    this.#inFront = options.inFront
    this.#agent = options.agent
    this.#past = options.past
    this.#question = options.question
    this.#rounds = new RoundReader(options.screen, () => options.inFront.rules)
    this.#past.drewAt = steadyNow()
    this.#lastChangeAt = this.#past.drewAt
  }

  /** Without output, work or a task nothing can change, and nobody needs to look. */
  get needsSampling(): boolean {
    // what is drawn for a new size may be the first question of an agent that starts
    const isMoving = steadyNow() - Math.max(this.#past.drewAt, this.#resizedAt) < STREAMING_MS
    return isMoving || this.#isAtWork || this.#question.isSeen
  }

  get #isAtWork(): boolean {
    return this.#past.state === 'busy' || this.#task !== undefined
  }

  /** Call it before the screen is fed with the same data. */
  outputComes(data: string): void {
    const now = steadyNow()
    if (now - this.#resizedAt > REDRAW_MS) this.#past.drewAt = now
    // the start command follows its shell's prompt too soon for a look at the screen in between
    this.#past.hadPastes ||= data.includes(TAKES_PASTES)
    if (data.includes(TAKES_NO_PASTES)) this.#past.pastesEndedAt = now
    this.#task?.searchOutput(data)
    clearTimeout(this.#analysis)
    const look = () => this.#screen.onceDrawn(() => this.#analyze('pause'))
    this.#analysis = setTimeout(look, ANALYZE_DEBOUNCE_MS).unref()
  }

  agentReported(): void {
    if (this.#reports.word !== 'working') return
    this.#noteWork()
    this.#setState('busy')
  }

  beforeResize(size: ScreenSize): void {
    this.#resizedAt = steadyNow()
    this.#rounds.beforeResize(size.cols === this.#screen.size.cols)
  }

  noteUserInput(data: string): void {
    const now = steadyNow()
    const agent = this.#agent
    this.#lastKeyAt = now
    if (agent.hasDialog) this.#past.answeredAt = now
    const written = stripControlSequences(data)
    if (written !== '' && agent.hasInputBox) this.#past.isNew = false
    if (/[\x20-\x7e\x80-\uffff]/.test(written)) this.#lastTypedAt = now
    // who types may also be answering a question, or writing the next message while the agent works on
    if (!this.#task && this.#past.state === 'busy' && !agent.isWorking && !agent.hasDialog) this.#setState('idle')
  }

  noteExternalBusy(): void {
    this.#hasHooks = true
    this.#past.isNew = false
    this.#isStarting = false
    this.#setState('busy')
  }

  noteExternalIdle(): void {
    this.#hasHooks = true
    if (this.#task) this.#task.turnEnded()
    // an agent that calls itself working is about to say that it has finished
    else if (this.#past.state === 'busy' && this.#agent.word !== 'working') this.#setState('idle')
  }

  /** Some agents don't say it themselves. */
  noteRefusal(): void {
    this.#reports.wasStopped = true
  }

  #lookForRefusal(): void {
    const isShown = this.#agent.lastMessage.wasRefused
    if (isShown && this.#past.refusal === 'none') this.#past.refusal = 'seen'
    else if (!isShown && this.#past.refusal === 'old') this.#past.refusal = 'none'
  }

  arm(taskId: string, agent: CliKind | undefined): void {
    this.#hasHooks ||= this.#hooksInstalled(agent)
    const now = steadyNow()
    this.#lastChangeAt = now
    this.#past.drewAt = now
    this.#reports.wasStopped = false
    this.#past.refusal = this.#agent.lastMessage.wasRefused ? 'old' : 'none'
    this.#isStarting = false
    const task = new ArmedTask(taskId, {
      sessionId: this.#sessionId,
      screen: this.#screen,
      lastDataAt: () => this.#past.drewAt,
      agent: this.#agent,
      hasHooks: () => this.#hasHooks,
      complete: (way) => this.#complete(way),
    })
    this.#setTask(task)
    log.info(`armed ${this.#sessionId} for task ${taskId}`)
    this.#setState('busy')
  }

  disarm(): void {
    if (!this.#task) return
    this.#setTask(undefined)
    log.info(`disarmed ${this.#sessionId}`)
  }

  #setTask(task: ArmedTask | undefined): void {
    this.#task?.dispose()
    this.#task = task
    this.#past.armedTaskId = task?.id ?? ''
  }

  /** Once a second while `needsSampling`. */
  sample(): void {
    const now = steadyNow()
    const view = this.#screen.view()
    if (view !== this.#lastView) {
      // a silent agent is made to draw again from time to time, which is no sign of life
      const isRedrawn = now - this.#resizedAt <= REDRAW_MS
      if (!isRedrawn && view.join('\n') !== this.#lastView.join('\n')) this.#lastChangeAt = now
      this.#lastView = view
    }
    if (now - this.#past.drewAt < STREAMING_MS) this.#analyze('sample')
    const agent = this.#agent
    const hasSaidReady = this.#task !== undefined && agent.saidReadySince(this.#task.armedAt)
    // what moves on after that is its user's own status, such as a clock
    const stillMs = now - (hasSaidReady ? this.#reports.at : this.#lastChangeAt)
    const asksInNewForm = this.#asksInNewForm()
    // a conversation that its user leafs through at work may hold old questions
    const mayAsk = this.#past.isNew || (this.#isAtWork && agent.word !== 'working')
    if (!agent.hasPanel) this.#isOffer = undefined
    else this.#isOffer ??= !agent.isWorking && this.#lastKeyAt < this.#past.workedAt
    this.#question.look((mayAsk && agent.asksItself) || asksInNewForm || this.#isOffer === true)
    const isDrawing = !hasSaidReady && now - this.#past.drewAt < FREEZE_IDLE_MS
    if (stillMs < FREEZE_IDLE_MS || isDrawing || agent.isInTurn) return
    if (this.#task) {
      if (this.#isUnsent(this.#task) || this.#question.isSeen) return
      this.#task.stillScreen(stillMs, this.#looksIdle(), hasSaidReady)
    } else if (this.#past.state === 'busy' && !agent.isStarting && !agent.isLoadingSince(stillMs)) {
      log.info(`screen frozen ${Math.round(stillMs / 1000)}s on ${this.#sessionId} -> idle`)
      this.#setState('idle')
    }
  }

  /** A menu is the user's own only if he has pressed a key since the task began. */
  #asksInNewForm(): boolean {
    const agent = this.#agent
    const isUsers = () => agent.hasPanel && this.#lastKeyAt > (this.#task?.armedAt ?? 0)
    if (!this.#task?.sawBusy || !agent.hasTakenBoxAway || isUsers()) this.#boxAwaySince = undefined
    else this.#boxAwaySince ??= steadyNow()
    return this.#boxAwaySince !== undefined && steadyNow() - this.#boxAwaySince >= BOX_AWAY_MS
  }

  dispose(): void {
    clearTimeout(this.#analysis)
    this.#setTask(undefined)
  }

  /** `sample`: the screen may be caught in the middle of a redraw. */
  #analyze(reason: 'pause' | 'sample'): void {
    const agent = this.#agent
    const isShell = agent.isAtShell
    // an agent that was killed can't take back its last word
    if (isShell) this.#reports.forget()
    if (this.#inFront.isOpening) {
      this.#noteFreshShell(isShell)
      return
    }
    this.#task?.searchScreen()
    // a long answer takes the line out of reach
    if (this.#task && this.#inFront.rules.refused) this.#lookForRefusal()
    const isIdle = this.#looksIdle()
    if (isIdle && this.#past.state !== 'busy') this.#rounds.noteIdleScreen()
    const isTyped =
      !this.#task && steadyNow() - this.#lastTypedAt < COMPOSING_GRACE_MS && !agent.isWorking && !agent.hasDialog
    // whoever types before the agent is there says nothing of the agent
    const isComposing = isTyped && !(this.#past.state === 'unknown' && agent.isLoading)
    if (isDebugging) {
      log.info(
        `[debug] ${this.#sessionId}${reason === 'sample' ? '[tick]' : ''} armed=${this.#task !== undefined} sawBusy=${this.#task?.sawBusy ?? false} idle=${isIdle} composing=${isComposing} bottom="${this.#screen.bottomLines(1)[0]?.slice(0, 40) ?? ''}"`,
      )
    }
    if (isIdle || isComposing) {
      // at the start a question may follow right behind the agent's word that it is ready
      const isCertain = reason === 'pause' || (agent.word === 'ready' && this.#past.state !== 'unknown')
      if (!isCertain) return
      if (this.#task) this.#task.idleScreen()
      else this.#setState('idle')
      return
    }
    if (this.#past.state === 'unknown' && this.#isBeforeFirstScreen(isShell)) return
    // an agent that leaves isn't at work, nor is one that calls itself ready, or whose user opened a list of models
    const isAtRest = isShell || agent.isLeaving || agent.word === 'ready' || agent.hasPanel
    if (this.#past.state === 'idle' && isAtRest) return
    if (agent.isWorking) this.#noteWork()
    else this.#task?.noteBusy()
    if (this.#past.state === 'idle' && agent.isLoading) this.#isStarting = true
    this.#setState('busy')
    if (agent.isWorking && agent.hasInputBox) this.#lookForAsides()
  }

  /** Whatever takes the place of its input box hides them. */
  #lookForAsides(): void {
    const { asked, unanswered } = this.#inFront.rules
    const screen = this.#screen.view().join('\n')
    const count = Number(unanswered?.exec(screen)?.groups?.count ?? 0)
    const before = this.#past.unanswered
    if (count === before) return
    this.#past.unanswered = count
    const question = collapseSpace(asked?.exec(screen)?.groups?.question ?? '')
    this.#events.asidesChanged(this.#sessionId, count > before ? question : undefined)
  }

  #noteWork(): void {
    this.#past.workedAt = steadyNow()
    if (this.#task) this.#past.isNew = false
    this.#isStarting = false
    this.#task?.noteWork()
  }

  /** The shell that the agent is started from, the time it loads, and its questions before the first input box. */
  #isBeforeFirstScreen(isShell: boolean): boolean {
    const agent = this.#agent
    const isFreshShell = this.#noteFreshShell(isShell)
    if (agent.isBlank || isFreshShell || agent.hasDialog) return true
    return !agent.isWorking && agent.isGettingReady
  }

  /** Whether it is still the same. */
  #noteFreshShell(isShell: boolean): boolean {
    // a window that gives the terminal its own size makes the shell draw the same again
    const shown = this.#screen.view().join('').replace(/\s/g, '')
    // one that comes after a question of the agent isn't fresh
    if (isShell || this.#agent.hasDialog) this.#freshShell ??= shown
    return isShell && this.#freshShell === shown
  }

  #looksIdle(): boolean {
    const agent = this.#agent
    if (agent.isBlank || agent.hasDialog || agent.isStarting) return false
    if (agent.word) {
      const isFresh = !this.#task || (agent.saidReadySince(this.#task.armedAt) && !this.#isUnsent(this.#task))
      // some call themselves ready while they still log in, and all do before they have drawn their last words
      const mayDraw = this.#past.state === 'unknown' || steadyNow() - this.#reports.at < LAST_WORDS_MS
      const isAtWork = agent.hasBusyHint && mayDraw
      return agent.word === 'ready' && isFresh && !isAtWork
    }
    return !agent.hasBusyHint && (this.#task ? agent.hasEmptyBox : agent.hasInputBox)
  }

  /** The pasted task still waits for its Enter. */
  #isUnsent(task: ArmedTask): boolean {
    return !task.sawWork && this.#agent.boxText !== ''
  }

  #complete(way: string): void {
    const { id: taskId = '', hasMarker = false } = this.#task ?? {}
    log.info(`${way} completion on ${this.#sessionId} (task ${taskId})`)
    // cleared first: whoever hears of the end may arm the next task at once
    this.#setTask(undefined)
    this.#setState('idle')
    this.#events.taskDone(this.#sessionId, taskId, hasMarker)
  }

  #setState(state: CliIdleState): void {
    const before = this.#past.state
    if (state === before) return
    this.#past.state = state
    if (state === 'busy') this.#past.unanswered = 0
    this.#events.stateChanged(this.#sessionId, state)
    if (state !== 'idle') return
    if (this.#past.unanswered > 0) this.#events.asidesChanged(this.#sessionId)
    const wasStarting = this.#isStarting
    this.#isStarting = false
    if (before !== 'busy') return
    const round = this.#rounds.takeRound(Date.now())
    if (wasStarting) return
    this.#past.lastRound = round
    this.#events.roundEnded(this.#sessionId)
  }
}
