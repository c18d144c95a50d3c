import {
  closeSync,
  existsSync,
  ftruncateSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeSync,
} from 'node:fs'
import { join } from 'node:path'
import type { TerminalKind } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import { RecentText } from '../kit/recent-text.ts'

const log = logOf('TermTape')

const TAPE_LIMIT = 16 * 1024 * 1024
const FLUSH_SIZE = 64 * 1024
const FLUSH_DELAY_MS = 1000
const MAX_AGE_MS = 3 * 24 * 60 * 60 * 1000
const FOLDER_LIMIT = 200 * 1024 * 1024
const CLEAN_INTERVAL_MS = 6 * 60 * 60 * 1000
/** Enough scrollback for a page that was loaded again, and little enough to be drawn at once. */
const TAIL_LENGTH = 2_000_000
/** Where no tape holds the newest output, this much of it in memory serves the same purpose. */
const MEMORY_LENGTH = 256 * 1024

const ENDING = '.tape'

interface OpenTape {
  readonly file: string
  readonly descriptor: number
  readonly openedAt: number
  written: number
  frames: string[]
  pendingSize: number
  timer: NodeJS.Timeout | undefined
  isTruncated: boolean
  /** Something is missing on it, since the disk was full. */
  hasGap: boolean
}

/**
 * Everything that agents print, with its time, one file for each terminal. A header line, then for each chunk a line
 * `[<ms> <bytes>]` and a line with the chunk in base64, so that no byte of the output can be taken for the format.
 */
export class TermTape {
  readonly #folder: string
  readonly #environment: Readonly<Record<string, string | undefined>>
  readonly #open = new Map<string, OpenTape>()
  /** What each terminal has printed last. */
  readonly #memory = new Map<string, RecentText>()
  #cleaning: NodeJS.Timeout | undefined

  constructor(folder: string, environment: Readonly<Record<string, string | undefined>>) {
    this.#folder = folder
    this.#environment = environment
  }

