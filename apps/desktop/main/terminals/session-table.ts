import {
  commandWithoutKeys,
  cutText,
  DEFAULT_IDLE_TIMEOUT_MS,
  makeId,
  nameInPath,
  type PublicTerminalMeta,
  type TerminalCreated,
  type TerminalKind,
  type TerminalMeta,
  type TerminalProfile,
  type TerminalSessionInfo,
  type TerminalSessionStats,
} from '@kelvaron/shared'
import type { IPty } from '@lydell/node-pty'
import { steadyNow } from '../kit/clock.ts'
import { Listeners } from '../kit/listeners.ts'
import type { ResumeFallback } from './cli-first-run.ts'
import type { HeldShells } from './held-shells.ts'
import type { PacedWriter } from './paced-writer.ts'
import type { ProvidedCommand } from './session-provider.ts'
import type { SshLogin } from './ssh-login.ts'
import type { ScreenWatch, Terminal, TerminalEndSnapshot, TerminalOwner } from './terminals.ts'
import type { TypedLine } from './typed-line.ts'
import type { WindowFeed } from './window-feed.ts'

/** Whoever does nothing for this long was away, which is no working time. */
const ACTIVE_GAP_MS = 10 * 60 * 1000

/** A terminal that printed more recently than this is busy. */
const BUSY_WINDOW_MS = 2000

const GROUP_LENGTH = 60

/** One live terminal, with its program and its window. */
export interface Session extends Terminal {
  readonly id: string
  readonly pty: IPty
  readonly writer: PacedWriter
  readonly heldShells: HeldShells
  readonly ssh?: SshLogin
  readonly owner: TerminalOwner
  readonly window: WindowFeed
  readonly kind: TerminalKind
  readonly hidden: boolean
  /** What its agent was started with when the terminal opened. */
  readonly started: Pick<ProvidedCommand, 'providerId' | 'effectiveProviderId'>
  providerId: string | null
  /** Its agent has no provider of its own: it goes along with whatever is switched on. */
  goesAlong: boolean
  /** Its agent's command line has shown with which settings it runs. */
  namesSettings?: boolean | undefined
  idleTimeoutMs: number
  group?: string
  presetId?: string
  cols: number
  rows: number
  lastActivity: number
  lastOutputAt?: number
  /** When it was last made to draw again, as it had stopped at work. */
  wokenAt?: number
  typedLine: TypedLine
  /** While its agent begins to go on with a conversation. */
  resumeFallback?: ResumeFallback
  activeMs: number
  /** In UTF-16 code units. */
  outputBytes: number
  exitReason?: 'timeout'
  /** Closed on purpose: whatever it still prints is of no interest to those who read its screen. */
  isKilled: boolean
}

export function makeSessionId(now: number): string {
  return makeId('tsh', 4, now)
}

/** The live terminals in the order of their tabs. */
export class SessionTable {
  readonly orderListeners = new Listeners<[]>('[Shell] order')
  readonly #sessions = new Map<string, Session>()

  add(session: Session): void {
    this.#sessions.set(session.id, session)
  }

  remove(sessionId: string): void {
    this.#sessions.delete(sessionId)
  }

  get(sessionId: string): Session | undefined {
    return this.#sessions.get(sessionId)
  }

