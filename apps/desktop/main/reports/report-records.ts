import {
  commandWithoutKeys,
  dayKeyOf,
  nameInPath,
  type ReportRecord,
  type ReportTask,
  sameFolder,
  type TerminalSessionStats,
} from '@kelvaron/shared'
import type { TerminalEndSnapshot, Terminals } from '../terminals/terminals.ts'
import type { Entries } from './report-fingerprints.ts'
import type { Owner } from './report-owner.ts'
import type { Activity, RecordedSession, ReportRecorder } from './report-recorder.ts'
import { tasksBetween } from './report-tasks.ts'

/** A terminal that was opened and closed again saw no work. */
const MIN_ACTIVE_MS = 15_000

/** Of a terminal that hasn't ended, or of which nobody knows how it ended. */
const NO_EXIT_CODE = -1

/** Stands between a terminal's id and the day of its record, from the second day on. */
const DAY_MARK = '@'

/** The terminal of a record. */
export function terminalOf(recordId: string): string {
  return recordId.split(DAY_MARK)[0] ?? ''
}

function startOfDay(day: string): number {
  return new Date(`${day}T00:00`).getTime()
}

/** Goes to this user's account and to no other. */
export interface OwnedRecord {
  readonly userId: string
  readonly record: ReportRecord
}

type Figures = TerminalSessionStats | TerminalEndSnapshot

interface ReportRecordsDeps {
  readonly recorder: ReportRecorder
  readonly terminals: Pick<Terminals, 'shellStreamList' | 'shellStreamGetStats'>
}

/** What the cloud is told of a terminal, made of what is known at that moment. */
export class ReportRecords {
  readonly #deps: ReportRecordsDeps

  constructor(deps: ReportRecordsDeps) {
    this.#deps = deps
  }

  /** The part of whoever is logged in, a record for each day. */
  ofRunning(sessionId: string): readonly OwnedRecord[] {
    const userId = this.#deps.recorder.currentUserId()
    return this.sharesOfRunning(sessionId).filter((owned) => owned.userId === userId)
  }

  /** None for a terminal that has ended or has no agent. */
  sharesOfRunning(sessionId: string): readonly OwnedRecord[] {
    const { recorder, terminals } = this.#deps
    const stats = recorder.isEnded(sessionId) ? null : terminals.shellStreamGetStats(sessionId)
    return stats?.kind === 'cli' ? this.sharesOf(stats) : []
  }

  /** What the terminal's queue worked on while it ran. */
  tasksOf(figures: Figures): readonly ReportTask[] {
    const items = this.#deps.recorder.tasksOf(figures.sessionId)
    return tasksBetween(items, figures.createdAt, timeOf(figures))
  }

