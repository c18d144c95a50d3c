import { useEffect } from 'react'
import { useBridgeEvent } from './bridge.ts'
import { applyTheme, loadThemeSettings, patchTheme } from './theme-manager.ts'

/** Gives a window the user's theme and wallpaper and follows their changes. For every root screen but the main one. */
export function useWindowTheme(): void {
  useEffect(() => void loadThemeSettings().then(applyTheme), [])
  useBridgeEvent('onUiThemePatch', patchTheme)
}