  live(): Session[] {
    return [...this.#sessions.values()]
  }

  hasAgents(): boolean {
    return this.live().some((session) => session.kind === 'cli')
  }

  /** Counts the time since the last activity as working time, unless it was a long absence. */
  noteActivity(session: Session): void {
    const now = steadyNow()
    session.activeMs += activeStretch(session.lastActivity, now)
    session.lastActivity = now
  }

  stats(session: Session): Omit<TerminalSessionStats, 'now'> {
    return {
      ...profileOf(session),
      activeMs: session.activeMs + activeStretch(session.lastActivity, steadyNow()),
      outputBytes: session.outputBytes,
    }
  }

  /** The listed terminals first, then the others as they were; none is ever lost. */
  reorder(orderedIds: readonly string[]): boolean {
    if (orderedIds.length === 0 || this.#sessions.size === 0) return false
    const oldOrder = [...this.#sessions.keys()]
    const listed = orderedIds.filter((id) => this.#sessions.has(id))
    const newOrder = [...new Set([...listed, ...oldOrder])]
    if (newOrder.every((id, index) => id === oldOrder[index])) return true
    const sessions = newOrder.map((id) => this.#sessions.get(id)!)
    this.#sessions.clear()
    for (const session of sessions) this.add(session)
    this.orderListeners.emit()
    return true
  }
}

function activeStretch(since: number, now: number): number {
  const gap = now - since
  return gap >= 0 && gap < ACTIVE_GAP_MS ? gap : 0
}

export function profileOf(session: Session): TerminalProfile {
  return {
    sessionId: session.id,
    kind: session.kind,
    cwd: session.cwd,
    label: session.label,
    ...optional('meta', session.meta),
    ...optional('group', session.group),
    ...optional('lastTaskSummary', session.lastTaskSummary),
    createdAt: session.createdAt,
  }
}

export function createdNotice(session: Session): TerminalCreated {
  return {
    sessionId: session.id,
    cwd: session.cwd,
    label: session.label,
    cols: session.cols,
    rows: session.rows,
    kind: session.kind,
    ...optional('meta', session.meta),
    permMode: session.permMode,
    idleTimeoutMs: session.idleTimeoutMs,
    doneNotify: session.doneNotify,
    ...optional('group', session.group),
    ...optional('presetId', session.presetId),
    ...optional('projectId', session.projectId),
    providerId: session.providerId,
    effectiveProviderId: session.effectiveProviderId,
  }
}

export function describeSession(
  session: Session,
  now: number,
  screens: Pick<ScreenWatch, 'agent'>,
): TerminalSessionInfo {
  return {
    ...createdNotice(session),
    hidden: session.hidden,
    ...optional('lastTaskSummary', session.lastTaskSummary),
    createdAt: session.createdAt,
    cliState: session.kind === 'cli' ? screens.agent(session.id).state : 'unknown',
    busy: session.lastOutputAt !== undefined && now - session.lastOutputAt < BUSY_WINDOW_MS,
  }
}

export function endSnapshot(session: Session, endedAt: number, exitCode: number): TerminalEndSnapshot {
  return {
    ...profileOf(session),
    endedAt,
    activeMs: session.activeMs,
    outputBytes: session.outputBytes,
    ...optional('projectId', session.projectId),
    providerId: session.providerId,
    effectiveProviderId: session.effectiveProviderId,
    exitCode,
  }
}

/** What may leave the main process. */
export function publicMeta(meta: TerminalMeta | undefined): PublicTerminalMeta | undefined {
  if (!meta) return undefined
  return {
    ...optional('host', meta.host),
    ...optional('user', meta.user),
    ...optional('port', meta.port),
    ...optional('cmd', meta.cmd),
  }
}

/** A field that is left out when it has no value. */
export function optional<Name extends string, Value>(
  name: Name,
  value: Value | undefined,
): { readonly [key in Name]?: Value } {
  return value === undefined ? {} : ({ [name]: value } as { [key in Name]: Value })
}

export function defaultLabel(request: { label?: string; meta?: TerminalMeta }, cwd: string): string {
  // often the start command, and told to phone and cloud
  const label = commandWithoutKeys(request.label?.trim() ?? '')
  if (label) return label
  const { host, user, cmd } = request.meta ?? {}
  if (host) return user ? `${user}@${host}` : host
  return commandWithoutKeys(cmd ?? '') || nameInPath(cwd) || cwd
}

export function normalIdleTimeout(timeoutMs = DEFAULT_IDLE_TIMEOUT_MS): number {
  return timeoutMs >= 0 ? Math.floor(timeoutMs) : DEFAULT_IDLE_TIMEOUT_MS
}

/** A blank name changes nothing, so a terminal never loses its group. */
export function normalGroup(group = ''): string | undefined {
  return cutText(group.trim(), GROUP_LENGTH) || undefined
}
