import { CLI_KINDS, type CliKind, normalizeUrl } from '@kelvaron/shared'
import type { CliProviderStore, ProviderEntry } from './cli-provider-store.ts'
import type { SwitchPaths } from './cli-provider-switch-shared.ts'
import { detectLiveConfig, type LocalConfig } from './local-config-detect.ts'

/** The order in which configurations found on this machine are offered. */
const SCAN_ORDER: readonly CliKind[] = ['claude', 'codex', 'kimi', 'gemini']

export interface AdoptionResult {
  readonly ok: true
  readonly created: number
  readonly kept: number
  readonly failed: readonly { readonly cli: CliKind; readonly why: string }[]
}

/** What the agents' own files use now. They are only read, and read anew at each question. */
export class LocalConfigs {
  readonly #store: CliProviderStore
  readonly #paths: SwitchPaths

  constructor(store: CliProviderStore, paths: SwitchPaths) {
    this.#store = store
    this.#paths = paths
  }

  detectLiveConfig(cli: CliKind): LocalConfig | undefined {
    return detectLiveConfig(cli, this.#paths)
  }

  detectLocalConfigs(): LocalConfig[] {
    return SCAN_ORDER.flatMap((cli) => this.detectLiveConfig(cli) ?? [])
  }

  /**
   * The entry that an agent uses now, by address and key: two accounts of one vendor have the same address. Null where
   * it can't be told, so that nothing is shown as on and nothing is cleared for the wrong entry.
   */
  resolveLiveProviderId(cli: CliKind): string | null {
    const live = this.detectLiveConfig(cli)
    if (!live) return null
    const key = live.apiKeyPlain.trim()
    const sameAddress = this.#store
      .providerList()
      .filter((entry) => entry.cli === cli && normalizeUrl(entry.baseUrl) === normalizeUrl(live.baseUrl))

    const activeId = this.#store.readWriteState(cli)?.activeId
    const active = sameAddress.find((entry) => entry.id === activeId)
    const activeKey = active && this.#keyOf(active)
    if (active && activeKey !== undefined && (key === '' || activeKey === '' || activeKey === key)) return active.id

    const sameKey = key === '' ? [] : sameAddress.filter((entry) => this.#keyOf(entry) === key)
    const matches = sameKey.length > 0 ? sameKey : sameAddress
    return matches.length === 1 ? (matches[0]?.id ?? null) : null
  }

  #keyOf(entry: ProviderEntry): string | undefined {
    return this.#store.providerGetDecrypted(entry.id)?.apiKey.trim()
  }

  /** Makes entries of what the agents use; switches nothing on. */
  importLocalConfigs(clis: readonly CliKind[] = []): AdoptionResult {
    const wanted = clis.length > 0 ? clis : CLI_KINDS
    const failed: { cli: CliKind; why: string }[] = []
    let created = 0
    let kept = 0
    for (const config of this.detectLocalConfigs().filter(({ cli }) => wanted.includes(cli))) {
      const { key: _key, ...fields } = config
      const isAdopted = this.#store
        .providerList()
        .some(({ source }) => source?.tool === 'local-config' && source.id === config.cli)
      if (isAdopted) {
        kept++
        continue
      }
      const result = this.#store.providerUpsert({ ...fields, source: { tool: 'local-config', id: config.cli } })
      if (result.ok) created++
      else failed.push({ cli: config.cli, why: result.error })
    }
    return { ok: true, created, kept, failed }
  }
}
