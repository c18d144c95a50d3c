import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { isUsableAddress } from '@kelvaron/shared'
import { readLinesIfExists, tomlFindSection, tomlGetTopKey } from '../../kit/cli-config-io.ts'
import type { AgentProviders } from '../agent.ts'
import { type DecryptedProvider, OUR_NAME, type SwitchTools } from '../config/agent-settings.ts'
import { type Found, rawSectionValue } from '../config/found.ts'
import { type ProviderSwitchResult, switchBack, switchStatus } from '../config/switch.ts'
import { applyToml, type TomlAgent, table, tomlFiles } from '../config/toml-switch.ts'
import type { Places } from '../places.ts'
import { templates } from './templates.ts'

const DEFAULT_KIMI_CONTEXT = 131_072
export const folder = ({ home, environment }: Places) => environment.KIMI_CODE_HOME || join(home, '.kimi-code')
export const configFile = (places: Places) => join(folder(places), 'config.toml')
const toml: TomlAgent = {
  cli: 'kimi',
  pointer: 'default_model',
  file: configFile,
  keyExample: (key) => `（多行/非双引号字符串），请手动改成单行 ${key} = "..." 后重试`,
  arrayTableText: () => 'config.toml 存在同名 [[数组表]] 形态，无法安全改写，请手动处理',
}
const files = tomlFiles(toml)

export const providers: AgentProviders = {
  templates,
  speaks: ({ kimiType }) =>
    kimiType === 'anthropic'
      ? { form: 'messages', addsVersion: 'where missing' }
      : { form: 'chat/completions', addsVersion: 'never' },
  apply: (tools, entry) => withFollowers(tools, () => applyKimi(tools, entry), '也会跟着切换'),
  restore: (tools) => withFollowers(tools, () => switchBack(tools, files), '要重新打开'),
  status: (tools) => switchStatus(tools, files),
  find: detectKimi,
  obstacle: ({ home }) =>
    existsSync(join(home, '.kimi', 'config.toml'))
      ? '检测到旧版 ~/.kimi/config.toml：本功能写的是新版 ~/.kimi-code/config.toml，请先升级 Kimi Code CLI，否则切换不生效。'
      : undefined,
  shellVariables: ['KIMI_MODEL_NAME', 'KIMI_CODE_CUSTOM_HEADERS'],
}

/** A running Kimi reads its settings again: where its provider was, there is then another one, or none. */
function withFollowers({ store }: SwitchTools, change: () => ProviderSwitchResult, what: string): ProviderSwitchResult {
  const wasOn = store.readWriteState('kimi')?.activeId
  const result = change()
  return result.ok && wasOn ? { ...result, also: `；已经在用供应商的对话${what}` } : result
}

function applyKimi(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult {
  const { model } = entry
  if (!model) {
    return { ok: false, detail: 'Kimi CLI 必须指定模型名（models 段校验要求），请在编辑框填写「模型」' }
  }
  const { kimiMaxContext = DEFAULT_KIMI_CONTEXT } = entry
  return applyToml(tools, toml, entry, {
    keys: { default_model: OUR_NAME },
    tables: [
      table(`providers.${OUR_NAME}`, {
        type: typeOf(entry.kimiType),
        base_url: entry.baseUrl,
        api_key: entry.apiKey,
      }),
      table(
        `models.${OUR_NAME}`,
        { provider: OUR_NAME, model, display_name: entry.name },
        { max_context_size: Math.min(Math.max(1, Math.floor(kimiMaxContext)), Number.MAX_SAFE_INTEGER) },
      ),
    ],
  })
}

/** With any other Kimi wouldn't start. */
function typeOf(stored: string | undefined): string {
  return stored === 'anthropic' || stored === 'kimi' ? stored : 'openai'
}

function detectKimi(places: Places): Found | undefined {
  const lines = readLinesIfExists(configFile(places))
  const defaultModel = tomlGetTopKey(lines, 'default_model')?.value ?? ''
  const [, first = defaultModel, rest = defaultModel] = /^([^/]*)\/(.*)$/s.exec(defaultModel) ?? []
  // the default may be any name that the user has given to a model
  const wanted = rawSectionValue(lines, `models.${defaultModel}`, 'provider') || first
  const model = rawSectionValue(lines, `models.${defaultModel}`, 'model') || rest
  // a login is the vendor's own way in, and nothing of it would work elsewhere
  const login = `providers.${wanted}`
  if (tomlFindSection(lines, `${login}.oauth`) || rawSectionValue(lines, login, 'oauth')) return undefined
  const baseUrl = rawSectionValue(lines, login, 'base_url')
  if (!isUsableAddress(baseUrl)) return undefined
  const context = Number(rawSectionValue(lines, `models.${defaultModel}`, 'max_context_size'))
  return {
    baseUrl,
    apiKeyPlain: rawSectionValue(lines, login, 'api_key').trim(),
    model,
    kimiType: typeOf(rawSectionValue(lines, login, 'type')),
    ...(context > 0 && { kimiMaxContext: context }),
  }
}
