import type { SettingValue } from '@kelvaron/shared'

/** The catalogue of looks, and what counts as a valid look. */

interface ThemeDefinition {
  readonly id: SettingValue<'ui.theme'>
  readonly label: string
  readonly family: 'dark' | 'light'
  /** Colours of the theme's card in the settings. */
  readonly tokens: {
    readonly bg: string
    readonly surface: string
    readonly border: string
    readonly accent: string
    readonly accent2: string
  }
}

/** The first one stands in for an id that names no theme. */
export const THEMES: readonly [ThemeDefinition, ...ThemeDefinition[]] = [
  {
    id: 'dark',
    label: '暗夜',
    family: 'dark',
    tokens: {
      bg: '#0a0e14',
      surface: '#1a1f2e',
      border: 'rgba(255,255,255,0.08)',
      accent: '#5fb3ff',
      accent2: '#72aaff',
    },
  },
  {
    id: 'light',
    label: '明亮',
    family: 'light',
    tokens: { bg: '#f5f5f5', surface: '#ffffff', border: 'rgba(0,0,0,0.08)', accent: '#2563eb', accent2: '#5568e0' },
  },
  {
    id: 'paper',
    label: '纸墨',
    family: 'light',
    tokens: {
      bg: '#f5efe3',
      surface: '#fffdf6',
      border: 'rgba(120,100,60,0.16)',
      accent: '#2f7d5b',
      accent2: '#4a8a68',
    },
  },
  {
    id: 'cyber',
    label: '赛博',
    family: 'dark',
    tokens: {
      bg: '#0c0a18',
      surface: '#1a1636',
      border: 'rgba(167,139,250,0.18)',
      accent: '#a78bfa',
      accent2: '#22d3ee',
    },
  },
]

export const DEFAULT_THEME_ID = 'dark'

export interface ThemeSettings {
  readonly themeId: string
  /** null: no wallpaper. */
  readonly bgImage: string | null
  /** 0 shows the wallpaper as it is, 100 veils it fully. */
  readonly bgFrost: number
}

export const DEFAULT_THEME_SETTINGS: ThemeSettings = { themeId: DEFAULT_THEME_ID, bgImage: null, bgFrost: 100 }

export function isThemeId(value: unknown): value is string {
  return THEMES.some((theme) => theme.id === value)
}

export function themeShellClass(id: string): string {
  return isThemeId(id) && id !== DEFAULT_THEME_ID ? `${id}-shell` : ''
}

/** A picture that the user added, or one that comes with the pages; never an address elsewhere. */
export function isValidBgImage(value: unknown): value is string {
  return typeof value === 'string' && /^(data:image\/|\.\/wallpapers\/[A-Za-z0-9._-]+$)/.test(value)
}

export function clampFrost(value: unknown): number {
  if (value === undefined || value === null || value === '') return 100
  const level = typeof value === 'number' ? value : Number.parseFloat(String(value).trim())
  return Number.isFinite(level) ? Math.min(100, Math.max(0, Math.round(level))) : 100
}

/** The settings after a partial change that came from elsewhere: the same ones when nothing valid in it is new. */
export function mergeThemePatch(settings: ThemeSettings, patch: unknown): ThemeSettings {
  const { themeId, bgImage, bgFrost } = (patch ?? {}) as Readonly<Record<string, unknown>>
  const merged: ThemeSettings = {
    themeId: isThemeId(themeId) ? themeId : settings.themeId,
    bgImage:
      typeof bgImage === 'string' || bgImage === null ? (isValidBgImage(bgImage) ? bgImage : null) : settings.bgImage,
    bgFrost: bgFrost === undefined ? settings.bgFrost : clampFrost(bgFrost),
  }
  const keys = ['themeId', 'bgImage', 'bgFrost'] as const
  return keys.every((key) => merged[key] === settings[key]) ? settings : merged
}

/** The style's `url(…)` for a picture. Quotes and line breaks in it are encoded, so that they cannot end it. */
export function pictureStyle(bgImage: string | null, base: string): string {
  if (!bgImage) return ''
  let address = bgImage
  if (!/^[a-z][a-z0-9+.-]*:/i.test(bgImage)) {
    try {
      address = new URL(bgImage, base).href
    } catch {
      // The page has no usable address of its own: take the reference as it is.
    }
  }
  return `url("${address.replace(/["\\\r\n]/g, (sign) => encodeURIComponent(sign))}")`
}
