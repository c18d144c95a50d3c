import './assets/tokens.css'
import './base/base.css'
import './widgets/widgets.css'
import './app/app.css'
import type { WindowRoute } from '@kelvaron/shared'
import { type ComponentType, StrictMode } from 'react'
import { createRoot } from 'react-dom/client'
import { ErrorBoundary } from './app/ErrorBoundary.tsx'
import { copyWithoutColours } from './base/clipboard.ts'
import { restWhileHidden } from './base/rest.ts'
import { readRoute } from './base/routes.ts'
import { Toasts } from './widgets/Feedback.tsx'
import { installIcons } from './widgets/Icon.tsx'

/** Each window loads only the screen that it shows. */
const windowScreens: Readonly<Record<Exclude<WindowRoute, '/main' | '/floating'>, () => Promise<ComponentType>>> = {
  '/perm-popup': async () => (await import('./attention/PermPopupApp.tsx')).PermPopupApp,
  '/taskq-window': async () => (await import('./tasks/TaskWindowApp.tsx')).TaskWindowApp,
  '/task-detail-window': async () => (await import('./tasks/TaskDetailWindowApp.tsx')).TaskDetailWindowApp,
  '/image-preview': async () => (await import('./tasks/ImagePreviewWindowApp.tsx')).ImagePreviewWindowApp,
}

async function start(): Promise<void> {
  if (import.meta.env.DEV && !globalThis.kelvaron) (await import('./app/demo-bridge.ts')).installDemoBridge()
  installIcons()
  restWhileHidden()
  copyWithoutColours()
  const [, loadScreen] = Object.entries(windowScreens).find(([route]) => route === readRoute(location.hash)) ?? []
  const Screen = loadScreen ? await loadScreen() : (await import('./app/App.tsx')).App
  const page = (
    <ErrorBoundary>
      <Screen />
      <Toasts />
    </ErrorBoundary>
  )
  const root = document.getElementById('root')
  if (root) createRoot(root).render(loadScreen ? page : <StrictMode>{page}</StrictMode>)
}

void start()
