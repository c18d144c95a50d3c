import type { CliKind, ProviderPublicView, ProviderSwitchAnswer } from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { tellPage } from '../base/page-events.ts'
import type { Balance, ModelsStore } from './models-state.ts'
import { bridgeErrorText, describeActivation, isInUse, isPassing, movedOnto, withOrder } from './provider-rules.ts'

/**
 * An entry is in the agent's files at once. What may take long is asking whether its model answers, and nobody has to
 * wait for that.
 */
const PREFLIGHT_PATIENCE_MS = 1_500

/** What can be done with the entries: from their cards, after an edit, and by itself. */
export class ProviderActions {
  readonly #store: ModelsStore
  #orders = 0
  #activations = 0

  constructor(store: ModelsStore) {
    this.#store = store
  }

  async chooseTab(cli: CliKind): Promise<void> {
    this.#store.hush()
    this.#store.change({ cli })
    await this.#store.refresh()
  }

  async activate({ id }: ProviderPublicView): Promise<void> {
    let turn = 0
    await this.#store.press(async () => {
      turn = ++this.#activations
      this.#store.change({ activatingId: id })
      const answer = await this.#activate(id)
      if (answer && !answer.isPast) this.#store.say(describeActivation(answer))
      await this.#store.refresh()
    }, PREFLIGHT_PATIENCE_MS)
    if (turn === this.#activations) this.#store.change({ activatingId: undefined })
  }

  duplicate({ id, name }: ProviderPublicView): Promise<void> {
    return this.#store.press(async () => {
      const { answer, failure } = await askBridge('cliProviderDuplicate', id)
      if (answer?.ok) {
        this.#store.say({ tone: 'good', text: `已复制「${name}」→「${name}（复制）」` })
        await this.#store.refresh()
      } else {
        const reason = answer ? answer.error || '复制失败' : `复制失败：${bridgeErrorText(failure)}`
        this.#store.say({ tone: 'bad', text: reason })
      }
    })
  }

  remove({ id, name }: ProviderPublicView): Promise<void> {
    return this.#store.press(async () => {
      const { answer, failure } = await askBridge('cliProviderDelete', id)
      if (answer?.ok) this.#store.say({ tone: 'good', text: `已删除「${name}」${answer.also ?? ''}` })
      else if (answer) this.#store.say({ tone: 'bad', text: answer.error || '删除失败' })
      else console.warn('deleting a provider failed:', failure)
      await this.#store.refresh()
    })
  }

  /** Runs beside everything else, one at a time. */
  async test(entry: ProviderPublicView): Promise<void> {
    const { id, cli, name, baseUrl, model, kimiType } = entry
    if (this.#store.state().testingId) return
    this.#store.hush()
    this.#store.change({ testingId: id })
    const { answer, failure } = await askBridge('cliProviderTest', { id, cli, baseUrl, model, kimiType })
    this.#store.change({ testingId: undefined })
    if (answer) this.noteTest(id, answer.ok ? '' : answer.detail)
    const detail = answer?.detail ?? `测试失败：${bridgeErrorText(failure)}`
    this.#store.say({ tone: answer?.ok ? 'good' : 'bad', text: `${name}：${detail}` })
  }

  /** An empty fault: it works. */
  noteTest(id: string, fault: string): void {
    const faults = new Map(this.#store.state().faults)
    if (fault) faults.set(id, fault)
    else faults.delete(id)
    this.#store.change({ faults })
  }

  async askBalance({ id, name, baseUrl }: ProviderPublicView): Promise<void> {
    if (this.#store.state().balances.get(id) === 'asking') return
    const note = (balance: Balance | undefined) =>
      this.#store.change({ balances: new Map(this.#store.state().balances).set(id, balance) })
    note('asking')
    const { answer, failure } = await askBridge('cliProviderBalance', { id, baseUrl })
    note(answer?.ok ? { text: answer.text || '（空）' } : undefined)
    if (answer?.ok) return
    const error = answer ? answer.error : bridgeErrorText(failure)
    this.#store.say({ tone: 'bad', text: `「${name}」：${error || '查不到余额'}` })
  }

  /** Shows the new order at once. `saveOrder` tells the main process when the drag has ended. */
  move(draggedId: string, ontoId: string): boolean {
    const { answer, cli } = this.#store.state()
    if (!answer) return false
    const ids = answer.providers.filter((entry) => entry.cli === cli).map(({ id }) => id)
    const moved = movedOnto(ids, draggedId, ontoId)
    if (moved === ids) return false
    this.#store.change({ answer: { ...answer, providers: withOrder(answer.providers, cli, moved) } })
    return true
  }

  async saveOrder(): Promise<void> {
    const { answer, cli } = this.#store.state()
    const ids = answer?.providers.filter((entry) => entry.cli === cli).map(({ id }) => id) ?? []
    const order = ++this.#orders
    await callBridge('cliProviderReorder', { cli, ids })
    // The list as it was before the next move would throw that one back.
    if (order === this.#orders) await this.#store.refresh()
  }

  /** Whoever adds an agent's first entry means to use it. Nothing else switches one on by itself. */
  async added(id: string): Promise<void> {
    await this.#store.refresh()
    const { answer, cli } = this.#store.state()
    const [entry, ...others] = answer?.providers.filter((known) => known.cli === cli) ?? []
    if (entry?.id === id && entry.hasKey && others.length === 0) await this.activate(entry)
  }

  /** The agent that uses the entry gets its new values too, and terminals hear of them. */
  async saved(id: string, isConfigChanged: boolean): Promise<void> {
    const { answer, cli } = this.#store.state()
    const entry = answer?.providers.find((known) => known.id === id)
    const isUsed = answer !== undefined && entry !== undefined && isInUse(answer, entry)
    if (isConfigChanged) this.noteTest(id, '')
    await this.#store.refresh()
    let isRewritten = false
    if (isUsed) {
      let applied: ProviderSwitchAnswer | undefined
      await this.#store.work(async () => {
        applied = await this.#activate(id)
        if (!applied) return
        const { tone, text } = describeActivation(applied)
        const isWell = applied.ok && applied.preflight?.ok !== false
        if (!applied.isPast) this.#store.say({ tone, text: isWell ? `条目已更新并重写配置文件：${text}` : text })
        await this.#store.refresh()
      }, PREFLIGHT_PATIENCE_MS)
      if (!applied) return
      isRewritten = applied.ok && !applied.isPast
    }
    if (!isConfigChanged) return
    tellPage('kelvaron:cli-provider-updated', { id, cli, global: isRewritten })
  }

  async #activate(id: string): Promise<ProviderSwitchAnswer | undefined> {
    const written = setTimeout(() => void this.#store.refresh(), PREFLIGHT_PATIENCE_MS)
    const { answer, failure } = await askBridge('cliProviderActivate', { id, preflight: true })
    clearTimeout(written)
    if (!answer) console.warn('switching a provider on failed:', failure)
    const { preflight } = answer ?? {}
    if (preflight && (preflight.ok || !isPassing(preflight))) this.noteTest(id, preflight.ok ? '' : preflight.detail)
    return answer
  }
}
