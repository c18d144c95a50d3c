import {
  amount,
  anything,
  CLI_KINDS,
  type CliKind,
  listOf,
  maybe,
  normalizeUrl,
  oneOf,
  type ProviderImportResult,
  read,
  readJson,
  record,
  tableOf,
  text,
  trimmedText,
} from '@kelvaron/shared'
import type { CliProviderStore, ProviderEntry } from './cli-provider-store.ts'

/** Moves entries to another machine. A stored key opens only here, so the file has the keys in plain text. */
export function providersExport(
  store: CliProviderStore,
  clis: readonly CliKind[],
): { readonly file: string; readonly count: number; readonly unreadableKeys: number } {
  const entries = store.providerList().filter((entry) => clis.includes(entry.cli))
  const opened = entries.map((entry) => ({ entry, apiKey: keyOf(store, entry) }))
  const file = {
    app: 'kelvaron-cli-providers',
    version: 1,
    exportedAt: new Date().toISOString(),
    providers: opened.map(({ entry, apiKey }) => exportRow(entry, apiKey)),
  }
  return {
    file: JSON.stringify(file, null, 2),
    count: entries.length,
    unreadableKeys: opened.filter(({ apiKey }) => apiKey === undefined).length,
  }
}

/** Unset fields are left out by JSON. */
function exportRow({ cli, name, baseUrl, model, kimiType, kimiMaxContext, aliasModels }: ProviderEntry, key = '') {
  return {
    cli,
    name,
    baseUrl,
    apiKey: key || undefined,
    model: model || undefined,
    kimiType,
    kimiMaxContext,
    aliasModels,
  }
}

const exportFile = record({ providers: listOf(anything) })
const exportedRow = record({
  cli: maybe(oneOf(...CLI_KINDS)),
  name: maybe(trimmedText),
  baseUrl: maybe(trimmedText),
  apiKey: maybe(trimmedText),
  model: maybe(text),
  kimiType: maybe(text),
  kimiMaxContext: maybe(amount),
  aliasModels: maybe(tableOf(text)),
})

/** Makes entries of an exported file, except for those that are here already. Switches nothing on. */
export function providersImport(store: CliProviderStore, content: string): ProviderImportResult {
  const file = readJson(exportFile, content.replace(/^\uFEFF/, ''))
  if (!file) return importRefusal(isJson(content) ? '不是有效的导出文件' : '文件不是合法 JSON')
  return store.together(() => importRows(store, file.providers))
}

function importRows(store: CliProviderStore, rows: readonly unknown[]): ProviderImportResult {
  const here = new Set(store.providerList().map((entry) => identityOf(entry, keyOf(store, entry))))
  const failed: { name: string; why: string }[] = []
  let imported = 0
  let skipped = 0
  for (const stored of rows) {
    const { cli, name = '', baseUrl = '', apiKey = '', ...fields } = read(exportedRow, stored) ?? {}
    const fail = (why: string) => failed.push({ name: name || '（无名）', why })
    if (!cli) fail('未知的 CLI 类型')
    else if (name === '') fail('名称必填')
    else if (here.has(identityOf({ cli, baseUrl }, apiKey))) skipped++
    else {
      const source = { tool: 'local-config' } as const
      const result = store.providerUpsert({ ...fields, cli, name, baseUrl, source, apiKeyPlain: apiKey })
      if (!result.ok) {
        fail(result.error)
        continue
      }
      imported++
      here.add(identityOf(result.entry, apiKey))
    }
  }
  return { ok: true, canceled: false, imported, skipped, failed }
}

export function importRefusal(error?: string): ProviderImportResult {
  const nothing = { ok: false, imported: 0, skipped: 0, failed: [] }
  return error === undefined ? { ...nothing, canceled: true } : { ...nothing, canceled: false, error }
}

/** The same endpoint with the same key is the same entry; a key that doesn't open here is another one. */
function identityOf({ cli, baseUrl }: Pick<ProviderEntry, 'cli' | 'baseUrl'>, apiKey: string | undefined): string {
  return JSON.stringify([cli, normalizeUrl(baseUrl), apiKey])
}

function keyOf(store: CliProviderStore, entry: ProviderEntry): string | undefined {
  return store.providerGetDecrypted(entry.id)?.apiKey
}

function isJson(content: string): boolean {
  try {
    JSON.parse(content)
    return true
  } catch {
    return false
  }
}
