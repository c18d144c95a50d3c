import type { CliIdleState } from '@kelvaron/shared'
import type { ScreenRound } from './round-reader.ts'

/** What an agent's screen no longer tells, noted when it happened. */
export class AgentPast {
  state: CliIdleState = 'unknown'
  /** Nobody has written anything in its box yet. */
  isNew = true
  /** The task that it has been given and is yet to end; empty without one. */
  armedTaskId = ''
  lastRound: ScreenRound | undefined
  /** When it last drew anything by itself. */
  drewAt = Number.NEGATIVE_INFINITY
  /** When it was last seen at work. */
  workedAt = 0
  /** When its user last pressed a key at a question or in a panel. */
  answeredAt = Number.NEGATIVE_INFINITY
  /** Whether he has refused a part of the task. `old`: of the one before, whose end still stands on the screen. */
  refusal: 'none' | 'old' | 'seen' = 'none'
  /** How many questions beside its work its user has yet to answer, or had when its turn ended. */
  unanswered = 0
  /** A shell took pastes here, so a program that doesn't is still loading. */
  hadPastes = false
  pastesEndedAt = Number.NEGATIVE_INFINITY
}
