const { port1, port2 } = new MessageChannel()
const waiting: (() => void)[] = []
port1.onmessage = () => waiting.shift()?.()

/** Calls `next` once keys and frames have had their turn. A timer would wait 4 ms for nothing. */
export function yieldTurn(next: () => void): void {
  waiting.push(next)
  port2.postMessage(undefined)
}
