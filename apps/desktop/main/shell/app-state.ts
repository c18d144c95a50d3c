import type { HostTray } from '../host/host.ts'

/** What all windows share for the length of a run. */
export class AppState {
  /** Set by every quit before any window is asked to close; never cleared. No window refuses to close then. */
  isQuitting = false
  /** Kept here because a tray icon that nobody holds may be collected. */
  tray: HostTray | undefined
}
