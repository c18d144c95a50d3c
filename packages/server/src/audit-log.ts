import type { AuditEntry, KelvaronMemoryStore } from './memory-store.ts'

type NewEntry = Pick<AuditEntry, 'at' | 'action' | 'detail'>

/** What happens before the store takes it is a handful of lines; more than this would be a loop gone wild. */
const MAX_WAITING = 100

/**
 * Who did what on this computer: logins, logouts and the like, never contents or secrets. Entries that the store
 * can't take yet wait for it.
 */
export class StoreAuditLog {
  #store: KelvaronMemoryStore | undefined
  #waiting: NewEntry[] = []

  /** Nothing: the store is about to close. */
  setStore(store: KelvaronMemoryStore | undefined): void {
    this.#store = store
    this.#write()
  }

  record(action: string, detail = ''): void {
    if (this.#waiting.length < MAX_WAITING) this.#waiting.push({ at: Date.now(), action, detail })
    this.#write()
  }

  #write(): void {
    try {
      for (let entry = this.#waiting[0]; entry && this.#store; entry = this.#waiting[0]) {
        this.#store.addAuditEntry(entry)
        this.#waiting.shift()
      }
    } catch {
      // the disk is full, or somebody holds the file: whoever logs in mustn't suffer, and the next entry takes it along
    }
  }
}
