import type { AuditEntry, KelvaronMemoryStore } from './memory-store.ts'

type NewEntry = Pick<AuditEntry, 'at' | 'action' | 'detail'>

/** What happens before the store opens is a handful of lines; more than this would be a loop gone wild. */
const MAX_WAITING = 100

/**
 * Who did what on this computer: logins, logouts and the like, never contents or secrets. Entries made before the store
 * is open wait for it.
 */
export class StoreAuditLog {
  #store: KelvaronMemoryStore | undefined
  #waiting: NewEntry[] = []

  /** Nothing: the store is about to close. */
  setStore(store: KelvaronMemoryStore | undefined): void {
    this.#store = store
    if (!store) return
    for (const entry of this.#waiting) store.addAuditEntry(entry)
    this.#waiting = []
  }

  record(action: string, detail = ''): void {
    const entry = { at: Date.now(), action, detail }
    if (this.#store) this.#store.addAuditEntry(entry)
    else if (this.#waiting.length < MAX_WAITING) this.#waiting.push(entry)
  }
}
