import {
  CLI_KINDS,
  type CliIdleState,
  type CliKind,
  type CliPermissionEvent,
  type SettingValue,
  type TerminalKind,
} from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { AgentPast } from './agent-past.ts'
import { AgentReports, STATE_REPORT_ANSWER } from './agent-reports.ts'
import { AgentView } from './agent-view.ts'
import { type AgentEvents, IdleWatch } from './cli-idle-detect.ts'
import { PromptWatch } from './cli-permission-watch.ts'
import { ProgramInFront, UNSEEN } from './program-in-front.ts'
import { PROMPT_LINES } from './prompt-reading.ts'
import { QuestionWatch, questionAbove } from './question-watch.ts'
import { modelSize, ScreenModel, type ScreenSize } from './screen-model.ts'
import type { AgentReading, Sensing, TaskConsumer } from './sensing.ts'
import { colourAnswers } from './terminal-colours.ts'

const log = logOf('CliIdle')
const cliPermLog = logOf('CliPerm')

const SAMPLE_MS = 1000
const DEFAULT_SIZE: ScreenSize = { cols: 160, rows: 50 }

interface WatchedTerminal {
  readonly screen: ScreenModel
  readonly reports: AgentReports
  readonly agent: AgentView
  readonly prompts: PromptWatch
  /** Only agent terminals have one. */
  readonly idle: IdleWatch | undefined
  /** A task was armed before the terminal printed anything, so its size isn't known yet. */
  isSizeKnown: boolean
  /** The terminal isn't smaller than a screen can be read in, so its cursor is where the screen has it. */
  hasOwnSize: boolean
}

interface ScreenWatcherOptions {
  /** Whether this agent reports to us. */
  readonly hasHooks: (cli: CliKind) => boolean
  /** Terminals have its colours. */
  readonly theme: () => SettingValue<'ui.theme'>
}

