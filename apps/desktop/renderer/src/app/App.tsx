import { lazy, Suspense } from 'react'
import { MainWindow } from './MainWindow.tsx'
import { readRoute, routePath } from './routes.ts'
import { useWindowTheme } from './use-window-theme.ts'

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
