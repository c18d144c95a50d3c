import {
  collapseSpace,
  dayKeyOf,
  type ReportRound,
  read,
  reportSource,
  splitModelDecl,
  type TaskItem,
} from '@kelvaron/shared'
import { Listeners } from '../kit/listeners.ts'
import type { TerminalSenseRound } from '../sensing/sensing.ts'
import type { RoundPatch } from '../sensing/term-sense.ts'
import { textBelowPrompt } from '../tasks/task-prompt.ts'
import type { TaskQueue } from '../tasks/task-queue.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { type Owner, Owners } from './report-owner.ts'
import type { ProviderInfo, ProviderInfoOf } from './report-providers.ts'
import { timeOfTask } from './report-tasks.ts'
import {
  cleanQuestionText,
  clipTitle,
  cutInstruction,
  extractSentinelTaskId,
  isShortQuestion,
  shownAnswer,
  stripSentinelLine,
} from './report-text.ts'

const MAX_ROUNDS = 200
/** A screen that shows less than this after a round shows no answer. */
const MIN_ROUND_CHARS = 20
/** Nothing more comes of a terminal that ended this long ago. */
const ENDED_MEMORY_MS = 60 * 60 * 1000

/** A new round is worth a push of its own, before its summary is there. */
const NEW_ROUND_DELAY_MS = 200
const CHANGE_DELAY_MS = 700
/** A queue that moves on changes several times. */
const QUEUE_CHANGE_DELAY_MS = 1500

/** What the agent and the language model say only after a while is filled in where it is held. */
type HeldRound = { -readonly [Field in keyof ReportRound]: ReportRound[Field] }

export interface RecordedSession {
  /** Oldest first. */
  rounds: HeldRound[]
  /** What was typed and no round has answered yet, and by whom. */
  readonly instructions: { readonly text: string; readonly owner: Owner }[]
  /** Summaries under way. */
  readonly jobs: Set<Promise<unknown>>
  /** As last seen: the terminal that takes this one's place also takes its queue, before this one has ended. */
  tasks: readonly TaskItem[]
  readonly openedBy: Owner
  readonly provider: ProviderInfo
  /** What the terminal had done by the beginning of each local day, and when it was last looked at. */
  readonly days: Map<string, Activity>
  activity: Activity
  /** How much of each local day was whose. */
  readonly parts: ActivityPart[]
  /** By the id of the round or task. */
  readonly owners: Map<string, Owner>
}

interface ActivityPart {
  readonly day: string
  readonly owner: Owner
  activeMs: number
  outputBytes: number
}

export interface Activity {
  /** When it was looked at. */
  readonly at: number
  readonly activeMs: number
  readonly outputBytes: number
}

/** Each answers a text also without a language model. */
interface RoundSummaries {
  summarizeRound(answer: string): Promise<string>
  distillRequirement(question: string, context: string): Promise<string>
}

interface RecorderDeps {
  readonly terminals: Pick<Terminals, 'terminal'>
  readonly queue: Pick<TaskQueue, 'taskQueuePeek'>
  readonly providerInfoOf: ProviderInfoOf
  readonly summaries: RoundSummaries
  readonly isRecorded: (userId: string) => boolean
  readonly getUserId: () => string
}

/** Keeps the rounds of each agent terminal for as long as it runs. */
export class ReportRecorder {
  /** A terminal has something new to send, once that time has passed. */
  readonly changed = new Listeners<[sessionId: string, delayMs: number]>('[Report] changed')
  readonly #deps: RecorderDeps
  readonly #owners: Owners
  readonly #sessions = new Map<string, RecordedSession>()
  /** When they ended. */
  readonly #ended = new Map<string, number>()
  /** Tasks that were done while their user wanted no record. They stay in their queue, and never get into one. */
  readonly #unrecorded = new Set<string>()

  constructor(deps: RecorderDeps) {
    this.#deps = deps
    this.#owners = new Owners(deps.getUserId)
  }

  /** After a restart agents' reports are read again: those of terminals that were never opened here are not kept. */
  openSession(sessionId: string): RecordedSession {
    const none = { at: Date.now(), activeMs: 0, outputBytes: 0 }
    const session: RecordedSession = {
      rounds: [],
      instructions: [],
      jobs: new Set(),
      tasks: [],
      openedBy: this.#owners.current(),
      provider: this.#deps.providerInfoOf(sessionId),
      days: new Map([[dayKeyOf(none.at), none]]),
      activity: none,
      parts: [],
      owners: new Map(),
    }
    this.#sessions.set(sessionId, session)
    return session
  }

