import { join } from 'node:path'
import { TASK_DONE_PREFIX } from '@kelvaron/shared'
import { type Clock, systemClock } from '../kit/clock.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { Terminals } from '../terminals/terminals.ts'
import { readLastAssistantTurn } from './claude-transcript.ts'
import type { EventSpool } from './cli-event-spool.ts'
import { codexRolloutTokens, findCodexRollout, findCodexRolloutByFolder } from './codex-rollout.ts'
import type { RoundTokens, Sensing, SpoolEvent, TerminalSenseRound } from './sensing.ts'
import { codexQuestion, endsWithMarker, promptText } from './term-sense-text.ts'

const log = logOf('TermSense')

/** A screen round waits this long for the agent's own, better report of the same round. */
const SCREEN_ROUND_HOLD_MS = 3000
/** A report that comes later than that, but within this time, still improves the round that has gone out. */
const LATE_REPORT_MS = 10_000

/** A field that is absent leaves the round's value as it was. */
export type RoundPatch = Partial<Pick<TerminalSenseRound, 'question' | 'detail' | 'model' | 'tokens' | 'source'>>

type HookAgent = 'claude' | 'codex'

interface HookRound {
  readonly at: number
  readonly question?: string
  readonly detail: string
  readonly model?: string
  readonly tokens?: RoundTokens
  /** Claude Code tells whether a prompt came before this round; false: the agent went on by itself. */
  readonly newPrompt?: boolean
}

type SentRound = Pick<TerminalSenseRound, 'roundId' | 'at' | 'source' | 'question'>

interface TerminalRounds {
  /** The agent reports its rounds itself; screen rounds then wait for it. */
  reports: boolean
  lastNumber: number
  held?: { readonly round: TerminalSenseRound; readonly timer: NodeJS.Timeout }
  sent?: SentRound
  /** When the agent reported a round that its screen has yet to tell of. */
  reportedAt?: number
  /** The prompt that the next end of a turn answers; empty text for one of the task queue. */
  question?: { readonly text: string; readonly at: number }
  codexTokens?: { readonly rollout: string; readonly input: number; readonly output: number }
}

export interface TermSenseOptions {
  readonly sensing: Pick<
    Sensing,
    'onCliExecutionComplete' | 'getLastRoundDelta' | 'noteExternalBusy' | 'noteExternalIdle' | 'getArmedTaskId'
  >
  readonly spool: Pick<EventSpool, 'onCliHookEvent' | 'flushSpoolFor'>
  readonly terminals: Pick<Terminals, 'sessionEndSubscribers' | 'shellStreamGetKind'>
  readonly home: string
  readonly clock?: Clock
}

/**
 * Makes one stream of working rounds out of two sources: what the screen showed between busy and idle, and what the
 * agents report themselves. Both mostly tell of the same round, in either order; it goes out once.
 */
export class TermSense {
  readonly #options: TermSenseOptions
  readonly #clock: Clock
  readonly #codexSessions: string
  readonly #rounds = new Map<string, TerminalRounds>()
  readonly #roundListeners = new Listeners<[round: TerminalSenseRound]>('[TermSense] round')
  readonly #upsertListeners = new Listeners<[roundId: string, patch: RoundPatch]>('[TermSense] upsert')
  /** Its last events are still read when it has already left the table of terminals. */
  #endingSession = ''
  readonly #unsubscribe: readonly (() => void)[]

