import { useWindowTheme } from '../app/use-window-theme.ts'

export function PermPopupApp() {
  useWindowTheme()
  return null
}
