import { isUsableAddress, read, tableOf, trimmedText } from '@kelvaron/shared'
import { jsonText } from '../../kit/cli-config-io.ts'
import type { AgentProviders } from '../agent.ts'
import type { Found } from '../config/found.ts'
import type { Places } from '../places.ts'
import {
  applyClaude,
  claudeStatus,
  finishClaude,
  notedProcesses,
  readClaudeEnv,
  refuseIfManaged,
  restoreClaude,
  settingsFile,
} from './provider-switch.ts'
import { API_KEY_HELPER, CLAUDE_ALIASES, claudeTargetEnv, onlyFrom } from './target-env.ts'
import { templates } from './templates.ts'

export const providers: AgentProviders = {
  templates,
  speaks: () => ({ form: 'messages', addsVersion: 'always' }),
  apply: applyClaude,
  restore: restoreClaude,
  status: claudeStatus,
  find: detectClaude,
  // laid over the agent's own settings, so everything that names a provider has to be in it
  ownSettings: {
    file: settingsFile,
    notedProcesses,
    finishRestore: finishClaude,
    option: '--settings',
    content(entry) {
      refuseIfManaged()
      return jsonText({ env: onlyFrom(claudeTargetEnv(entry).keys), [API_KEY_HELPER]: '' })
    },
  },
}

function detectClaude(places: Places): Found | undefined {
  const env = read(tableOf(trimmedText), readClaudeEnv(settingsFile(places))) ?? {}
  const { ANTHROPIC_BASE_URL: baseUrl = '' } = env
  if (!isUsableAddress(baseUrl)) return undefined
  const aliases = Object.entries(env).filter(([key, value]) => CLAUDE_ALIASES.has(key) && value !== '')
  return {
    baseUrl,
    apiKeyPlain: env.ANTHROPIC_AUTH_TOKEN || env.ANTHROPIC_API_KEY || '',
    model: env.ANTHROPIC_MODEL ?? '',
    ...(aliases.length > 0 && { aliasModels: Object.fromEntries(aliases) }),
  }
}
