import { Listeners } from '../kit/listeners.ts'
import type { WindowEvents } from './host.ts'

type ListenerTable = { [Name in keyof WindowEvents]?: Listeners<WindowEvents[Name]> }

/** The listeners of one window. */
export class WindowListeners {
  readonly #table: ListenerTable = {}

  on<Name extends keyof WindowEvents>(name: Name, listener: (...args: WindowEvents[Name]) => void): () => void {
    let listeners: Listeners<WindowEvents[Name]> | undefined = this.#table[name]
    if (!listeners) {
      listeners = new Listeners<WindowEvents[Name]>(`[Host] window ${name}`)
      this.#table[name] = listeners as ListenerTable[Name]
    }
    return listeners.add(listener)
  }

  emit<Name extends keyof WindowEvents>(name: Name, ...args: WindowEvents[Name]): void {
    const listeners: Listeners<WindowEvents[Name]> | undefined = this.#table[name]
    listeners?.emit(...args)
  }

  /** True when nobody objects to closing the window. */
  mayClose(): boolean {
    let allowed = true
    this.emit('close', () => {
      allowed = false
    })
    return allowed
  }

  /** True when nobody objects to the page going to `url`. */
  mayNavigate(url: string): boolean {
    let allowed = true
    this.emit('willNavigate', url, () => {
      allowed = false
    })
    return allowed
  }
}
