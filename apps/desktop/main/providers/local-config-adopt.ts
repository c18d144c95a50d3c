import { CLI_KINDS, type CliKind, normalizeUrl } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { LocalConfig } from '../agents/config/found.ts'
import { vendorOf } from '../agents/config/vendors.ts'
import type { Places } from '../agents/places.ts'
import type { CliProviderStore, ProviderEntry } from './cli-provider-store.ts'

interface AdoptionResult {
  readonly ok: true
  readonly created: number
  readonly kept: number
  readonly failed: readonly { readonly cli: CliKind; readonly why: string }[]
}

/** What the agents' own files use now. They are only read, and read anew at each question. */
export class LocalConfigs {
  readonly #store: CliProviderStore
  readonly #places: Places

  constructor(store: CliProviderStore, places: Places) {
    this.#store = store
    this.#places = places
  }

  detectLiveConfig(cli: CliKind): LocalConfig | undefined {
    try {
      const found = AGENT_OF[cli].providers.find(this.#places)
      const state = this.#store.readWriteState(cli)
      // after the way back the files may repeat, for agents that still run, the address that their shell has given them
      if (state?.activeId === '' && Object.values(state.writtenKeys).includes(found?.baseUrl ?? '')) return undefined
      return found && { cli, key: `local|${cli}`, name: friendlyName(found.baseUrl), ...found }
    } catch {
      // unreadable files say nothing
      return undefined
    }
  }

  detectLocalConfigs(): LocalConfig[] {
    return CLI_KINDS.flatMap((cli) => this.detectLiveConfig(cli) ?? [])
  }

  /**
   * The entry that an agent uses now, by address and key: two accounts of one vendor have the same address. Null where
   * it can't be told, so that nothing is shown as on and nothing is cleared for the wrong entry.
   */
  resolveLiveProviderId(cli: CliKind): string | null {
    const live = this.detectLiveConfig(cli)
    if (!live) return null
    const key = live.apiKeyPlain.trim()
    const sameAddress = this.#entriesFor(live)
    const activeId = this.#store.activeId(cli)
    const active = sameAddress.find((entry) => entry.id === activeId)
    const activeKey = active && this.#keyOf(active)
    if (active && activeKey !== undefined && (key === '' || activeKey === '' || activeKey === key)) return active.id

    const sameKey = key === '' ? [] : sameAddress.filter((entry) => this.#keyOf(entry) === key)
    const matches = sameKey.length > 0 ? sameKey : sameAddress
    return matches.length === 1 ? (matches[0]?.id ?? null) : null
  }

  #entriesFor({ cli, baseUrl }: Pick<LocalConfig, 'cli' | 'baseUrl'>): ProviderEntry[] {
    const address = normalizeUrl(baseUrl)
    return this.#store.providerList().filter((entry) => entry.cli === cli && normalizeUrl(entry.baseUrl) === address)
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
      if (this.#entriesFor(config).length > 0) {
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

function friendlyName(baseUrl: string): string {
  const host = URL.parse(baseUrl)?.host
  return host ? `${vendorOf(host)}（本机配置）` : '本机配置'
}
