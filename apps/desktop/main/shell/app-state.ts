import type { HostTray } from '../host/host.ts'

export type CloseBehavior = 'minimize' | 'quit'

/** What all windows share for the length of a run. Settings keep the close behaviour and the two flags current. */
export class AppState {
  /** Set by every quit before any window is asked to close; never cleared. No window refuses to close then. */
  isQuitting = false
  closeBehavior: CloseBehavior = 'minimize'
  taskqFollowMain = false
  showFloatingPet = true
  /** Kept here because a tray icon that nobody holds may be collected. */
  tray: HostTray | undefined
}

export function parseCloseBehavior(value: unknown): CloseBehavior | undefined {
  return value === 'quit' || value === 'minimize' ? value : undefined
}