  /** Comes before the event spool starts, as do the listeners of rounds. */
  constructor(options: TermSenseOptions) {
    this.#options = options
    const { sensing, spool, terminals } = options
    this.#clock = options.clock ?? systemClock
    this.#codexSessions = join(options.home, '.codex', 'sessions')
    this.#unsubscribe = [
      sensing.onCliExecutionComplete((sessionId) => this.#onScreenRound(sessionId)),
      spool.onCliHookEvent((event) => this.#onHookEvent(event)),
      terminals.sessionEndSubscribers.add((sessionId) => this.#onSessionEnd(sessionId)),
    ]
    log.info('initialized (L1 watermark + L2 claude hooks + codex notify)')
  }

  dispose(): void {
    for (const unsubscribe of this.#unsubscribe) unsubscribe()
    for (const { held } of this.#rounds.values()) clearTimeout(held?.timer)
    this.#rounds.clear()
  }

  onTermSenseRound(listener: (round: TerminalSenseRound) => void): () => void {
    return this.#roundListeners.add(listener)
  }

  onTermSenseRoundUpsert(listener: (roundId: string, patch: RoundPatch) => void): () => void {
    return this.#upsertListeners.add(listener)
  }

  #of(sessionId: string): TerminalRounds {
    let rounds = this.#rounds.get(sessionId)
    if (!rounds) {
      rounds = { reports: false, lastNumber: 0 }
      this.#rounds.set(sessionId, rounds)
    }
    return rounds
  }

  #nextId(sessionId: string): string {
    const rounds = this.#of(sessionId)
    rounds.lastNumber++
    return `${sessionId}:${rounds.lastNumber}`
  }

  /** The spool also tells of terminals of earlier runs. */
  #isLive(sessionId: string): boolean {
    return sessionId === this.#endingSession || this.#options.terminals.shellStreamGetKind(sessionId) !== undefined
  }

  #onScreenRound(sessionId: string): void {
    const { reportedAt = Number.NEGATIVE_INFINITY } = this.#of(sessionId)
    delete this.#of(sessionId).reportedAt
    const delta = this.#options.sensing.getLastRoundDelta(sessionId)
    if (!delta || delta.text.trim() === '' || this.#clock.now() - reportedAt < LATE_REPORT_MS) return
    const round: TerminalSenseRound = {
      roundId: this.#nextId(sessionId),
      sessionId,
      at: delta.at,
      detail: delta.text,
      source: 'l1-watermark',
    }
    const rounds = this.#of(sessionId)
    if (!rounds.reports) {
      this.#send(round)
      return
    }
    clearTimeout(rounds.held?.timer)
    const timer = setTimeout(() => this.#releaseHeld(sessionId), SCREEN_ROUND_HOLD_MS).unref()
    rounds.held = { round, timer }
  }

  #takeHeld(sessionId: string): TerminalSenseRound | undefined {
    const rounds = this.#of(sessionId)
    const { held } = rounds
    clearTimeout(held?.timer)
    delete rounds.held
    return held?.round
  }

  #releaseHeld(sessionId: string): void {
    const round = this.#takeHeld(sessionId)
    if (round) this.#send(round)
  }

