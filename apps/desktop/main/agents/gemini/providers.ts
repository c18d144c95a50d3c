import { isUsableAddress, read, record, trimmedText } from '@kelvaron/shared'
import { envGetValue, readJsonObject, readLinesIfExists } from '../../kit/cli-config-io.ts'
import type { AgentProviders } from '../agent.ts'
import type { Found } from '../config/found.ts'
import { at } from '../config/vendors.ts'
import type { Places } from '../places.ts'
import { applyGemini, filesOf, geminiStatus, restoreGemini, SHELL_VARIABLES } from './provider-switch.ts'
import { templates } from './templates.ts'

const geminiSettings = record({ model: record({ name: trimmedText }) })

export const providers: AgentProviders = {
  templates,
  speaks: () => ({ form: 'generateContent', addsVersion: 'never' }),
  apply: applyGemini,
  restore: restoreGemini,
  status: geminiStatus,
  find: detectGemini,
  shellVariables: SHELL_VARIABLES,
  shellKey: {
    key: 'GEMINI_API_KEY',
    address: 'GOOGLE_GEMINI_BASE_URL',
    usualAddress: at('google'),
  },
}

function detectGemini(places: Places): Found | undefined {
  const lines = readLinesIfExists(filesOf(places).geminiEnv)
  const value = (key: string) => (envGetValue(lines, key) ?? '').trim()
  const baseUrl = value('GOOGLE_GEMINI_BASE_URL')
  if (!isUsableAddress(baseUrl)) return undefined
  return { baseUrl, apiKeyPlain: value('GEMINI_API_KEY'), model: value('GEMINI_MODEL') || geminiSettingsModel(places) }
}

function geminiSettingsModel(places: Places): string {
  return read(geminiSettings, readJsonObject(filesOf(places).geminiSettings))?.model.name ?? ''
}
