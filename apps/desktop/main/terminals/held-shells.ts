import { closeSync, readSync } from 'node:fs'
import type { IPty } from '@lydell/node-pty'
import { foregroundProgram, isShell, lineForKeys } from './foreground-program.ts'
import { openProgramSide } from './paced-writer.ts'
import type { Session } from './session-table.ts'

const CTRL_Z = '\x1a'
/** Enter, Ctrl+C: what is pressed in a terminal that doesn't answer. */
const CALLS_SHELL = /[\r\x03]/

const LOOK_MS = 300
/** A shell stands still by then, unless the machine is busy. */
const STOP_MS = 20

interface HeldText {
  readonly session: Session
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
  readonly #held = new Map<string, HeldText>()
  /** Terminals whose last text nobody has read. */
  readonly #lost = new Set<string>()
  /**
   * Where the user wants his shell back when the agent falls asleep. A slow one reads an earlier Ctrl+Z only now. One that
   * merely stands still will read the text later.
   */
  readonly #sentToSleep = new Set<string>()

  /** Call it right before the text is written. */
  hold(session: Session): void {
    this.release(session.id)
    this.#lost.delete(session.id)
    const line = lineForKeys(session.pty.pid)
    if (!line) return
    // known from now on, though the inner ones stand still only in a moment
    const shells = new Set(line.behind.flatMap(({ pid, isStill }) => (isStill ? [] : [pid])))
    const held: HeldText = { session, group: line.group, shells }
    this.#held.set(session.id, held)
    this.#look(held, line)
  }

  keyCame(sessionId: string, key: string): void {
    if (key.includes(CTRL_Z) || (this.#held.has(sessionId) && CALLS_SHELL.test(key))) this.#sentToSleep.add(sessionId)
  }

  /** The text is read, or whoever has written it waits no more. */
  release(sessionId: string): void {
    const held = this.#held.get(sessionId)
    if (!held) return
    const { pid } = held.session.pty
    // a big program takes its time to go when it is killed
    const isAtShell = isShell(foregroundProgram(pid) ?? '')
    this.#end(held, isAtShell || this.#isLeft(held, lineForKeys(pid, held.shells)))
  }

  /** The agent may have been started again since, and has an input box. */
  isLost(sessionId: string): boolean {
    return this.#lost.has(sessionId)
  }

  /** The terminal ends, or this application. */
  discard(sessionId: string): void {
    const held = this.#held.get(sessionId)
    if (held) this.#end(held, true)
    this.#sentToSleep.delete(sessionId)
    this.#lost.delete(sessionId)
  }

  dispose(): void {
    for (const sessionId of [...this.#held.keys()]) this.discard(sessionId)
  }

  #look(held: HeldText, line = lineForKeys(held.session.pty.pid, held.shells)): void {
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
  #isLeft({ session, group }: HeldText, line: ReturnType<typeof lineForKeys>): boolean {
    // a busy system may not say it in time, and a terminal that has ended is told of elsewhere
    if (!line) return false
    const isGone = line.group !== group || line.inFront === 'gone'
    return isGone || (line.inFront === 'asleep' && this.#sentToSleep.has(session.id))
  }

  #end({ session, shells, timer }: HeldText, isUnread: boolean): void {
    if (isUnread) {
      session.writer.discard()
      discardUnread(session.pty)
      this.#lost.add(session.id)
    }
    this.#held.delete(session.id)
    this.#sentToSleep.delete(session.id)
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
