import {
  type BalanceResult,
  type CcSwitchImportResult,
  type CcSwitchScan,
  cliKind,
  type LocalConfigCandidate,
  type ModelListResult,
  type ProviderExportResult,
  type ProviderImportResult,
  type ProviderTestResult,
} from '../providers.ts'
import { listOf, maybe, oneOf, record, text, textOrEmpty } from '../readers.ts'
import { request } from './rows.ts'

/** An endpoint with the key that was typed or, without one, the stored key of the entry. */
const endpoint = { baseUrl: textOrEmpty, apiKeyPlain: maybe(text), id: maybe(text) }
const UNKNOWN_KIND = '未知的 CLI 类型'

/** Testing providers, and bringing them along from elsewhere. */
export const providerToolRows = {
  cliProviderTest: request<ProviderTestResult>({ ok: false, detail: UNKNOWN_KIND, attempts: [] })(
    record({ cli: cliKind, model: textOrEmpty, kimiType: maybe(text), ...endpoint }),
  ),
  cliProviderModels: request<ModelListResult>({ ok: false, models: [], error: UNKNOWN_KIND })(
    record({ cli: cliKind, kimiType: maybe(text), ...endpoint }),
  ),
  cliProviderBalance: request<BalanceResult>()(record(endpoint)),
  cliProviderScanCcSwitch: request<CcSwitchScan>()(),
  cliProviderImportCcSwitch: request<CcSwitchImportResult>()(
    maybe(record({ mode: maybe(oneOf('auto', 'sync')), ids: maybe(listOf(text)) })),
  ),
  cliProviderScanLocal: request<{
    readonly candidates: readonly LocalConfigCandidate[]
    readonly live?: readonly { readonly cli: string; readonly baseUrl: string }[]
    readonly error?: string
  }>()(),
  cliProviderExportProviders: request<ProviderExportResult>()(maybe(record({ clis: maybe(listOf(cliKind)) }))),
  cliProviderImportProviders: request<ProviderImportResult>()(),
}
