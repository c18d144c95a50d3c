import { amount, maybe, oneOf, type ReadBy, record, tableOf, text } from './readers.ts'

/** The agents whose model provider can be switched, in the order of every per-kind record. */
export const CLI_KINDS = ['claude', 'codex', 'gemini', 'kimi'] as const
export const cliKind = oneOf(...CLI_KINDS)
export type CliKind = ReadBy<typeof cliKind>

/** What the agent's own files say about our last switch. */
export type ProviderSwitchStatus = 'active' | 'external' | 'off'

export const providerSource = record({
  tool: oneOf('cc-switch', 'local-config'),
  id: maybe(text),
  appType: maybe(oneOf('claude', 'codex')),
})
export type ProviderSource = ReadBy<typeof providerSource>

/** What makes or changes an entry. */
export const providerInput = record({
  id: maybe(text),
  cli: cliKind,
  name: maybe(text),
  baseUrl: maybe(text),
  model: maybe(text),
  kimiType: maybe(text),
  kimiMaxContext: maybe(amount),
  aliasModels: maybe(tableOf(text)),
  source: maybe(providerSource),
  apiKeyPlain: maybe(text),
})
export type ProviderInput = ReadBy<typeof providerInput>

/** A provider entry as pages and the phone see it: whether it has a key, never the key. */
export interface ProviderPublicView {
  readonly id: string
  readonly cli: CliKind
  readonly name: string
  readonly baseUrl: string
  readonly model: string
  readonly kimiType?: string
  readonly kimiMaxContext?: number
  readonly aliasModels?: Readonly<Record<string, string>>
  readonly source?: ProviderSource
  readonly createdAt: string
  readonly updatedAt: string
  readonly hasKey: boolean
}

/** A vendor from which a new entry can start. */
export interface ProviderTemplate {
  readonly key: string
  readonly label: string
  /** Empty: the user types it. */
  readonly baseUrl: string
  readonly model: string
  /** Where the vendor's keys are made. */
  readonly apiKeyUrl?: string
  readonly hint: string
  readonly kimiType?: string
}

export interface ProviderListAnswer {
  readonly providers: readonly ProviderPublicView[]
  readonly state: Readonly<Record<CliKind, { readonly activeId: string | null; readonly status: ProviderSwitchStatus }>>
  /** Per agent that uses another endpoint than its own: that address. */
  readonly live: Readonly<Partial<Record<CliKind, string>>>
  readonly liveProviderId: Readonly<Record<CliKind, string | null>>
  readonly templates: Readonly<Record<CliKind, readonly ProviderTemplate[]>>
  readonly claudeAliasKeys: readonly string[]
  readonly kimiLegacy: boolean
  readonly safeStorageAvailable: boolean
}
