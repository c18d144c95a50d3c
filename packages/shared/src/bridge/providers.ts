import type { CliKind } from '../agents/agents.ts'
import {
  cliKind,
  type LocalImportResult,
  type ProviderListAnswer,
  type ProviderSwitchAnswer,
  type ProviderSwitchStatus,
  providerInput,
} from '../providers.ts'
import { filledText, flag, listOf, maybe, orNull, record, text } from '../readers.ts'
import { event, type Outcome, request } from './rows.ts'

const providerId = filledText
const UNREADABLE: Outcome = { ok: false, error: '参数不合法' }

/** The agents' model providers. */
export const providerRows = {
  cliProviderList: request<ProviderListAnswer>()(),
  cliProviderSave: request<Outcome & { readonly id?: string }>({ ok: false, error: '未知的 CLI 类型' })(providerInput),
  cliProviderDelete: request<Outcome & Pick<ProviderSwitchAnswer, 'also'>>()(providerId),
  cliProviderDuplicate: request<Outcome & { readonly id?: string }>(UNREADABLE)(providerId),
  /** Without an id the agent gets its own settings back. */
  cliProviderActivate: request<ProviderSwitchAnswer>()(
    record({
      id: maybe(orNull(providerId)),
      cli: maybe(cliKind),
      /** Also asks whether the entry's model answers. */
      preflight: maybe(flag),
    }),
  ),
  cliProviderStatus: request<Readonly<Record<CliKind, ProviderSwitchStatus>>>()(),
  cliProviderRevealKey: request<Outcome & { readonly apiKey?: string }>(UNREADABLE)(providerId),
  cliProviderReorder: request<Outcome>(UNREADABLE)(record({ cli: cliKind, ids: listOf(providerId) })),
  cliProviderDismissCcSwitch: request<Outcome>()(listOf(text)),
  /** Entries, or which of them an agent uses. */
  onProvidersChanged: event<null>(),
  cliProviderImportLocal: request<LocalImportResult>()(maybe(listOf(cliKind))),
}
