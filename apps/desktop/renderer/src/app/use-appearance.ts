import { useEffect, useState } from 'react'
import { callBridge, useBridgeEvent } from './bridge.ts'
import {
  applyTheme,
  DEFAULT_THEME_SETTINGS,
  loadThemeSettings,
  mergeThemePatch,
  saveBgFrost,
  saveBgImage,
  saveThemeId,
  type ThemeSettings,
} from './ThemeManager.ts'

export interface Appearance extends ThemeSettings {
  readonly changeTheme: (themeId: string) => void
  readonly changeBgImage: (bgImage: string | null) => void
  readonly changeBgFrost: (bgFrost: number) => void
}

/** The main window's look: shown here at once, stored, and passed on to the other windows. */
export function useAppearance(): Appearance {
  const [settings, setSettings] = useState(DEFAULT_THEME_SETTINGS)

  useEffect(() => {
    let here = true
    void loadThemeSettings().then((loaded) => {
      if (here) setSettings(loaded)
    })
    return () => {
      here = false
    }
  }, [])
  useEffect(() => applyTheme(settings), [settings])
  useBridgeEvent('onUiThemePatch', (patch) => setSettings((now) => mergeThemePatch(now, patch)))

  return {
    ...settings,
    changeTheme: (themeId) => {
      setSettings((now) => ({ ...now, themeId }))
      saveThemeId(themeId)
    },
    changeBgImage: (bgImage) => {
      setSettings((now) => ({ ...now, bgImage }))
      saveBgImage(bgImage)
    },
    changeBgFrost: (bgFrost) => {
      setSettings((now) => ({ ...now, bgFrost }))
      void callBridge('uiThemePreview', { bgFrost })
      saveBgFrost(bgFrost)
    },
  }
}
