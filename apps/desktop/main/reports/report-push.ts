import { setImmediate as pendingEvents } from 'node:timers/promises'
import { dayKeyOf, messageOf } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { Sensing } from '../sensing/sensing.ts'
import type { TerminalEndSnapshot, Terminals } from '../terminals/terminals.ts'
import { SentEntries } from './report-fingerprints.ts'
import type { ReportRecorder } from './report-recorder.ts'
import { isWorthReporting, type OwnedRecord, type ReportRecords, terminalOf } from './report-records.ts'
import { plainSummary, summaryMaterial } from './report-text.ts'
import type { ReportUploads } from './report-uploads.ts'
import { type PushOutcome, SendSlots } from './send-slots.ts'
import type { UnsentReports } from './unsent-reports.ts'

const log = logOf('Report')

/** Tries again what has failed, and tells how long a task has been worked on. Of all others that arrived it sends nothing. */
const LIVE_PUSH_INTERVAL_MS = 5 * 60 * 1000
/** After midnight, so that nobody takes it for the day before. */
const NEW_DAY_MS = 100

interface ReportPushDeps {
  readonly recorder: ReportRecorder
  readonly records: ReportRecords
  readonly uploads: ReportUploads
  /** Of terminals that run: what the cloud doesn't have yet. */
  readonly running: UnsentReports
  /** Of terminals that have ended. */
  readonly pending: UnsentReports
  readonly terminals: Pick<Terminals, 'terminal' | 'shellStreamList' | 'shellStreamGetStats'>
  readonly sensing: Pick<Sensing, 'agent'>
  readonly summarize: (material: string, plain: string) => Promise<string>
}

/**
 * Brings the records to the cloud: while a terminal runs, what has changed; at its end, all of it. What the cloud hasn't
 * taken lies in a file before it is sent, so neither a crash nor a week without the cloud loses it.
 */
export class ReportPush {
  readonly #deps: ReportPushDeps
  readonly #slots = new SendSlots()
  readonly #sent = new Map<string, SentEntries>()
  readonly #timers = new Map<string, NodeJS.Timeout>()
  /** How many rounds the last whole record had, where the cloud takes no others. */
  readonly #wholeRounds = new Map<string, number>()
  #loop: NodeJS.Timeout | undefined
  #day = dayKeyOf(Date.now())
  #flushed: Promise<void> = Promise.resolve()

  constructor(deps: ReportPushDeps) {
    this.#deps = deps
  }

  start(): void {
    const { recorder, running, pending } = this.#deps
    // their terminals ended with the last run
    const left = running.list()
    pending.putMissing(left)
    pending.flush()
    running.remove(left)
    recorder.changed.add((sessionId, delayMs) => this.scheduleDeltaPush(sessionId, delayMs))
    this.#waitForNextPush()
  }

