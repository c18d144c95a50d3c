import type {
  CcSwitchCandidate,
  CcSwitchScan,
  CliKind,
  LocalConfigCandidate,
  ProviderExportResult,
  ProviderImportResult,
  ProviderPublicView,
  ProviderSource,
} from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import type { ModelsStore, SyncResult } from './models-state.ts'
import { bridgeErrorText, labelOf, type Message } from './provider-rules.ts'

/** How a candidate is known to whoever dismisses it, and to the entry that is made of it. */
function keyOf({ tool, appType, id }: ProviderSource): string {
  return `${tool === 'cc-switch' ? (appType ?? '') : 'local'}|${id ?? ''}`
}

interface Pending {
  readonly ccSwitch: readonly CcSwitchCandidate[]
  readonly local: readonly LocalConfigCandidate[]
}

/** What was found on this machine, is no entry yet, and was not waved away. */
export function pendingImports(
  providers: readonly ProviderPublicView[],
  ccSwitch: CcSwitchScan | undefined,
  local: readonly LocalConfigCandidate[],
): Pending {
  const dismissed = new Set(ccSwitch?.dismissed)
  const taken = new Set(providers.flatMap(({ source }) => (source ? [keyOf(source)] : [])))
  const isNew = (key: string) => !taken.has(key) && !dismissed.has(key)
  return {
    ccSwitch: (ccSwitch?.candidates ?? []).filter(({ source }) => isNew(keyOf(source))),
    // an agent's file may lead to another provider by now than to the one that was taken from it
    local: local.filter(({ key }) => !dismissed.has(key)),
  }
}

/** Empty when there is nothing to offer. */
export function describePending({ ccSwitch, local }: Pending): string {
  const found = [
    ...(ccSwitch.length > 0 ? [`cc-switch 里有 ${ccSwitch.length} 个新供应商`] : []),
    ...(local.length > 0
      ? [`本机 CLI 配置文件里有 ${local.length} 项未收录（${local.map(({ name }) => name).join('、')}）`]
      : []),
  ]
  return found.length > 0 ? `检测到配置变化：${found.join('；')}。同步进应用后即可可视化修改与启停。` : ''
}

/** Undefined: the user has chosen no file. */
function describeExport(result: ProviderExportResult): Message | undefined {
  if (result.canceled) return undefined
  if (!result.ok) return { tone: 'bad', text: `导出失败：${result.error || '未知错误'}` }
  const done = `已导出 ${result.count ?? 0} 条配置到 ${result.filePath ?? ''}`
  const { unreadableKeys = 0 } = result
  return unreadableKeys > 0
    ? { tone: 'warn', text: `${done}；其中 ${unreadableKeys} 条的密钥在本机解不开，文件里没有它们的密钥` }
    : { tone: 'good', text: done }
}

const MOST_NAMED = 3

function describeImport(result: ProviderImportResult): Message | undefined {
  if (result.canceled) return undefined
  if (!result.ok) return { tone: 'bad', text: `导入失败：${result.error || '未知错误'}` }
  const { imported, skipped, failed } = result
  const named = failed.slice(0, MOST_NAMED).map(({ name, why }) => `${name}：${why}`)
  const more = failed.length > MOST_NAMED ? '…' : ''
  const faults = failed.length > 0 ? `；${failed.length} 条失败（${named.join('；')}${more}）` : ''
  return {
    tone: imported + skipped > 0 ? 'good' : 'bad',
    text: `导入完成：新增 ${imported} 条、按 baseUrl+key 判重跳过 ${skipped} 条${faults}`,
  }
}

const refusal = ({ name, why }: { readonly name: string; readonly why: string }) => `${name}（${why}）`

/** Brings along what other tools and the agents' own files know, and a file of entries there and back. */
export class ProviderImports {
  readonly #store: ModelsStore

  constructor(store: ModelsStore) {
    this.#store = store
  }

  /** On the very first start the other tool's entries are taken over without a question. */
  async start(): Promise<void> {
    await this.#rescan()
    const { ccSwitch } = this.#store.state()
    if (!ccSwitch?.available || ccSwitch.candidates.length === 0) return
    const before = this.#entries()
    const answer = await callBridge('cliProviderImportCcSwitch', { mode: 'auto' })
    if (!answer || answer.created === 0) return
    const { created, kept, skipped, failed } = answer
    await this.#synced(before, { created, kept, bad: [...skipped, ...failed].map(refusal) })
  }

