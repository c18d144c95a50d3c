/** Ends, with all that belongs to it, when the signal fires. */
export interface Stoppable {
  readonly signal: AbortSignal
}

/** Settles early when `signal` fires. */
export function pause({ signal }: Stoppable, ms: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, signal.aborted ? 0 : ms)
    signal.addEventListener('abort', end)
  })
}
