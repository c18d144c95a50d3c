import { anything, text } from '../readers.ts'
import { type SettingChange, type UiThemePatch, uiThemePatch } from '../settings.ts'
import { event, message, request } from './rows.ts'

export const settingRows = {
  getSetting: request<string | null>()(text),
  setSetting: request<void>()(text, anything),
  onSettingChanged: event<SettingChange>(),
  onUiThemePatch: event<UiThemePatch>(),
  /** Shows a look in every window without storing it. */
  uiThemePreview: message(uiThemePatch),
}