  initTermTape(): void {
    this.cleanTapes()
    clearInterval(this.#cleaning)
    this.#cleaning = setInterval(() => this.cleanTapes(), CLEAN_INTERVAL_MS)
    this.#cleaning.unref()
  }

  tapeOpen(sessionId: string, terminal: { kind: TerminalKind; cmd?: string; cwd: string }): void {
    const isTaped = terminal.kind === 'cli' || this.#environment.KELVARON_TAPE_ALL === '1'
    if (!this.#memory.has(sessionId)) this.#memory.set(sessionId, new RecentText(MEMORY_LENGTH))
    if (!isTaped || this.#open.has(sessionId)) return
    const openedAt = Date.now()
    const { kind, cmd = '', cwd } = terminal
    const header = `${JSON.stringify({ v: 1, sessionId, kind, cmd, cwd, startedAt: openedAt })}\n`
    try {
      mkdirSync(this.#folder, { recursive: true })
      const file = this.#fileOf(sessionId)
      const descriptor = openSync(file, 'w', 0o600)
      const written = writeSync(descriptor, header)
      this.#open.set(sessionId, {
        file,
        descriptor,
        openedAt,
        written,
        frames: [],
        pendingSize: 0,
        timer: undefined,
        isTruncated: false,
        hasGap: false,
      })
    } catch (error) {
      log.warn('open failed:', error)
    }
  }

  tapeFeed(sessionId: string, data: string): void {
    this.#memory.get(sessionId)?.add(data)
    const tape = this.#open.get(sessionId)
    if (!tape || tape.isTruncated) return
    const bytes = Buffer.from(data, 'utf8')
    const offset = Date.now() - tape.openedAt
    let frame = `[${offset} ${bytes.length}]\n`
    if (bytes.length > 0) frame += `${bytes.toString('base64')}\n`
    if (tape.written + tape.pendingSize + frame.length > TAPE_LIMIT) {
      tape.isTruncated = true
      frame = `[${offset} 0] truncated\n`
      log.info(`${sessionId} 超过 16MB，截断停止录制`)
    }
    tape.frames.push(frame)
    tape.pendingSize += frame.length
    if (tape.pendingSize >= FLUSH_SIZE) flush(tape)
    else tape.timer ??= setTimeout(() => flush(tape), FLUSH_DELAY_MS).unref()
  }

  tapeClose(sessionId: string): void {
    this.#memory.delete(sessionId)
    const tape = this.#open.get(sessionId)
    if (!tape) return
    this.#open.delete(sessionId)
    flush(tape)
    try {
      closeSync(tape.descriptor)
    } catch {
      // what could be written is on disk
    }
  }

  /** The newest text of a terminal; undefined when there is none. */
  readTapeTail(sessionId: string, length = TAIL_LENGTH): string | undefined {
    if (!/^[A-Za-z0-9_-]+$/.test(sessionId)) return undefined
    const tape = this.#open.get(sessionId)
    if (tape) flush(tape)
    // the tape reaches back further, as long as it holds everything
    if (!tape || tape.isTruncated || tape.hasGap) {
      const remembered = this.#memory.get(sessionId)?.read()
      if (remembered) return remembered.slice(-length)
    }
    try {
      return decodeTape(readFileSync(this.#fileOf(sessionId), 'latin1'), length)
    } catch {
      return undefined // it never had a tape
    }
  }

  cleanTapes(): void {
    if (!existsSync(this.#folder)) return
    try {
      const openFiles = new Set([...this.#open.values()].map((tape) => tape.file))
      const tapes = readdirSync(this.#folder)
        .filter((name) => name.endsWith(ENDING))
        .flatMap((name) => describeFile(join(this.#folder, name)))
        .sort((a, b) => a.changedAt - b.changedAt)
      let total = tapes.reduce((sum, tape) => sum + tape.size, 0)
      const oldest = Date.now() - MAX_AGE_MS
      for (const tape of tapes) {
        // a terminal may be silent for days and then print again
        if (openFiles.has(tape.file) || (tape.changedAt >= oldest && total <= FOLDER_LIMIT)) continue
        if (remove(tape.file)) total -= tape.size
      }
    } catch (error) {
      log.warn('clean failed:', error)
    }
  }

  dispose(): void {
    clearInterval(this.#cleaning)
    for (const sessionId of [...this.#open.keys()]) this.tapeClose(sessionId)
  }

  #fileOf(sessionId: string): string {
    return join(this.#folder, sessionId + ENDING)
  }
}

function flush(tape: OpenTape): void {
  clearTimeout(tape.timer)
  tape.timer = undefined
  if (tape.frames.length === 0) return
  const block = Buffer.from(tape.frames.join(''), 'latin1')
  tape.frames = []
  tape.pendingSize = 0
  try {
    // a disk that fills up takes a part of it and reports no error
    if (writeSync(tape.descriptor, block, 0, block.length, tape.written) < block.length) throw new Error('disk full')
    tape.written += block.length
  } catch (error) {
    log.warn('flush failed:', error)
    tape.hasGap = true
    cutBack(tape)
  }
}

/** Half a frame would hide everything behind it. */
function cutBack(tape: OpenTape): void {
  try {
    ftruncateSync(tape.descriptor, tape.written)
  } catch (error) {
    log.warn('cut failed:', error)
  }
}

function describeFile(file: string): { file: string; size: number; changedAt: number }[] {
  const stats = statSync(file, { throwIfNoEntry: false })
  return stats?.isFile() ? [{ file, size: stats.size, changedAt: stats.mtimeMs }] : []
}

function remove(file: string): boolean {
  try {
    rmSync(file)
    return true
  } catch {
    // somebody reads it; the next cleaning tries again
    return false
  }
}

/** Reads up to the first frame that is not whole, such as after a crash. */
function decodeTape(tape: string, length: number): string | undefined {
  let position = tape.indexOf('\n') + 1
  if (position === 0) return undefined
  const chunks: string[] = []
  while (position < tape.length) {
    const lineEnd = tape.indexOf('\n', position)
    const frame = /^\[\d+ (\d+)\]$/.exec(tape.slice(position, Math.max(lineEnd, position)))
    if (!frame) break
    position = lineEnd + 1
    if (frame[1] === '0') continue
    const payloadEnd = tape.indexOf('\n', position)
    const payload = tape.slice(position, payloadEnd === -1 ? undefined : payloadEnd)
    chunks.push(payload)
    position = payloadEnd === -1 ? tape.length : payloadEnd + 1
  }
  return newestText(chunks, length)
}

/** Decodes from the end, and no more than is wanted: a tape can hold much more than that. */
function newestText(chunks: readonly string[], length: number): string {
  const texts: string[] = []
  let total = 0
  for (let index = chunks.length - 1; index >= 0 && total < length; index--) {
    const text = Buffer.from(chunks[index]!, 'base64').toString('utf8')
    texts.push(text)
    total += text.length
  }
  const tail = texts.reverse().join('')
  return tail.length > length ? tail.slice(-length) : tail
}
