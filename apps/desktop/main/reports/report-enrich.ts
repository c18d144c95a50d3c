import { type CliKind, HOUR_MS, type ReportFigures, splitModelDecl, switchableIn } from '@kelvaron/shared'
import type { Transcript } from '../agents/conversations.ts'
import type { ProviderEntry } from '../providers/cli-provider-store.ts'
import type { ProviderInfo } from './report-providers.ts'
import type { TranscriptFolders } from './transcript-folders.ts'

type Span = Pick<Transcript, 'first' | 'last'>

interface EnrichSources {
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
    const isKnown = record.providerId || record.model
    const command = record.cliCmd?.toLowerCase() ?? ''
    // work on the agent's own account is booked to no provider, also where one has the same model
    const own = record.providerName ? { ...sources, providers: [] } : sources
    if (isKnown || !command) enriched.push(record)
    else enriched.push({ ...record, ...(await findProvider(record, switchableIn(command), own)) })
  }
  return enriched
}

async function findProvider(
  record: ReportFigures,
  cli: CliKind | undefined,
  sources: EnrichSources,
): Promise<ProviderInfo> {
  const providers = sources.providers.filter((provider) => provider.cli === cli)
  const transcripts = cli && (await sources.transcripts.of(cli, record.cwd))
  return transcripts ? byTranscripts(record, transcripts, providers) : onlyProvider(providers)
}

function onlyProvider([provider, ...others]: readonly ProviderEntry[]): ProviderInfo {
  if (!provider || others.length > 0) return {}
  const model = splitModelDecl(provider.model).base
  return { providerId: provider.id, providerName: provider.name, ...(model && { model }) }
}

function byTranscripts(
  { startedAt, endedAt, activeMs }: ReportFigures,
  transcripts: readonly Transcript[],
  providers: readonly ProviderEntry[],
): ProviderInfo {
  if (!startedAt) return {}
  const span = { first: startedAt, last: endedAt || startedAt + (activeMs > 0 ? activeMs : HOUR_MS) }
  if (span.last <= span.first) return {}
  let best: Transcript | undefined
  for (const transcript of transcripts) {
    const overlap = transcript.model ? overlapOf(transcript, span) : 0
    if (overlap > (best ? overlapOf(best, span) : 0)) best = transcript
  }
  return best ? { model: best.model, ...providerOfModel(best.model, providers) } : {}
}

/** Several accounts of one vendor give its name only: which of them it was can't be known. */
function providerOfModel(
  model: string,
  providers: readonly ProviderEntry[],
): Pick<ProviderInfo, 'providerId' | 'providerName'> {
  const baseOf = (name = '') => splitModelDecl(name).base.toLowerCase()
  const wanted = baseOf(model)
  if (!wanted) return {}
  const matches = providers.filter(({ model: own, aliasModels = {} }) =>
    [own, ...Object.values(aliasModels)].some((name) => baseOf(name) === wanted),
  )
  const own = matches.filter((provider) => baseOf(provider.model) === wanted)
  const certain = matches.length === 1 ? matches : own
  const [provider] = certain
  if (provider && certain.length === 1) return { providerId: provider.id, providerName: provider.name }
  const vendors = new Set(matches.map(({ name }) => name.split('·')[0]!.trim()))
  const [vendor] = vendors
  return vendor && vendors.size === 1 ? { providerName: vendor } : {}
}

/** How long both lasted at the same time; 0 or less: never. */
function overlapOf(a: Span, b: Span): number {
  return Math.min(a.last, b.last) - Math.max(a.first, b.first)
}
