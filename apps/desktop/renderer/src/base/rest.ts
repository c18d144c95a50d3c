import { onBridgeEvent } from './bridge.ts'

interface Movement {
  readonly start: () => () => void
  stop: (() => void) | undefined
}

const movements = new Set<Movement>()
let isShown = true

/**
 * Nothing moves on a page that nobody sees: its window is drawn all the same, all day long. Timers that do work go on.
 */
export function restWhileHidden(): void {
  onBridgeEvent('onWindowShown', (shown) => {
    if (shown === isShown) return
    isShown = shown
    for (const movement of movements) {
      movement.stop?.()
      movement.stop = shown ? movement.start() : undefined
    }
  })
}

/** For what only moves something on the page. `start` and the function that it answers run again and again. */
export function whileShown(start: () => () => void): () => void {
  const movement: Movement = { start, stop: isShown ? start() : undefined }
  movements.add(movement)
  return () => {
    movement.stop?.()
    movements.delete(movement)
  }
}
