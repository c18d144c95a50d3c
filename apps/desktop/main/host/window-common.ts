import type { WindowRoute } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { Host, HostWindow } from './host.ts'
import { sendTo } from './send.ts'

const log = logOf('main')

/** A load that a newer one replaced; not a failure. */
const ABORTED_LOAD = -3

export function isAlive(window: HostWindow | undefined): window is HostWindow {
  return window !== undefined && !window.isDestroyed()
}

/** On the screen: shown and not minimised. Some desktops call a minimised window visible. */
export function isShown(window: HostWindow | undefined): window is HostWindow {
  return isAlive(window) && window.isVisible() && !window.isMinimized()
}

/** A page that nobody sees works on, but must know that it has nothing to draw. */
export function tellWhetherShown(window: HostWindow): void {
  for (const event of ['loaded', 'show', 'hide', 'minimize', 'restore'] as const) {
    window.on(event, () => sendTo(window, 'onWindowShown', isShown(window)))
  }
}

/** For calls on windows that may be closing at this very moment. */
export function quietly(action: () => void): void {
  try {
    action()
  } catch {
    // the window went away; there is nothing left to do for it
  }
}

function isWebAddress(url: string): boolean {
  return /^https?:\/\//i.test(url)
}

/** Pages stay on their own origin; a local page stays on its own file, or any file could call the page bridge. */
export function staysOnPage(current: string, target: string): boolean {
  try {
    const from = new URL(current)
    const to = new URL(target)
    const sameOrigin = from.protocol === to.protocol && from.hostname === to.hostname && from.port === to.port
    return sameOrigin && (from.protocol !== 'file:' || from.pathname === to.pathname)
  } catch {
    return false
  }
}

/** Every window gets these rules: no page opens windows, none leaves its origin, web addresses go to the browser. */
export function hardenWindowNavigation(host: Host, window: HostWindow): void {
  const openInBrowser = (url: string) => {
    if (isWebAddress(url)) host.openExternal(url).catch((error) => log.warn('open link failed:', error))
  }
  window.on('openWindow', openInBrowser)
  window.on('willNavigate', (url, refuse) => {
    if (staysOnPage(window.url(), url)) return
    refuse()
    openInBrowser(url)
  })
}

/** A page that has died gets this long until it is loaded again. */
const REVIVAL_MS = 300

export function reloadSoon(window: HostWindow): void {
  setTimeout(() => {
    if (isAlive(window)) quietly(() => window.reload())
  }, REVIVAL_MS)
}

interface PageFallback {
  readonly tag: string
  readonly route: WindowRoute
  readonly lifecycleLog: (message: string) => void
  /** Pages come from a development server that may be down. */
  readonly devServer: boolean
}

/** For the windows that open on request: a page that didn't load or died comes back by itself. */
export function attachRendererFallback(
  window: HostWindow,
  { tag, route, lifecycleLog, devServer }: PageFallback,
): void {
  let fellBack = false
  onLoadFailed(window, ({ code, description, url }) => {
    lifecycleLog(`${tag} LOAD_FAIL code=${code} ${description} url=${url}`)
    if (fellBack || !devServer) return
    fellBack = true
    loadLocalBuildSoon(window, { tag, route, lifecycleLog, devServer })
  })
  window.on('pageGone', ({ reason, exitCode }) => {
    if (reason === 'clean-exit') return
    lifecycleLog(`${tag} RENDER_GONE ${reason} exit=${exitCode}`)
    reloadSoon(window)
  })
}

/** The built page in place of the one that didn't come. */
export function loadLocalBuildSoon(window: HostWindow, { tag, route, lifecycleLog, devServer }: PageFallback): void {
  setTimeout(async () => {
    if (!isAlive(window)) return
    await window.load(route, { localBuild: true }).catch(() => undefined)
    // the window knows the address only now
    if (devServer && isAlive(window)) lifecycleLog(`${tag} dev server 不可达 → 回退本地构建 ${window.url()}`)
  }, 400)
}

/** A failed load of the top frame, unless a newer load replaced it. */
export function onLoadFailed(
  window: HostWindow,
  listener: (failure: { code: number; description: string; url: string }) => void,
): void {
  window.on('loadFailed', (failure) => {
    if (failure.topFrame && failure.code !== ABORTED_LOAD) listener(failure)
  })
}
