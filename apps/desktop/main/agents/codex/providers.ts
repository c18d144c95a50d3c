import { join } from 'node:path'
import { isUsableAddress, read, record, trimmedText } from '@kelvaron/shared'
import { readJsonObject, readLinesIfExists, tomlFindTopKey, tomlGetTopKey } from '../../kit/cli-config-io.ts'
import type { AgentProviders } from '../agent.ts'
import { type DecryptedProvider, OUR_NAME, type SwitchTools } from '../config/agent-settings.ts'
import { type Found, rawSectionValue, rawValue } from '../config/found.ts'
import { type ProviderSwitchResult, switchBack, switchStatus } from '../config/switch.ts'
import { applyToml, type TomlAgent, table, tomlFiles } from '../config/toml-switch.ts'
import type { Places } from '../places.ts'
import { templates } from './templates.ts'

export const folder = ({ home, environment }: Places) => environment.CODEX_HOME || join(home, '.codex')
export const configFile = (places: Places) => join(folder(places), 'config.toml')
const toml: TomlAgent = {
  cli: 'codex',
  pointer: 'model_provider',
  file: configFile,
  keyExample: (key) => `（多行/非双引号字符串），请手动改成 ${key} = "..." 单行形态后重试`,
  arrayTableText: (name) => `config.toml 存在 [[${name}]] 数组表形态，无法安全改写，请手动处理`,
}
const files = tomlFiles(toml)
const codexLogin = record({ OPENAI_API_KEY: trimmedText })

export const providers: AgentProviders = {
  templates,
  speaks: () => ({ form: 'responses', addsVersion: 'never' }),
  apply: applyCodex,
  restore: (tools) => switchBack(tools, files),
  status: (tools) => switchStatus(tools, files),
  find: detectCodex,
}

function applyCodex(tools: SwitchTools, entry: DecryptedProvider): ProviderSwitchResult {
  const { model } = entry
  return applyToml(tools, toml, entry, {
    keys: { model_provider: OUR_NAME, ...(model && { model }) },
    tables: [
      table(`model_providers.${OUR_NAME}`, {
        name: entry.name,
        base_url: entry.baseUrl,
        // the only one that today's Codex speaks
        wire_api: 'responses',
        experimental_bearer_token: entry.apiKey,
      }),
    ],
  })
}

/** Its vendor's own, also where nothing is chosen. */
const CODEX_OWN_PROVIDER = 'openai'

function detectCodex(places: Places): Found | undefined {
  return codexProvider(readLinesIfExists(configFile(places)), () => codexLoginKey(places), places.environment)
}

/** The provider that a configuration names, with the key that Codex sends there. Other tables may wait for their turn. */
export function codexProvider(
  lines: readonly string[],
  loginKey: () => string,
  environment: Places['environment'] = {},
): Found | undefined {
  const section = `model_providers.${rawValue(tomlFindTopKey(lines, 'model_provider')) || CODEX_OWN_PROVIDER}`
  const baseUrl = rawSectionValue(lines, section, 'base_url')
  if (section.endsWith(`.${CODEX_OWN_PROVIDER}`) || !isUsableAddress(baseUrl)) return undefined
  const exportedKey = environment[rawSectionValue(lines, section, 'env_key')]?.trim()
  const ownKey = exportedKey || rawSectionValue(lines, section, 'experimental_bearer_token')
  // the login's key goes to providers that ask for it, and is none of the others' business
  const hasLoginKey = rawSectionValue(lines, section, 'requires_openai_auth') === 'true'
  const model = (tomlGetTopKey(lines, 'model')?.value ?? '').trim()
  return { baseUrl, apiKeyPlain: ownKey || (hasLoginKey ? loginKey() : ''), model }
}

function codexLoginKey(places: Places): string {
  return read(codexLogin, readJsonObject(join(folder(places), 'auth.json')))?.OPENAI_API_KEY ?? ''
}
