import { existsSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { messageOf, withSwitch } from '@kelvaron/shared'
import { API_KEY_HELPER, claudeTargetEnv } from '../agents/claude/target-env.ts'
import { atomicWrite, OWNER_ONLY } from '../kit/atomic-write.ts'
import { jsonText } from '../kit/cli-config-io.ts'
import { logOf } from '../kit/log.ts'
import type { CliProviderStore } from './cli-provider-store.ts'

const log = logOf('CliProviders')

/** In the data folder. */
export const SESSION_SETTINGS_FOLDER = 'cli-provider-sessions'

export type SessionSettings =
  | { readonly ok: true; readonly path: string; readonly providerName: string; readonly model: string }
  | { readonly ok: false; readonly error: string }

/**
 * Writes the settings file with which a single Claude Code uses a provider of its own. The agent lays it over its global
 * settings, so everything that names a provider has to be in it.
 */
export function materializeClaudeSessionSettings(
  store: CliProviderStore,
  providerId: string,
  folder: string,
): SessionSettings {
  const refuse = (error: string): SessionSettings => ({ ok: false, error })
  const entry = store.providerGetDecrypted(providerId)
  if (!entry) return refuse('供应商不存在，或密钥无法解密（换机/系统用户变更后请重新填写 API Key）')
  const { name, cli, model } = entry
  if (cli !== 'claude') return refuse(`「${name}」不是 Claude Code 供应商（${cli}）`)
  if (entry.apiKey === '') return refuse(`「${name}」还没有配置 API Key，请先在「设置 › 模型」里填写`)
  if (model === '') {
    const reason = '单终端覆盖必须写模型，否则 CLI 会把内置 Claude 模型名发到第三方端点并报 model not found'
    return refuse(`「${name}」没有填写模型名。${reason}`)
  }
  try {
    const path = join(folder, settingsFileName(providerId))
    const settings = { env: claudeTargetEnv(entry).keys, [API_KEY_HELPER]: '' }
    atomicWrite(path, jsonText(settings), OWNER_ONLY)
    return { ok: true, path, providerName: name, model }
  } catch (error) {
    return refuse(`写入终端模型配置失败：${messageOf(error)}`)
  }
}

/** A deleted entry's key would stay in its file. Comes at the start, when no terminal runs with it any more. */
export function removeOrphanedSettings(store: CliProviderStore, folder: string): void {
  try {
    const known = new Set(store.providerList().map(({ id }) => settingsFileName(id)))
    const files = existsSync(folder) ? readdirSync(folder) : []
    for (const name of files.filter((file) => !known.has(file))) rmSync(join(folder, name), { force: true })
  } catch (error) {
    log.warn('settings of deleted providers stay:', error)
  }
}

export function settingsFileName(providerId: string): string {
  return `provider-${providerId.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 80) || 'provider'}.json`
}

export function injectClaudeSettingsArg(command: string, settingsPath: string, platform = process.platform): string {
  const path = platform === 'win32' ? settingsPath.replace(/[`$"]/g, '`$&') : settingsPath.replace(/[\\`$"]/g, '\\$&')
  return withSwitch(command, `--settings "${path}"`)
}
