import type { IPty } from '@lydell/node-pty'
import { isAlive } from '../kit/process-tree.ts'

/** Programs print in pieces of a few hundred bytes; whoever works on output gets them joined over this long. */
const JOIN_MS = 8
/** Larger records take much longer on their way to a window. */
const JOIN_LENGTH = 32_768

/** How soon the end of a program is noticed while nothing is read from it. */
const END_CHECK_MS = 50

/**
 * Reads one pseudo-terminal. The first piece after a silence goes on at once, so that typing echoes without delay; what
 * follows is joined. While `readers` answers a promise, they can't keep up, and the program has to wait.
 */
export class OutputJoiner {
  readonly #pty: IPty
  readonly #deliver: (data: string) => void
  readonly #readers: () => Promise<unknown> | undefined
  #pending = ''
  #joining: NodeJS.Timeout | undefined
  #endCheck: NodeJS.Timeout | undefined

  constructor(pty: IPty, deliver: (data: string) => void, readers: () => Promise<unknown> | undefined) {
    this.#pty = pty
    this.#deliver = deliver
    this.#readers = readers
    pty.onData((data) => this.#add(data))
  }

  /** Hands on what is left. */
  end(): void {
    clearTimeout(this.#joining)
    clearInterval(this.#endCheck)
    this.#flush()
  }

  #add(data: string): void {
    this.#pending += data
    if (this.#joining === undefined) {
      this.#flush()
      this.#joining = setTimeout(() => this.#joined(), JOIN_MS)
    } else if (this.#pending.length >= JOIN_LENGTH) this.#flush()
  }

  #joined(): void {
    if (this.#pending === '') {
      this.#joining = undefined
      return
    }
    this.#flush()
    this.#joining?.refresh()
  }

  #flush(): void {
    if (this.#pending === '') return
    const data = this.#pending
    this.#pending = ''
    this.#deliver(data)
    const catchingUp = this.#endCheck === undefined ? this.#readers() : undefined
    // a program that has ended prints no more, and what is left of its output must be read soon
    if (catchingUp && isAlive(this.#pty.pid)) void this.#pauseUntil(catchingUp)
  }

  async #pauseUntil(catchingUp: Promise<unknown>): Promise<void> {
    this.#pty.pause()
    this.#endCheck = setInterval(() => {
      if (!isAlive(this.#pty.pid)) this.#pty.resume()
    }, END_CHECK_MS)
    for (let waiting: Promise<unknown> | undefined = catchingUp; waiting; waiting = this.#readers()) {
      await waiting.catch(() => undefined)
    }
    clearInterval(this.#endCheck)
    this.#endCheck = undefined
    this.#pty.resume()
  }
}
