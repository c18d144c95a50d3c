/*
 * Chooses by the route in the address's hash between the floating icon and the main window; the
 * icon's code is loaded only when it is shown.
 */
import { lazy, Suspense } from 'react'
import { readRoute, routePath } from '../base/routes.ts'
import { useWindowTheme } from '../base/use-window-theme.ts'
import { MainWindow } from './MainWindow.tsx'

const FloatingIcon = lazy(async () => ({ default: (await import('../pet/FloatingIcon.tsx')).FloatingIcon }))

function PetWindow() {
  useWindowTheme()
  return (
    <Suspense>
      <FloatingIcon />
    </Suspense>
  )
}

export function App() {
  return routePath(readRoute(location.hash)) === '/floating' ? <PetWindow /> : <MainWindow />
}
