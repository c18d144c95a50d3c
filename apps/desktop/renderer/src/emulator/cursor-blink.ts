import { whileShown } from '../base/rest.ts'

const BLINK_MS = 500

/**
 * Lets the cursor of a terminal without a canvas blink while it has the keyboard, until the returned function is
 * called. The emulator would animate it, and browsers then draw the page sixty times a second, all day long.
 */
export function blinkCursor(host: HTMLElement): () => void {
  let stopBlinking: (() => void) | undefined
  const stop = () => {
    stopBlinking?.()
    stopBlinking = undefined
    host.classList.remove('is-cursor-off')
  }
  /** Whoever types sees the cursor all the time. */
  const start = () => {
    stop()
    stopBlinking = whileShown(() => {
      const timer = setInterval(() => host.classList.toggle('is-cursor-off'), BLINK_MS)
      return () => clearInterval(timer)
    })
  }
  host.addEventListener('focusin', start)
  host.addEventListener('keydown', start, true)
  host.addEventListener('focusout', stop)
  return () => {
    stop()
    host.removeEventListener('focusin', start)
    host.removeEventListener('keydown', start, true)
    host.removeEventListener('focusout', stop)
  }
}
