import { createPageBridge, type PageTransport } from './page-bridge.ts'
import { type HostWord, type PageWord, PORT_BINDING, PORT_RECEIVER, packArgs } from './page-port.ts'
import { setAtRest } from './rest.ts'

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

  let parts: string[] = []

  function hear(word: HostWord): void {
    if (word.kind === 'answer') settle(word.id, (request) => request.resolve(word.value))
    else if (word.kind === 'failure') settle(word.id, (request) => request.reject(new Error(word.error)))
    else if (word.kind === 'rest') setAtRest(word.isAtRest)
    else if (word.kind === 'part') {
      parts.push(word.text)
      if (!word.isLast) return
      const text = parts.join('')
      parts = []
      hear(JSON.parse(text))
    } else {
      for (const listener of [...(listeners.get(word.event) ?? [])]) {
        try {
          listener(word.value)
        } catch (error) {
          console.error(error)
        }
      }
    }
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
    receive: (words) => words.forEach(hear),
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

/** A program's window has neither a browser's menu nor its keys for pages. Texts keep the menu: it copies and pastes. */
function hideBrowser(): void {
  addEventListener('contextmenu', (event) => {
    const isText = event.target instanceof Element && event.target.closest('input, textarea, [contenteditable="true"]')
    if (!isText && getSelection()?.isCollapsed !== false) event.preventDefault()
  })
  addEventListener('keydown', (event) => {
    const isForPages = (event.ctrlKey || event.metaKey) && /^[prsu]$/i.test(event.key)
    if (isForPages || event.key === 'F5') event.preventDefault()
  })
}

/** Browsers know the style for headers that move their window, but act on it only in installed applications. */
function moveWindowByHeader(say: (word: PageWord) => void): void {
  let start: { x: number; y: number } | undefined
  addEventListener('mousedown', (event) => {
    if (event.button !== 0 || !isHeader(event.target)) return
    event.preventDefault() // or the drag would select text
    start = { x: event.screenX, y: event.screenY }
    say({ kind: 'grabHeader' })
  })
  addEventListener('mousemove', ({ buttons, screenX, screenY }) => {
    if (buttons === 0) start = undefined
    if (start) say({ kind: 'dragHeader', dx: screenX - start.x, dy: screenY - start.y })
  })
  addEventListener('dblclick', ({ target }) => {
    if (isHeader(target)) say({ kind: 'doubleClickHeader' })
  })
}

/** The nearest element that says anything decides. */
function isHeader(target: EventTarget | null): boolean {
  for (let element = target instanceof HTMLElement ? target : null; element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue('-webkit-app-region')
    if (region !== 'none') return region === 'drag'
  }
  return false
}

// neither frames inside a page nor the empty page before it get a bridge
if (window === window.top && location.protocol !== 'about:' && !Object.hasOwn(window, 'kelvaron')) {
  const port = (globalThis as unknown as Record<string, (text: string) => void>)[PORT_BINDING]
  const say = (word: PageWord) => port?.(JSON.stringify(word))
  const transport = createTransport(say)
  Object.defineProperty(window, PORT_RECEIVER, { value: transport.receive })
  Object.defineProperty(window, 'kelvaron', { value: Object.freeze(createPageBridge(transport)), enumerable: true })
  askBeforeClosing()
  moveWindowByHeader(say)
  hideBrowser()
}
