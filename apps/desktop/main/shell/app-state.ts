export type CloseBehavior = 'minimize' | 'quit'

/** What all windows share for the length of a run. Settings keep the last three current. */
export class AppState {
  /** Set by every quit before any window is asked to close; never cleared. No window refuses to close then. */
  isQuitting = false
  closeBehavior: CloseBehavior = 'minimize'
  taskqFollowMain = false
  showFloatingPet = true
}

export function parseCloseBehavior(value: unknown): CloseBehavior | undefined {
  return value === 'quit' || value === 'minimize' ? value : undefined
}
