/** The settings that make up the look of every window. */
export const THEME_STORAGE_KEYS = { themeId: 'ui.theme', bgImage: 'ui.bgImage', bgFrost: 'ui.bgFrost' } as const

/** A change of looks; carries only the fields that changed. */
export interface UiThemePatch {
  readonly themeId?: string
  /** null: no wallpaper. */
  readonly bgImage?: string | null
  readonly bgFrost?: number
}

export interface SettingChange {
  readonly key: string
  readonly value: unknown
}