  /** Also at midnight, when each open terminal begins a new record. */
  #waitForNextPush(): void {
    const now = Date.now()
    const midnight = new Date(now).setHours(24, 0, 0, NEW_DAY_MS)
    this.#loop = setTimeout(
      () => {
        this.#waitForNextPush()
        void this.pushAll()
      },
      Math.min(LIVE_PUSH_INTERVAL_MS, midnight - now),
    ).unref()
  }

  /** The terminals end with the application, and nobody will be there to tell of it. */
  dispose(): void {
    const { records, running, pending, terminals } = this.#deps
    clearTimeout(this.#loop)
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
    const agents = terminals.shellStreamList().filter(({ kind }) => kind === 'cli')
    for (const { sessionId } of agents) {
      const stats = terminals.shellStreamGetStats(sessionId)
      const shares = stats ? records.sharesOf(stats) : []
      const today = shares.at(-1)?.record.sessionId
      // what the cloud has of the days before stays as it is
      const isOpen = (owned: OwnedRecord) => owned.record.sessionId === today || !this.#hasAll(owned)
      running.put(shares.filter((owned) => isWorthReporting(owned.record) && isOpen(owned)))
    }
    running.flush()
    pending.flush()
  }

  /** Soon, together with what else happens until then. */
  scheduleDeltaPush(sessionId: string, delayMs: number): void {
    clearTimeout(this.#timers.get(sessionId))
    const push = () => {
      this.#timers.delete(sessionId)
      void this.pushSessionDeltaNow(sessionId)
    }
    this.#timers.set(sessionId, setTimeout(push, delayMs).unref())
  }

  async pushSessionDeltaNow(sessionId: string): Promise<PushOutcome> {
    const { recorder, records, running } = this.#deps
    if (recorder.isEnded(sessionId)) return 'skip'
    return this.#slots.enqueueSessionPush(sessionId, 'delta', async () => {
      const shares = records.sharesOfRunning(sessionId)
      const userId = recorder.currentUserId()
      const days = shares.filter((owned) => owned.userId === userId)
      // what others have begun waits for them, also through a crash
      running.put(shares.filter((owned) => owned.userId !== userId && !this.#hasAll(owned)))
      const outcomes: PushOutcome[] = []
      for (const owned of days.filter(({ record }) => record.rounds.length + record.tasks.length > 0)) {
        // the statistics of today go on with a task that takes hours
        const isAtWork = owned.record.tasks.some(({ status }) => status === 'executing')
        outcomes.push(await this.#sendChanges(owned, { force: isAtWork && owned === days.at(-1) }))
      }
      return outcomes.find((outcome) => outcome === 'fail' || outcome === 'unsupported') ?? outcomes.at(-1) ?? 'skip'
    })
  }

  /** The whole record of today with a summary, for a report that is made now. Nothing when the cloud didn't take it. */
  async pushLiveSessionRecord(sessionId: string): Promise<string | undefined> {
    const { recorder, records, sensing } = this.#deps
    if (recorder.isEnded(sessionId)) return undefined
    let recordId: string | undefined
    const outcome = await this.#slots.enqueueSessionPush(sessionId, 'full', async () => {
      const before = records.ofRunning(sessionId).at(-1)
      const session = recorder.session(sessionId)
      const isShown = session && recorder.ownerOfScreen(session).userId === before?.userId
      const tail = isShown ? sensing.agent(sessionId).tail() : ''
      const summary = before && (await this.#summaryOf(before, tail))
      // with the rounds that came meanwhile
      const owned = records.ofRunning(sessionId).at(-1)
      if (!owned || summary === undefined || owned.userId !== before?.userId) return 'skip'
      recordId = owned.record.sessionId
      return this.#sendWhole({ ...owned, record: { ...owned.record, summary } })
    })
    return outcome === 'ok' ? recordId : undefined
  }

  async handleSessionEnd(snapshot: TerminalEndSnapshot): Promise<void> {
    const { recorder, records, running, pending, sensing } = this.#deps
    const { sessionId, lastTaskSummary } = snapshot
    const hasAgent = snapshot.kind === 'cli'
    // both are gone soon: the screen after this turn, the tasks when another terminal goes on with them
    const tail = hasAgent ? sensing.agent(sessionId).tail() : ''
    const tasks = records.tasksOf(snapshot)
    const begun = hasAgent ? records.sharesOf(snapshot, tasks).filter(({ record }) => isWorthReporting(record)) : []
    if (begun.length === 0) {
      // who records nothing himself throws away nothing of the user before him
      const userId = recorder.currentUserId()
      const left = running.list().filter(({ record }) => terminalOf(record.sessionId) === sessionId)
      pending.putMissing(left.filter((owned) => owned.userId !== userId))
      this.#forget(sessionId)
      return
    }
    running.put(begun)

    // the sensing may still hand out the round that it held back
    await pendingEvents()
    await recorder.settled(sessionId)
    const summaries = new Map<string, string>()
    const session = recorder.session(sessionId)
    const shownUserId = session && recorder.ownerOfScreen(session).userId
    for (const owned of records.sharesOf(snapshot, tasks)) {
      const own = owned.userId === shownUserId ? { tail, lastTaskSummary } : { tail: '' }
      summaries.set(owned.record.sessionId + owned.userId, await this.#summaryOf(owned, own.tail, own.lastTaskSummary))
    }
    const shares = records.sharesOf(snapshot, tasks).map(({ userId, record }) => {
      return { userId, record: { ...record, summary: summaries.get(record.sessionId + userId) ?? '' } }
    })
    recorder.endSession(sessionId)
    const [today] = shares.slice(-1)
    for (const owned of shares.filter(({ record }) => isWorthReporting(record) || record.rounds.length > 0)) {
      const isClosed = owned.record.sessionId !== today?.record.sessionId
      // what the cloud has of the days before stays as it is
      if (!isClosed || !this.#hasAll(owned)) await this.#deliver(owned)
    }
    this.#forget(sessionId)
  }

  /** What waits, oldest first. Asked for again meanwhile, it goes round once more: somebody else may have logged in. */
  flushPendingReportRecords(): Promise<void> {
    this.#flushed = this.#flushed.then(() => this.#flush()).catch(logFailure)
    return this.#flushed
  }

  async #flush(): Promise<void> {
    const { pending } = this.#deps
    for (const owned of pending.list()) {
      if (await this.#sendWaiting(owned)) pending.remove([owned])
    }
  }

  async #sendWaiting(owned: OwnedRecord): Promise<boolean> {
    const { uploads } = this.#deps
    if (!uploads.maySend(owned)) return false
    if (owned.record.summary) return uploads.pushRecord(owned)
    // its terminal ended with the application: the cloud may already know more than the file
    const complete = { ...owned, record: { ...owned.record, summary: await this.#summaryOf(owned, '') } }
    const outcome = await uploads.pushPartialRecord(complete)
    return outcome === 'unsupported' ? uploads.pushRecord(complete) : outcome === 'ok'
  }

  async #deliver(owned: OwnedRecord): Promise<void> {
    const { project, tasks, activeMs, sessionId } = owned.record
    const outcome = await this.#slots.enqueueSessionPush(sessionId, 'final', async () => {
      const changes = await this.#sendChanges(owned, { force: true })
      return changes === 'ok' ? 'ok' : this.#sendWhole(owned)
    })
    if (outcome === 'ok') {
      log.info(`编程记录已上报：${project} / ${tasks.length} 任务 / ${Math.round(activeMs / 60_000)}min`)
      return
    }
    const { pending } = this.#deps
    pending.put([owned])
    pending.flush()
    log.info(`记录已落本地待补推（${project}，${pending.list().length} 条待推）`)
  }

  async #sendChanges(owned: OwnedRecord, { force = false } = {}): Promise<PushOutcome> {
    const { uploads, running } = this.#deps
    const sent = this.#sentOf(owned)
    const changes = sent.changedOf(owned.record)
    if (!force && changes.rounds.length === 0 && changes.tasks.length === 0) return 'skip'
    running.put([owned])
    const arrived = sent.sending(changes)
    const outcome = await uploads.pushPartialRecord({ ...owned, record: { ...owned.record, ...changes } })
    if (outcome === 'ok') {
      arrived()
      running.remove([owned])
    }
    return outcome
  }

  async #sendWhole(owned: OwnedRecord): Promise<PushOutcome> {
    const { uploads, running } = this.#deps
    const arrived = this.#sentOf(owned).sending(owned.record)
    if (!(await uploads.pushRecord(owned))) return 'fail'
    arrived()
    running.remove([owned])
    return 'ok'
  }

  #hasAll(owned: OwnedRecord): boolean {
    const { rounds, tasks } = this.#sentOf(owned).changedOf(owned.record)
    return rounds.length + tasks.length === 0
  }

  #sentOf({ record }: OwnedRecord): SentEntries {
    const sent = this.#sent.get(record.sessionId) ?? new SentEntries()
    this.#sent.set(record.sessionId, sent)
    return sent
  }

  #summaryOf({ record }: OwnedRecord, outputTail: string, taskLabel?: string): Promise<string> {
    const { terminals, summarize } = this.#deps
    const label = taskLabel ?? terminals.terminal(terminalOf(record.sessionId)).lastTaskSummary
    const source = { ...record, taskLabel: label, outputTail }
    return summarize(summaryMaterial(source), plainSummary(source))
  }

  /** What the cloud doesn't have yet, one terminal after the other. */
  async pushAll(): Promise<void> {
    const { recorder, records, terminals } = this.#deps
    const agents = terminals.shellStreamList().filter(({ kind }) => kind === 'cli')
    // of all, also where nothing has happened: each look notes how far a terminal is, and so where its day begins
    const begun = agents.map(({ sessionId }) => records.ofRunning(sessionId))
    const today = dayKeyOf(Date.now())
    if (today !== this.#day) {
      this.#day = today
      const closed = begun.map((days) => days.findLast(({ record }) => dayKeyOf(record.endedAt) !== today))
      for (const owned of closed) {
        if (!owned || !isWorthReporting(owned.record)) continue
        await this.#deliver({ ...owned, record: { ...owned.record, summary: await this.#summaryOf(owned, '') } })
      }
    }
    for (const { sessionId } of agents) {
      const outcome = await this.pushSessionDeltaNow(sessionId)
      const rounds = recorder.session(sessionId)?.rounds.length
      if (!rounds || outcome !== 'unsupported') continue
      const isNew = rounds !== this.#wholeRounds.get(sessionId)
      if (isNew && (await this.pushLiveSessionRecord(sessionId)) !== undefined) this.#wholeRounds.set(sessionId, rounds)
    }
  }

  #forget(sessionId: string): void {
    const { recorder, running } = this.#deps
    recorder.endSession(sessionId)
    running.removeSession(sessionId)
    for (const id of this.#sent.keys()) if (terminalOf(id) === sessionId) this.#sent.delete(id)
    this.#wholeRounds.delete(sessionId)
    clearTimeout(this.#timers.get(sessionId))
    this.#timers.delete(sessionId)
  }
}

/** For whoever can't wait for it. */
export function logFailure(error: unknown): void {
  log.warn(`record failed: ${messageOf(error)}`)
}
