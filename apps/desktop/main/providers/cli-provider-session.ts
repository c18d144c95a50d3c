import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { cliKeyFromCommand, factsOf } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import { atomicWrite, OWNER_ONLY, onceFree } from '../kit/atomic-write.ts'
import { faultText } from '../kit/fault-text.ts'
import { logOf } from '../kit/log.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import type { CliProviderSwitch } from './cli-provider-switch.ts'

const log = logOf('CliProviders')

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
  const ownSettings = wanted && AGENT_OF[wanted].providers.ownSettings
  if (!ownSettings) return refuse('这个 CLI 不能按终端选择供应商')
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
  const file = join(folder, settingsFileName(providerId))
  return write({ option: ownSettings.option, file }, () => ownSettings.content(entry))
}

/** The same for a terminal that follows the agent's own settings: it keeps the provider that we have switched on. */
export function withProviderOfNow(providerSwitch: CliProviderSwitch, command: string, folder: string): OwnProvider {
  const cli = cliKeyFromCommand(command)
  const ownSettings = cli && AGENT_OF[cli].providers.ownSettings
  if (!ownSettings || providerSwitch.detectStatus(cli) !== 'active') return { ok: false, error: '当前没有激活的供应商' }
  const content = ownSettings.contentOfNow(providerSwitch.places)
  // a file for each content: what runs with another one must not change
  const version = createHash('sha256').update(content).digest('hex').slice(0, 12)
  return write({ option: ownSettings.option, file: join(folder, `now-${version}.json`) }, () => content)
}

function write(settings: SessionSettings, content: () => string): OwnProvider {
  try {
    atomicWrite(settings.file, content(), OWNER_ONLY)
    return { ok: true, settings }
  } catch (error) {
    return { ok: false, error: `写入终端模型配置失败：${faultText(error)}` }
  }
}

/** An entry has changed: whoever is in the shell of such a terminal may start its agent again by hand. */
export function renewSettings(store: CliProviderStore, providerId: string, folder: string): void {
  const file = join(folder, settingsFileName(providerId))
  const cli = store.providerGet(providerId)?.cli
  if (!cli || !existsSync(file)) return
  const { ok } = withOwnProvider(store, cli, providerId, folder)
  // what it says is true no more
  if (!ok) rmSync(file, { force: true })
}

/**
 * The files hold keys in plain text, so they go with their terminals: all at the start and at the end, and those with a
 * certain key when its entry is deleted. An agent that still runs keeps what it has read.
 */
export function removeSettings(folder: string, apiKey = ''): void {
  try {
    const files = existsSync(folder) ? readdirSync(folder).map((name) => join(folder, name)) : []
    const written = JSON.stringify(apiKey).slice(1, -1)
    for (const file of files) {
      if (onceFree(() => readFileSync(file, 'utf8')).includes(written)) onceFree(() => rmSync(file, { force: true }))
    }
  } catch (error) {
    log.warn('settings of single terminals stay:', error)
  }
}

export function settingsFileName(providerId: string): string {
  return `provider-${providerId.replace(/[^A-Za-z0-9_-]/g, '').slice(0, 80) || 'provider'}.json`
}
