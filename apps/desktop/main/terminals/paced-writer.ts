import { constants, openSync, writeSync } from 'node:fs'
import { cutText, NEW_LINE_KEY } from '@kelvaron/shared'
import type { IPty } from '@lydell/node-pty'
import { logOf } from '../kit/log.ts'

const log = logOf('Shell')

/** What a pseudo-terminal takes at once on every system; Windows drops the tail of larger writes. */
const PTY_WRITE_CHUNK = 4096
const PTY_WRITE_DELAY_MS = 20

const ENTER = '\r'
/** Most agents take an Enter that comes along with a text for a line break in it, and send nothing. */
const ENTER_PAUSE_MS = 200
/** No hand is as quick as that: a slow line, such as a phone's, has brought both at once. */
const TOGETHER_MS = 30

/** A program that asks for the cursor's place without reading the answers gets no more of them above this. */
const MOST_WAITING_REPORTS = 65_536
/** What a terminal answers by itself, joined as it may come. */
const REPORTS = /^(?:\x1b\[[?>]?[\d;]*[Rcn]|\x1b[\]P][^\x07\x1b]*(?:\x07|\x1b\\))+$/

/** A paste above this size is logged, with how much of it came back as output. */
const LOGGED_PASTE = 32_768
const PASTE_ECHO_AFTER_MS = 2500

/** The input of one terminal: keys at once, long texts in chunks at the pace at which the program takes them. */
export class PacedWriter {
  readonly #pty: IPty
  readonly #sessionId: string
  readonly #outputSize: () => number
  readonly #queue: string[] = []
  #timer: NodeJS.Timeout | undefined
  /** What the system has no room for until the program reads. */
  readonly #unread: Buffer[] = []
  #unreadBytes = 0
  /** When anything but Enter was last typed. */
  #typedAt = Number.NEGATIVE_INFINITY
  #retry: NodeJS.Timeout | undefined
  #isClosed = false

  constructor(pty: IPty, sessionId: string, outputSize: () => number) {
    this.#pty = pty
    this.#sessionId = sessionId
    this.#outputSize = outputSize
  }

