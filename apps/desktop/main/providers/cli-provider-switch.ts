import { CLI_KINDS, type CliKind, type ProviderSwitchStatus } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { ProviderSwitchResult, SwitchTools } from '../agents/config/switch.ts'
import type { Places } from '../agents/places.ts'
import { settingsReaders } from '../agents/settings-readers.ts'
import { logOf } from '../kit/log.ts'
import { isAlive } from '../kit/process-tree.ts'
import type { CliProviderStore } from './cli-provider-store.ts'

const log = logOf('CliProviders')

const CHECK_READERS_MS = 10_000

/**
 * Makes an agent use a provider by writing it into the agent's own files: the terminals' environment carries no keys.
 * Sessions that run already keep what they have read. Nothing is ever rewritten unasked.
 */
export class CliProviderSwitch {
  readonly #store: CliProviderStore
  readonly #tools: SwitchTools
  #followersOf: (cli: CliKind, keptId: string | null) => readonly string[] = () => []
  /** Agents that may have read a provider's settings which are gone from their files, by their processes. */
  #readers: readonly number[] = []
  #checking: NodeJS.Timeout | undefined

  constructor(store: CliProviderStore, places: Places, readersOf = settingsReaders) {
    this.#store = store
    this.#tools = { store, ...places, readersOf: (cli) => readersOf(cli, places) }
    // the application may have ended before
    this.#finishRestores()
  }

  get places(): Places {
    return this.#tools
  }

  /** Who knows the names of terminals whose agent goes along with a switch, or keeps the provider of before, `keptId`. */
  setFollowers(followersOf: (cli: CliKind, keptId: string | null) => readonly string[]): void {
    this.#followersOf = followersOf
  }

  /** Null: the agent `cli` gets its own settings back. */
  applyProvider(id: string | null, options: { readonly cli?: CliKind | undefined } = {}): ProviderSwitchResult {
    const before = (options.cli && this.#store.readWriteState(options.cli)?.activeId) || null
    const { isFollowed, ...result } = id === null ? this.#restore(options.cli) : this.#use(id)
    const { cli, detail } = result
    const isReadAgain = isFollowed !== undefined && cli && AGENT_OF[cli].providers.ownSettings
    const followers = isReadAgain ? this.#followersOf(cli, isFollowed ? null : before) : []
    if (followers.length === 0) return result
    const what = isFollowed ? '也会跟着切换' : '仍用原来的供应商，重新打开后才恢复'
    const also = `；${followers.map((name) => `「${name}」`).join('')}里正在进行的对话${what}`
    return { ...result, detail: detail + also, also }
  }

  #use(id: string): ProviderSwitchResult {
    const entry = this.#store.providerGetDecrypted(id)
    if (!entry) {
      const reason = '（这台电脑解不开保存的密钥，请重新填写 API Key）'
      return { ok: false, detail: `供应商不存在，或保存的密钥无法解密${reason}` }
    }
    if (entry.apiKey === '') return { ok: false, detail: '该供应商未配置 API Key，请先点「编辑」填写', cli: entry.cli }
    return AGENT_OF[entry.cli].providers.apply(this.#tools, entry)
  }

  #restore(cli: CliKind | undefined): ProviderSwitchResult {
    if (!cli) return { ok: false, detail: '恢复官方默认需要指定 cli' }
    if (!CLI_KINDS.includes(cli)) return { ok: false, detail: `未知的 CLI 类型：${cli}` }
    const result = AGENT_OF[cli].providers.restore(this.#tools)
    this.#finishRestores()
    return result
  }

  /**
   * Some agents read their settings again while they run, at once or only when their computer wakes up. What the way back
   * tells them there stays until they have ended.
   */
  #finishRestores(): void {
    clearTimeout(this.#checking)
    const isOpen = (cli: CliKind) => this.#store.readWriteState(cli)?.activeId === ''
    const open = CLI_KINDS.filter(isOpen)
    try {
      this.#readers = open.flatMap((cli) => this.#tools.readersOf(cli)).map(({ pid }) => pid)
      this.#checkReaders(open)
    } catch (error) {
      log.warn('it is not known which agents run, so their settings wait for the next start:', error)
    }
  }

  #checkReaders(open: readonly CliKind[]): void {
    this.#readers = this.#readers.filter(isAlive)
    if (this.#readers.length > 0) {
      this.#checking = setTimeout(() => this.#checkReaders(open), CHECK_READERS_MS).unref()
      return
    }
    for (const cli of open) {
      try {
        AGENT_OF[cli].providers.ownSettings?.finishRestore(this.#tools)
      } catch (error) {
        log.warn(`the settings of ${cli} wait for the next start:`, error)
      }
    }
  }

  dispose(): void {
    clearTimeout(this.#checking)
  }

  detectStatus(cli: CliKind): ProviderSwitchStatus {
    try {
      return AGENT_OF[cli].providers.status(this.#tools)
    } catch {
      // unreadable, so not what we wrote
      return 'external'
    }
  }
}
