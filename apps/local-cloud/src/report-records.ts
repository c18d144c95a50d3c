/*
 * Stores in SQLite what terminals did and the figures of the day reports. A record is kept whole
 * as JSON, with a few of its values copied into columns to search by. `mergeRecord` joins a delta
 * with the stored record, and `put` then replaces the row of that session, so a caller finds,
 * merges and puts. Day figures are a snapshot: they change when `putDay` is called, not when a
 * record does. `startOf` gives both the stored start and the day a record is filed under, which
 * keeps the two in step.
 */
import { existsSync, renameSync } from 'node:fs'
import { join } from 'node:path'
import { DatabaseSync } from 'node:sqlite'
import { dayOf } from './days.ts'

export interface FileRef {
  readonly name: string
  readonly fileUrl?: string
  readonly filePath?: string
}

export interface ReportTask {
  readonly id: string
  readonly title: string
  readonly detail: string
  readonly status: string
  readonly result?: string
  readonly resultDetail?: string
  readonly startedAt?: number
  readonly finishedAt?: number
  readonly attachments?: readonly FileRef[]
  /**
   * `at` is a position in `detail`: the page cuts the text there and puts the picture in between.
   */
  readonly imageAnchors?: readonly (FileRef & { readonly at: number })[]
}

export interface ReportRound {
  /**
   * Without it, `mergeBy` tells rounds apart by `at`, so two such rounds at the same millisecond
   * count as one.
   */
  readonly roundId?: string
  readonly at: number
  readonly taskId?: string
  readonly question?: string
  readonly requirement?: string
  readonly summary: string
  readonly tokens?: { readonly input: number; readonly output: number; cacheRead?: number; cacheCreate?: number }
}

/** What one terminal did, from its start to its end. */
export interface ReportRecord {
  readonly sessionId: string
  readonly project: string
  readonly cwd: string
  /**
   * Stored as an empty string when absent, so a unit with an empty `cliCmd` finds these records.
   */
  readonly cliCmd?: string
  readonly label: string
  readonly group?: string
  readonly startedAt: number
  readonly endedAt: number
  readonly activeMs: number
  readonly outputBytes: number
  readonly summary: string
  readonly tasks: readonly ReportTask[]
  readonly rounds: readonly ReportRound[]
}

export interface StoredRecord extends ReportRecord {
  readonly id: number
  readonly groupName?: string
}

/** A folder with an agent command: what a day report is about. */
export interface Unit {
  readonly cwd: string
  readonly cliCmd: string
}

/**
 * `days` returns rows of the table under this type without converting them, so field and column
 * names must stay the same.
 */
export interface DayReport {
  readonly id: number
  readonly date: string
  readonly sessionCount: number
  readonly roundCount: number
  readonly activeMs: number
  readonly updatedAt: number
}

/**
 * The UNIQUE rules are more than a check: the upserts in `put` and `putDay` name the same columns
 * as their conflict target and fail without them.
 */
const TABLES = `
  CREATE TABLE IF NOT EXISTS records (
    id INTEGER PRIMARY KEY AUTOINCREMENT, user TEXT NOT NULL, device TEXT NOT NULL, session TEXT NOT NULL,
    cwd TEXT NOT NULL, cli TEXT NOT NULL, started INTEGER NOT NULL, record TEXT NOT NULL, UNIQUE (user, session));
  CREATE INDEX IF NOT EXISTS records_by_start ON records (user, started);
  CREATE TABLE IF NOT EXISTS days (
    id INTEGER PRIMARY KEY AUTOINCREMENT, user TEXT NOT NULL, cwd TEXT NOT NULL, cli TEXT NOT NULL, date TEXT NOT NULL,
    sessionCount INTEGER NOT NULL, roundCount INTEGER NOT NULL, activeMs INTEGER NOT NULL, updatedAt INTEGER NOT NULL,
    UNIQUE (user, cwd, cli, date));`

/** SQLite's own numbers for a file that is damaged, or none of its own. */
const DAMAGED = [11, 26]

