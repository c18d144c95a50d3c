import { keyFits, messageOf, normalizeUrl } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { CcSwitchImport } from './cc-switch-import.ts'
import { fetchProviderBalance } from './cli-provider-balance.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import { testProvider } from './cli-provider-test.ts'
import type { LocalConfigs } from './local-config-adopt.ts'
import { exportToFile, type FileDialogs, importFromFile } from './provider-file.ts'
import { listModels } from './provider-models.ts'
import type { VendorRequests } from './vendor-requests.ts'

interface ProviderTools {
  readonly store: CliProviderStore
  readonly localConfigs: LocalConfigs
  readonly ccSwitch: CcSwitchImport
  readonly requests: VendorRequests
  readonly dialogs: FileDialogs
}

export function providerToolHandlers(tools: ProviderTools): Handlers<'providerTools'> {
  const { store, localConfigs, ccSwitch, requests, dialogs } = tools

  /** The typed key, or the stored one where the field was left empty and the address is still its own. */
  const keyOf = ({ apiKeyPlain = '', id = '', baseUrl }: { apiKeyPlain?: string; id?: string; baseUrl: string }) => {
    const stored = keyFits(store.providerGet(id)?.baseUrl, baseUrl) ? store.providerGetDecrypted(id)?.apiKey : ''
    return apiKeyPlain.trim() || stored || ''
  }

  return {
    async cliProviderTest(given) {
      try {
        return await testProvider(requests, { ...given, apiKey: keyOf(given) })
      } catch (error) {
        return { ok: false, detail: `测试失败：${messageOf(error)}`, attempts: [] }
      }
    },
    async cliProviderModels(given) {
      try {
        return await listModels(requests, { ...given, apiKey: keyOf(given) })
      } catch (error) {
        return { ok: false, models: [], error: `获取失败：${messageOf(error)}` }
      }
    },
    async cliProviderBalance(given) {
      try {
        return await fetchProviderBalance(requests, { baseUrl: given.baseUrl, apiKey: keyOf(given) })
      } catch (error) {
        return { ok: false, error: `查询失败：${messageOf(error)}` }
      }
    },
    cliProviderScanCcSwitch: async () => ccSwitch.redactScan(await ccSwitch.scanCcSwitch()),
    async cliProviderImportCcSwitch({ mode = 'sync', ids } = {}) {
      try {
        return await ccSwitch.importFromCcSwitch(mode, ids)
      } catch (error) {
        return { ok: false, error: `导入失败：${messageOf(error)}`, created: 0, kept: 0, skipped: [], failed: [] }
      }
    },
    async cliProviderScanLocal() {
      try {
        const { candidates: offered } = await ccSwitch.scanCcSwitch()
        const known = new Set([...store.providerList(), ...offered].map(endpointKey))
        const found = localConfigs.detectLocalConfigs()
        return {
          candidates: found
            .filter((config) => !known.has(endpointKey(config)))
            .map(({ cli, key, name, baseUrl, model, apiKeyPlain, aliasModels = {} }) => ({
              ...{ cli, key, name, baseUrl, model },
              hasKey: apiKeyPlain !== '',
              aliasCount: Object.keys(aliasModels).length,
            })),
          live: found.map(({ cli, baseUrl }) => ({ cli, baseUrl })),
        }
      } catch (error) {
        return { candidates: [], error: messageOf(error) }
      }
    },
    cliProviderExportProviders: ({ clis = [] } = {}, from) => exportToFile(store, dialogs, clis, from),
    cliProviderImportProviders: (from) => importFromFile(store, dialogs, from),
  }
}

function endpointKey({ cli, baseUrl }: { readonly cli: string; readonly baseUrl: string }): string {
  return `${cli}|${normalizeUrl(baseUrl)}`
}
