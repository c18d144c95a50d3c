import { agentIn, dayKeyOf, type KnownAgent, type ReportFigures, type RoundFigures } from '@kelvaron/shared'
import { unitKey } from './stats-shared.ts'

/** Stand for what a session didn't say. */
const UNKNOWN = '__unknown__'
const DEFAULT_MODEL = '__default_model__'

/** A report as the statistics add it up. */
export interface Session {
  readonly unit: string
  readonly cwd: string
  readonly cliCmd: string
  readonly project: string
  readonly label: string
  readonly groupName: string
  readonly provider: string
  readonly model: string
  /** 0 when it isn't known. */
  readonly startedAt: number
  /** When it was last heard of. */
  readonly latestAt: number
  /** The day that it counts for: the one on which it began. Empty when no time is known. */
  readonly day: string
  readonly activeMs: number
  readonly outputBytes: number
  /** With what came from the agent's cache or went there. */
  readonly inputTokens: number
  readonly outputTokens: number
  readonly roundCount: number
}

/** One round in the table of requests. */
export interface LogRow {
  readonly session: Session
  readonly at: number
  /** As they are shown. */
  readonly provider: string
  readonly model: string
  readonly input: number
  readonly output: number
  readonly cacheRead: number
  readonly cacheCreate: number
  /** How often the model was called meanwhile. */
  readonly requests: number | undefined
}

export interface Usage {
  readonly sessions: readonly Session[]
  /** Newest first. */
  readonly log: readonly LogRow[]
}

export const NO_USAGE: Usage = { sessions: [], log: [] }

export function usageOf(records: readonly ReportFigures[]): Usage {
  const sessions: Session[] = []
  const log: LogRow[] = []
  for (const record of records) {
    const session = sessionOf(record)
    sessions.push(session)
    for (const round of record.rounds) log.push(logRow(session, round))
  }
  // A stable sort: what happened at the same time keeps its order.
  return { sessions, log: log.sort((a, b) => b.at - a.at) }
}

function sessionOf(record: ReportFigures): Session {
  const { cwd, cliCmd = '', startedAt, endedAt, rounds } = record
  let inputTokens = 0
  let outputTokens = 0
  let latestAt = Math.max(startedAt, endedAt)
  for (const { at, tokens } of rounds) {
    latestAt = Math.max(latestAt, at)
    if (!tokens) continue
    inputTokens += tokens.input + (tokens.cacheRead ?? 0) + (tokens.cacheCreate ?? 0)
    outputTokens += tokens.output
  }
  const time = startedAt || endedAt
  return {
    cwd,
    cliCmd,
    startedAt,
    latestAt,
    inputTokens,
    outputTokens,
    unit: unitKey(record),
    project: record.project,
    label: record.label.trim(),
    groupName: record.groupName?.trim() ?? '',
    provider: (record.providerName || record.providerId || '').trim() || UNKNOWN,
    model: record.model?.trim() || (record.providerId ? DEFAULT_MODEL : UNKNOWN),
    day: time ? dayKeyOf(time) : '',
    activeMs: record.activeMs,
    outputBytes: record.outputBytes,
    roundCount: rounds.length,
  }
}

function logRow(session: Session, round: RoundFigures): LogRow {
  const { at, tokens, providerName, providerId, model } = round
  return {
    session,
    at: at || session.startedAt,
    provider: providerText((providerName || providerId || '').trim() || session.provider),
    model: modelText(model?.trim() || session.model),
    input: tokens?.input ?? 0,
    output: tokens?.output ?? 0,
    cacheRead: tokens?.cacheRead ?? 0,
    cacheCreate: tokens?.cacheCreate ?? 0,
    requests: tokens?.requests || undefined,
  }
}

export function providerText(provider: string): string {
  return provider === UNKNOWN ? '未知供应商' : provider
}

export function modelText(model: string): string {
  if (model === DEFAULT_MODEL) return '默认模型'
  return model === UNKNOWN ? '未知模型' : model
}

/** The agent's name, and its terminal's where that has one. */
export function applicationText({ cliCmd, label }: Session): string {
  const agent = nameOf(agentIn(cliCmd)) ?? (cliCmd.trim() || 'CLI')
  return label ? `${agent} · ${label}` : agent
}

function nameOf(agent: KnownAgent | undefined): string | undefined {
  return agent && (agent.shortLabel ?? agent.label)
}
