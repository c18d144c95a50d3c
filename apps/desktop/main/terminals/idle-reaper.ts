import { DAY_MS, HOUR_MS } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { Listeners } from '../kit/listeners.ts'
import { optional, profileOf, type Session, type SessionTable } from './session-table.ts'
import type { EndedTerminal } from './terminals.ts'

const SWEEP_INTERVAL_MS = 5 * 60 * 1000

const ENDED_TERMS_TTL_MS = DAY_MS
const ENDED_TERMS_CAP = 20
/** A pane stays until its user closes it, and a plan may come back to it only after a week. */
const ENDED_TERMS_MEMORY = 500

/** Terminals that nobody has used for longer than their time-out are closed. */
export class IdleReaper {
  readonly #sessions: SessionTable
  readonly #close: (session: Session) => void
  readonly #timer: NodeJS.Timeout

  constructor(sessions: SessionTable, close: (session: Session) => void) {
    this.#sessions = sessions
    this.#close = close
    this.#timer = setInterval(() => this.sweep(), SWEEP_INTERVAL_MS)
    this.#timer.unref()
  }

  sweep(): void {
    for (const session of this.#sessions.live()) {
      if (isIdleTooLong(session, steadyNow())) this.#close(session)
    }
  }

  dispose(): void {
    clearInterval(this.#timer)
  }
}

/** 0 means: never. */
export function isIdleTooLong(session: Pick<Session, 'idleTimeoutMs' | 'lastActivity'>, now: number): boolean {
  return session.idleTimeoutMs > 0 && now - session.lastActivity > session.idleTimeoutMs
}

export function idleNotice(idleTimeoutMs: number): string {
  const label = idleTimeoutMs >= DAY_MS ? `${Math.round(idleTimeoutMs / DAY_MS)} 天` : `${idleTimeoutMs / HOUR_MS} 小时`
  return `\r\n\x1b[33m[终端已闲置 ${label}，自动关闭]\x1b[0m\r\n`
}

/** Terminals that were closed for idleness and not dismissed yet. */
export class EndedTerminals {
  readonly listeners = new Listeners<[]>('[Shell] ended terminals')
  readonly #entries = new Map<string, EndedTerminal>()

  add(session: Session): void {
    this.#entries.set(session.id, {
      ...profileOf(session),
      ...optional('projectId', session.projectId),
      hidden: session.hidden,
      endedAt: Date.now(),
      reason: 'timeout',
      lastUserStdinAt: session.lastUserStdinAt,
    })
    for (const id of [...this.#entries.keys()].slice(0, -ENDED_TERMS_MEMORY)) this.#entries.delete(id)
    this.listeners.emit()
  }

  /** The newest of a day. */
  list(): EndedTerminal[] {
    const oldest = Date.now() - ENDED_TERMS_TTL_MS
    const ofDay = [...this.#entries.values()].filter(({ endedAt }) => endedAt >= oldest)
    return ofDay.sort((a, b) => b.endedAt - a.endedAt).slice(0, ENDED_TERMS_CAP)
  }

  get(sessionId: string): EndedTerminal | undefined {
    return this.#entries.get(sessionId)
  }

  remove(sessionId: string): boolean {
    return this.#entries.delete(sessionId)
  }
}