  sync(): Promise<void> {
    return this.#store.press(async () => {
      const pending = this.#pending()
      const before = this.#entries()
      let result: Omit<SyncResult, 'agents'> = { created: 0, kept: 0, bad: [] }
      const add = (created: number, kept: number, bad: readonly string[]) => {
        result = { created: result.created + created, kept: result.kept + kept, bad: [...result.bad, ...bad] }
      }

      if (pending.ccSwitch.length > 0) {
        const ids = pending.ccSwitch.flatMap(({ source }) => source.id ?? [])
        const { answer, failure } = await askBridge('cliProviderImportCcSwitch', { mode: 'sync', ids })
        if (!answer) return this.#syncFailed(failure)
        const { ok, error, created, kept, skipped, failed } = answer
        add(created, kept, [...(ok ? [] : [error || 'cc-switch 同步失败']), ...[...skipped, ...failed].map(refusal)])
      }
      if (pending.local.length > 0) {
        const clis = pending.local.map(({ cli }) => cli)
        const { answer, failure } = await askBridge('cliProviderImportLocal', clis)
        if (!answer) return this.#syncFailed(failure)
        const bad = answer.failed.map(({ cli, why }) => refusal({ name: cli, why }))
        add(answer.created, answer.kept, bad)
      }
      await this.#synced(before, result)
    })
  }

  dismiss(): void {
    const { ccSwitch, local } = this.#pending()
    const keys = [...ccSwitch.map(({ source }) => keyOf(source)), ...local.map(({ key }) => key)]
    if (keys.length === 0) return
    void callBridge('cliProviderDismissCcSwitch', keys)
    const scan = this.#store.state().ccSwitch ?? { available: false, skipped: [], dismissed: [], candidates: [] }
    this.#store.change({ ccSwitch: { ...scan, dismissed: [...scan.dismissed, ...keys] } })
  }

  exportFile(clis: readonly CliKind[]): Promise<void> {
    if (clis.length === 0) {
      this.#store.say({ tone: 'bad', text: '导出：请至少勾选一个 CLI' })
      return Promise.resolve()
    }
    return this.#withFile(async () => {
      const { answer, failure } = await askBridge('cliProviderExportProviders', { clis })
      return answer ? describeExport(answer) : { tone: 'bad', text: `导出失败：${bridgeErrorText(failure)}` }
    })
  }

  importFile(): Promise<void> {
    return this.#withFile(async () => {
      const { answer, failure } = await askBridge('cliProviderImportProviders')
      if (answer && answer.imported > 0) void this.#store.refresh().then(() => this.#rescan())
      return answer ? describeImport(answer) : { tone: 'bad', text: `导入失败：${bridgeErrorText(failure)}` }
    })
  }

  #entries(): readonly ProviderPublicView[] {
    return this.#store.state().answer?.providers ?? []
  }

  #pending(): Pending {
    const { ccSwitch, localConfigs } = this.#store.state()
    return pendingImports(this.#entries(), ccSwitch, localConfigs)
  }

  async #synced(before: readonly ProviderPublicView[], result: Omit<SyncResult, 'agents'>): Promise<void> {
    await this.#store.refresh()
    const known = new Set(before.map(({ id }) => id))
    const added = this.#entries().filter(({ id }) => !known.has(id))
    this.#store.change({ synced: { ...result, agents: [...new Set(added.map(({ cli }) => labelOf(cli)))] } })
    await this.#rescan()
  }

  async #rescan(): Promise<void> {
    const [ccSwitch, local] = await Promise.all([
      callBridge('cliProviderScanCcSwitch'),
      callBridge('cliProviderScanLocal'),
    ])
    this.#store.change({ ccSwitch, localConfigs: local?.candidates ?? [] })
  }

  #syncFailed(failure: string): void {
    this.#store.say({ tone: 'bad', text: `同步失败：${bridgeErrorText(failure)}` })
  }

  async #withFile(work: () => Promise<Message | undefined>): Promise<void> {
    if (this.#store.state().isFileBusy) return
    this.#store.hush()
    this.#store.change({ isFileBusy: true })
    const message = await work()
    this.#store.change({ isFileBusy: false })
    if (message) this.#store.say(message)
  }
}
