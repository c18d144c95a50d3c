import { closeSync, readSync } from 'node:fs'
import type { IPty } from '@lydell/node-pty'
import { foregroundProgram, isShell, lineForKeys } from './foreground-program.ts'
import { openProgramSide, type PacedWriter } from './paced-writer.ts'

const CTRL_Z = '\x1a'
/** Enter, Ctrl+C: what is pressed in a terminal that doesn't answer. */
const CALLS_SHELL = /[\r\x03]/

const LOOK_MS = 300
/** A shell stands still by then, unless the machine is busy. */
const STOP_MS = 20

interface HeldText {
  /** Which programs had the keyboard when it was written. */
  readonly group: string
  /** Outermost first. */
  readonly shells: Set<number>
  timer?: NodeJS.Timeout
}

/**
 * What is written for an agent lies in its terminal until it is read. If the agent is killed before that, its shell gets
 * the text, and many shells would run it line by line. So the shells behind an agent stand still until it has read a text.
 */
export class HeldShells {
  readonly #pty: IPty
  readonly #writer: Pick<PacedWriter, 'discard'>
  #held: HeldText | undefined
  #isLost = false
  /**
   * The user wants his shell back when the agent falls asleep. A slow one reads an earlier Ctrl+Z only now. One that merely
   * stands still will read the text later.
   */
  #isSentToSleep = false

  constructor(pty: IPty, writer: Pick<PacedWriter, 'discard'>) {
    this.#pty = pty
    this.#writer = writer
  }

  /** Nobody has read the last text. The agent may have been started again since, and has an input box. */
  get isLost(): boolean {
    return this.#isLost
  }

  /** Call it right before the text is written. */
  hold(): void {
    this.release()
    this.#isLost = false
    const line = lineForKeys(this.#pty.pid)
    if (!line) return
    // known from now on, though the inner ones stand still only in a moment
    const shells = new Set(line.behind.flatMap(({ pid, isStill }) => (isStill ? [] : [pid])))
    this.#held = { group: line.group, shells }
    this.#look(this.#held, line)
  }

  keyCame(key: string): void {
    if (key.includes(CTRL_Z) || (this.#held && CALLS_SHELL.test(key))) this.#isSentToSleep = true
  }

  /** The text is read, or whoever has written it waits no more. */
  release(): void {
    const held = this.#held
    if (!held) return
    const { pid } = this.#pty
    // a big program takes its time to go when it is killed
    const isAtShell = isShell(foregroundProgram(pid) ?? '')
    this.#end(held, isAtShell || this.#isLeft(held, lineForKeys(pid, held.shells)))
  }

  /** The terminal ends, or this application. */
  dispose(): void {
    if (this.#held) this.#end(this.#held, true)
  }

  #look(held: HeldText, line = lineForKeys(this.#pty.pid, held.shells)): void {
    if (this.#isLeft(held, line)) {
      this.#end(held, true)
      return
    }
    // each only once the one around it stands, which would see it stop and take the keyboard
    const next = line?.behind.find(({ isStill }) => !isStill)
    const isStopping = next !== undefined && sendSignal(next.pid, 'SIGSTOP')
    if (isStopping) held.shells.add(next.pid)
    held.timer = setTimeout(() => this.#look(held), isStopping ? STOP_MS : LOOK_MS).unref()
  }

  /** Whoever the text was written for has ended, or sleeps behind its shell. */
  #isLeft({ group }: HeldText, line: ReturnType<typeof lineForKeys>): boolean {
    // a busy system may not say it in time, and a terminal that has ended is told of elsewhere
    if (!line) return false
    const isGone = line.group !== group || line.inFront === 'gone'
    return isGone || (line.inFront === 'asleep' && this.#isSentToSleep)
  }

  #end({ shells, timer }: HeldText, isUnread: boolean): void {
    if (isUnread) {
      this.#writer.discard()
      discardUnread(this.#pty)
      this.#isLost = true
    }
    this.#held = undefined
    this.#isSentToSleep = false
    clearTimeout(timer)
    // a shell that sees the one inside it stand still would take the keyboard
    for (const pid of [...shells].toReversed()) sendSignal(pid, 'SIGCONT')
  }
}

/** Reads what was written into a terminal in the place of its programs. */
function discardUnread(pty: IPty): void {
  try {
    const file = openProgramSide(pty)
    if (file === undefined) return
    try {
      const bytes = Buffer.alloc(65_536)
      while (readSync(file, bytes) > 0);
    } finally {
      closeSync(file)
    }
  } catch {
    // nothing is left
  }
}

function sendSignal(pid: number, signal: NodeJS.Signals): boolean {
  try {
    return process.kill(pid, signal)
  } catch {
    return false // it has ended, or is another user's
  }
}
