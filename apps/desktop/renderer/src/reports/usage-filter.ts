import { compareNames } from '@kelvaron/shared'
import { modelText, providerText, type Session, type Usage } from './sessions.ts'
import type { Bounds } from './time-range.ts'

/** The choice that lets everything through. */
export const ALL = '__all__'

export interface FilterOption {
  readonly value: string
  readonly text: string
  readonly count: number
}

/** What was chosen. It stays chosen in a time without such sessions, and then lets everything through. */
export interface UsageFilter {
  readonly provider: string
  readonly model: string
}

export interface FilteredUsage extends Usage, UsageFilter {
  readonly isFiltered: boolean
  readonly providers: readonly FilterOption[]
  readonly models: readonly FilterOption[]
}

export function filterUsage(usage: Usage, bounds: Bounds | undefined, chosen: UsageFilter): FilteredUsage {
  const inRange = bounds
    ? usage.sessions.filter(({ startedAt }) => startedAt >= bounds.from && startedAt < bounds.to)
    : usage.sessions
  const providers = optionsOf(inRange, ({ provider }) => provider, providerText, '全部供应商')
  const provider = effective(chosen.provider, providers)
  const ofProvider = provider === ALL ? inRange : inRange.filter((session) => session.provider === provider)
  const models = optionsOf(ofProvider, ({ model }) => model, modelText, '全部模型')
  const model = effective(chosen.model, models)
  const sessions = model === ALL ? ofProvider : ofProvider.filter((session) => session.model === model)
  const isFiltered = provider !== ALL || model !== ALL
  const kept = new Set(sessions)
  const log = kept.size === usage.sessions.length ? usage.log : usage.log.filter(({ session }) => kept.has(session))
  return { sessions, log, providers, provider, models, model, isFiltered }
}

function effective(chosen: string, options: readonly FilterOption[]): string {
  return options.some(({ value }) => value === chosen) ? chosen : ALL
}

function optionsOf(
  sessions: readonly Session[],
  keyOf: (session: Session) => string,
  textOf: (key: string) => string,
  all: string,
): FilterOption[] {
  const counts = new Map<string, number>()
  for (const session of sessions) counts.set(keyOf(session), (counts.get(keyOf(session)) ?? 0) + 1)
  const options = [...counts].map(([value, count]) => ({ value, text: textOf(value), count }))
  options.sort((a, b) => b.count - a.count || compareNames(a.value, b.value))
  return [{ value: ALL, text: all, count: sessions.length }, ...options]
}
