/** The settings store, or what stands for it while it is closed. */
export interface SettingAccess {
  getSetting(key: string): string | undefined
  setSetting(key: string, value: string): void
}

/** Whether something that happens once has happened. Doing it again does no harm, so an unreadable setting counts as no. */
export function isMarkedDone(settings: SettingAccess, key: string): boolean {
  try {
    return Boolean(settings.getSetting(key))
  } catch {
    return false
  }
}
