import { HOUR_MS, type ReportFigures, splitModelDecl, switchableIn } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { ProviderEntry } from '../providers/cli-provider-store.ts'
import { overlapOf, type Transcript, type TranscriptFolders } from './transcript-spans.ts'

type Found = Pick<ReportFigures, 'providerId' | 'providerName' | 'model'>

export interface EnrichSources {
  readonly providers: readonly ProviderEntry[]
  readonly transcripts: Pick<TranscriptFolders, 'of'>
}

/**
 * Older records don't say which model worked and whose it was. What this computer's own files tell without doubt is
 * filled in; nothing is guessed.
 */
export async function enrichReportRecords(
  records: readonly ReportFigures[],
  sources: EnrichSources,
): Promise<readonly ReportFigures[]> {
  const enriched: ReportFigures[] = []
  for (const record of records) {
    const isKnown = record.providerName || record.providerId || record.model
    const command = record.cliCmd?.toLowerCase() ?? ''
    if (isKnown || !command) enriched.push(record)
    else if (hasTranscripts(command)) enriched.push({ ...record, ...(await ofClaude(record, sources)) })
    else enriched.push({ ...record, ...onlyProvider(command, sources.providers) })
  }
  return enriched
}

function onlyProvider(command: string, providers: readonly ProviderEntry[]): Found {
  const kind = switchableIn(command)
  const [provider, ...others] = providers.filter(({ cli }) => cli === kind)
  if (!provider || others.length > 0) return {}
  const model = splitModelDecl(provider.model ?? '').base
  return { providerId: provider.id, providerName: provider.name, ...(model && { model }) }
}

async function ofClaude(record: ReportFigures, { providers, transcripts }: EnrichSources): Promise<Found> {
  const { startedAt, endedAt, activeMs } = record
  if (!startedAt) return {}
  const span = { first: startedAt, last: endedAt || startedAt + (activeMs > 0 ? activeMs : HOUR_MS) }
  if (span.last <= span.first) return {}
  let best: Transcript | undefined
  for (const transcript of await transcripts.of(record.cwd)) {
    const overlap = transcript.model ? overlapOf(transcript, span) : 0
    if (overlap > (best ? overlapOf(best, span) : 0)) best = transcript
  }
  return best ? { model: best.model, ...providerOfModel(best.model, providers) } : {}
}

/** Several accounts of one vendor give its name only: which of them it was can't be known. */
export function providerOfModel(
  model: string,
  providers: readonly ProviderEntry[],
): Pick<Found, 'providerId' | 'providerName'> {
  const baseOf = (name = '') => splitModelDecl(name).base.toLowerCase()
  const wanted = baseOf(model)
  if (!wanted) return {}
  const matches = providers.filter(
    ({ cli, model: own, aliasModels = {} }) =>
      cli === 'claude' && [own, ...Object.values(aliasModels)].some((name) => baseOf(name) === wanted),
  )
  const own = matches.filter((provider) => baseOf(provider.model) === wanted)
  const certain = matches.length === 1 ? matches : own
  const [provider] = certain
  if (provider && certain.length === 1) return { providerId: provider.id, providerName: provider.name }
  const vendors = new Set(matches.map(({ name }) => name.split('·')[0]!.trim()))
  const [vendor] = vendors
  return vendor && vendors.size === 1 ? { providerName: vendor } : {}
}

function hasTranscripts(command: string): boolean {
  const cli = switchableIn(command)
  return cli !== undefined && AGENT_OF[cli].conversations.projectFolder !== undefined
}
