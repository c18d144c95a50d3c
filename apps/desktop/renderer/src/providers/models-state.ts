import {
  type CcSwitchScan,
  CLI_KINDS,
  type CliKind,
  type CliRuntimesAnswer,
  type LocalConfigCandidate,
  type ProviderListAnswer,
} from '@kelvaron/shared'
import { askBridge } from '../base/bridge.ts'
import { PageState } from '../base/page-state.ts'
import { dropToast, showToast, type ToastTone } from '../widgets/toasts.ts'
import type { Message } from './provider-rules.ts'

/** A warning says what may go wrong later, and needs longer to read than what is done. */
const TOAST_MS: Record<ToastTone, number> = { good: 3_500, warn: 12_000, bad: 8_000 }

export type Balance = 'asking' | { readonly text: string }

export interface SyncResult {
  readonly created: number
  /** Those that got new entries, by name: the one in front may be none of them. */
  readonly agents: readonly string[]
  readonly kept: number
  /** What could not be taken over, and why. */
  readonly bad: readonly string[]
}

interface ModelsState {
  readonly cli: CliKind
  readonly answer: ProviderListAnswer | undefined
  readonly runtimes: CliRuntimesAnswer | undefined
  /** The agents' programs are looked for anew. */
  readonly isDetecting: boolean
  /** Something is changing the entries or an agent's files. */
  readonly busy: boolean
  readonly activatingId: string | undefined
  readonly testingId: string | undefined
  readonly balances: ReadonlyMap<string, Balance | undefined>
  /** Why an entry's last test failed. */
  readonly faults: ReadonlyMap<string, string>
  readonly ccSwitch: CcSwitchScan | undefined
  readonly localConfigs: readonly LocalConfigCandidate[]
  readonly synced: SyncResult | undefined
  /** The file of an export or import is being chosen, read or written. */
  readonly isFileBusy: boolean
}

/** Survives the screen, so that its next one stands at once. */
const lastAnswers: { list?: ProviderListAnswer; runtimes?: CliRuntimesAnswer } = {}

/** What the models screen shows. Its operations share it, and with it the one line that reports on the last press. */
export class ModelsStore extends PageState<ModelsState> {
  #changes = 0
  #toastId = 0

  constructor() {
    super({
      cli: CLI_KINDS[0]!,
      answer: lastAnswers.list,
      runtimes: lastAnswers.runtimes,
      isDetecting: false,
      busy: false,
      activatingId: undefined,
      testingId: undefined,
      balances: new Map(),
      faults: new Map(),
      ccSwitch: undefined,
      localConfigs: [],
      synced: undefined,
      isFileBusy: false,
    })
  }

  change(fields: Partial<ModelsState>): void {
    if (fields.answer) lastAnswers.list = fields.answer
    if (fields.runtimes) lastAnswers.runtimes = fields.runtimes
    this.set(fields)
  }

  say({ tone, text }: Message): void {
    this.hush()
    this.#toastId = showToast(text, tone, TOAST_MS[tone])
  }

  hush(): void {
    dropToast(this.#toastId)
  }

  /** For the user's presses: another one while something is changing does nothing. */
  async press(change: () => Promise<void>, patienceMs?: number): Promise<void> {
    if (this.state().busy) return
    this.hush()
    await this.work(change, patienceMs)
  }

  /** After `patienceMs` the user may go on, although the end of this work is still to come. */
  async work(change: () => Promise<void>, patienceMs?: number): Promise<void> {
    let isHeld = true
    const release = () => {
      if (isHeld) this.#changes -= 1
      isHeld = false
      this.change({ busy: this.#changes > 0 })
    }
    this.#changes += 1
    this.change({ busy: true })
    const timer = patienceMs === undefined ? undefined : setTimeout(release, patienceMs)
    try {
      await change()
    } finally {
      clearTimeout(timer)
      release()
    }
  }

  /** Keeps the old list where nobody answers. */
  async refresh(): Promise<void> {
    const { answer, failure } = await askBridge('cliProviderList')
    if (answer) this.change({ answer: keepKnown(answer, this.state().answer) })
    else this.say({ tone: 'bad', text: `读取供应商列表失败：${failure || '没有回应'}` })
  }
}

/** Entries that haven't changed stay the same objects, so that their cards needn't be drawn again. */
function keepKnown(answer: ProviderListAnswer, before: ProviderListAnswer | undefined): ProviderListAnswer {
  const known = new Map(before?.providers.map((entry) => [JSON.stringify(entry), entry]))
  return { ...answer, providers: answer.providers.map((entry) => known.get(JSON.stringify(entry)) ?? entry) }
}
