import { Listeners } from '../kit/listeners.ts'
import type { ChildProcessGone, HostWindow } from './host.ts'

/** From the first wish to quit to the end of the process, for desktops that have no such order of their own. */
export class AppLife {
  readonly beforeQuit = new Listeners<[]>('[Host] before-quit')
  readonly willQuit = new Listeners<[]>('[Host] will-quit')
  readonly quitted = new Listeners<[code: number]>('[Host] quit')
  readonly laterStart = new Listeners<[]>('[Host] second-instance')
  readonly childGone = new Listeners<[gone: ChildProcessGone]>('[Host] child-process-gone')
  readonly #windows: () => HostWindow[]
  readonly #end: (code: number) => void
  #ending = false

  constructor(windows: () => HostWindow[], end: (code: number) => void) {
    this.#windows = windows
    this.#end = end
  }

  /** A window that refuses to close ends the attempt; a later one starts afresh. */
  quit(): void {
    if (this.#ending) return
    this.beforeQuit.emit()
    for (const window of this.#windows()) {
      if (!window.isDestroyed()) window.close()
      if (!window.isDestroyed()) return
    }
    if (this.#ending) return
    this.#ending = true
    this.willQuit.emit()
    this.quitted.emit(0)
    this.#end(0)
  }

  exit(code: number): void {
    this.#ending = true
    this.#end(code)
  }
}
