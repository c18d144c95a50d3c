import { existsSync, readFileSync } from 'node:fs'
import { listOf, type ReadBy, type Reader, read } from '@kelvaron/shared'
import { atomicWrite, atomicWriteAll, atomicWriteSoon, type FileChange, OWNER_ONLY, onceFree } from './atomic-write.ts'
import { isJsonObject, parseFault } from './json.ts'
import { Listeners } from './listeners.ts'
import { logLine } from './log.ts'
import { readOwnFile } from './own-file.ts'

/** A full disk has room again once its user has noticed. */
const RETRY_MS = 10_000

/** The first failure of a row: something that the user was shown as taken isn't on the disk. */
export const savesFailing = new Listeners<[file: string]>('[JsonStore] saves failing')

/** What stood in it is missing for its user, though it is kept. */
export const storeDamaged = new Listeners<[file: string]>('[JsonStore] damaged store')

/** Changes come in bursts; one write serves them all. */
const SAVE_DELAY_MS = 500

interface JsonStoreOptions<Value> {
  readonly file: string
  /** Stands before the console lines, such as `[TermPresets]`. */
  readonly name: string
  /**
   * Turns the file's content into the value. Gets `undefined` when there is no content yet and must then answer the
   * empty value. What it throws for other content means: this file is broken.
   */
  readonly parse: (content: unknown) => Value
  /** What stands in the file, where that is not the value itself. */
  readonly toFile?: (value: Value) => unknown
  /** For large files that nobody reads. */
  readonly isCompact?: boolean
  /** Rights of a new file; 0o600 for one with secrets. */
  readonly mode?: number
}

/**
 * One value in one JSON file. Read at the start, saved soon after each change, whole or not at all. A file that is damaged,
 * or has entries that only another version can read, is kept under a dated name before anything takes its place.
 */
export class JsonStore<Value> {
  readonly #options: JsonStoreOptions<Value>
  #value: Value
  #isBroken = false
  /** How many changes there were, and with how many of them the file is written. */
  #changes = 0
  #saved = 0
  #isWriting = false
  #isFailing = false
  #timer: NodeJS.Timeout | undefined

  /** Throws, with a text for the user, for a file that can't be read now: it would look empty, and be replaced. */
  constructor(options: JsonStoreOptions<Value>) {
    this.#options = options
    this.#value = this.#load()
  }

  get value(): Value {
    return this.#value
  }

  /** Replaces the value and saves it soon. */
  set(value: Value): void {
    this.#value = value
    this.save()
  }

  /** Saves soon; for a value that was changed in place. */
  save(): void {
    this.#changes++
    // the first change of a burst sets the time: a stream of them must not put the save off for ever
    if (!this.#timer && !this.#isWriting) this.#saveIn(SAVE_DELAY_MS)
  }

  /**
   * Writes what waits to be written, such as at quit. A failure answers false, is logged and told once, and tried again
   * after a while.
   */
  flush(): boolean {
    if (this.#saved === this.#changes) return true
    try {
      this.saveNow()
      return true
    } catch (error) {
      this.#tellFailure(error)
      return false
    }
  }

  #saveIn(ms: number): void {
    this.#stopTimer()
    this.#timer = setTimeout(() => void this.#saveBeside(), ms)
    this.#timer.unref()
  }

  /** While a disk is busy it takes a second and more, and all terminals would stand still. */
  async #saveBeside(): Promise<void> {
    this.#timer = undefined
    if (this.#isWriting) return
    this.#isWriting = true
    const changes = this.#changes
    try {
      // a flush may be faster
      await atomicWriteSoon(this.#newFile(), () => this.#saved < changes)
      this.#noteSaved(changes)
    } catch (error) {
      this.#tellFailure(error)
    }
    this.#isWriting = false
    if (this.#saved < this.#changes && !this.#timer) this.#saveIn(SAVE_DELAY_MS)
  }

  #noteSaved(changes: number): void {
    this.#saved = Math.max(this.#saved, changes)
    this.#isFailing = false
  }

  #tellFailure(error: unknown): void {
    this.#saveIn(RETRY_MS)
    if (this.#isFailing) return
    this.#isFailing = true
    logLine('warn', `${this.#options.name} persist failed:`, error)
    savesFailing.emit(this.#options.file)
  }

  #stopTimer(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  /** After `saveNow` has thrown, for a change that its user was told to have failed: the former value, as the file has it. */
  takeBack(value: Value): void {
    this.#stopTimer()
    this.#value = value
    this.#saved = this.#changes
  }

  /** Writes at once and throws what goes wrong. */
  saveNow(): void {
    this.#stopTimer()
    this.#changes++
    atomicWriteAll([this.#newFile()])
    this.#noteSaved(this.#changes)
  }

  #newFile(): FileChange {
    const { file, toFile, isCompact, mode } = this.#options
    if (this.#isBroken) this.#keepCopy()
    const content = toFile ? toFile(this.#value) : this.#value
    return { file, content: `${JSON.stringify(content, null, isCompact ? 0 : 2)}\n`, mode }
  }

  #load(): Value {
    const { file, parse, toFile } = this.#options
    const content = readOwnFile(file)
    if (!content) return parse(undefined)
    try {
      const stored: unknown = JSON.parse(content.toString('utf8').replace(/^\uFEFF/, ''))
      const value = parse(stored)
      if (hasLostEntries(stored, toFile ? toFile(value) : value)) this.#reportBroken('some entries can’t be read')
      return value
    } catch (error) {
      this.#reportBroken(parseFault(error))
      return parse(undefined)
    }
  }

  #reportBroken(fault: unknown): void {
    this.#isBroken = true
    logLine('warn', `${this.#options.name} ${this.#options.file} is damaged; it is kept beside the next save:`, fault)
    storeDamaged.emit(this.#options.file)
  }

  /** The file itself stays until the new one is written: the disk may be full. */
  #keepCopy(): void {
    const { file } = this.#options
    if (existsSync(file)) {
      const content = onceFree(() => readFileSync(file))
      atomicWrite(`${file}.broken-${Date.now()}`, content, OWNER_ONLY)
    }
    this.#isBroken = false
  }
}

/**
 * Whether any list or table has become shorter by being read, or is gone. So what is added to a record in a file is neither:
 * whoever goes back to an earlier version would be told that his data is damaged.
 */
export function hasLostEntries(stored: unknown, kept: unknown): boolean {
  if (Array.isArray(stored)) {
    if (!Array.isArray(kept)) return stored.length > 0
    return kept.length < stored.length || stored.some((entry, index) => hasLostEntries(entry, kept[index]))
  }
  if (!isJsonObject(stored)) return false
  if (!isJsonObject(kept)) return Object.keys(stored).length > 0
  return Object.entries(stored).some(([key, field]) => hasLostEntries(field, kept[key]))
}

/**
 * The list that a file keeps under a name, without what can't be read; none without a file. Throws for a file that holds
 * something else.
 */
export function storedList<Some extends Reader>(content: unknown, name: string, reader: Some): readonly ReadBy<Some>[] {
  if (content === undefined) return []
  const list = read(listOf(reader), (content as Readonly<Record<string, unknown>> | null)?.[name])
  if (!list) throw new Error(`no list of ${name}`)
  return list
}
