import { read, tableOf, trimmedText } from '@kelvaron/shared'
import type { AgentProviders } from '../agent.ts'
import { type Found, isUsable } from '../config/found.ts'
import type { Places } from '../config/switch.ts'
import { applyClaude, claudeStatus, readClaudeEnv, restoreClaude, settingsFile } from './provider-switch.ts'
import { CLAUDE_ALIAS_RE } from './target-env.ts'
import { templates } from './templates.ts'

export const providers: AgentProviders = {
  templates,
  speaks: () => ({ form: 'messages', addsVersion: 'always' }),
  apply: (tools, entry, { stripAliasModels = false }) => applyClaude(tools, entry, stripAliasModels),
  restore: restoreClaude,
  status: claudeStatus,
  find: detectClaude,
}

function detectClaude(places: Places): Found | undefined {
  const env = read(tableOf(trimmedText), readClaudeEnv(settingsFile(places))) ?? {}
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
