import { closeSync, type FSWatcher, mkdirSync, openSync, readdirSync, readSync, rmSync, statSync, watch } from 'node:fs'
import { join } from 'node:path'
import { readJson } from '@kelvaron/shared'
import { type SpoolEvent, spoolEvent } from '../agents/turns.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('CliSpool')

/** Also lets an agent redraw its screen before we say that its turn has ended. */
const WATCH_DEBOUNCE_MS = 200
/** Folder notices get lost at times, most of all on Windows. */
const POLL_INTERVAL_MS = 5000
/** The task queue looks here after a restart for what was finished meanwhile. */
const SPOOL_KEEP_MS = 24 * 60 * 60 * 1000
const CLEAN_INTERVAL_MS = 60 * 60 * 1000

const SPOOL_FILE = /^spool-(.+)\.jsonl$/

/** The agents' own reports: their hooks append lines to one file for each terminal, and this reads what is new. */
export class EventSpool {
  readonly #folder: string
  readonly #listeners = new Listeners<[event: SpoolEvent]>('[CliSpool]')
  /** How far each file has been read, by its name. */
  readonly #positions = new Map<string, number>()
  #lastEventAt = 0
  #watcher: FSWatcher | undefined
  #debounce: NodeJS.Timeout | undefined
  #timers: NodeJS.Timeout[] = []

  /** `folder` is what terminals get as KELVARON_SPOOL_DIR. */
  constructor(folder: string) {
    this.#folder = folder
  }

  /** Delivers everything of the last day once more, also for terminals that are long gone. */
  initCliEventSpool(): void {
    try {
      mkdirSync(this.#folder, { recursive: true })
    } catch {
      // the writers try again
    }
    this.#scan()
    try {
      this.#watcher = watch(this.#folder, { persistent: false }, () => {
        clearTimeout(this.#debounce)
        this.#debounce = setTimeout(() => this.#scan(), WATCH_DEBOUNCE_MS)
        this.#debounce.unref()
      })
      this.#watcher.on('error', () => this.#watcher?.close())
    } catch (error) {
      log.warn('目录 watch 失败，退化为纯轮询:', error)
    }
    this.#clean()
    this.#timers = [
      setInterval(() => this.#scan(), POLL_INTERVAL_MS).unref(),
      setInterval(() => this.#clean(), CLEAN_INTERVAL_MS).unref(),
    ]
    log.info('initialized')
  }

  dispose(): void {
    this.#watcher?.close()
    clearTimeout(this.#debounce)
    for (const timer of this.#timers) clearInterval(timer)
  }

  onCliHookEvent(listener: (event: SpoolEvent) => void): () => void {
    return this.#listeners.add(listener)
  }

  /** Reads one terminal's file now. */
  flushSpoolFor(sessionId: string): void {
    this.#read(`spool-${sessionId}.jsonl`)
  }

  /** 0 before any event of this run. */
  getLastHookEventAt(): number {
    return this.#lastEventAt
  }

  #files(): string[] {
    try {
      return readdirSync(this.#folder).filter((name) => SPOOL_FILE.test(name))
    } catch {
      // no folder, no events
      return []
    }
  }

  #scan(): void {
    for (const name of this.#files()) this.#read(name)
  }

  #read(name: string): void {
    const sessionId = SPOOL_FILE.exec(name)?.[1]
    for (const line of this.#newLines(name)) {
      const event = readJson(spoolEvent, line)
      if (!event) log.warn('坏行跳过:', line.slice(0, 120))
      if (!event || event._kelvaronSessionId !== sessionId) continue
      this.#lastEventAt = Date.now()
      this.#listeners.emit(event)
    }
  }

  /** The lines that have come to their end since the last reading; one still being written waits for the next. */
  #newLines(name: string): string[] {
    const file = join(this.#folder, name)
    try {
      const size = statSync(file).size
      const known = this.#positions.get(name) ?? 0
      // a shorter file is a new one
      const start = size < known ? 0 : known
      if (size === start) return []
      const bytes = readRange(file, start, size)
      const end = bytes.lastIndexOf('\n') + 1
      this.#positions.set(name, start + end)
      return bytes
        .toString('utf8', 0, end)
        .split('\n')
        .map((line) => line.trim())
        .filter((line) => line !== '')
    } catch {
      // gone or locked; the next scan tries again
      return []
    }
  }

  #clean(): void {
    const oldest = Date.now() - SPOOL_KEEP_MS
    for (const name of this.#files()) {
      const file = join(this.#folder, name)
      try {
        if (statSync(file).mtimeMs >= oldest) continue
        rmSync(file)
        this.#positions.delete(name)
      } catch {
        // the next cleaning tries again
      }
    }
  }
}

function readRange(file: string, start: number, end: number): Buffer {
  const bytes = Buffer.alloc(end - start)
  const descriptor = openSync(file, 'r')
  try {
    return bytes.subarray(0, readSync(descriptor, bytes, 0, bytes.length, start))
  } finally {
    closeSync(descriptor)
  }
}
