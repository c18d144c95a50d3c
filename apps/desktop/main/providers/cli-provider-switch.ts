import { CLI_KINDS, type CliKind, type ProviderSwitchStatus } from '@kelvaron/shared'
import { AGENT_OF } from '../agents/agents.ts'
import type { SwitchTools } from '../agents/config/agent-settings.ts'
import type { ProviderSwitchResult } from '../agents/config/switch.ts'
import type { Places } from '../agents/places.ts'
import { settingsReaders } from '../agents/settings-readers.ts'
import { logOf } from '../kit/log.ts'
import { isAlive } from '../kit/process-tree.ts'
import type { CliProviderStore } from './cli-provider-store.ts'
import { repositoryText } from './repositories.ts'

const log = logOf('CliProviders')

const CHECK_READERS_MS = 10_000

interface Switched extends ProviderSwitchResult {
  readonly cli?: CliKind
}

interface ApplyOptions {
  readonly cli?: CliKind | undefined
  readonly isFinishing?: boolean
}

/**
 * Makes an agent use a provider by writing it into the agent's own files: the terminals' environment carries no keys.
 * Sessions that run already keep what they have read. Nothing is ever rewritten unasked.
 */
export class CliProviderSwitch {
  readonly #store: CliProviderStore
  readonly #tools: SwitchTools
  #followersOf: (cli: CliKind, keptId: string | null) => readonly string[] = () => []
  #lastTurn: Promise<unknown> = Promise.resolve()
  /** Which agents run is asked anew after each way back, and an earlier answer then counts for nothing. */
  #finishing = 0
  #checking: NodeJS.Timeout | undefined

  constructor(store: CliProviderStore, places: Places, readersOf = settingsReaders) {
    this.#store = store
    this.#tools = { store, ...places, readersOf: (cli) => readersOf(cli, places) }
    // the application may have ended before
    for (const cli of CLI_KINDS) void this.#finishSwitch(cli)
    void this.#finishRestores()
  }

  get places(): Places {
    return this.#tools
  }

  /** Who knows the names of terminals whose agent goes along with a switch, or keeps the provider of before, `keptId`. */
  setFollowers(followersOf: (cli: CliKind, keptId: string | null) => readonly string[]): void {
    this.#followersOf = followersOf
  }

  /** Null: the agent `cli` gets its own settings back. */
  applyProvider(id: string | null, options: ApplyOptions = {}): Promise<Switched> {
    return this.inTurn((apply) => apply(id, options))
  }

  /** One change after the other, in the order of the user's presses. `apply` is `applyProvider` for whoever has the turn. */
  inTurn<Result>(change: (apply: CliProviderSwitch['applyProvider']) => Promise<Result>): Promise<Result> {
    const turn = this.#lastTurn.then(() => change((id, options) => this.#apply(id, options)))
    this.#lastTurn = turn.catch(() => {})
    return turn
  }

  async #apply(id: string | null, { cli: wanted, isFinishing = false }: ApplyOptions = {}): Promise<Switched> {
    const before = wanted ? this.#store.activeId(wanted) : null
    const { isFollowed, keyFile, ...result } = await (id === null ? this.#restore(wanted) : this.#use(id, isFinishing))
    const { cli, detail } = result
    const isReadAgain = isFollowed !== undefined && cli && AGENT_OF[cli].providers.ownSettings
    const followers = isReadAgain ? this.#followersOf(cli, isFollowed ? null : before) : []
    const what = isFollowed ? '也会跟着切换' : '仍用原来的供应商，重新打开后才恢复'
    const also = [
      result.also,
      followers.length > 0 && `；${followers.map((name) => `「${name}」`).join('')}里正在进行的对话${what}`,
      keyFile && (await repositoryText(keyFile, this.places.home)),
    ]
    const text = also.filter(Boolean).join('')
    return text ? { ...result, detail: detail + text, also: text } : result
  }

  async #use(id: string, isFinishing: boolean): Promise<Switched> {
    const entry = this.#store.providerGetDecrypted(id)
    if (!entry) {
      const reason = '（这台电脑解不开保存的密钥，请重新填写 API Key）'
      return { ok: false, detail: `供应商不存在，或保存的密钥无法解密${reason}` }
    }
    const { cli, apiKey } = entry
    if (apiKey === '') return { ok: false, detail: '该供应商未配置 API Key，请先点「编辑」填写', cli }
    return { ...(await AGENT_OF[cli].providers.apply({ ...this.#tools, isFinishing }, entry)), cli }
  }

  async #restore(cli: CliKind | undefined): Promise<Switched> {
    if (!cli) return { ok: false, detail: '恢复官方默认需要指定 cli' }
    if (!CLI_KINDS.includes(cli)) return { ok: false, detail: `未知的 CLI 类型：${cli}` }
    const result = await AGENT_OF[cli].providers.restore(this.#tools)
    void this.#finishRestores()
    return { ...result, cli }
  }

  async #finishSwitch(cli: CliKind): Promise<void> {
    const { activeId = '', begun } = this.#store.readWriteState(cli) ?? {}
    if (!begun) return
    const { ok, detail } = await this.applyProvider(begun === 'switch' ? activeId : null, { cli, isFinishing: true })
    log.warn(`the ${begun} of ${cli} was cut off and ${ok ? 'is done now' : 'waits for the next start'}: ${detail}`)
  }

  /**
   * Some agents read their settings again while they run, at once or only when their computer wakes up. What the way back
   * tells them there stays until they have ended.
   */
  async #finishRestores(): Promise<void> {
    clearTimeout(this.#checking)
    const turn = ++this.#finishing
    const open = CLI_KINDS.filter((cli) => this.#store.readWriteState(cli)?.activeId === '')
    try {
      const readers = await Promise.all(open.map((cli) => this.#tools.readersOf(cli)))
      if (turn === this.#finishing) {
        const pids = readers.flat().map(({ pid }) => pid)
        this.#finishAfter(pids, open)
      }
    } catch (error) {
      log.warn('it is not known which agents run, so their settings wait for the next start:', error)
    }
  }

  /** `pids`: agents that may have read a provider's settings which are gone from their files. */
  #finishAfter(pids: readonly number[], open: readonly CliKind[]): void {
    const running = pids.filter(isAlive)
    if (running.length > 0) {
      this.#checking = setTimeout(() => this.#finishAfter(running, open), CHECK_READERS_MS).unref()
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
    this.#finishing++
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