  /** Nothing for a terminal that this run never had, and for one whose end was handled. */
  session(sessionId: string): RecordedSession | undefined {
    if (this.isEnded(sessionId)) return undefined
    this.#owners.current() // somebody may have logged in since the last time
    const isLive = this.#deps.terminals.terminal(sessionId).kind === 'cli'
    return this.#sessions.get(sessionId) ?? (isLive ? this.openSession(sessionId) : undefined)
  }

  isEnded(sessionId: string): boolean {
    return this.#ended.has(sessionId)
  }

  /** Waits for the summaries that are under way. */
  async settled(sessionId: string): Promise<void> {
    const jobs = this.#sessions.get(sessionId)?.jobs
    while (jobs?.size) await Promise.all(jobs)
  }

  /** What the terminals' agents still report afterwards is dropped. */
  endSession(sessionId: string): void {
    const now = Date.now()
    this.#sessions.delete(sessionId)
    this.#ended.set(sessionId, now)
    for (const [id, endedAt] of this.#ended) if (now - endedAt > ENDED_MEMORY_MS) this.#ended.delete(id)
  }

  currentUserId(): string {
    return this.#owners.current().userId
  }

  ownerOf(session: RecordedSession, id: string): string {
    return this.#ownerOf(session, id).userId
  }

  /** Whose work the screen shows. */
  ownerOfScreen(session: RecordedSession): Owner {
    const id = taskAtWork(session)?.id ?? session.rounds.at(-1)?.roundId
    return id ? this.#ownerOf(session, id) : this.#owners.current()
  }

  /** A task is its writer's; of anything else, the one's who was logged in when it was first seen. */
  #ownerOf(session: RecordedSession, id: string): Owner {
    const known = session.owners.get(id)
    if (known) return known
    const writer = session.tasks.find((task) => task.id === id)?.userId
    const owner = writer ? { userId: writer } : this.#owners.current()
    session.owners.set(id, owner)
    return owner
  }

