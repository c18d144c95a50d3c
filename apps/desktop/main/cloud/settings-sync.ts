import {
  accountSettings,
  amount,
  amountOrZero,
  flag,
  maybe,
  otherwise,
  read,
  record,
  type SettingName,
  settingText,
  settingValue,
  tableOf,
  text,
} from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { SettingTexts } from '../kit/setting-access.ts'
import { type CloudAuth, LOCAL_USER_ID, netErrText } from './cloud-auth.ts'
import { CloudClient } from './cloud-request.ts'
import type { DeviceIdentity } from './device-identity.ts'

const log = logOf('SettingsSync')

/** Whom the other two notes are about. */
const SYNCED_USER_KEY = 'account.syncedUser'
/** When the cloud's copy was changed that this computer knows. */
const SYNCED_AT_KEY = 'account.syncedAt'
/** What was chosen on this computer and hasn't reached the cloud yet, joined by blanks. */
const UNSENT_KEY = 'account.unsent'

const SETTINGS_PATH = '/api/v1/user-settings'
const GET_TIMEOUT_MS = 5000
const PUT_TIMEOUT_MS = 6000
/** The answer to a push that builds on an older copy. */
const NEWER_COPY = 409
/** Two computers that both push would meet again only by chance. */
const MOST_ATTEMPTS = 3
/** Changes often come in pairs, such as two switches of one screen. */
const PUSH_DELAY_MS = 2000

const cloudCopy = record({ settings: otherwise(tableOf(text), {}), updatedAt: amountOrZero })
const pushed = record({ ok: maybe(flag), updatedAt: maybe(amount) })

/** Runs the immediate effects of a setting that comes from the cloud. */
type Apply = (name: SettingName, text: string) => unknown

/** Carries the account settings to the user's other computers. The local store stays the working copy. */
export class AccountSettingsSync {
  readonly #auth: CloudAuth
  readonly #cloud: CloudClient
  readonly #device: DeviceIdentity
  #settings: SettingTexts | undefined
  #apply: Apply = () => undefined
  #pushTimer: NodeJS.Timeout | undefined
  /** Whose copy the cloud has answered since this start. */
  #comparedUserId = ''

  constructor(auth: CloudAuth, device: DeviceIdentity) {
    this.#auth = auth
    this.#cloud = new CloudClient(auth)
    this.#device = device
  }

