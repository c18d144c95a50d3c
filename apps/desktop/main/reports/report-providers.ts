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

export type ProviderInfoOf = (sessionId: string, providerId?: string | null, command?: string) => ProviderInfo

/** The model provider that a terminal works with; what can't be told is left out. */
export function providerInfos(
  terminals: Pick<Terminals, 'shellStreamList'>,
  providers: ReportProviders,
): ProviderInfoOf {
  const ofTerminal = (sessionId: string) =>
    terminals.shellStreamList().find((terminal) => terminal.sessionId === sessionId)?.effectiveProviderId
  const ofAgent = (command = '') => {
    const kind = switchableIn(command)
    try {
      return kind && providers.resolveLiveProviderId(kind)
    } catch {
      return undefined // the agent's own files can't be read
    }
  }
  return (sessionId, givenId, command) => {
    const providerId = givenId?.trim() || ofTerminal(sessionId) || ofAgent(command)
    if (!providerId) return {}
    const entry = providers.store.providerGet(providerId)
    const model = splitModelDecl(entry?.model ?? '').base
    return { providerId, ...(entry?.name && { providerName: entry.name }), ...(model && { model }) }
  }
}
