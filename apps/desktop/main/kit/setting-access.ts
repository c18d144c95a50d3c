/** The settings store, or what stands for it while it is closed. */
export interface SettingAccess {
  getSetting(key: string): string | undefined
  setSetting(key: string, value: string): void
}
