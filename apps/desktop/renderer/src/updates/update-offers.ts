import type { AppVersionRecord, UpdateCheckResult } from '@kelvaron/shared'
import { askBridge, callBridge, onBridgeEvent } from '../base/bridge.ts'
import { PageState } from '../base/page-state.ts'
import { getSetting, setSetting } from '../base/settings.ts'

/** By then the page stands, and the user hasn't begun anything yet. */
const AUTO_CHECK_MS = 4000

export type UpdateOffer = UpdateCheckResult & { readonly latest: AppVersionRecord }

/** A check that the user has asked for. */
export interface ManualCheck {
  readonly state: 'checking' | 'error' | 'latest'
  /** The running version. */
  readonly current: string
  readonly error: string
}

interface UpdateState {
  readonly offer: UpdateOffer | undefined
  readonly check: ManualCheck | undefined
  /** There is a newer version that the user hasn't skipped, whether it is on offer just now or not. */
  readonly isKnown: boolean
}

/** Which new version is offered to the user, and when. */
export class UpdateOffers extends PageState<UpdateState> {
  #hasLooked = false

  constructor() {
    super({ offer: undefined, check: undefined, isKnown: false })
  }

  /** Answers the way to stop. */
  start(): () => void {
    const stopListening = onBridgeEvent('onUpdateAvailable', async (result) => {
      if (await this.#propose(result)) this.set({ isKnown: true })
    })
    const timer = setTimeout(() => void this.#lookOnce(), AUTO_CHECK_MS)
    return () => {
      stopListening()
      clearTimeout(timer)
    }
  }

  readonly checkNow = async (): Promise<void> => {
    if (this.state().check?.state === 'checking') return
    this.set({ check: { state: 'checking', current: '', error: '' } })
    const { answer, failure } = await askBridge('updateCheck')
    setSetting('update:lastCheck', Date.now())
    if (isOffer(answer)) {
      // whoever asks also wants to see a version that was skipped
      this.set({ check: undefined, offer: answer })
      return
    }
    const error = answer ? (answer.error ?? '') : failure || '主进程无响应'
    this.set({ check: { state: error ? 'error' : 'latest', current: answer?.current ?? '', error } })
  }

  readonly closeCheck = (): void => this.set({ check: undefined })

  readonly closeOffer = (): void => this.set({ offer: undefined })

  readonly skip = (version: string): void => setSetting('update:skipped', version)

  async #lookOnce(): Promise<void> {
    if (this.#hasLooked) return
    this.#hasLooked = true
    const pending = await callBridge('updatePending')
    const result = isOffer(pending) ? pending : await callBridge('updateCheck')
    if (result) await this.#propose(result)
  }

  async #propose(result: UpdateCheckResult): Promise<boolean> {
    if (!isOffer(result)) return false
    if (!result.force && (await getSetting('update:skipped')) === result.latest.version) return false
    this.set({ offer: result })
    return true
  }
}

function isOffer(result: UpdateCheckResult | null | undefined): result is UpdateOffer {
  return Boolean(result?.updateAvailable && result.latest)
}