/** A damaged file is moved aside: Pelora starts with this cloud, or not at all. */
function openFile(file: string): DatabaseSync {
  try {
    return openDatabase(file)
  } catch (error) {
    // Any other failure is passed on and the file stays where it is.
    if (!DAMAGED.includes((error as { errcode?: number }).errcode ?? 0)) throw error
    const kept = `${file}.broken-${Date.now()}`
    // The two side files belong to the database and move with it, under the same new name. A log
    // left behind would lie next to the new, empty database.
    for (const ending of ['', '-wal', '-shm']) if (existsSync(file + ending)) renameSync(file + ending, kept + ending)
    return openDatabase(file)
  }
}

function openDatabase(path: string): DatabaseSync {
  const database = new DatabaseSync(path)
  try {
    // Opening alone may not read the file yet; these statements do, so damage shows here, inside
    // the `try`.
    database.exec(`PRAGMA journal_mode = WAL; PRAGMA synchronous = NORMAL; ${TABLES}`)
    return database
  } catch (error) {
    // Releases the file before `openFile` renames it, which some systems refuse while it is open.
    database.close()
    throw error
  }
}

/** The report records of all users and the day reports that were made of them. */
export class ReportRecords {
  readonly #database: DatabaseSync

  constructor(folder: string | undefined) {
    // Without a folder everything lives in memory and is gone after `close`.
    this.#database = folder ? openFile(join(folder, 'reports.sqlite')) : openDatabase(':memory:')
  }

