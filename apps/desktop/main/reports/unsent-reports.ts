import { listOf, openRecord, read, reportRecord, textOrEmpty } from '@kelvaron/shared'
import { maySendAs } from '../cloud/cloud-auth.ts'
import { JsonStore } from '../kit/json-store.ts'
import { type OwnedRecord, terminalOf } from './report-records.ts'

/** Of each user. More than a week of work; each may have a megabyte. */
const MOST_WAITING = 100

const storedRecords = listOf(openRecord({ ...reportRecord.entries, userId: textOrEmpty }))

/** Records in a file with whose they are, oldest first; one for each terminal and user. */
export class UnsentReports {
  readonly #store: JsonStore<readonly OwnedRecord[]>

  constructor(file: string) {
    this.#store = new JsonStore<readonly OwnedRecord[]>({
      file,
      name: '[Report]',
      parse: (content = []) => {
        const records = read(storedRecords, content)
        if (!records) throw new Error('no list of records')
        return records.map(({ userId, ...record }) => ({ userId, record }))
      },
      toFile: (waiting) => waiting.map(({ userId, record }) => ({ ...record, userId })),
      isCompact: true,
    })
  }

  list(): readonly OwnedRecord[] {
    return this.#store.value
  }

  /**
   * They take the place of what waits of the same terminals. The oldest go when there are too many, but for nobody else's
   * work.
   */
  put(records: readonly OwnedRecord[]): void {
    if (records.length === 0) return
    const others = this.#store.value.filter((waiting) => !records.some((record) => hasAllOf(record, waiting)))
    const byUser = Map.groupBy([...others, ...records], ({ userId }) => userId)
    this.#store.set([...byUser.values()].flatMap((waiting) => waiting.slice(-MOST_WAITING)))
  }

  /** Leaves what waits already as it is. */
  putMissing(records: readonly OwnedRecord[]): void {
    const waiting = this.#store.value
    this.put(records.filter((record) => !waiting.some((other) => hasAllOf(other, record))))
  }

  remove(records: readonly OwnedRecord[]): void {
    this.#keep((waiting) => !records.some((record) => hasAllOf(record, waiting)))
  }

  removeSession(sessionId: string): void {
    this.#keep(({ record }) => terminalOf(record.sessionId) !== sessionId)
  }

  flush(): void {
    this.#store.flush()
  }

  #keep(isKept: (waiting: OwnedRecord) => boolean): void {
    const kept = this.#store.value.filter(isKept)
    if (kept.length < this.#store.value.length) this.#store.set(kept)
  }
}

/** A terminal's record also holds what was nobody's before its user had logged in. */
function hasAllOf(record: OwnedRecord, older: OwnedRecord): boolean {
  return record.record.sessionId === older.record.sessionId && maySendAs(record.userId, older.userId)
}
