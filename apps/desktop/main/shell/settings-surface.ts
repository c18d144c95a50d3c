import type { KelvaronMemoryStore } from '@kelvaron/server'
import {
  isStorable,
  readSetting,
  type SettingName,
  type SettingValue,
  settingOf,
  settingText,
  settingValue,
  THEME_STORAGE_KEYS,
  type UiThemePatch,
} from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import { savesFailing } from '../kit/json-store.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { SettingAccess, SettingTexts } from '../kit/setting-access.ts'

/** The list of wallpapers has megabytes. Whoever needs a longer value asks for it, so that not every window gets it. */
const LONGEST_TOLD = 10_000

/** A full disk has room again once its user has noticed. */
const RETRY_MS = 10_000

const log = logOf('Settings')

/** The user's choices, in the store and in force. */
export class SettingsSurface implements SettingAccess {
  /** For those who carry settings elsewhere. Empty once the store is closed. */
  readonly texts: SettingTexts = {
    getSetting: (name) => this.#read(name) || undefined,
    setSetting: (name, text) => this.#write(name, text),
  }
  /** A page has written a setting. */
  readonly written = new Listeners<[name: string]>('[main] setting written')
  readonly #host: Host
  #store: KelvaronMemoryStore | undefined
  /** A page may store a text that means nothing. Until the end of this run, what held before then still holds. */
  readonly #heldOver = new Map<SettingName, unknown>()
  /** What the store couldn't take yet. */
  readonly #unsaved = new Map<string, string>()
  #retry: NodeJS.Timeout | undefined
  #isFailing = false
  readonly #effects = new Map<string, Listeners<[value: never]>>()

  constructor(host: Host, store: KelvaronMemoryStore) {
    this.#host = host
    this.#store = store
  }

  close(): void {
    this.#saveAgain()
    clearTimeout(this.#retry)
    this.#unsaved.clear()
    this.#store?.close()
    this.#store = undefined
  }

  getSetting<Name extends SettingName>(name: Name): SettingValue<Name> {
    const heldOver = this.#heldOver.get(name) as SettingValue<Name> | undefined
    return heldOver ?? settingValue(name, this.texts.getSetting(name))
  }

  setSetting<Name extends SettingName>(name: Name, value: SettingValue<Name>): void {
    this.#write(name, settingText(value))
  }

  /** What has to happen at once when the user chooses something, here or on another computer. */
  onChosen<Name extends SettingName>(name: Name, effect: (value: SettingValue<Name>) => void): void {
    const effects = this.#effects.get(name) ?? new Listeners<[value: never]>(`[main] ${name}`)
    this.#effects.set(name, effects)
    effects.add(effect)
  }

  /** A setting was written, by a page or from the user's account: the pages show it, and what follows from it happens. */
  announce(key: string, text: string): void {
    this.#broadcastUiTheme(themePatchOf(key, text))
    sendToAll(this.#host, 'onSettingChanged', text.length > LONGEST_TOLD ? { key } : { key, value: text })
    if (settingOf(key)) this.#runEffects(key as SettingName)
  }

  listAuditEntries(limit: number): readonly unknown[] {
    return this.#store?.listAuditEntries(limit) ?? []
  }

  handlers(): Handlers<'settings'> {
    return {
      getSetting: (key) => (settingOf(key)?.pages === 'never' ? null : this.#read(key) || null),
      setSetting: (key, value) => this.#setFromPage(key, value),
      uiThemePreview: (patch) => this.#broadcastUiTheme(patch),
    }
  }

  #setFromPage(key: string, value: unknown): void {
    if (settingOf(key)?.pages || !isStorable(value)) return
    const text = settingText(value)
    this.#write(key, text)
    this.announce(key, text)
    this.written.emit(key)
  }

  #runEffects(name: SettingName): void {
    this.#effects.get(name)?.emit(this.getSetting(name) as never)
  }

  #write(key: string, text: string): void {
    if (settingOf(key)) {
      const name = key as SettingName
      if (readSetting(name, text) === undefined) this.#heldOver.set(name, this.getSetting(name))
      else this.#heldOver.delete(name)
    }
    this.#save(key, text)
  }

  #read(key: string): string | undefined {
    return this.#unsaved.get(key) ?? this.#store?.getSetting(key)
  }

  #save(key: string, text: string): boolean {
    try {
      this.#store?.setSetting(key, text)
      this.#unsaved.delete(key)
      return true
    } catch (error) {
      if (this.#unsaved.size === 0) log.warn(`${key} not saved:`, error)
      this.#unsaved.set(key, text)
      clearTimeout(this.#retry)
      this.#retry = setTimeout(() => this.#saveAgain(), RETRY_MS)
      this.#retry.unref()
      return false
    }
  }

  #saveAgain(): void {
    // each that fails may have waited for the store
    const isSaved = [...this.#unsaved].every(([key, text]) => this.#save(key, text))
    // somebody who held the file for a moment is nothing to tell
    if (!isSaved && !this.#isFailing && this.#store) savesFailing.emit(this.#store.path)
    this.#isFailing = !isSaved
  }

  #broadcastUiTheme(patch: UiThemePatch): void {
    if (Object.keys(patch).length > 0) sendToAll(this.#host, 'onUiThemePatch', patch)
  }
}

function themePatchOf(key: string, value: string): UiThemePatch {
  if (key === THEME_STORAGE_KEYS.themeId) return { themeId: value }
  if (key === THEME_STORAGE_KEYS.bgImage) return { bgImage: value || null }
  if (key === THEME_STORAGE_KEYS.bgFrost) return { bgFrost: Number(value) }
  return {}
}
