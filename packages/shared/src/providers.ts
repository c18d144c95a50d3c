/** The agents whose model provider can be switched, in the order of every per-kind record. */
export const CLI_KINDS = ['claude', 'codex', 'gemini', 'kimi'] as const
export type CliKind = (typeof CLI_KINDS)[number]

/** What the agent's own files say about our last switch. */
export type ProviderSwitchStatus = 'active' | 'external' | 'off'

export interface ProviderSource {
  readonly tool: 'cc-switch' | 'local-config'
  readonly id?: string
  readonly appType?: 'claude' | 'codex'
}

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