  /**
   * Once, after the login was restored. The answered promise ends when both sides have been compared; nobody has to wait
   * for it.
   */
  async initAccountSettingsSync(settings: SettingTexts, apply: Apply): Promise<void> {
    if (this.#settings) return
    this.#settings = settings
    this.#apply = apply
    await this.compareWithCloud()
  }

  /**
   * Takes over what the account has newer, but for what was chosen here meanwhile: that goes there. Also whenever another
   * user logs in.
   */
  async compareWithCloud(attempts = MOST_ATTEMPTS): Promise<void> {
    const settings = this.#settings
    if (!settings) return
    const userId = this.#auth.getEffectiveUserId()
    const isStillHere = () => this.#settings === settings && userId === this.#auth.getEffectiveUserId()
    const answer = await this.#cloud.json(SETTINGS_PATH, cloudCopy, { timeoutMs: GET_TIMEOUT_MS })
    // the answer of an account that has been left meanwhile is nobody's business any more
    if (!answer || !isStillHere()) return
    this.#comparedUserId = userId

    const { updatedAt } = answer
    const before = settings.getSetting(SYNCED_USER_KEY) ?? LOCAL_USER_ID
    const isAfterOther = before !== userId && before !== LOCAL_USER_ID
    this.#beginNotes(settings)
    const unsent = this.#unsent(settings)
    if (updatedAt > this.#syncedAt(settings) || isAfterOther) {
      const news = accountSettings.flatMap((key) => {
        // what the user before him has chosen is no choice of his, such as to record nothing
        const value = answer.settings[key] ?? (isAfterOther && settings.getSetting(key) ? '' : undefined)
        return value === undefined || unsent.includes(key) ? [] : [{ key, value }]
      })
      for (const { key, value } of news) settings.setSetting(key, value)
      settings.setSetting(SYNCED_AT_KEY, String(updatedAt))
      log.info('bootstrapped from cloud (account keys)')
      for (const { key, value } of news) {
        if (isStillHere()) await this.#applyOne(key, value || settingText(settingValue(key, value)))
      }
      if (!isStillHere()) return
    }
    const isFirst = updatedAt === 0 && Object.keys(snapshot(settings)).length > 0
    if (isFirst || unsent.length > 0) await this.#push(updatedAt, attempts)
  }

  /** The cloud can be reached again: it may have been away at the start, at the login or at the last choice. */
  async catchUp(): Promise<void> {
    const isBehind = this.#settings && this.#unsent(this.#settings).length > 0
    if (isBehind || this.#comparedUserId !== this.#auth.getEffectiveUserId()) await this.compareWithCloud()
  }

  /** After every write of a setting. */
  onAccountSettingChanged(key: string): void {
    if (!isAccountKey(key)) return
    if (this.#settings) {
      this.#beginNotes(this.#settings)
      this.#settings.setSetting(UNSENT_KEY, [...new Set([...this.#unsent(this.#settings), key])].join(' '))
    }
    clearTimeout(this.#pushTimer)
    const userId = this.#auth.getEffectiveUserId()
    this.#pushTimer = setTimeout(() => {
      // a user who has left meanwhile doesn't leave these settings to the next one
      if (userId === this.#auth.getEffectiveUserId()) this.sendNow()
    }, PUSH_DELAY_MS)
    this.#pushTimer.unref()
  }

  /** What still waits, before its user leaves: the next one's choices take its place here. */
  sendNow(): void {
    clearTimeout(this.#pushTimer)
    const settings = this.#settings
    const isOwn = settings?.getSetting(SYNCED_USER_KEY) === this.#auth.getEffectiveUserId()
    if (settings && isOwn && this.#unsent(settings).length > 0) void this.#push(this.#syncedAt(settings))
  }

  /** Before the settings store closes: a closed store looks empty, and the cloud must not take that for the truth. */
  dispose(): void {
    clearTimeout(this.#pushTimer)
    this.#settings = undefined
  }

  async #applyOne(key: SettingName, value: string): Promise<void> {
    try {
      await this.#apply(key, value)
    } catch (error) {
      log.warn(`${key} not applied:`, error)
    }
  }

  async #push(baseUpdatedAt: number, attempts = MOST_ATTEMPTS): Promise<void> {
    const settings = this.#settings
    if (!settings) return
    const userId = this.#auth.getEffectiveUserId()
    const sent = snapshot(settings)
    const call = {
      method: 'PUT',
      headers: { 'X-Kelvaron-Device-Id': this.#device.getDeviceId() },
      body: { settings: sent, baseUpdatedAt },
      timeoutMs: PUT_TIMEOUT_MS,
    } as const
    try {
      const response = await this.#cloud.send(SETTINGS_PATH, call)
      const answer = read(pushed, await response.json().catch(() => undefined))
      if (this.#settings !== settings || userId !== this.#auth.getEffectiveUserId()) return
      if (answer?.ok && answer.updatedAt !== undefined) {
        settings.setSetting(SYNCED_AT_KEY, String(answer.updatedAt))
        const stillUnsent = this.#unsent(settings).filter(
          (key) => (settings.getSetting(key) ?? '') !== (sent[key] ?? ''),
        )
        settings.setSetting(UNSENT_KEY, stillUnsent.join(' '))
      } else if (response.status === NEWER_COPY && attempts > 1) {
        await this.compareWithCloud(attempts - 1)
      }
    } catch (error) {
      // the next comparison sends what is still unsent
      log.info(`settings not sent: ${netErrText(error)}`)
    }
  }

  /** What is noted about another user says nothing of this one: his copy has a time of its own, his choices are his. */
  #beginNotes(settings: SettingTexts): void {
    const userId = this.#auth.getEffectiveUserId()
    const noted = settings.getSetting(SYNCED_USER_KEY)
    if (noted === userId) return
    settings.setSetting(SYNCED_USER_KEY, userId)
    // earlier versions didn't note whom they meant
    if (!noted) return
    settings.setSetting(SYNCED_AT_KEY, '')
    settings.setSetting(UNSENT_KEY, '')
  }

  #syncedAt(settings: SettingTexts): number {
    return Number(settings.getSetting(SYNCED_AT_KEY)) || 0
  }

  #unsent(settings: SettingTexts): SettingName[] {
    return settings.getSetting(UNSENT_KEY)?.split(' ').filter(isAccountKey) ?? []
  }
}

function isAccountKey(key: string): key is SettingName {
  return accountSettings.some((accountKey) => accountKey === key)
}

/** The account settings that have a value. */
function snapshot(settings: SettingTexts): Record<string, string> {
  const values: Record<string, string> = {}
  for (const key of accountSettings) {
    const value = settings.getSetting(key)
    if (value) values[key] = value
  }
  return values
}
