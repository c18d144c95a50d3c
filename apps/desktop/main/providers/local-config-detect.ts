import { type CliKind, read, record, tableOf, trimmedText } from '@kelvaron/shared'
import {
  envGetValue,
  readJsonObject,
  readLinesIfExists,
  type TomlKeyLine,
  tomlFindSection,
  tomlFindSectionKey,
  tomlFindTopKey,
  tomlGetTopKey,
  tomlIndex,
  tomlUnescape,
} from '../kit/cli-config-io.ts'
import { CLAUDE_ALIAS_RE } from './claude-target-env.ts'
import { readClaudeEnv } from './cli-provider-switch-claude.ts'
import type { SwitchPaths } from './cli-provider-switch-shared.ts'
import { vendorOf } from './vendor-hosts.ts'

/** The provider that an agent's own files point to, whoever wrote them. Holds a plain key: never for a page. */
export interface LocalConfig {
  readonly cli: CliKind
  readonly key: string
  readonly name: string
  readonly baseUrl: string
  readonly apiKeyPlain: string
  readonly model: string
  readonly aliasModels?: Readonly<Record<string, string>>
  readonly kimiType?: string
  readonly kimiMaxContext?: number
}

const codexLogin = record({ OPENAI_API_KEY: trimmedText })
const geminiSettings = record({ model: record({ name: trimmedText }) })

type Found = Omit<LocalConfig, 'cli' | 'key' | 'name'>

/** Nothing for an agent on its vendor's own endpoint, and for files that can't be read. */
export function detectLiveConfig(cli: CliKind, paths: SwitchPaths): LocalConfig | undefined {
  const detect = { claude: detectClaude, codex: detectCodex, gemini: detectGemini, kimi: detectKimi }[cli]
  try {
    const found = detect?.(paths)
    return found && { cli, key: `local|${cli}`, name: friendlyName(found.baseUrl), ...found }
  } catch {
    // unreadable files say nothing
    return undefined
  }
}

function friendlyName(baseUrl: string): string {
  const host = URL.parse(baseUrl)?.host
  return host ? `${vendorOf(host)}（本机配置）` : '本机配置'
}

function isUsable(address: string): boolean {
  return /^https?:\/\/./.test(address)
}

function detectClaude(paths: SwitchPaths): Found | undefined {
  const env = read(tableOf(trimmedText), readClaudeEnv(paths.claudeSettings)) ?? {}
  const { ANTHROPIC_BASE_URL: baseUrl = '' } = env
  if (!isUsable(baseUrl)) return undefined
  const aliases = Object.entries(env).filter(([key, value]) => CLAUDE_ALIAS_RE.test(key) && value !== '')
  return {
    baseUrl,
    apiKeyPlain: env.ANTHROPIC_AUTH_TOKEN || env.ANTHROPIC_API_KEY || '',
    model: env.ANTHROPIC_MODEL ?? '',
    ...(aliases.length > 0 && { aliasModels: Object.fromEntries(aliases) }),
  }
}

/** Its vendor's own, also where nothing is chosen. */
const CODEX_OWN_PROVIDER = 'openai'

function detectCodex(paths: SwitchPaths): Found | undefined {
  const lines = readLinesIfExists(paths.codexConfig)
  const pointer = rawValue(tomlFindTopKey(lines, 'model_provider')) || CODEX_OWN_PROVIDER
  // other tables may wait there for their turn
  if (pointer === CODEX_OWN_PROVIDER) return undefined
  for (const name of new Set([pointer, ...tablesUnder(lines, 'model_providers.')])) {
    const section = `model_providers.${name}`
    const baseUrl = rawSectionValue(lines, section, 'base_url')
    if (!isUsable(baseUrl)) continue
    const ownKey = rawSectionValue(lines, section, 'experimental_bearer_token')
    // the login's key goes to providers that ask for it, and is none of the others' business
    const hasLoginKey = rawSectionValue(lines, section, 'requires_openai_auth') === 'true'
    const apiKeyPlain = ownKey || (hasLoginKey ? codexLoginKey(paths) : '')
    const model = (tomlGetTopKey(lines, 'model')?.value ?? '').trim()
    return { baseUrl, apiKeyPlain, model }
  }
  return undefined
}

function codexLoginKey(paths: SwitchPaths): string {
  return read(codexLogin, readJsonObject(paths.codexAuth))?.OPENAI_API_KEY ?? ''
}

function detectKimi(paths: SwitchPaths): Found | undefined {
  const lines = readLinesIfExists(paths.kimiConfig)
  const defaultModel = tomlGetTopKey(lines, 'default_model')?.value ?? ''
  const [, first = defaultModel, rest = defaultModel] = /^([^/]*)\/(.*)$/s.exec(defaultModel) ?? []
  // the default may be any name that the user has given to a model
  const wanted = rawSectionValue(lines, `models.${defaultModel}`, 'provider') || first
  const model = rawSectionValue(lines, `models.${defaultModel}`, 'model') || rest
  // a login is the vendor's own way in, and nothing of it would work elsewhere
  const login = `providers.${wanted}`
  if (tomlFindSection(lines, `${login}.oauth`) || rawSectionValue(lines, login, 'oauth')) return undefined
  const names = tablesUnder(lines, 'providers.')
  const ordered = names.includes(wanted) ? [...new Set([wanted, ...names])] : names
  for (const name of ordered) {
    const section = `providers.${name}`
    const baseUrl = rawSectionValue(lines, section, 'base_url')
    if (!isUsable(baseUrl)) continue
    const type = rawSectionValue(lines, section, 'type')
    const modelTable = `models.${name === wanted ? defaultModel : `${name}/${model}`}`
    const context = Number(rawSectionValue(lines, modelTable, 'max_context_size'))
    return {
      baseUrl,
      apiKeyPlain: rawSectionValue(lines, section, 'api_key').trim(),
      model,
      kimiType: type === 'anthropic' || type === 'kimi' ? type : 'openai',
      ...(context > 0 && { kimiMaxContext: context }),
    }
  }
  return undefined
}

function detectGemini(paths: SwitchPaths): Found | undefined {
  const lines = readLinesIfExists(paths.geminiEnv)
  const value = (key: string) => (envGetValue(lines, key) ?? '').trim()
  const baseUrl = value('GOOGLE_GEMINI_BASE_URL')
  if (!isUsable(baseUrl)) return undefined
  return { baseUrl, apiKeyPlain: value('GEMINI_API_KEY'), model: value('GEMINI_MODEL') || geminiSettingsModel(paths) }
}

function geminiSettingsModel(paths: SwitchPaths): string {
  return read(geminiSettings, readJsonObject(paths.geminiSettings))?.model.name ?? ''
}

function tablesUnder(lines: readonly string[], prefix: string): string[] {
  return tomlIndex(lines)
    .sections.filter((section) => !section.isArray && section.name.startsWith(prefix))
    .map((section) => section.name.slice(prefix.length))
}

/** Reads more forms than an edit may touch: bare values, single quotes, comments behind the value. */
export function rawSectionValue(lines: readonly string[], section: string, key: string): string {
  return rawValue(tomlFindSectionKey(lines, section, key))
}

function rawValue(line: TomlKeyLine | null): string {
  const raw = line?.raw ?? ''
  const quoted = /^"((?:[^"\\]|\\.)*)"\s*(?:#.*)?$|^'([^']*)'\s*(?:#.*)?$/.exec(raw)
  const [, double, single = ''] = quoted ?? []
  if (quoted) return double === undefined ? single : tomlUnescape(double)
  return raw.replace(/(?<=.)#.*$/, '').trim()
}
