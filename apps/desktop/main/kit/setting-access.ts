import type { SettingName, SettingValue } from '@kelvaron/shared'

/** The settings, as every room gets them. */
export interface SettingAccess {
  getSetting<Name extends SettingName>(name: Name): SettingValue<Name>
  setSetting<Name extends SettingName>(name: Name, value: SettingValue<Name>): void
}

/** What stands in the store: nothing where a setting was never chosen. */
export interface SettingTexts {
  getSetting(name: SettingName): string | undefined
  setSetting(name: SettingName, text: string): void
}

/** Whether something that happens once has happened. Doing it again does no harm, so an unreadable setting counts as no. */
export function isMarkedDone(
  settings: SettingAccess,
  name: 'presets.deviceLocal.migrated' | 'projects.derived.migrated',
): boolean {
  try {
    return settings.getSetting(name) !== ''
  } catch {
    return false
  }
}