  /**
   * Mostly one. A terminal that is open for days has a record for each of them, the latest at the end: reports and
   * figures go by the day on which a record begins. Where somebody else has logged in while it ran, everybody's rounds
   * and tasks stand by themselves, but for those of whoever wants no record.
   */
  sharesOf(figures: Figures, tasks = this.tasksOf(figures)): readonly OwnedRecord[] {
    const { recorder } = this.#deps
    const session = recorder.session(figures.sessionId)
    if (!session) return []
    noteActivity(session, figures, recorder.ownerOfScreen(session))
    const today = dayKeyOf(session.activity.at)
    const { rounds } = session
    const ownerOf = (id: string) => recorder.ownerOf(session, id)
    const dayOf = (time: number) => [...session.days.keys()].findLast((day) => day <= dayKeyOf(time)) ?? today
    // what is worked on since yesterday belongs to both days
    const isOfDay = ({ status, finishedAt, startedAt = 0 }: ReportTask, day: string) =>
      status === 'executing' ? dayOf(startedAt) <= day : dayOf(finishedAt || startedAt) === day
    const users = new Set([...tasks.map(({ id }) => ownerOf(id)), ...rounds.map(({ roundId }) => ownerOf(roundId))])
    if (users.size === 0) users.add(session.openedBy.userId)
    return [...session.days.keys()].flatMap((day) =>
      [...users]
        .filter((userId) => recorder.isRecorded(userId))
        .flatMap((userId) => {
          const own = {
            tasks: tasks.filter((task) => ownerOf(task.id) === userId && isOfDay(task, day)),
            rounds: rounds.filter(({ roundId, at }) => ownerOf(roundId) === userId && dayOf(at) === day),
          }
          const isEmpty = own.tasks.length === 0 && own.rounds.length === 0
          // somebody else was there on that day
          if (isEmpty && users.size > 1) return []
          return [{ userId, record: this.#record(figures, session, day, own, userId) }]
        }),
    )
  }

  #record(figures: Figures, session: RecordedSession, day: string, own: Entries, userId: string): ReportRecord {
    const { sessionId, cwd, label, group, meta, createdAt } = figures
    const days = [...session.days]
    const place = days.findIndex(([other]) => other === day)
    const [, before = session.activity] = days[place] ?? []
    const [nextDay, after = session.activity] = days[place + 1] ?? []
    const others = session.parts.filter((part) => part.day === day && part.owner.userId !== userId)
    const ownPart = (what: 'activeMs' | 'outputBytes') =>
      Math.max(0, after[what] - before[what] - others.reduce((sum, part) => sum + part[what], 0))
    const exitCode = 'exitCode' in figures ? figures.exitCode : NO_EXIT_CODE
    return {
      sessionId: place === 0 ? sessionId : `${sessionId}${DAY_MARK}${day}`,
      project: nameInPath(cwd) || cwd,
      cwd,
      cliCmd: meta?.cmd && commandWithoutKeys(meta.cmd),
      label,
      group,
      ...session.provider,
      startedAt: place === 0 ? createdAt : beginOfWork(startOfDay(day), own),
      ...(nextDay
        ? { endedAt: startOfDay(nextDay) - 1, exitCode: NO_EXIT_CODE }
        : { endedAt: timeOf(figures), exitCode }),
      activeMs: ownPart('activeMs'),
      outputBytes: ownPart('outputBytes'),
      summary: '',
      ...own,
    }
  }

  /** Rounds of today in all terminals that run in this folder, with this agent or, without one, with any. */
  roundsTodayFor(cwd: string, cliCmd: string): number {
    const midnight = new Date().setHours(0, 0, 0, 0)
    const { recorder, terminals } = this.#deps
    return terminals
      .shellStreamList()
      .filter((terminal) => terminal.kind === 'cli' && sameFolder(terminal.cwd, cwd))
      .filter(({ meta }) => !cliCmd || commandWithoutKeys(meta?.cmd ?? '') === commandWithoutKeys(cliCmd))
      .flatMap(({ sessionId }) => recorder.session(sessionId)?.rounds ?? [])
      .filter(({ at }) => at >= midnight).length
  }
}

/** When these figures were true. */
function timeOf(figures: Figures): number {
  return 'endedAt' in figures ? figures.endedAt : figures.now
}

/** How far the terminal is now, and by that where its day has begun. What is new since the last look is `owner`’s. */
function noteActivity(session: RecordedSession, figures: Figures, owner: Owner): void {
  const { activeMs, outputBytes } = figures
  const activity = { at: timeOf(figures), activeMs, outputBytes }
  const today = dayKeyOf(activity.at)
  const before = session.days.get(today) ?? nearest(startOfDay(today), session.activity, activity)
  // a pause counts as work until it has become too long for that
  session.days.set(today, { ...before, activeMs: Math.min(before.activeMs, activeMs) })
  const known = session.parts.find((part) => part.day === today && part.owner.userId === owner.userId)
  const part = known ?? { day: today, owner, activeMs: 0, outputBytes: 0 }
  if (!known) session.parts.push(part)
  part.activeMs += activeMs - session.activity.activeMs
  part.outputBytes += outputBytes - session.activity.outputBytes
  session.activity = activity
}

/** Statistics show the work of a day at the hour at which it began, and hardly anybody begins at midnight. */
function beginOfWork(midnight: number, { rounds, tasks }: Entries): number {
  // a task may have waited for its user since yesterday
  const times = [
    ...rounds.map(({ at }) => at),
    ...tasks.flatMap(({ startedAt = 0, finishedAt = 0 }) => [startedAt, finishedAt]),
  ].filter((time) => time >= midnight)
  return times.length > 0 ? Math.min(...times) : midnight
}

/** The computer may have slept at midnight. */
function nearest(time: number, before: Activity, after: Activity): Activity {
  return after.at - time < time - before.at ? after : before
}

export function isWorthReporting({ tasks, activeMs }: ReportRecord): boolean {
  return tasks.length > 0 || activeMs >= MIN_ACTIVE_MS
}