  #send(round: TerminalSenseRound): void {
    const { roundId, sessionId, at, source, question, detail, tokens } = round
    this.#of(sessionId).sent = { roundId, at, source, ...(question && { question }) }
    const used = tokens ? ` tokens(in=${tokens.input},out=${tokens.output})` : ''
    const asked = question ? ' q=yes' : ''
    log.info(`round ${roundId} source=${source} detail=${detail.length}chars${used}${asked}`)
    this.#roundListeners.emit(round)
  }

  #upgrade(sessionId: string, sent: SentRound, patch: RoundPatch): void {
    this.#of(sessionId).sent = sent
    log.info(`upsert ${sent.roundId} (L2 晚到替换/延续轮合并)`)
    this.#upsertListeners.emit(sent.roundId, patch)
  }

  #receiveHookRound(sessionId: string, agent: HookAgent, { at, newPrompt, ...report }: HookRound): void {
    // the agent's files are read with a delay; a terminal that has ended meanwhile is closed for the reports too
    if (!this.#isLive(sessionId)) return
    const rounds = this.#of(sessionId)
    const source = agent === 'claude' ? 'l2-claude' : 'l2-codex'
    const { question, ...answer } = report
    const asked = question === undefined ? {} : { question }
    const last = rounds.sent

    const isSameQuestion = agent === 'codex' && question !== undefined && question === last?.question
    const held = this.#takeHeld(sessionId)
    if (!held) rounds.reportedAt = this.#clock.now()
    if (last && (newPrompt === false || isSameQuestion)) {
      this.#upgrade(sessionId, { ...asked, ...last, at, source }, { ...answer, source })
      return
    }
    if (!held && last?.source === 'l1-watermark' && this.#clock.now() - last.at < LATE_REPORT_MS) {
      delete rounds.reportedAt
      this.#upgrade(sessionId, { roundId: last.roundId, at: last.at, source, ...asked }, { ...report, source })
      return
    }
    this.#send({ ...report, roundId: held?.roundId ?? this.#nextId(sessionId), sessionId, at: held?.at ?? at, source })
  }

  #onHookEvent(event: SpoolEvent): void {
    const sessionId = event._kelvaronSessionId
    if (!this.#isLive(sessionId)) return
    const at = event._at ?? this.#clock.now()
    if (event.hook_event_name === 'CodexNotify') {
      if (event.type === 'agent-turn-complete') void this.#onCodexTurn(sessionId, at, event)
    } else if (event.hook_event_name === 'UserPromptSubmit') this.#onClaudePrompt(sessionId, at, event)
    else if (event.hook_event_name === 'Stop') void this.#onClaudeStop(sessionId, at, event)
    else if (event.hook_event_name === 'SessionEnd') delete this.#of(sessionId).question
  }

  #onClaudePrompt(sessionId: string, at: number, event: SpoolEvent): void {
    const rounds = this.#of(sessionId)
    rounds.reports = true
    delete rounds.reportedAt
    const text = promptText(event.prompt)
    if (text !== '') rounds.question = { text: text.includes(TASK_DONE_PREFIX) ? '' : text, at }
    this.#options.sensing.noteExternalBusy(sessionId)
  }

  async #onClaudeStop(sessionId: string, at: number, event: SpoolEvent): Promise<void> {
    const rounds = this.#of(sessionId)
    rounds.reports = true
    const { question } = rounds
    delete rounds.question
    const turn = await readLastAssistantTurn(event.transcript_path ?? '', question?.at ?? 0, event.session_id ?? '')
    // the report itself holds the answer too, only without model and tokens
    const detail = turn?.text ?? event.last_assistant_message ?? ''
    // first the signal: the screen round that it brings about is then replaced at once
    this.#noteTurnEnd(sessionId, detail)
    if (detail.trim() !== '') {
      const tokens = turn?.turnTokens ?? turn?.tokens
      this.#receiveHookRound(sessionId, 'claude', {
        at,
        ...(question?.text && { question: question.text }),
        detail,
        ...(turn?.model && { model: turn.model }),
        ...(tokens && { tokens }),
        newPrompt: question !== undefined,
      })
    } else if (question?.text && rounds.held && !rounds.held.round.question) {
      rounds.held = { ...rounds.held, round: { ...rounds.held.round, question: question.text } }
    }
  }

  /** The end of a turn isn't the end of a task: that one ends with its marker. */
  #noteTurnEnd(sessionId: string, answer: string): void {
    const { sensing } = this.#options
    const taskId = sensing.getArmedTaskId(sessionId)
    if (taskId === '' || endsWithMarker(answer, taskId)) sensing.noteExternalIdle(sessionId)
  }

  async #onCodexTurn(sessionId: string, at: number, event: SpoolEvent): Promise<void> {
    const threadId = event['thread-id']
    const rollout = threadId
      ? await findCodexRollout(this.#codexSessions, threadId)
      : await findCodexRolloutByFolder(this.#codexSessions, event.cwd ?? '', at)
    // Codex asks its model for a title in a thread of its own and reports that as a turn too
    if (threadId && !rollout) return
    const rounds = this.#of(sessionId)
    rounds.reports = true
    const detail = event['last-assistant-message']?.trim() ?? ''
    this.#noteTurnEnd(sessionId, detail)
    if (detail === '') return
    const question = codexQuestion(event['input-messages'])
    const tokens = rollout && (await this.#codexTokens(rounds, rollout))
    this.#receiveHookRound(sessionId, 'codex', { at, ...(question && { question }), detail, ...(tokens && { tokens }) })
  }

  /** Codex counts from the beginning of its session; a round has used what was added. */
  async #codexTokens(rounds: TerminalRounds, rollout: string): Promise<RoundTokens | undefined> {
    const total = await codexRolloutTokens(rollout).catch(() => undefined)
    if (!total) return undefined
    const before = rounds.codexTokens?.rollout === rollout ? rounds.codexTokens : { input: 0, output: 0 }
    rounds.codexTokens = { rollout, input: total.input, output: total.output }
    const input = Math.max(0, total.input - before.input)
    const output = Math.max(0, total.output - before.output)
    return input > 0 || output > 0 ? { input, output } : undefined
  }

  #onSessionEnd(sessionId: string): void {
    this.#endingSession = sessionId
    try {
      // the last events may have been written a moment ago
      this.#options.spool.flushSpoolFor(sessionId)
      if (this.#rounds.has(sessionId)) this.#releaseHeld(sessionId)
    } finally {
      this.#endingSession = ''
      this.#rounds.delete(sessionId)
    }
  }
}
