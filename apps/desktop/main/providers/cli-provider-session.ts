import { existsSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { cliKeyFromCommand, factsOf } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { DecryptedProvider } from '../agents/config/agent-settings.ts'
import { atomicWrite, OWNER_ONLY, onceFree } from '../kit/atomic-write.ts'
import { faultText } from '../kit/fault-text.ts'
import { readText } from '../kit/folder-look.ts'
import { logOf } from '../kit/log.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import type { CliProviderSwitch } from './cli-provider-switch.ts'

const log = logOf('CliProviders')

const NO_OWN_PROVIDER = '这个 CLI 不能按终端选择供应商'

/** Settings of a single agent: its command names `file` behind `option`. */
export interface SessionSettings {
  readonly option: string
  readonly file: string
}

export type OwnProvider =
  { readonly ok: true; readonly settings: SessionSettings } | { readonly ok: false; readonly error: string }

/** Writes the settings with which a single agent uses a provider of its own. */
export function withOwnProvider(
  store: CliProviderStore,
  command: string,
  providerId: string,
  folder: string,
): OwnProvider {
  const refuse = (error: string): OwnProvider => ({ ok: false, error })
  const wanted = cliKeyFromCommand(command)
  if (!wanted) return refuse(NO_OWN_PROVIDER)
  const entry = store.providerGetDecrypted(providerId)
  if (!entry) return refuse('供应商不存在，或密钥无法解密（换机/系统用户变更后请重新填写 API Key）')
  const { name, cli, model } = entry
  const { label, shortLabel = label } = factsOf(wanted)
  if (cli !== wanted) return refuse(`「${name}」不是 ${label} 供应商（${cli}）`)
  if (entry.apiKey === '') return refuse(`「${name}」还没有配置 API Key，请先在左侧「模型」里填写`)
  if (model === '') {
    const reason = `单终端覆盖必须写模型，否则 CLI 会把内置 ${shortLabel} 模型名发到第三方端点并报 model not found`
    return refuse(`「${name}」没有填写模型名。${reason}`)
  }
  return write(entry, folder)
}

/** The same for a terminal that follows the agent's own settings: it keeps the provider that we have switched on. */
export function withProviderOfNow(
  store: CliProviderStore,
  providerSwitch: CliProviderSwitch,
  command: string,
  folder: string,
): OwnProvider {
  const cli = cliKeyFromCommand(command)
  const activeId = cli && providerSwitch.detectStatus(cli) === 'active' ? store.activeId(cli) : null
  const entry = activeId ? store.providerGetDecrypted(activeId) : undefined
  return entry ? write(entry, folder) : { ok: false, error: '当前没有激活的供应商' }
}

/** Whatever runs has read the file when it started, and stays as it is. */
function write(entry: DecryptedProvider, folder: string): OwnProvider {
  const { ownSettings } = AGENT_OF[entry.cli].providers
  if (!ownSettings) return { ok: false, error: NO_OWN_PROVIDER }
  const file = join(folder, settingsFileName(entry.id))
  try {
    const content = ownSettings.content(entry)
    // mostly the terminal before it has the same, and each write waits for the disk
    if (readText(file) !== content) atomicWrite(file, content, OWNER_ONLY)
    return { ok: true, settings: { option: ownSettings.option, file } }
  } catch (error) {
    return { ok: false, error: `写入终端模型配置失败：${faultText(error)}` }
  }
}

/** An entry has changed: whoever is in the shell of such a terminal may start its agent again by hand. */
export function renewSettings(store: CliProviderStore, providerId: string, folder: string): void {
  const entry = store.providerGetDecrypted(providerId)
  if (entry && existsSync(join(folder, settingsFileName(providerId)))) write(entry, folder)
}

/**
 * The files hold keys in plain text, so they go with their terminals: all at the start and at the end, and each with its
 * entry. An agent that still runs keeps what it has read.
 */
export function removeSettings(folder: string, providerId?: string): void {
  const path = providerId ? join(folder, settingsFileName(providerId)) : folder
  try {
    onceFree(() => rmSync(path, { recursive: true, force: true }))
  } catch (error) {
    log.warn('settings of single terminals stay:', error)
  }
}

export function settingsFileName(providerId: string): string {
  return `provider-${providerId.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 80) || 'provider'}.json`
}
