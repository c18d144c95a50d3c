import { splitModelDecl, switchableIn } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { CliProviderStore } from '../providers/cli-provider-store.ts'
import type { Providers } from '../providers/open-providers.ts'
import type { Terminals } from '../terminals/terminals.ts'

export type ReportProviders = Pick<Providers, 'resolveLiveProviderId'> & {
  readonly store: Pick<CliProviderStore, 'providerGet' | 'providerList'>
}

export interface ProviderInfo {
  readonly providerId?: string
  readonly providerName?: string
  readonly model?: string
}

/**
 * What a terminal works with is asked when it opens, and for each round with the answer of then: what is chosen later
 * counts for later terminals, but for an agent that reads its settings again while it runs.
 */
export type ProviderInfoOf = (sessionId: string, atStart?: ProviderInfo) => ProviderInfo

/** Nobody's but the agent's own. */
const OFFICIAL = '官方账号'

/** The model provider that is in force for a terminal now; what can't be told is left out. */
export function providerInfos(terminals: Pick<Terminals, 'terminal'>, providers: ReportProviders): ProviderInfoOf {
  return (sessionId, atStart) => {
    const terminal = terminals.terminal(sessionId)
    const kind = switchableIn(terminal.meta?.cmd ?? '')
    // one that has followed a switch may also have stayed behind on the way back
    const isOther = terminal.kind && terminal.effectiveProviderId !== atStart?.providerId
    const mayChange = kind && AGENT_OF[kind].providers.ownSettings
    if (atStart && !(isOther && mayChange)) return atStart
    if (!kind) return {}
    let providerId: string | null
    try {
      providerId = terminal.effectiveProviderId || providers.resolveLiveProviderId(kind)
    } catch {
      return {} // the agent's own files can't be read
    }
    if (!providerId) return { providerName: OFFICIAL }
    const entry = providers.store.providerGet(providerId)
    if (!entry) return {}
    const model = splitModelDecl(entry.model).base
    return { providerId, providerName: entry.name, ...(model && { model }) }
  }
}
