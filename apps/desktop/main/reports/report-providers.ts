import { splitModelDecl, switchableIn } from '@kelvaron/shared'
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

/** What a terminal works with is asked when it opens: what is chosen later counts for later ones. */
export type ProviderInfoOf = (sessionId: string) => ProviderInfo

/** Nobody's but the agent's own. */
const OFFICIAL = '官方账号'

/** The model provider that is in force for a terminal now; what can't be told is left out. */
export function providerInfos(
  terminals: Pick<Terminals, 'shellStreamList'>,
  providers: ReportProviders,
): ProviderInfoOf {
  return (sessionId) => {
    const terminal = terminals.shellStreamList().find((other) => other.sessionId === sessionId)
    const kind = switchableIn(terminal?.meta?.cmd ?? '')
    if (!kind) return {}
    let providerId: string | null
    try {
      providerId = terminal?.effectiveProviderId || providers.resolveLiveProviderId(kind)
    } catch {
      return {} // the agent's own files can't be read
    }
    if (!providerId) return { providerName: OFFICIAL }
    const entry = providers.store.providerGet(providerId)
    const model = splitModelDecl(entry?.model ?? '').base
    return { providerId, ...(entry?.name && { providerName: entry.name }), ...(model && { model }) }
  }
}
