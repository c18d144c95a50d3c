const EVENT = 'kelvaron:show-terminal'

/** For views that open a terminal of their own: the terminals' view selects it. */
export function showTerminal(sessionId: string): void {
  window.dispatchEvent(new CustomEvent(EVENT, { detail: sessionId }))
}

/** Calls back until the returned function is called. */
export function onShowTerminal(show: (sessionId: string) => void): () => void {
  const listen = (event: Event) => show((event as CustomEvent<string>).detail)
  window.addEventListener(EVENT, listen)
  return () => window.removeEventListener(EVENT, listen)
}
