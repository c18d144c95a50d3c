import {
  accountSettings,
  amount,
  amountOrZero,
  flag,
  maybe,
  otherwise,
  type ReadBy,
  read,
  readJson,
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

/** Whose settings stand here. */
const SYNCED_USER_KEY = 'account.syncedUser'
/** Somebody has chosen among those of the user before him, since the cloud hadn't told his own yet. */
const SEVERAL_USERS = '-'
/** When his copy in the cloud was changed, as far as this computer knows. */
const SYNCED_AT_KEY = 'account.syncedAt'
/** What each user has chosen on this computer that hasn't reached the cloud yet. It waits here until he is back. */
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
const choices = tableOf(text)
type Choices = ReadBy<typeof choices>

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
    // earlier versions didn't note whose settings these are
    const before = settings.getSetting(SYNCED_USER_KEY) || userId
    const isAfterOther = before !== userId && before !== LOCAL_USER_ID
    const unsent = this.#unsent(settings, userId)
    settings.setSetting(SYNCED_USER_KEY, userId)
    if (updatedAt > this.#syncedAt(settings) || before !== userId) {
      const news = accountSettings.flatMap((key) => {
        const here = settings.getSetting(key)
        if (unsent[key] !== undefined) return unsent[key] === (here ?? '') ? [] : [{ key, value: unsent[key] }]
        // what the user before him has chosen is no choice of his, such as to record nothing
        const value = answer.settings[key] ?? (isAfterOther && here ? '' : undefined)
        return value === undefined ? [] : [{ key, value }]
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
    if (isFirst || Object.keys(unsent).length > 0) await this.#push(updatedAt, attempts)
  }

  /** The cloud can be reached again: it may have been away at the start, at the login or at the last choice. */
  async catchUp(): Promise<void> {
    const userId = this.#auth.getEffectiveUserId()
    const isBehind = this.#settings && Object.keys(this.#unsent(this.#settings, userId)).length > 0
    if (isBehind || this.#comparedUserId !== userId) await this.compareWithCloud()
  }

  /** After every write of a setting. */
  onAccountSettingChanged(key: string): void {
    const settings = this.#settings
    const name = accountSettings.find((accountName) => accountName === key)
    if (!settings || !name) return
    const userId = this.#auth.getEffectiveUserId()
    this.#noteChoiceOf(settings, userId)
    this.#noteUnsent(settings, userId, { ...this.#unsent(settings, userId), [name]: settings.getSetting(name) ?? '' })
    clearTimeout(this.#pushTimer)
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
    const userId = this.#auth.getEffectiveUserId()
    if (!settings || Object.keys(this.#unsent(settings, userId)).length === 0) return
    const isOwn = settings.getSetting(SYNCED_USER_KEY) === userId
    void (isOwn ? this.#push(this.#syncedAt(settings)) : this.compareWithCloud())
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
      if (this.#settings !== settings) return
      const isStillHere = userId === this.#auth.getEffectiveUserId()
      if (answer?.ok && answer.updatedAt !== undefined) {
        const unsent = Object.entries(this.#unsent(settings, userId))
        const missed = unsent.filter(([key, value]) => value !== (sent[key] ?? ''))
        this.#noteUnsent(settings, userId, Object.fromEntries(missed))
        if (isStillHere) settings.setSetting(SYNCED_AT_KEY, String(answer.updatedAt))
      } else if (isStillHere && response.status === NEWER_COPY && attempts > 1) {
        await this.compareWithCloud(attempts - 1)
      }
    } catch (error) {
      // the next comparison sends what is still unsent
      log.info(`settings not sent: ${netErrText(error)}`)
    }
  }

  #noteChoiceOf(settings: SettingTexts, userId: string): void {
    const before = settings.getSetting(SYNCED_USER_KEY) || LOCAL_USER_ID
    if (before === userId) return
    settings.setSetting(SYNCED_USER_KEY, before === LOCAL_USER_ID ? userId : SEVERAL_USERS)
    settings.setSetting(SYNCED_AT_KEY, '')
  }

  #syncedAt(settings: SettingTexts): number {
    return Number(settings.getSetting(SYNCED_AT_KEY)) || 0
  }

  #unsent(settings: SettingTexts, userId: string): Choices {
    return this.#allUnsent(settings)[userId] ?? {}
  }

  #allUnsent(settings: SettingTexts): Readonly<Record<string, Choices>> {
    return readJson(tableOf(choices), settings.getSetting(UNSENT_KEY) ?? '') ?? {}
  }

  #noteUnsent(settings: SettingTexts, userId: string, unsent: Choices): void {
    const { [userId]: _, ...others } = this.#allUnsent(settings)
    const isNothing = Object.keys(unsent).length === 0
    settings.setSetting(UNSENT_KEY, JSON.stringify(isNothing ? others : { ...others, [userId]: unsent }))
  }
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
