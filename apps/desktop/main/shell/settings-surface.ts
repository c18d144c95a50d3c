import type { KelvaronMemoryStore } from '@kelvaron/server'
import { THEME_STORAGE_KEYS, type UiThemePatch } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import type { Host } from '../host/host.ts'
import { sendToAll } from '../host/send.ts'
import { Listeners } from '../kit/listeners.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import { type AppState, parseCloseBehavior } from './app-state.ts'

/** The login belongs to the cloud room; no page writes it. */
const LOGIN_KEYS = new Set(['cloud.auth.token', 'cloud.auth.user'])
const HOOKS_KEY = 'term.sense.cliHooks'

export interface SettingsSurfaceDeps {
  readonly host: Host
  readonly state: AppState
  readonly store: KelvaronMemoryStore
}

/** The user's choices: texts under dotted keys, and what writing each of them means. */
export class SettingsSurface implements SettingAccess {
  /** A page has written a setting. */
  readonly written = new Listeners<[key: string, value: string]>('[main] setting written')
  /** Like `written`, and also for what the user's other computers have changed. */
  readonly changed = new Listeners<[key: string, value: string]>('[main] setting changed')
  readonly #deps: SettingsSurfaceDeps
  #store: KelvaronMemoryStore | undefined

  constructor(deps: SettingsSurfaceDeps) {
    this.#deps = deps
    this.#store = deps.store
    const { state } = deps
    state.closeBehavior = parseCloseBehavior(this.getSetting('ui.closeBehavior')) ?? 'minimize'
    state.taskqFollowMain = this.getSetting('ui.taskqFollowMain') === 'true'
    state.showFloatingPet = this.getSetting('ui.showFloatingPet') !== 'false'
  }

  close(): void {
    this.#store?.close()
    this.#store = undefined
  }

  /** Direct reading and writing for the rooms of the main process. */
  getSetting(key: string): string | undefined {
    return this.#store?.getSetting(key) || undefined
  }

  setSetting(key: string, value: string): void {
    this.#store?.setSetting(key, value)
  }

  listAuditEntries(limit: number): readonly unknown[] {
    return this.#store?.listAuditEntries(limit) ?? []
  }

  /** Agents report to us unless the user switched that off. */
  cliHooksEnabled(): boolean {
    return this.getSetting(HOOKS_KEY) !== 'false'
  }

  handlers(): Handlers<'settings'> {
    return {
      // the token never leaves the main process
      getSetting: (key) => (key === 'cloud.auth.token' ? null : (this.getSetting(key) ?? null)),
      setSetting: (key, value) => this.#setFromPage(key, value),
      uiThemePreview: (patch) => this.#broadcastUiTheme(patch),
    }
  }

  #setFromPage(key: string, value: unknown): void {
    if (LOGIN_KEYS.has(key)) return
    const text = settingText(value)
    this.setSetting(key, text)
    this.#broadcastUiTheme(themePatchOf(key, text))
    sendToAll(this.#deps.host, 'onSettingChanged', { key, value })
    this.#applyLiveSetting(key, text)
    this.written.emit(key, text)
    this.changed.emit(key, text)
  }

  #applyLiveSetting(key: string, value: string): void {
    const { state } = this.#deps
    if (key === 'ui.closeBehavior') state.closeBehavior = parseCloseBehavior(value) ?? state.closeBehavior
    else if (key === 'ui.taskqFollowMain') state.taskqFollowMain = value === 'true'
  }

  #broadcastUiTheme(patch: UiThemePatch): void {
    if (Object.keys(patch).length > 0) sendToAll(this.#deps.host, 'onUiThemePatch', patch)
  }
}

/** The store keeps texts; pages also send numbers and booleans. */
function settingText(value: unknown): string {
  return value === null || value === undefined ? '' : String(value)
}

function themePatchOf(key: string, value: string): UiThemePatch {
  if (key === THEME_STORAGE_KEYS.themeId) return { themeId: value }
  if (key === THEME_STORAGE_KEYS.bgImage) return { bgImage: value || null }
  if (key === THEME_STORAGE_KEYS.bgFrost) return { bgFrost: Number(value) }
  return {}
}