/** Reads the screens of all terminals with an agent in them: is it busy, idle or asking? */
export class ScreenWatcher implements Sensing {
  /** What a terminal answers to its program's queries; nobody typed it. */
  readonly replies = new Listeners<[sessionId: string, data: string]>('[CliIdle] reply')
  readonly #hasHooks: (cli: CliKind) => boolean
  readonly #theme: ScreenWatcherOptions['theme']
  readonly #terminals = new Map<string, WatchedTerminal>()
  readonly #stateListeners = new Listeners<[sessionId: string, state: CliIdleState]>('[CliIdle] state')
  readonly #roundListeners = new Listeners<[sessionId: string]>('[CliIdle] round')
  readonly #promptListeners = new Listeners<[event: CliPermissionEvent]>('[CliPerm] prompt')
  readonly #goneListeners = new Listeners<[sessionId: string, promptId: string]>('[CliPerm] gone')
  readonly #askingListeners = new Listeners<[sessionId: string, isAsking: boolean]>('[CliPerm] asking')
  readonly #questionListeners = new Listeners<[sessionId: string, question: string]>('[CliIdle] question')
  readonly #agentEvents: AgentEvents = {
    stateChanged: (sessionId, state) => this.#stateListeners.emit(sessionId, state),
    roundEnded: (sessionId) => this.#roundListeners.emit(sessionId),
    taskDone: (sessionId, taskId, hasMarker) => this.#tellConsumer(sessionId, taskId, hasMarker),
    asidesChanged: (sessionId, question) => {
      this.#askingListeners.emit(sessionId, this.agent(sessionId).asksBeside)
      if (question !== undefined) this.#questionListeners.emit(sessionId, question)
    },
  }
  /** What there is to say of a terminal that has printed nothing, or has ended. */
  readonly #nobody: AgentView
  #consumer: TaskConsumer | undefined
  #terminalOf: Terminals['terminal'] = () => UNSEEN
  #sampler: NodeJS.Timeout | undefined

  constructor(options: ScreenWatcherOptions) {
    this.#hasHooks = options.hasHooks
    this.#theme = options.theme
    this.#nobody = this.#partsOf('', 'local', DEFAULT_SIZE).agent
  }

  feed(
    sessionId: string,
    data: string,
    terminal: { kind: TerminalKind; cols: number; rows: number; noticesOnly: boolean },
  ): void {
    const size = modelSize(terminal.cols || DEFAULT_SIZE.cols, terminal.rows || DEFAULT_SIZE.rows)
    let watched = this.#terminals.get(sessionId)
    if (!watched) {
      watched = this.#watch(sessionId, terminal.kind, size)
      logWatching(sessionId, terminal, size)
    }
    if (!watched.isSizeKnown) {
      watched.isSizeKnown = true
      watched.screen.resize(size)
    }
    watched.hasOwnSize = size.cols === terminal.cols && size.rows === terminal.rows
    watched.prompts.outputCame(terminal.noticesOnly)
    watched.idle?.outputComes(data)
    watched.screen.feed(data)
    if (watched.idle) this.#keepSampling()
  }

  answersProgram(sessionId: string): boolean {
    const watched = this.#terminals.get(sessionId)
    return watched?.idle !== undefined && watched.hasOwnSize
  }

  catchingUp(sessionId: string): Promise<unknown> | undefined {
    return this.#terminals.get(sessionId)?.screen.catchingUp()
  }

  resize(sessionId: string, cols: number, rows: number): void {
    const watched = this.#terminals.get(sessionId)
    const size = modelSize(cols, rows)
    if (!watched || (size.cols === watched.screen.size.cols && size.rows === watched.screen.size.rows)) return
    watched.idle?.beforeResize(size)
    watched.prompts.resized()
    watched.screen.resize(size)
  }

  noteUserInput(sessionId: string, data: string): void {
    const watched = this.#terminals.get(sessionId)
    watched?.prompts.keyCame(data)
    watched?.idle?.noteUserInput(data)
  }

  unwatch(sessionId: string): void {
    const watched = this.#terminals.get(sessionId)
    if (!watched) return
    this.#terminals.delete(sessionId)
    watched.idle?.dispose()
    watched.prompts.dispose()
    watched.screen.dispose()
  }

  dispose(): void {
    for (const sessionId of [...this.#terminals.keys()]) this.unwatch(sessionId)
    clearInterval(this.#sampler)
    this.#sampler = undefined
  }

  agent(sessionId: string): AgentReading {
    return this.#terminals.get(sessionId)?.agent ?? this.#nobody
  }

  drawScreen(sessionId: string): Promise<string> | undefined {
    return this.#terminals.get(sessionId)?.screen.drawing()
  }

  armCliTask(sessionId: string, taskId: string, agent?: CliKind): void {
    let watched = this.#terminals.get(sessionId)
    if (!watched) {
      watched = this.#watch(sessionId, 'cli', DEFAULT_SIZE)
      watched.isSizeKnown = false
      log.info(`created watcher on arm (${sessionId})`)
    }
    watched.idle?.arm(taskId, agent)
    this.#keepSampling()
  }

  disarmCliTask(sessionId: string): void {
    this.#idle(sessionId)?.disarm()
  }

  setCliIdleEvents(consumer: TaskConsumer): void {
    this.#consumer = consumer
  }

  /** Without an agent in front of a terminal, nothing on its screen is a question of one. */
  setTerminals(terminals: Pick<Terminals, 'terminal'>): void {
    this.#terminalOf = (sessionId) => terminals.terminal(sessionId)
  }

  onCliIdleStateChange(listener: (sessionId: string, state: CliIdleState) => void): () => void {
    return this.#stateListeners.add(listener)
  }

  onCliExecutionComplete(listener: (sessionId: string) => void): () => void {
    return this.#roundListeners.add(listener)
  }

  noteExternalBusy(sessionId: string): void {
    this.#idle(sessionId)?.noteExternalBusy()
    this.#keepSampling()
  }

  noteExternalIdle(sessionId: string): void {
    this.#idle(sessionId)?.noteExternalIdle()
  }

  onCliPermissionDetected(listener: (event: CliPermissionEvent) => void): () => void {
    return this.#promptListeners.add(listener)
  }

  onCliPromptGone(listener: (sessionId: string, promptId: string) => void): () => void {
    return this.#goneListeners.add(listener)
  }

  /** A question for the user has come onto a terminal's screen, or has left it. */
  onCliAsking(listener: (sessionId: string, isAsking: boolean) => void): () => void {
    return this.#askingListeners.add(listener)
  }

  markCliSessionAnswered(sessionId: string): void {
    this.#terminals.get(sessionId)?.prompts.markAnswered()
  }

  noteCliRefusal(sessionId: string): void {
    this.#idle(sessionId)?.noteRefusal()
  }

  dumpCliSessionScreen(sessionId: string): void {
    this.#terminals.get(sessionId)?.prompts.dump('post-approve')
  }

  onCliQuestion(listener: (sessionId: string, question: string) => void): () => void {
    return this.#questionListeners.add(listener)
  }

  #idle(sessionId: string): IdleWatch | undefined {
    return this.#terminals.get(sessionId)?.idle
  }

  #watch(sessionId: string, kind: TerminalKind, size: ScreenSize): WatchedTerminal {
    const watched = this.#partsOf(sessionId, kind, size)
    this.#terminals.set(sessionId, watched)
    const { screen, reports, prompts, idle } = watched
    reports.listenTo(screen, {
      heard: (before) => {
        if (before === 'asking' && reports.word !== 'asking') prompts.agentGoesOn()
        idle?.agentReported()
      },
      // a shell would take the answer for typing
      queried: () => idle && this.replies.emit(sessionId, STATE_REPORT_ANSWER),
    })
    const colours = () => colourAnswers(this.#theme())
    screen.onAnswer(colours, (data) => this.answersProgram(sessionId) && this.replies.emit(sessionId, data))
    return watched
  }

  #partsOf(sessionId: string, kind: TerminalKind, size: ScreenSize): WatchedTerminal {
    const isAgentTerminal = kind === 'cli'
    const screen = isAgentTerminal ? new ScreenModel(size) : new ScreenModel(size, PROMPT_LINES)
    const onPrompt = (event: CliPermissionEvent) => {
      if (!event.notice) this.#askingListeners.emit(sessionId, true)
      this.#promptListeners.emit(event)
    }
    const onGone = (promptId: string) => {
      this.#goneListeners.emit(sessionId, promptId)
      this.#askingListeners.emit(sessionId, agent.asksBeside)
    }
    const reports = new AgentReports()
    const terminal = () => this.#terminalOf(sessionId)
    const inFront = new ProgramInFront({ screen, terminal, speaker: () => reports.agent })
    const prompts = new PromptWatch({
      sessionId,
      screen,
      reports,
      isAgentTerminal,
      inFront,
      activity: () => terminal().activityInFront(),
      onPrompt,
      onGone,
    })
    const onQuestion = (isOpen: boolean) => {
      this.#askingListeners.emit(sessionId, isOpen || agent.asksBeside)
      if (isOpen) this.#questionListeners.emit(sessionId, reports.question || questionAbove(screen.view()))
    }
    const hooksInstalled = (agent: CliKind | undefined) => this.#hooksInstalled(agent)
    const parts = { screen, reports, inFront, question: new QuestionWatch(prompts, onQuestion), past: new AgentPast() }
    const agent = new AgentView({ ...parts, prompts })
    const idle = isAgentTerminal
      ? new IdleWatch({ ...parts, sessionId, agent, hooksInstalled, events: this.#agentEvents })
      : undefined
    return { screen, reports, agent, prompts, idle, isSizeKnown: true, hasOwnSize: false }
  }

  /** Read at every arming, as the user may switch the hooks on and off. An unknown command may start any agent. */
  #hooksInstalled(agent: CliKind | undefined): boolean {
    return (agent ? [agent] : CLI_KINDS).some((cli) => AGENT_OF[cli].turns?.tellsState && this.#hasHooks(cli))
  }

  /** It runs inside timers, where an error would end the application. */
  #tellConsumer(sessionId: string, taskId: string, hasMarker: boolean): void {
    try {
      this.#consumer?.onTaskDone(sessionId, taskId, hasMarker)
    } catch (error) {
      log.warn('task consumer failed:', error)
    }
  }

  #keepSampling(): void {
    this.#sampler ??= setInterval(() => this.#sample(), SAMPLE_MS).unref()
  }

  #sample(): void {
    let isNeeded = false
    for (const [sessionId, { idle }] of [...this.#terminals]) {
      if (!idle?.needsSampling) continue
      isNeeded = true
      try {
        idle.sample()
      } catch (error) {
        log.warn(`reading the screen of ${sessionId} failed:`, error)
      }
    }
    if (isNeeded) return
    clearInterval(this.#sampler)
    this.#sampler = undefined
  }
}

function logWatching(
  sessionId: string,
  { kind, noticesOnly }: { kind: TerminalKind; noticesOnly: boolean },
  { cols, rows }: ScreenSize,
): void {
  const size = `cols=${cols} rows=${rows}`
  cliPermLog.info(`watching session ${sessionId} (kind=${kind}, noticeOnly=${noticesOnly}, ${size})`)
  if (kind === 'cli') log.info(`watching session ${sessionId} (kind=${kind}, ${size})`)
}
