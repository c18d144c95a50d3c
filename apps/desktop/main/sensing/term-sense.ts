import { type CliKind, cliKeyFromCommand, TASK_DONE_PREFIX } from '@kelvaron/shared'
import { AGENT_OF, speakerOf } from '../agents/agents.ts'
import type { Places } from '../agents/places.ts'
import type { EndedTurn, RoundTokens, SpoolEvent, Turns } from '../agents/turns.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { Terminals } from '../terminals/terminals.ts'
import type { EventSpool } from './cli-event-spool.ts'
import type { Sensing, TerminalSenseRound } from './sensing.ts'

const log = logOf('TermSense')

/** A screen round waits this long for the agent's own, better report of the same round. */
const SCREEN_ROUND_HOLD_MS = 3000
/** A report that comes later than that, but within this time, still improves the round that has gone out. */
const LATE_REPORT_MS = 10_000
/** At the end of an answer. */
const MARKER_LINES = 2

/** A field that is absent leaves the round's value as it was. */
export type RoundPatch = Partial<Pick<TerminalSenseRound, 'question' | 'detail' | 'model' | 'tokens' | 'source'>>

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
  /** The agent has reported a round that its screen has yet to tell of. */
  isReported?: boolean
  /** The prompt that the next end of a turn answers; empty text for one of the task queue. */
  question?: { readonly text: string; readonly at: number }
  counted?: { readonly since: string; readonly tokens: RoundTokens }
}

interface TermSenseOptions {
  readonly sensing: Pick<Sensing, 'agent' | 'onCliExecutionComplete' | 'noteExternalBusy' | 'noteExternalIdle'>
  readonly spool: Pick<EventSpool, 'onCliHookEvent' | 'flushSpoolFor'>
  readonly terminals: Pick<Terminals, 'sessionEndSubscribers' | 'terminal' | 'shellStreamNoteConversation'>
  readonly places: Places
}

/**
 * Makes one stream of working rounds out of two sources: what the screen showed between busy and idle, and what the
 * agents report themselves. Both mostly tell of the same round, in either order; it goes out once.
 */
export class TermSense {
  readonly #options: TermSenseOptions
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
    this.#unsubscribe = [
      sensing.onCliExecutionComplete((sessionId) => this.#onScreenRound(sessionId)),
      spool.onCliHookEvent((event) => this.#onHookEvent(event)),
      terminals.sessionEndSubscribers.add((sessionId) => this.#onSessionEnd(sessionId)),
    ]
    log.info('initialized (L1 watermark + L2 hooks)')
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
    return sessionId === this.#endingSession || this.#options.terminals.terminal(sessionId).kind !== undefined
  }

  #onScreenRound(sessionId: string): void {
    const { isReported } = this.#of(sessionId)
    delete this.#of(sessionId).isReported
    const delta = this.#options.sensing.agent(sessionId).lastRound
    if (!delta || delta.text.trim() === '' || isReported) return
    const round: TerminalSenseRound = {
      roundId: this.#nextId(sessionId),
      sessionId,
      at: delta.at,
      detail: delta.text,
      source: 'l1-watermark',
    }
    const rounds = this.#of(sessionId)
    if (!rounds.reports) {
      const before = rounds.sent?.at
      this.#send(round)
      void this.#addUsage(round, before)
      return
    }
    clearTimeout(rounds.held?.timer)
    const timer = setTimeout(() => this.#releaseHeld(sessionId), SCREEN_ROUND_HOLD_MS).unref()
    rounds.held = { round, timer }
  }

  /** Agents that report nothing may still write down what they use. */
  async #addUsage({ roundId, sessionId }: TerminalSenseRound, before: number | undefined): Promise<void> {
    const { terminals, sensing, places } = this.#options
    const { meta, cwd, createdAt } = terminals.terminal(sessionId)
    const cli = cliKeyFromCommand(meta?.cmd ?? '')
    if (!cli) return
    const shown = sensing.agent(sessionId).lastMessage.text
    const used = await AGENT_OF[cli].usedSince?.(before ?? createdAt, shown, cwd, places).catch(() => undefined)
    if (!used) return
    const { conversation, ...usage } = used
    if (conversation) this.#noteConversation(sessionId, conversation)
    this.#upsertListeners.emit(roundId, usage)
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

  #receiveHookRound(sessionId: string, agent: CliKind, { at, newPrompt, ...report }: HookRound): void {
    // the agent's files are read with a delay; a terminal that has ended meanwhile is closed for the reports too
    if (!this.#isLive(sessionId)) return
    const rounds = this.#of(sessionId)
    const source = `l2-${agent}`
    const { question, ...answer } = report
    const asked = question === undefined ? {} : { question }
    const last = rounds.sent

    const isSameQuestion = newPrompt === undefined && question !== undefined && question === last?.question
    const held = this.#takeHeld(sessionId)
    if (!held) rounds.isReported = true
    if (last && (newPrompt === false || isSameQuestion)) {
      this.#upgrade(sessionId, { ...asked, ...last, at, source }, { ...answer, source })
      return
    }
    if (!held && last?.source === 'l1-watermark' && Date.now() - last.at < LATE_REPORT_MS) {
      delete rounds.isReported
      this.#upgrade(sessionId, { roundId: last.roundId, at: last.at, source, ...asked }, { ...report, source })
      return
    }
    this.#send({ ...report, roundId: held?.roundId ?? this.#nextId(sessionId), sessionId, at: held?.at ?? at, source })
  }

  #onHookEvent(event: SpoolEvent): void {
    const sessionId = event._kelvaronSessionId
    if (!this.#isLive(sessionId)) return
    const at = event._at ?? Date.now()
    const cli = speakerOf(event)
    const turns = cli && AGENT_OF[cli].turns
    if (event.session_id) this.#noteConversation(sessionId, turns?.hasLeft?.(event) ? undefined : event.session_id)
    const asked = turns?.asked?.(event)
    if (asked !== undefined) this.#onPrompt(sessionId, at, asked, turns?.tellsState)
    else if (turns?.last(event)) void this.#onTurnEnd(sessionId, at, event, cli!, turns)
    else if (turns?.hasLeft?.(event)) delete this.#of(sessionId).question
  }

  #noteConversation(sessionId: string, conversation: string | undefined): void {
    this.#options.terminals.shellStreamNoteConversation(sessionId, conversation)
  }

