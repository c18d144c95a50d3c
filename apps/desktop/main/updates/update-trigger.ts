import { HOUR_MS, MINUTE_MS, type UpdateCheckResult } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('Update')

/** However often the window is shown, the cloud is asked no more often. */
const CHECK_PAUSE_MS = 30 * MINUTE_MS
/** What was found earlier may be out of date: then the page checks for itself. */
const PENDING_MS = HOUR_MS

/** Looks for a new version by itself, since Pelora runs for days. */
export class UpdateTrigger {
  readonly found = new Listeners<[result: UpdateCheckResult]>('[Update] found')
  readonly #checkUpdate: () => Promise<UpdateCheckResult>
  #lastAutoCheckAt = Number.NEGATIVE_INFINITY
  #pendingUpdate: { readonly at: number; readonly info: UpdateCheckResult } | undefined

  constructor(checkUpdate: () => Promise<UpdateCheckResult>) {
    this.#checkUpdate = checkUpdate
  }

  async autoCheckUpdate(reason: 'startup' | 'window-shown'): Promise<void> {
    const at = steadyNow()
    if (at - this.#lastAutoCheckAt < CHECK_PAUSE_MS) return
    // before the answer: a check that fails or still runs counts too
    this.#lastAutoCheckAt = at
    const info = await this.#checkUpdate()
    if (!info.updateAvailable || !info.latest) return
    this.#pendingUpdate = { at, info }
    log.info(`发现新版本 ${info.latest.version}（触发：${reason}）`)
    this.found.emit(info)
  }

  /** For a page that was not there yet when it was found. */
  pendingUpdate(): UpdateCheckResult | null {
    const pending = this.#pendingUpdate
    return pending && steadyNow() - pending.at <= PENDING_MS ? pending.info : null
  }
}
