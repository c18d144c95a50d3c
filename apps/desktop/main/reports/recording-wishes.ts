import { LOCAL_USER_ID } from '../cloud/cloud-auth.ts'
import type { SettingAccess } from '../kit/setting-access.ts'

/**
 * Whose work is recorded. The setting speaks for whoever is logged in; each one's wish is noted, since his work may go
 * on after he has left.
 */
export class RecordingWishes {
  readonly #settings: SettingAccess
  readonly #getUserId: () => string

  constructor(settings: SettingAccess, getUserId: () => string) {
    this.#settings = settings
    this.#getUserId = getUserId
    // earlier versions noted nothing; just after a login the settings may still be those of the user before
    const syncedUser = settings.getSetting('account.syncedUser')
    if (!syncedUser || syncedUser === getUserId()) this.note(settings.getSetting('feishu.report.enabled'))
  }

  isRecorded(userId: string): boolean {
    if (userId === LOCAL_USER_ID) return this.#settings.getSetting('feishu.report.enabled')
    return !this.#offFor().includes(userId)
  }

  /** What the user who is logged in has chosen. */
  note(isOn: boolean): void {
    const userId = this.#getUserId()
    if (userId === LOCAL_USER_ID || isOn === this.isRecorded(userId)) return
    const others = this.#offFor().filter((id) => id !== userId)
    this.#settings.setSetting('feishu.report.offFor', [...others, ...(isOn ? [] : [userId])].join(' '))
  }

  #offFor(): string[] {
    return this.#settings.getSetting('feishu.report.offFor').split(' ')
  }
}
