import { amount, maybe, orNull, type ReadBy, record, text } from './readers.ts'

/** The settings that make up the look of every window. */
export const THEME_STORAGE_KEYS = { themeId: 'ui.theme', bgImage: 'ui.bgImage', bgFrost: 'ui.bgFrost' } as const

/** A change of looks; carries only the fields that changed. */
export const uiThemePatch = record({
  themeId: maybe(text),
  /** null: no wallpaper. */
  bgImage: maybe(orNull(text)),
  bgFrost: maybe(amount),
})
export type UiThemePatch = ReadBy<typeof uiThemePatch>

export interface SettingChange {
  readonly key: string
  readonly value: unknown
}
