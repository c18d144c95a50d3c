import type { CliRuntime, CliRuntimesAnswer } from '@kelvaron/shared'
import { askBridge, callBridge } from '../base/bridge.ts'
import { tellPage } from '../base/page-events.ts'
import type { ModelsStore } from './models-state.ts'
import { bridgeErrorText, labelOf } from './provider-rules.ts'

/** While the user installs Node.js, it is looked for this often and this long. */
const LOOK_EVERY_MS = 4_000
const LOOK_FOR_MS = 10 * 60_000

/** Which agents and whether npm are installed, and help with what is missing. */
export class AgentPrograms {
  readonly #store: ModelsStore
  readonly #onInstalling: () => void
  #looking: ReturnType<typeof setInterval> | undefined
  /** A command was started that brings a program, and may end at any time. */
  #isInstalling = false
  /** Where each agent was installed last, and the mirror set: a second command beside the first would spoil both. */
  readonly #terminals = new Map<string, string>()

  /** `onInstalling` shows the terminals, where the commands run. */
  constructor(store: ModelsStore, onInstalling: () => void) {
    this.#store = store
    this.#onInstalling = onInstalling
  }

  stop(): void {
    clearInterval(this.#looking)
    this.#looking = undefined
  }

  /** `anew` doesn't take what was found a moment ago for an answer. */
  async detect(anew: boolean): Promise<CliRuntimesAnswer | undefined> {
    const answer = await callBridge('cliProviderRuntimes', { refresh: anew })
    if (answer) this.#store.change({ runtimes: answer })
    return answer
  }

  /** When the user comes back to the screen. */
  detectChanges(): Promise<unknown> {
    return this.detect(this.#isInstalling)
  }

  /** For the button that says: it is installed now. */
  async detectAgain(): Promise<void> {
    if (this.#store.state().isDetecting) return
    this.#store.change({ isDetecting: true })
    await this.detect(true)
    this.#store.change({ isDetecting: false })
  }

  async downloadNode(mirror: boolean): Promise<void> {
    this.#store.hush()
    const { answer, failure } = await askBridge('cliProviderOpenNodeDownload', { mirror })
    if (answer?.ok) {
      this.#lookForNode()
      this.#store.say({ tone: 'good', text: '已打开 Node.js 安装包下载；安装完成后会自动检测，无需重启应用。' })
      return
    }
    const { error, url } = answer ?? { error: bridgeErrorText(failure) }
    const text = `打开下载失败${error ? `：${error}` : ''}${url ? `。下载地址：${url}` : ''}`
    this.#store.say({ tone: 'bad', text })
  }

  install(runtime: CliRuntime): Promise<void> {
    return this.#runInTerminal(runtime.installCommand, `安装 ${labelOf(runtime.cli)}`, runtime.cli)
  }

  installFromMirror(runtime: CliRuntime): Promise<void> {
    return this.#runInTerminal(runtime.mirrorInstallCommand, `镜像安装 ${labelOf(runtime.cli)}`, runtime.cli)
  }

  installMirror(runtime: CliRuntime): Promise<void> {
    return this.#runInTerminal(runtime.mirrorConfigCommand, '配置 npm 镜像源')
  }

  #runInTerminal(initialCommand: string, label: string, subject = label): Promise<void> {
    return this.#store.press(async () => {
      const before = this.#terminals.get(subject)
      const open = before && (await callBridge('shellList'))?.sessions.some(({ sessionId }) => sessionId === before)
      if (before && open) {
        tellPage('kelvaron:show-terminal', before)
        this.#onInstalling()
        this.#store.say({ tone: 'good', text: '上次的安装在这个终端里。要重新安装，先关闭它' })
        return
      }
      const options = { kind: 'local', initialCommand, label, group: '环境准备' } as const
      const { answer, failure } = await askBridge('shellSpawn', '', options)
      if (answer?.sessionId) {
        this.#isInstalling = true
        this.#terminals.set(subject, answer.sessionId)
        tellPage('kelvaron:show-terminal', answer.sessionId)
        this.#onInstalling()
      } else {
        const reason = answer ? `打开终端失败：${answer.error || '未知错误'}` : `安装失败：${bridgeErrorText(failure)}`
        this.#store.say({ tone: 'bad', text: reason })
      }
    })
  }

  #lookForNode(): void {
    if (this.#looking) return
    const since = Date.now()
    this.#looking = setInterval(async () => {
      if (Date.now() - since > LOOK_FOR_MS) this.stop()
      else if ((await this.detect(true))?.npmAvailable) this.stop()
    }, LOOK_EVERY_MS)
  }
}