  #onPrompt(sessionId: string, at: number, text: string, tellsState = false): void {
    const rounds = this.#of(sessionId)
    rounds.reports = true
    delete rounds.isReported
    if (text !== '') rounds.question = { text: text.includes(TASK_DONE_PREFIX) ? '' : text, at }
    if (tellsState) this.#options.sensing.noteExternalBusy(sessionId)
  }

  async #onTurnEnd(sessionId: string, at: number, event: SpoolEvent, cli: CliKind, turns: Turns): Promise<void> {
    const rounds = this.#of(sessionId)
    const asked = rounds.question
    delete rounds.question
    if (turns.asked) rounds.reports = true
    const turn = await turns.read(event, { places: this.#options.places, askedAt: asked?.at ?? 0, at })
    if (!turn) return
    // Codex reports ended turns only, also those of threads of its own
    if (event['thread-id']) this.#noteConversation(sessionId, event['thread-id'])
    rounds.reports = true
    const { detail, model } = turn
    // first the signal: the screen round that it brings about is then replaced at once
    if (turns.tellsState) this.#noteTurnEnd(sessionId, detail)
    const question = turn.question ?? asked?.text
    if (detail.trim() !== '') {
      const tokens = usedSince(rounds, turn)
      this.#receiveHookRound(sessionId, cli, {
        at,
        ...(question && { question }),
        detail,
        ...(model && { model }),
        ...(tokens && { tokens }),
        ...(turns.asked && { newPrompt: asked !== undefined }),
      })
    } else if (question && rounds.held && !rounds.held.round.question) {
      rounds.held = { ...rounds.held, round: { ...rounds.held.round, question } }
    }
  }

  /** The end of a turn isn't the end of a task: that one ends with its marker. */
  #noteTurnEnd(sessionId: string, answer: string): void {
    const { sensing } = this.#options
    const taskId = sensing.agent(sessionId).armedTaskId
    if (taskId === '' || endsWithMarker(answer, taskId)) sensing.noteExternalIdle(sessionId)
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

/** An answer may talk about the marker; only at its end does it mean that the task is done. */
export function endsWithMarker(answer: string, taskId: string): boolean {
  return answer
    .split('\n')
    .filter((line) => line.trim() !== '')
    .slice(-MARKER_LINES)
    .some((line) => line.includes(TASK_DONE_PREFIX + taskId))
}

/** Where an agent counts from the beginning of its conversation, a round has used what was added. */
function usedSince(rounds: TerminalRounds, turn: EndedTurn): RoundTokens | undefined {
  const { tokens, countsSince, countedBefore } = turn
  if (!tokens || !countsSince) return tokens
  // a conversation that was taken up again has used much of it in another terminal
  const before = rounds.counted?.since === countsSince ? rounds.counted.tokens : countedBefore
  rounds.counted = { since: countsSince, tokens }
  if (!before) return undefined
  const grown = (now = 0, then = 0) => Math.max(0, now - then)
  const input = grown(tokens.input, before.input)
  const output = grown(tokens.output, before.output)
  const cacheRead = grown(tokens.cacheRead, before.cacheRead)
  return input + output + cacheRead > 0 ? { input, output, ...(cacheRead > 0 && { cacheRead }) } : undefined
}