  close(): void {
    // Closing a closed database throws; the check lets `close` be called twice.
    if (this.#database.isOpen) this.#database.close()
  }

  find(user: string, sessionId: string): ReportRecord | undefined {
    const row = this.#database.prepare('SELECT record FROM records WHERE user = ? AND session = ?').get(user, sessionId)
    return row && (JSON.parse(String(row.record)) as ReportRecord)
  }

  put(user: string, device: string, record: ReportRecord): void {
    // The update keeps the row and thus its `id`, which lists hand out, where deleting and
    // inserting again would give a new one.
    this.#database
      .prepare(
        `INSERT INTO records (user, device, session, cwd, cli, started, record) VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT (user, session) DO UPDATE SET device = excluded.device, cwd = excluded.cwd, cli = excluded.cli,
           started = excluded.started, record = excluded.record`,
      )
      .run(user, device, record.sessionId, record.cwd, record.cliCmd ?? '', startOf(record), JSON.stringify(record))
  }

  /** Newest first; of one device, or of all. */
  list(user: string, { device = '', from = 0 } = {}): StoredRecord[] {
    // The device is bound twice: an empty one makes the first comparison true and so turns the
    // filter off.
    return this.#database
      .prepare(
        `SELECT id, record FROM records WHERE user = ? AND (? = '' OR device = ?) AND started >= ?
         ORDER BY started DESC, id DESC`,
      )
      .all(user, device, device, from)
      .map((row) => storedRecord(Number(row.id), String(row.record)))
  }

  /** The same as the answer's JSON. A year may have fifty megabytes, which travel quickly only as the bytes that they are. */
  itemsJson(user: string, { device, from }: { readonly device: string; readonly from: number }): Buffer {
    const records = this.#database
      .prepare(
        `SELECT id, CAST(record AS BLOB) AS record, record -> '$.group' AS groupName FROM records
         WHERE user = ? AND (? = '' OR device = ?) AND started >= ? ORDER BY started DESC, id DESC`,
      )
      .all(user, device, device, from)
      .flatMap(({ id, record, groupName }, index) => {
        // `->` returns JSON text, so a group arrives with its quotes and can be put in as it is.
        // It is null when the record has no such field.
        const added = groupName === null ? '' : `,"groupName":${groupName}`
        // `put` writes the JSON without leading space, so the first byte is the brace. It is
        // replaced by one with the id behind it: `{"id":7,"groupName":"a",` and then the rest of
        // the record.
        const withoutBrace = (record as Uint8Array).subarray(1)
        return [Buffer.from(`${index > 0 ? ',' : ''}{"id":${id}${added},`), withoutBrace]
      })
    return Buffer.concat([Buffer.from('{"items":['), ...records, Buffer.from(']}')])
  }

  /** What belongs to a unit's day, newest first. */
  ofDay(user: string, { cwd, cliCmd }: Unit, date: string, timeZone: string): StoredRecord[] {
    // The zone isn't known to the query, so it takes a wide window: a day begins at most 14 hours
    // before midnight UTC and ends at most 36 hours after it. The filter then keeps the records
    // whose local day is the right one.
    return this.#database
      .prepare(
        'SELECT id, record FROM records WHERE user = ? AND cwd = ? AND cli = ? AND started BETWEEN ? AND ? ORDER BY started DESC',
      )
      .all(user, cwd, cliCmd, Date.parse(date) - 15 * 3_600_000, Date.parse(date) + 39 * 3_600_000)
      .map((row) => storedRecord(Number(row.id), String(row.record)))
      .filter((record) => dayOf(startOf(record), timeZone) === date)
  }

  putDay(user: string, { cwd, cliCmd }: Unit, date: string, records: readonly ReportRecord[]): void {
    const sum = (of: (record: ReportRecord) => number) => records.reduce((total, record) => total + of(record), 0)
    // The order must match the last four columns of the INSERT, as the values are spread into it.
    const figures = [records.length, sum(({ rounds }) => rounds.length), sum(({ activeMs }) => activeMs), Date.now()]
    this.#database
      .prepare(
        `INSERT INTO days (user, cwd, cli, date, sessionCount, roundCount, activeMs, updatedAt)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?) ON CONFLICT (user, cwd, cli, date) DO UPDATE SET
           sessionCount = excluded.sessionCount, roundCount = excluded.roundCount, activeMs = excluded.activeMs,
           updatedAt = excluded.updatedAt`,
      )
      .run(user, cwd, cliCmd, date, ...figures)
  }

  days(user: string, { cwd, cliCmd }: Unit): DayReport[] {
    return this.#database
      .prepare(
        `SELECT id, date, sessionCount, roundCount, activeMs, updatedAt FROM days
         WHERE user = ? AND cwd = ? AND cli = ? ORDER BY date DESC`,
      )
      .all(user, cwd, cliCmd) as unknown as DayReport[]
  }

  deleteDays(user: string, ids: readonly number[]): number {
    const remove = this.#database.prepare('DELETE FROM days WHERE user = ? AND id = ?')
    // An id that belongs to another user, or to nobody, deletes nothing and adds 0 to the count.
    return ids.reduce((deleted, id) => deleted + Number(remove.run(user, id).changes), 0)
  }

  deleteUnit(user: string, { cwd, cliCmd }: Unit): { records: number; days: number } {
    // A table name can't be a bound value, so it goes into the text of the statement; the type
    // allows just these two.
    const remove = (table: 'records' | 'days') =>
      Number(
        this.#database.prepare(`DELETE FROM ${table} WHERE user = ? AND cwd = ? AND cli = ?`).run(user, cwd, cliCmd)
          .changes,
      )
    return { records: remove('records'), days: remove('days') }
  }
}

/** A record counts on the day of its start. */
export function startOf({ startedAt, endedAt }: ReportRecord): number {
  // A start of 0 counts as not known, and the end takes its place.
  return startedAt || endedAt
}

function storedRecord(id: number, json: string): StoredRecord {
  const record = JSON.parse(json) as ReportRecord
  // The row's id wins over one in the JSON. `groupName` is added under the same condition as in
  // `itemsJson`, so both give the same fields.
  return { ...record, id, ...(record.group !== undefined && { groupName: record.group }) }
}

/** Takes the changed tasks and rounds of a terminal into what is stored of it. Deltas may overtake each other. */
export function mergeRecord(old: ReportRecord | undefined, delta: ReportRecord): ReportRecord {
  if (!old) return delta
  // The side that ended later gives the fields of the session, and the delta wins a tie. If 200 is
  // stored and a delta with 100 comes late, the stored fields stay, but its tasks and rounds are
  // still taken in.
  const session = delta.endedAt >= old.endedAt ? delta : old
  return {
    ...session,
    summary: delta.summary || old.summary,
    tasks: mergeBy(old.tasks, delta.tasks, ({ id, title }) => id || title),
    rounds: mergeBy(old.rounds, delta.rounds, ({ roundId, at }) => roundId || String(at)),
  }
}

function mergeBy<Item>(old: readonly Item[], changed: readonly Item[], keyOf: (item: Item) => string): Item[] {
  // Setting a key that exists keeps its place: a and b, changed by a new b and c, give a, the new
  // b, c.
  const merged = new Map(old.map((item) => [keyOf(item), item]))
  for (const item of changed) merged.set(keyOf(item), item)
  return [...merged.values()]
}
