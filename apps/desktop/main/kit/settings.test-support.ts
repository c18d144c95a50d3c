import { type SettingAccess, settingsOver } from './setting-access.ts'

/** For tests: the settings over a map of texts, which tells what was stored. */
export function testSettings(stored = new Map<string, string>()): SettingAccess {
  return settingsOver({
    getSetting: (name) => stored.get(name),
    setSetting: (name, text) => void stored.set(name, text),
  })
}
