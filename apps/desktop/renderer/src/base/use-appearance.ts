import { useEffect, useRef, useState } from 'react'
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
} from './theme-manager.ts'

export interface Appearance extends ThemeSettings {
  readonly changeTheme: (themeId: string) => void
  readonly changeBgImage: (bgImage: string | null) => void
  readonly changeBgFrost: (bgFrost: number) => void
}

/**
 * Every step of the slider comes back to this window as a push, like any other change. For this long after a step they
 * are old news: taking them over would pull the slider back under the user's hand.
 */
const OWN_STEPS_MS = 2000

/** The main window's look: shown here at once, stored, and passed on to the other windows. */
export function useAppearance(): Appearance {
  const [settings, setSettings] = useState(DEFAULT_THEME_SETTINGS)
  const lastStep = useRef(Number.NEGATIVE_INFINITY)

  useEffect(() => void loadThemeSettings().then(setSettings), [])
  useEffect(() => applyTheme(settings), [settings])
  useBridgeEvent('onUiThemePatch', (patch) => {
    const isOwnStep = performance.now() - lastStep.current < OWN_STEPS_MS
    setSettings((now) => mergeThemePatch(now, isOwnStep ? { ...patch, bgFrost: undefined } : patch))
  })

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
      lastStep.current = performance.now()
      setSettings((now) => ({ ...now, bgFrost }))
      void callBridge('uiThemePreview', { bgFrost })
      saveBgFrost(bgFrost)
    },
  }
}
