import { settingText, settingValue } from '@kelvaron/shared'
import type { SettingAccess } from './setting-access.ts'

/** The settings over a map of texts, which tells what was stored. */
export function testSettings(stored = new Map<string, string>()): SettingAccess {
  return {
    getSetting: (name) => settingValue(name, stored.get(name)),
    setSetting: (name, value) => void stored.set(name, settingText(value)),
  }
}
