import { type CliKind, maybe, read, record, shorten, tableOf, text, trimmedText } from '@kelvaron/shared'
import { CLAUDE_ALIASES } from '../agents/claude/target-env.ts'
import { codexProvider } from '../agents/codex/providers.ts'
import { parseJsonLoose, splitLines } from '../kit/cli-config-io.ts'
import { isJsonObject } from '../kit/json.ts'

export type AppType = 'claude' | 'codex'

/** A row of the other tool's table, as far as it is anybody else's business. */
export interface CcSwitchRow {
  readonly id: string
  readonly appType: AppType
  readonly name: string
  readonly notes: string
  /** JSON, with a key in it. */
  readonly settings: string
  readonly isCurrent: boolean
  /** Further addresses of the same provider. */
  readonly endpoints: readonly string[]
}

/** What can become an entry. Holds a plain key: never for a page. */
export interface CcSwitchFound {
  readonly source: { readonly tool: 'cc-switch'; readonly id: string; readonly appType: AppType }
  readonly cli: CliKind
  readonly name: string
  readonly baseUrl: string
  readonly apiKeyPlain: string
  readonly model: string
  readonly aliasModels?: Readonly<Record<string, string>>
  readonly ccSwitchCurrent: boolean
  readonly notes?: string
}

type Settings = Pick<CcSwitchFound, 'baseUrl' | 'apiKeyPlain' | 'model' | 'aliasModels'> & {
  /** The row's own address is the tool's relay on this machine; entries of ours talk to the provider itself. */
  readonly isCorrected: boolean
}

const NOTES_CHARACTERS = 40

/** Answers why, where a row can't become an entry. */
export function readRow(row: CcSwitchRow): CcSwitchFound | string {
  const settings = row.appType === 'claude' ? readClaude(row) : readCodex(row)
  if (typeof settings === 'string') return settings
  const { isCorrected, ...fields } = settings
  const notes = row.notes.trim()
  return {
    ...fields,
    source: { tool: 'cc-switch', id: row.id, appType: row.appType },
    cli: row.appType,
    name: displayName(row) + (isCorrected ? '（端点已修正）' : ''),
    ccSwitchCurrent: row.isCurrent,
    ...(notes && { notes }),
  }
}

/** The tool allows equal names and tells them apart by their notes. */
export function displayName(row: Pick<CcSwitchRow, 'name' | 'notes'>): string {
  const name = row.name.trim() || '(未命名)'
  const notes = row.notes.trim()
  if (notes === '' || notes === name) return name
  return `${name} · ${shorten(notes, NOTES_CHARACTERS)}`
}

function readClaude({ settings, endpoints }: CcSwitchRow): Settings | string {
  const stored = parseJsonLoose(settings)
  if (!isJsonObject(stored) || !isJsonObject(stored.env)) return 'settings_config 里没有可用的 env 段'
  const env = read(tableOf(trimmedText), stored.env) ?? {}
  const { ANTHROPIC_BASE_URL: address = '', ANTHROPIC_MODEL: model = '' } = env
  if (address === '') return '缺少 ANTHROPIC_BASE_URL'
  const baseUrl = isLocalProxy(address) ? realEndpoint(endpoints) : address
  if (!baseUrl) return '端点是 cc-switch 本地代理（127.0.0.1），且没有登记的备用端点'
  const apiKeyPlain = env.ANTHROPIC_AUTH_TOKEN || env.ANTHROPIC_API_KEY
  if (!apiKeyPlain) return '缺少 API Key'
  const aliases = Object.entries(env).filter(([key, value]) => CLAUDE_ALIASES.has(key) && value !== '')
  return {
    baseUrl,
    isCorrected: baseUrl !== address,
    apiKeyPlain,
    model,
    ...(aliases.length > 0 && { aliasModels: Object.fromEntries(aliases) }),
  }
}

const codexSettings = record({
  auth: maybe(record({ OPENAI_API_KEY: maybe(trimmedText), auth_mode: maybe(text) })),
  config: maybe(text),
})

function readCodex({ settings, endpoints }: CcSwitchRow): Settings | string {
  const stored = parseJsonLoose(settings)
  if (!isJsonObject(stored)) return 'settings_config 解析失败'
  const { auth = {}, config = '' } = read(codexSettings, stored) ?? {}
  const { OPENAI_API_KEY: loginKey = '', auth_mode: mode } = auth
  const provider = codexProvider(splitLines(config), () => loginKey)
  if (!loginKey && !provider?.apiKeyPlain) {
    return mode === 'chatgpt' ? '走 ChatGPT 登录（OAuth），没有 API Key' : '没有 API Key'
  }
  if (config.trim() === '') return 'settings_config 里没有 config（TOML）文本'
  const baseUrl = provider && (isLocalProxy(provider.baseUrl) ? realEndpoint(endpoints) : provider.baseUrl)
  if (!baseUrl) return '找不到可用端点（或只登记了 cc-switch 本地代理）'
  if (!provider.apiKeyPlain) return '没有 API Key（Codex 不会把登录用的密钥发给这个端点）'
  return { ...provider, baseUrl, isCorrected: baseUrl !== provider.baseUrl }
}

function realEndpoint(addresses: readonly string[]): string | undefined {
  return addresses.map((address) => address.trim()).find((address) => address !== '' && !isLocalProxy(address))
}

function isLocalProxy(address: string): boolean {
  const host = URL.parse(address)?.hostname.toLowerCase()
  if (host === undefined) return /^https?:\/\/(?:127\.0\.0\.1|localhost|\[::1\]|0\.0\.0\.0)[:/]/i.test(address)
  return ['localhost', '127.0.0.1', '[::1]', '::1', '0.0.0.0'].includes(host) || host.endsWith('.localhost')
}
