import { type ReportRecord, type ReportRound, type ReportTask, sameFolder } from '@kelvaron/shared'
import { type Clock, systemClock } from '../kit/clock.ts'
import type { TerminalEndSnapshot, TerminalSessionStats, Terminals } from '../terminals/terminals.ts'
import type { ProviderInfoOf } from './report-providers.ts'
import type { ReportRecorder } from './report-recorder.ts'
import { tasksBetween } from './report-tasks.ts'

/** A terminal that was opened and closed again saw no work. */
const MIN_ACTIVE_MS = 15_000

/** Of a terminal that hasn't ended, or of which nobody knows how it ended. */
const NO_EXIT_CODE = -1

/** Goes to this user's account and to no other. */
export interface OwnedRecord {
  readonly userId: string
  readonly record: ReportRecord
}

type Figures = TerminalSessionStats | TerminalEndSnapshot

export interface ReportRecordsDeps {
  readonly recorder: ReportRecorder
  readonly terminals: Pick<Terminals, 'shellStreamList' | 'shellStreamGetStats'>
  readonly providerInfoOf: ProviderInfoOf
  readonly clock?: Clock
}

/** What the cloud is told of a terminal, made of what is known at that moment. */
export class ReportRecords {
  readonly #deps: ReportRecordsDeps
  readonly #clock: Clock

  constructor(deps: ReportRecordsDeps) {
    this.#deps = deps
    this.#clock = deps.clock ?? systemClock
  }

  /** The part of whoever is logged in. Nothing for a terminal that has ended or has no agent. */
  ofRunning(sessionId: string): OwnedRecord | undefined {
    const { recorder, terminals } = this.#deps
    const stats = recorder.isEnded(sessionId) ? null : terminals.shellStreamGetStats(sessionId)
    if (stats?.kind !== 'cli') return undefined
    return this.sharesOf(stats).find(({ userId }) => userId === recorder.currentUserId())
  }

  /** What the terminal's queue worked on while it ran. */
  tasksOf(figures: Figures): readonly ReportTask[] {
    const items = this.#deps.recorder.tasksOf(figures.sessionId)
    return tasksBetween(items, figures.createdAt, 'endedAt' in figures ? figures.endedAt : figures.now)
  }

  /** Mostly one. Where somebody else has logged in while the terminal ran, everybody's rounds and tasks by themselves. */
  sharesOf(figures: Figures, tasks = this.tasksOf(figures)): readonly OwnedRecord[] {
    const { recorder } = this.#deps
    const session = recorder.session(figures.sessionId)
    if (!session) return []
    const { rounds } = session
    const ownerOf = (id: string) => recorder.ownerOf(session, id)
    const users = new Set([...tasks.map(({ id }) => ownerOf(id)), ...rounds.map(({ roundId }) => ownerOf(roundId))])
    if (users.size === 0) users.add(session.openedBy.userId)
    return [...users].map((userId) => ({
      userId,
      record: this.#record(
        figures,
        tasks.filter(({ id }) => ownerOf(id) === userId),
        rounds.filter(({ roundId }) => ownerOf(roundId) === userId),
      ),
    }))
  }

  #record(figures: Figures, tasks: readonly ReportTask[], rounds: readonly ReportRound[]): ReportRecord {
    const { sessionId, cwd, label, group, meta, createdAt, activeMs, outputBytes } = figures
    const end = 'exitCode' in figures ? figures : { endedAt: figures.now, exitCode: NO_EXIT_CODE }
    const providerId = 'exitCode' in figures ? figures.effectiveProviderId || figures.providerId : undefined
    return {
      sessionId,
      project: cwd.split(/[/\\]/).findLast((segment) => segment !== '') ?? cwd,
      cwd,
      cliCmd: meta?.cmd,
      label,
      group,
      ...this.#deps.providerInfoOf(sessionId, providerId, meta?.cmd),
      startedAt: createdAt,
      endedAt: end.endedAt,
      activeMs,
      outputBytes,
      exitCode: end.exitCode,
      summary: '',
      tasks,
      rounds,
    }
  }

  /** Rounds of today in all terminals that run in this folder, with this agent or, without one, with any. */
  roundsTodayFor(cwd: string, cliCmd: string): number {
    const midnight = new Date(this.#clock.now()).setHours(0, 0, 0, 0)
    const { recorder, terminals } = this.#deps
    return terminals
      .shellStreamList()
      .filter((terminal) => terminal.kind === 'cli' && sameFolder(terminal.cwd, cwd))
      .filter((terminal) => !cliCmd || terminal.meta?.cmd === cliCmd)
      .flatMap(({ sessionId }) => recorder.session(sessionId)?.rounds ?? [])
      .filter(({ at }) => at >= midnight).length
  }
}

export function isWorthReporting({ tasks, activeMs }: ReportRecord): boolean {
  return tasks.length > 0 || activeMs >= MIN_ACTIVE_MS
}
