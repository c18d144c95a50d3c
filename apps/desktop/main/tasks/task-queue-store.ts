import {
  chmodSync,
  closeSync,
  existsSync,
  fstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs'
import { open } from 'node:fs/promises'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { crc32 } from 'node:zlib'
import { amount, anything, otherwise, type ReadBy, readJson, record, tableOf, text } from '@kelvaron/shared'
import { OWNER_ONLY, removeLeftover } from '../kit/atomic-write.ts'
import { logOf } from '../kit/log.ts'

const log = logOf('TaskQueue')

interface QueueRow {
  readonly sessionId: string
  /** The whole state of the queue as JSON. */
  readonly state: string
  readonly updatedAt: number
}

interface StoredQueues {
  readonly rows: readonly QueueRow[]
  readonly owners: ReadonlyMap<string, string>
  /** `unreadable` may pass, such as a lock; `damaged` never does. */
  readonly condition: 'sound' | 'unreadable' | 'damaged'
}

export interface QueueChanges {
  readonly rows: readonly QueueRow[]
  readonly goneRows: readonly string[]
  readonly owners: readonly (readonly [sessionId: string, key: string])[]
  readonly goneOwners: readonly string[]
}

type SaveOutcome = 'saved' | 'failed' | 'damaged'

const SQLITE_BUSY = 5
const SQLITE_READONLY = 8
const SQLITE_CORRUPT = 11
const SQLITE_NOTADB = 26

const TABLES = `
  CREATE TABLE IF NOT EXISTS task_queues (
    session_id TEXT PRIMARY KEY, state TEXT NOT NULL, updated_at INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS task_queue_owners (session_id TEXT PRIMARY KEY, owner_key TEXT NOT NULL);`

/** The log takes so many pages before they are moved to the file itself, for which everything waits. */
const LOG_PAGES = 5000

/** After years the file has tens of megabytes, and everything waits while we look into it: so it is read piece by piece. */
const PIECE_BYTES = 256 * 1024

/** `patienceMs`: how long another program's lock may hold us up. */
function openStore(path: string, patienceMs: number, locking: 'NORMAL' | 'EXCLUSIVE'): DatabaseSync {
  mkdirSync(dirname(path), { recursive: true })
  const database = new DatabaseSync(path, { timeout: patienceMs })
  try {
    database.exec(`PRAGMA locking_mode = ${locking}; PRAGMA wal_autocheckpoint = ${LOG_PAGES}`)
    database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL;')
    database.exec(TABLES)
    return database
  } catch (error) {
    database.close()
    throw error
  }
}

/** The file with the queues. It stays open between saves: to close it waits for the disk. */
export class TaskQueueStore {
  readonly path: string
  readonly #warn: typeof log.warn
  #database: DatabaseSync | undefined
  /** The same file, to look into. To close it frees SQLite's locks, so it stays open as long as the database. */
  #file = -1
  /** What the file looked like when we last had to do with it, and what stood in it. */
  #left: string | undefined
  #content = ''
  #isBehind = false
  #isReaching = false

  constructor(path: string, warn: typeof log.warn) {
    this.path = path
    this.#warn = warn
  }

  load(patienceMs: number): StoredQueues {
    const rows: QueueRow[] = []
    const owners = new Map<string, string>()
    if (!existsSync(this.path)) return { rows, owners, condition: 'sound' }
    let database: DatabaseSync | undefined
    try {
      database = this.#openToRead(patienceMs)
      readAll(database, rows, owners)
      return { rows, owners, condition: 'sound' }
    } catch (error) {
      this.#warn('load failed:', error)
      return { rows, owners, condition: isDamage(error) ? 'damaged' : 'unreadable' }
    } finally {
      database?.close()
      this.#left = this.#looks()
    }
  }

  #openToRead(patienceMs: number): DatabaseSync {
    try {
      return openStore(this.path, patienceMs, 'NORMAL')
    } catch (error) {
      if (kindOf(error) === SQLITE_BUSY || isDamage(error)) throw error
      // alone with its file, SQLite needs no memory shared through another one, for which a full disk has no room
      return openStore(this.path, patienceMs, 'EXCLUSIVE')
    }
  }

  /**
   * What others have done to the file since we last had to do with it. Of a `changed` one nobody knows what it holds; our
   * journal would spoil one that was `replaced`.
   */
  fate(): 'kept' | 'changed' | 'replaced' {
    const looks = this.#looks()
    if (!this.#database) return looks === this.#left ? 'kept' : 'changed'
    if (!looks || !existsSync(`${this.path}-wal`)) return 'changed'
    if (looks === this.#left) return 'kept'
    // a disk in the network may give a file another time afterwards
    const isSame = this.#readContent() === this.#content
    if (isSame) this.#left = looks
    return isSame ? 'kept' : 'replaced'
  }

  /** Nothing where another file lies in its place, or where the disk has gone. */
  #readContent(): string {
    try {
      const { ino, size } = fstatSync(this.#file)
      if (statSync(this.path).ino !== ino) return ''
      const piece = Buffer.alloc(Math.min(size, PIECE_BYTES))
      let sum = 0
      for (let at = 0; at < size; at += piece.length) {
        const length = readSync(this.#file, piece, { position: at })
        sum = crc32(piece.subarray(0, length), sum)
      }
      return `${size} ${sum}`
    } catch {
      return ''
    }
  }

  #looks(): string | undefined {
    try {
      const { ino, size, mtimeMs } = statSync(this.path)
      return [ino, size, mtimeMs].join()
    } catch {
      return undefined
    }
  }

  /** One transaction: all of it or nothing. */
  save(changes: QueueChanges, patienceMs: number): SaveOutcome {
    let step = 'open sqlite'
    try {
      this.#database ??= openStore(this.path, patienceMs, 'NORMAL')
      if (this.#file < 0) this.#file = openSync(this.path, 'r')
      step = 'persist'
      this.#database.exec(`PRAGMA busy_timeout = ${patienceMs}; BEGIN IMMEDIATE`)
      writeChanges(this.#database, changes)
      this.#database.exec('COMMIT')
    } catch (error) {
      this.#warn(`${step} failed:`, error)
      // takes back what was begun; the next save starts anew
      this.close()
      if (kindOf(error) === SQLITE_READONLY) this.#freeJournal()
      return isDamage(error) ? 'damaged' : 'failed'
    }
    const looks = this.#looks()
    // it changes only now and then, when the journal goes into it
    if (looks !== this.#left || !this.#content) this.#content = this.#readContent()
    this.#left = looks
    void this.#reachDisk()
    return 'saved'
  }

  close(): void {
    try {
      this.#database?.close()
    } catch (error) {
      this.#warn('close failed:', error)
    }
    this.#database = undefined
    if (this.#file >= 0) closeSync(this.#file)
    this.#file = -1
    this.#content = ''
    // also after a save that failed, it moves as much of the journal into the file as it can
    this.#left = this.#looks()
  }

  /** Made while the file was read-only, the files beside it are so too, and stay so when the user has freed that one. */
  #freeJournal(): void {
    try {
      const { mode } = statSync(this.path)
      for (const ending of ['-wal', '-shm']) chmodSync(this.path + ending, mode)
    } catch {
      // gone, or not ours: the next save tells
    }
  }

  /** For a file whose next save takes something away; false where there is no room. */
  keepCopy(now: number, patienceMs: number): boolean {
    if (!existsSync(this.path)) return true
    const kept = this.#nameBeside(now)
    try {
      this.#database ??= openStore(this.path, patienceMs, 'NORMAL')
      // SQLite would make a new file readable for everybody
      closeSync(openSync(kept, 'w', OWNER_ONLY))
      this.#database.prepare('VACUUM INTO ?').run(kept)
      return true
    } catch (error) {
      this.#warn('copy failed:', error)
      removeLeftover(kept)
      this.close()
      return false
    }
  }

  #nameBeside(now: number): string {
    return `${this.path}.broken-${new Date(now).toISOString().replaceAll(':', '-')}`
  }

  /** Makes room for a new file; the damaged or foreign one stays beside it. */
  setAside(now: number): void {
    const kept = this.#nameBeside(now)
    // closing writes our journal into a file that hasn't moved; Windows moves no open one
    if (process.platform === 'win32') this.close()
    for (const ending of this.#database ? [''] : ['', '-wal', '-shm']) {
      if (existsSync(this.path + ending)) renameSync(this.path + ending, kept + ending)
    }
    this.close()
    log.warn(`the task store is damaged or was replaced; it is kept as ${kept} and a new one takes its place`)
  }

  /** What is saved outlives us at once, and a power cut as soon as the disk has it: nobody waits for that. */
  async #reachDisk(): Promise<void> {
    this.#isBehind = true
    if (this.#isReaching) return
    this.#isReaching = true
    while (this.#isBehind) {
      this.#isBehind = false
      try {
        await using journal = await open(`${this.path}-wal`, 'r+')
        await journal.datasync()
      } catch {
        // gone with the last one who had it open, and then all of it is in the file
      }
    }
    this.#isReaching = false
  }
}

/** Of a damaged file this reads what can still be read, and then throws. */
function readAll(database: DatabaseSync, rows: QueueRow[], owners: Map<string, string>): void {
  let failure: unknown
  const attempt = (read: () => void) => {
    try {
      read()
    } catch (error) {
      failure ??= error
    }
  }
  attempt(() => {
    const all = database.prepare('SELECT session_id AS sessionId, owner_key AS key FROM task_queue_owners')
    for (const row of all.iterate()) owners.set(String(row.sessionId), String(row.key))
  })
  const one = database.prepare('SELECT state, updated_at AS updatedAt FROM task_queues WHERE session_id = ?')
  const ids = database.prepare('SELECT session_id AS sessionId FROM task_queues ORDER BY session_id')
  attempt(() => {
    for (const { sessionId } of ids.iterate()) {
      attempt(() => {
        const row = one.get(sessionId as string)
        if (row) rows.push({ sessionId: String(sessionId), state: String(row.state), updatedAt: Number(row.updatedAt) })
      })
    }
  })
  if (failure) throw failure
}

function writeChanges(database: DatabaseSync, changes: QueueChanges): void {
  const putRow = database.prepare(
    `INSERT INTO task_queues (session_id, state, updated_at) VALUES (?, ?, ?)
     ON CONFLICT (session_id) DO UPDATE SET state = excluded.state, updated_at = excluded.updated_at`,
  )
  const dropRow = database.prepare('DELETE FROM task_queues WHERE session_id = ?')
  const putOwner = database.prepare(
    `INSERT INTO task_queue_owners (session_id, owner_key) VALUES (?, ?)
     ON CONFLICT (session_id) DO UPDATE SET owner_key = excluded.owner_key`,
  )
  const dropOwner = database.prepare('DELETE FROM task_queue_owners WHERE session_id = ?')
  for (const row of changes.rows) putRow.run(row.sessionId, row.state, row.updatedAt)
  for (const sessionId of changes.goneRows) dropRow.run(sessionId)
  for (const [sessionId, key] of changes.owners) putOwner.run(sessionId, key)
  for (const sessionId of changes.goneOwners) dropOwner.run(sessionId)
}

function isDamage(error: unknown): boolean {
  const kind = kindOf(error)
  return kind === SQLITE_CORRUPT || kind === SQLITE_NOTADB
}

function kindOf(error: unknown): number | undefined {
  if (!(error instanceof Error) || !('errcode' in error)) return undefined
  // the lower byte is the kind of the error, the rest its detail
  return Number(error.errcode) & 0xff
}

const legacyArchive = record({
  queues: tableOf(anything),
  owners: otherwise(tableOf(text), {}),
  version: otherwise(amount, 1),
})
type LegacyArchive = ReadBy<typeof legacyArchive>

/** The archive of earlier versions; nothing when it can't be read. */
export function readLegacyJson(path: string): LegacyArchive | undefined {
  try {
    const json = readFileSync(path, 'utf8')
    const queues = readJson(tableOf(anything), json)
    // the first version held nothing but the queues
    return readJson(legacyArchive, json) ?? (queues && { queues, owners: {}, version: 1 })
  } catch {
    return undefined
  }
}

export function archiveLegacyJson(path: string): void {
  const kept = `${path}.imported`
  try {
    rmSync(kept, { force: true })
    renameSync(path, kept)
    log.info(`旧 JSON 存档已导入 SQLite，原文件备份为 ${kept}`)
  } catch (error) {
    log.warn('archive legacy json failed:', error)
  }
}
