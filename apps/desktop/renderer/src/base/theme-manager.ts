import { THEME_STORAGE_KEYS, type UiThemePatch } from '@kelvaron/shared'
import { callBridge } from './bridge.ts'
import {
  clampFrost,
  DEFAULT_THEME_ID,
  DEFAULT_THEME_SETTINGS,
  isThemeId,
  isValidBgImage,
  mergeThemePatch,
  pictureStyle,
  type ThemeSettings,
} from './themes.ts'

export * from './themes.ts'
export * from './wallpapers.ts'

/** The slider moves in many small steps; the store hears of the last one. */
const FROST_WRITE_DELAY_MS = 350

let applied: ThemeSettings | null = null
let pendingFrost: number | null = null
let frostTimer: ReturnType<typeof setTimeout> | undefined

/** Shows the settings on this page. The stylesheet does the rest from the classes and variables of the root element. */
export function applyTheme(settings: ThemeSettings): void {
  const newPicture = applied?.bgImage !== settings.bgImage
  applied = settings
  const root = document.documentElement
  const themeClass = `theme-${settings.themeId}`
  if (!root.classList.contains(themeClass)) {
    root.classList.remove(...[...root.classList].filter((name) => name.startsWith('theme-')))
    root.classList.add(themeClass)
  }
  root.classList.toggle('has-bg-image', Boolean(settings.bgImage))
  // A picture of the user's own is a text of hundreds of kilobytes: it is not set anew for each step of the slider.
  if (newPicture) root.style.setProperty('--app-bg-image', pictureStyle(settings.bgImage, document.baseURI))
  root.style.setProperty('--wall-frost', String(clampFrost(settings.bgFrost) / 100))
}

/** Takes over a partial change that another window made. */
export function patchTheme(patch: UiThemePatch): void {
  applyTheme(mergeThemePatch(applied ?? DEFAULT_THEME_SETTINGS, patch))
}

/** The stored look; the usual one as far as nothing valid is stored. */
export async function loadThemeSettings(): Promise<ThemeSettings> {
  const keys = [THEME_STORAGE_KEYS.themeId, THEME_STORAGE_KEYS.bgImage, THEME_STORAGE_KEYS.bgFrost]
  const answers = await Promise.all(keys.map((key) => callBridge('getSetting', key)))
  if (answers.includes(undefined)) return DEFAULT_THEME_SETTINGS
  const [themeId, bgImage, bgFrost] = answers
  return {
    themeId: isThemeId(themeId) ? themeId : DEFAULT_THEME_ID,
    bgImage: isValidBgImage(bgImage) ? bgImage : null,
    bgFrost: clampFrost(bgFrost),
  }
}

export function saveThemeId(themeId: string): void {
  void callBridge('setSetting', THEME_STORAGE_KEYS.themeId, themeId)
}

export function saveBgImage(bgImage: string | null): void {
  void callBridge('setSetting', THEME_STORAGE_KEYS.bgImage, bgImage ?? '')
}

export function saveBgFrost(value: number): void {
  pendingFrost = clampFrost(value)
  clearTimeout(frostTimer)
  frostTimer = setTimeout(flushBgFrost, FROST_WRITE_DELAY_MS)
}

/** Stores a level that still waits for the slider to rest. */
export function flushBgFrost(): void {
  clearTimeout(frostTimer)
  if (pendingFrost === null) return
  const level = pendingFrost
  pendingFrost = null
  void callBridge('setSetting', THEME_STORAGE_KEYS.bgFrost, String(level))
}
