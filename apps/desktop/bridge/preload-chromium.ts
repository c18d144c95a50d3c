import { createPageBridge, type PageTransport } from './page-bridge.ts'
import { type HostWord, type PageWord, PORT_BINDING, PORT_RECEIVER, packArgs } from './page-port.ts'

interface Waiting {
  resolve(value: unknown): void
  reject(error: Error): void
}

function createTransport(say: (word: PageWord) => void): PageTransport & { receive(words: HostWord[]): void } {
  const waiting = new Map<number, Waiting>()
  const listeners = new Map<string, Set<(value: unknown) => void>>()
  let lastId = 0

  function settle(id: number, how: (waiting: Waiting) => void): void {
    const request = waiting.get(id)
    waiting.delete(id)
    if (request) how(request)
  }

  return {
    invoke: (method, args) =>
      new Promise((resolve, reject) => {
        const id = ++lastId
        waiting.set(id, { resolve, reject })
        say({ kind: 'request', id, method, args: packArgs(args) })
      }),
    send: (method, args) => say({ kind: 'message', method, args: packArgs(args) }),
    on: (event, listener) => {
      const entries = listeners.get(event) ?? new Set()
      listeners.set(event, entries)
      const entry = (value: unknown) => listener(value)
      entries.add(entry)
      if (entries.size === 1) say({ kind: 'listen', event })
      return () => {
        if (entries.delete(entry) && entries.size === 0) say({ kind: 'unlisten', event })
      }
    },
    receive: (words) => {
      for (const word of words) {
        if (word.kind === 'answer') settle(word.id, (request) => request.resolve(word.value))
        else if (word.kind === 'failure') settle(word.id, (request) => request.reject(new Error(word.error)))
        else {
          for (const listener of [...(listeners.get(word.event) ?? [])]) {
            try {
              listener(word.value)
            } catch (error) {
              console.error(error)
            }
          }
        }
      }
    },
  }
}

/** A page that goes somewhere by itself says so this long before it leaves, at most. */
const LEAVING_MS = 500

/**
 * The main process is asked before a window closes, and "leave this page?" is how a browser lets itself be asked. It
 * must not ask when the page only goes elsewhere: that is judged by the address.
 */
function askBeforeClosing(): void {
  let leavingAt = Number.NEGATIVE_INFINITY
  navigation.addEventListener('navigate', ({ destination }) => {
    if (!destination.sameDocument) leavingAt = performance.now()
  })
  addEventListener('beforeunload', (event) => {
    if (performance.now() - leavingAt > LEAVING_MS) event.preventDefault()
    leavingAt = Number.NEGATIVE_INFINITY
  })
}

// neither frames inside a page nor the empty page before it get a bridge
if (window === window.top && location.protocol !== 'about:' && !Object.hasOwn(window, 'kelvaron')) {
  const port = (globalThis as unknown as Record<string, (text: string) => void>)[PORT_BINDING]
  const transport = createTransport((word) => port?.(JSON.stringify(word)))
  Object.defineProperty(window, PORT_RECEIVER, { value: transport.receive })
  Object.defineProperty(window, 'kelvaron', { value: Object.freeze(createPageBridge(transport)), enumerable: true })
  askBeforeClosing()
}
