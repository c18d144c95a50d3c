import { closeSync, existsSync, mkdirSync, openSync, renameSync } from 'node:fs'
import { dirname } from 'node:path'
import { DatabaseSync } from 'node:sqlite'

/** How long to wait for whoever holds the file just now: a backup, a virus scanner. Everything else waits as well. */
const BUSY_TIMEOUT_MS = 200
/** At the start there is nothing else to do. */
const OPEN_TIMEOUT_MS = 15_000

/** SQLite's own numbers for a file that somebody else holds, a full disk, a file that is damaged, that is none of its own. */
const BUSY = 5
const FULL = 13
const DAMAGED = [11, 26]

/** Wallpapers have megabytes, too much to keep in memory. */
const LONGEST_IN_MEMORY = 10_000

/** Older audit entries make room for new ones. */
const KEPT_AUDIT_ENTRIES = 1000

export interface StoredUser {
  readonly id: string
  readonly displayName: string
  readonly createdAt: number
}

export interface AuditEntry {
  readonly id: number
  /** Milliseconds since the epoch. */
  readonly at: number
  readonly deviceId: string
  readonly action: string
  readonly detail: string
}

const SCHEMA = `
  CREATE TABLE IF NOT EXISTS settings (key TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
  CREATE TABLE IF NOT EXISTS users (id TEXT PRIMARY KEY, display_name TEXT NOT NULL, created_at INTEGER NOT NULL);
  CREATE TABLE IF NOT EXISTS audit (
    id INTEGER PRIMARY KEY AUTOINCREMENT,
    at INTEGER NOT NULL,
    device_id TEXT NOT NULL,
    action TEXT NOT NULL,
    detail TEXT NOT NULL
  );
`

/**
 * The user's choices as texts under keys, in one SQLite file. What is written outlives this program at once, and a power
 * cut some seconds later. They are read from memory: whoever needs one must not fail, or wait, while another program holds
 * the file.
 */
export class KelvaronMemoryStore {
  readonly path: string
  readonly deviceId: string
  /** Where the former file lies if it was damaged: all settings then have their usual values again. */
  readonly keptAside: string | undefined
  readonly #database: DatabaseSync
  /** null: too long, so it is read from the file. */
  readonly #settings = new Map<string, string | null>()
  readonly #auditListeners = new Set<(entry: AuditEntry) => void>()

  /** Throws, with a text for the user, for a file that can't be opened now. */
  constructor(path: string, deviceId: string, openTimeoutMs = OPEN_TIMEOUT_MS) {
    this.path = path
    this.deviceId = deviceId
    mkdirSync(dirname(path), { recursive: true })
    try {
      const database = openDatabase(path, openTimeoutMs)
      this.keptAside = database ? undefined : keepAside(path)
      this.#database = database ?? openDatabase(path, openTimeoutMs)!
      const short = 'SELECT key, iif(length(value) > ?, NULL, value) AS value FROM settings'
      for (const { key, value } of this.#database.prepare(short).iterate(LONGEST_IN_MEMORY)) {
        this.#settings.set(String(key), value === null ? null : String(value))
      }
    } catch (error) {
      throw new Error(faultText(path, error), { cause: error })
    }
  }

  getSetting(key: string): string | undefined {
    const value = this.#settings.get(key)
    if (value !== null) return value
    return String(this.#database.prepare('SELECT value FROM settings WHERE key = ?').get(key)?.value)
  }

  setSetting(key: string, value: string): void {
    // the cloud's copy mostly holds what stands here already
    if (this.#settings.get(key) === value) return
    this.#database
      .prepare('INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value')
      .run(key, value)
    this.#settings.set(key, value.length > LONGEST_IN_MEMORY ? null : value)
  }

  getOrCreateUser(id: string, displayName: string): StoredUser {
    this.#database
      .prepare('INSERT INTO users (id, display_name, created_at) VALUES (?, ?, ?) ON CONFLICT (id) DO NOTHING')
      .run(id, displayName, Date.now())
    const row = this.#database.prepare('SELECT display_name, created_at FROM users WHERE id = ?').get(id)
    return { id, displayName: String(row?.display_name), createdAt: Number(row?.created_at) }
  }

  addAuditEntry(entry: Pick<AuditEntry, 'at' | 'action' | 'detail'>): void {
    const { at, action, detail } = entry
    const { lastInsertRowid } = this.#database
      .prepare('INSERT INTO audit (at, device_id, action, detail) VALUES (?, ?, ?, ?)')
      .run(at, this.deviceId, action, detail)
    const id = Number(lastInsertRowid)
    this.#database.prepare('DELETE FROM audit WHERE id <= ?').run(id - KEPT_AUDIT_ENTRIES)
    for (const listener of this.#auditListeners) listener({ id, at, deviceId: this.deviceId, action, detail })
  }

  /** Answers the way to stop listening. */
  onAuditEntry(listener: (entry: AuditEntry) => void): () => void {
    this.#auditListeners.add(listener)
    return () => this.#auditListeners.delete(listener)
  }

  /** The newest first. */
  listAuditEntries(limit: number): AuditEntry[] {
    return this.#database
      .prepare('SELECT id, at, device_id, action, detail FROM audit ORDER BY id DESC LIMIT ?')
      .all(Math.max(0, Math.floor(limit) || 0))
      .map((row) => ({
        id: Number(row.id),
        at: Number(row.at),
        deviceId: String(row.device_id),
        action: String(row.action),
        detail: String(row.detail),
      }))
  }

  close(): void {
    if (this.#database.isOpen) this.#database.close()
  }
}

/** Nothing for a damaged file. */
function openDatabase(path: string, timeout: number): DatabaseSync | undefined {
  // SQLite would make a new file readable for everybody, and this one holds the login
  closeSync(openSync(path, 'a', 0o600))
  const database = new DatabaseSync(path, { timeout })
  try {
    // before the first write, so that a damaged file can still be rescued as it was found
    const [check] = database.prepare('PRAGMA quick_check(1)').all()
    if (check?.quick_check !== 'ok') {
      database.close()
      return undefined
    }
    // no change waits for the disk then: a busy one takes seconds, and all terminals would stand still
    database.exec('PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL')
    // also tells whether anything can be written
    database.exec(`BEGIN IMMEDIATE; ${SCHEMA} COMMIT`)
    database.exec(`PRAGMA busy_timeout = ${BUSY_TIMEOUT_MS}`)
    return database
  } catch (error) {
    database.close()
    if (DAMAGED.includes(errorNumber(error))) return undefined
    throw error
  }
}

/** With the changes that SQLite hadn't merged yet: they belong to that file, and would damage another one. */
function keepAside(path: string): string {
  const kept = `${path}.broken-${Date.now()}`
  for (const ending of ['', '-journal', '-wal', '-shm']) {
    if (existsSync(path + ending)) renameSync(path + ending, kept + ending)
  }
  return kept
}

function faultText(path: string, error: unknown): string {
  if (errorNumber(error) === BUSY) return `设置文件正被别的程序占用：${path}。请稍后再打开 Pelora。`
  if (errorNumber(error) === FULL) return `磁盘已满，设置文件无法打开：${path}。请先腾出空间，再打开 Pelora。`
  const reason = error instanceof Error ? error.message : String(error)
  return `设置文件无法打开：${path}（${reason}）。请检查它的权限和磁盘空间，再打开 Pelora。`
}

function errorNumber(error: unknown): number {
  return error instanceof Error && 'errcode' in error ? Number(error.errcode) : 0
}