  write(data: string): void {
    if (this.#isClosed) return
    const isFlushing = this.#timer !== undefined
    if (!isFlushing && data.length <= PTY_WRITE_CHUNK) {
      this.writeNow(data)
      return
    }
    if (!isFlushing && data.length > LOGGED_PASTE) this.#logPaste(data.length)
    this.#queue.push(...chunksOf(data))
    if (!isFlushing) this.#flush()
  }

  /** Into an agent, by its user, who may be elsewhere. */
  type(data: string): void {
    const hasEnter = data.endsWith(ENTER) && !data.endsWith(NEW_LINE_KEY)
    const text = hasEnter ? data.slice(0, -1) : data
    if (text !== '') {
      this.write(text)
      this.#typedAt = performance.now()
    }
    if (!hasEnter) return
    if (performance.now() - this.#typedAt >= TOGETHER_MS) this.write(ENTER)
    else {
      this.#queue.push(ENTER)
      this.#timer ??= setTimeout(() => this.#flush(), ENTER_PAUSE_MS)
    }
  }

  /** Past everything that waits: a start command, or an answer that a login asks for. */
  writeNow(data: string): void {
    if (this.#isClosed) return
    try {
      if (openFile(this.#pty) === undefined) this.#pty.write(data)
      else {
        if (this.#unreadBytes > MOST_WAITING_REPORTS && REPORTS.test(data)) return
        const bytes = Buffer.from(data)
        this.#unread.push(bytes)
        this.#unreadBytes += bytes.length
        if (!this.#retry) this.#writeUnread()
      }
    } catch {
      // the program has ended; its exit is handled where it is reported
    }
  }

  /** The pseudo-terminal's own way to write holds up the whole process until the program reads. */
  #writeUnread(): void {
    this.#retry = undefined
    try {
      for (let next = this.#unread[0]; next; next = this.#unread[0]) {
        const file = openFile(this.#pty)
        if (file === undefined) return
        const written = writeSync(file, next)
        this.#unreadBytes -= written
        if (written < next.length) this.#unread[0] = next.subarray(written)
        else this.#unread.shift()
      }
    } catch (error) {
      const isFull = error instanceof Error && 'code' in error && error.code === 'EAGAIN'
      if (isFull) this.#retry = setTimeout(() => this.#writeUnread(), PTY_WRITE_DELAY_MS)
    }
  }

  /** Whoever all this was meant for has gone. */
  discard(): void {
    this.#queue.length = 0
    this.#unread.length = 0
    this.#unreadBytes = 0
  }

  close(): void {
    this.#isClosed = true
    this.#queue.length = 0
    clearTimeout(this.#timer)
    clearTimeout(this.#retry)
    this.#timer = undefined
  }

  #flush(): void {
    const chunk = this.#queue.shift()
    if (chunk === undefined) {
      this.#timer = undefined
      return
    }
    const startedAt = performance.now()
    this.writeNow(chunk)
    const pause = pauseAfterWrite(performance.now() - startedAt, pendingInput(this.#pty))
    this.#timer = setTimeout(() => this.#flush(), this.#queue[0] === ENTER ? ENTER_PAUSE_MS : pause)
  }

  #logPaste(length: number): void {
    const size = (length / 1024).toFixed(0)
    const outputBefore = this.#outputSize()
    log.info(`paste ${size}KB -> ${Math.ceil(length / PTY_WRITE_CHUNK)} chunks (${this.#sessionId})`)
    setTimeout(() => {
      const echoed = this.#outputSize() - outputBefore
      const share = Math.round((echoed / length) * 100)
      log.info(`paste ${size}KB, output echoed ~${(echoed / 1024).toFixed(0)}KB (${share}%)`)
    }, PASTE_ECHO_AFTER_MS).unref()
  }
}

/** Cut so that no character outside the basic plane is halved. */
export function chunksOf(data: string): string[] {
  if (data.length <= PTY_WRITE_CHUNK) return [data]
  const chunks: string[] = []
  let rest = data
  while (rest !== '') {
    const chunk = cutText(rest, PTY_WRITE_CHUNK)
    chunks.push(chunk)
    rest = rest.slice(chunk.length)
  }
  return chunks
}

/** A write that took long, or input that the program has not taken yet, asks for a longer pause. */
export function pauseAfterWrite(writeMs: number, pendingBytes: number): number {
  if (writeMs > 120) return 300
  if (writeMs > 40) return 200
  if (pendingBytes > 131_072) return 250
  if (pendingBytes > 49_152) return 150
  if (pendingBytes > 12_288) return 60
  return PTY_WRITE_DELAY_MS
}

/** The file behind a pseudo-terminal; none on Windows, and none once it is closed: its number may be another file's. */
export function openFile(pty: IPty): number | undefined {
  const { _fd: file, _socket: socket } = pty as { _fd?: unknown; _socket?: { destroyed?: boolean } }
  return process.platform !== 'win32' && typeof file === 'number' && socket?.destroyed === false ? file : undefined
}

/**
 * The side of a pseudo-terminal that its programs read, opened anew; whoever asks closes it. Our own side is for nobody
 * else: a program that was started with it as its input leaves it so that each write waits until somebody reads.
 */
export function openProgramSide(pty: IPty): number | undefined {
  const { _pty: name } = pty as { _pty?: unknown }
  // once it is closed, its name may be another terminal's
  if (openFile(pty) === undefined || typeof name !== 'string') return undefined
  try {
    return openSync(name, constants.O_RDONLY | constants.O_NOCTTY | constants.O_NONBLOCK)
  } catch {
    return undefined // it has just gone
  }
}

/** Only the Windows pseudo-terminal has an input pipe of its own; 0 where it can't be read. */
function pendingInput(pty: IPty): number {
  const { _agent: agent } = pty as { _agent?: { inSocket?: { writableLength?: unknown } } }
  const pending = agent?.inSocket?.writableLength
  return typeof pending === 'number' ? pending : 0
}