  handleSenseRound(sensed: TerminalSenseRound): void {
    const { sessionId, roundId, at, tokens } = sensed
    const session = this.session(sessionId)
    const answer = answerOf(sensed.detail, sensed.source)
    const isTooShort = isFromScreen(sensed.source) && answer.length < MIN_ROUND_CHARS
    if (!session || answer === '' || isTooShort) return

    const typed = session.instructions.shift()
    // whoever set the agent to work may have left by now
    const task = this.#markedTask(sessionId, answer) ?? taskAtWork(session)
    const owner = (task ? this.#ownerOf(session, task.id) : typed?.owner) ?? this.#owners.current()
    if (!this.#deps.isRecorded(owner.userId)) return

    const { model, ...provider } = this.#deps.providerInfoOf(sessionId, session.provider)
    const round: HeldRound = {
      roundId,
      at,
      question: cleanQuestionText(sensed.question || typed?.text || '') || undefined,
      requirement: this.#taskLabel(sessionId),
      summary: '',
      detail: shownAnswer(answer),
      ...provider,
      model: splitModelDecl(sensed.model || model || '').base || undefined,
      tokens,
      source: read(reportSource, sensed.source)!,
    }
    session.owners.set(roundId, owner)
    this.#linkTask(sessionId, session, round, answer)
    const previous = session.rounds.at(-1)
    session.rounds = [...session.rounds, round].slice(-MAX_ROUNDS)
    this.changed.emit(sessionId, NEW_ROUND_DELAY_MS)

    this.#track(sessionId, session, summarize(round, this.#deps.summaries))
    const before = previous?.requirement || previous?.question
    const context = [round.requirement && `当前任务标签：${round.requirement}`, before && `上一轮在做：${before}`]
    this.#track(sessionId, session, distill(round, context, this.#deps.summaries))
  }

  /** The agent itself reports a round that its screen has already told of. */
  handleSenseUpsert(roundId: string, patch: RoundPatch): void {
    const sessionId = roundId.slice(0, roundId.lastIndexOf(':'))
    const session = this.#sessions.get(sessionId)
    const round = session?.rounds.find((held) => held.roundId === roundId)
    if (!session || !round || !this.#deps.isRecorded(this.ownerOf(session, roundId))) return
    const { question, detail, model, tokens, source = round.source } = patch
    const { summaries } = this.#deps
    if (detail !== undefined) {
      const answer = answerOf(detail, source)
      round.detail = shownAnswer(answer)
      this.#linkTask(sessionId, session, round, answer)
      this.#track(sessionId, session, summarize(round, summaries))
    }
    if (question !== undefined) {
      round.question = cleanQuestionText(question) || undefined
      const context = [round.requirement && `当前任务标签：${round.requirement}`]
      this.#track(sessionId, session, distill(round, context, summaries))
    }
    if (model !== undefined) round.model = splitModelDecl(model).base || undefined
    if (tokens) round.tokens = tokens
    round.source = read(reportSource, source)!
    round.requirement ||= this.#taskLabel(sessionId)
    this.changed.emit(sessionId, CHANGE_DELAY_MS)
  }

  handleInstruction(sessionId: string, text: string): void {
    const session = this.session(sessionId)
    session?.instructions.push({ text: cutInstruction(text), owner: this.#owners.current() })
    if (session && session.instructions.length > MAX_ROUNDS) session.instructions.shift()
  }

  queueChanged(sessionId: string): void {
    const session = this.session(sessionId)
    if (!session) return
    session.tasks = this.#queueOf(sessionId)
    for (const { id } of session.tasks.filter((task) => timeOfTask(task) > 0)) {
      const isNew = !session.owners.has(id)
      if (!this.#deps.isRecorded(this.ownerOf(session, id)) && isNew) this.#unrecorded.add(id)
    }
    this.changed.emit(sessionId, QUEUE_CHANGE_DELAY_MS)
  }

  /** All that its queue holds, or held when another terminal went on with it. */
  tasksOf(sessionId: string): readonly TaskItem[] {
    return this.#queueOf(sessionId).filter(({ id }) => !this.#unrecorded.has(id))
  }

  isRecorded(userId: string): boolean {
    return this.#deps.isRecorded(userId)
  }

  #queueOf(sessionId: string): readonly TaskItem[] {
    return this.#deps.queue.taskQueuePeek(sessionId)?.items ?? this.#sessions.get(sessionId)?.tasks ?? []
  }

  /** An answer that closes with a task's marker belongs to that task, however long it is. */
  #markedTask(sessionId: string, answer: string): TaskItem | undefined {
    const taskId = extractSentinelTaskId(answer)
    return taskId ? this.#queueOf(sessionId).find(({ id }) => id === taskId) : undefined
  }

  #taskLabel(sessionId: string): string | undefined {
    return this.#deps.terminals.terminal(sessionId).lastTaskSummary?.trim() || undefined
  }

  #linkTask(sessionId: string, session: RecordedSession, round: HeldRound, answer: string): void {
    const task = this.#markedTask(sessionId, answer)
    if (!task) return
    session.owners.set(round.roundId, this.#ownerOf(session, task.id))
    if (this.#unrecorded.has(task.id)) return
    round.taskId = task.id
    round.detail = shownAnswer(stripSentinelLine(answer))
    round.question = task.detail.trim() || task.title
    round.requirement = clipTitle(task.title) || round.requirement
  }

  #track(sessionId: string, session: RecordedSession, work: Promise<unknown>): void {
    const job = work.catch(ignore).then(() => {
      session.jobs.delete(job)
      this.changed.emit(sessionId, CHANGE_DELAY_MS)
    })
    session.jobs.add(job)
  }
}

function taskAtWork({ tasks }: RecordedSession): TaskItem | undefined {
  return tasks.find(({ status }) => status === 'executing' || status === 'needs_review')
}

async function summarize(round: HeldRound, { summarizeRound }: RoundSummaries): Promise<void> {
  const { detail } = round
  const summary = await summarizeRound(detail)
  // meanwhile the agent's own, better words may have come
  if (round.detail === detail) round.summary = summary
}

/** A few words such as "继续" say what was wanted only together with what was done before. */
async function distill(
  round: HeldRound,
  context: readonly (string | undefined)[],
  { distillRequirement }: RoundSummaries,
): Promise<void> {
  if (!round.question || !isShortQuestion(round.question)) return
  const { question } = round
  const requirement = await distillRequirement(question, context.filter(Boolean).join('\n'))
  // without a language model the question itself comes back, which says less than any label
  const isNew = requirement !== collapseSpace(question)
  if (requirement && (isNew || !round.requirement)) round.requirement = requirement
}

function isFromScreen(source: string): boolean {
  return source === 'l1-watermark'
}

function answerOf(detail: string, source: string): string {
  return isFromScreen(source) ? textBelowPrompt(detail).trim() : detail.trim()
}

/** The record is as good without it. */
function ignore(): void {}
