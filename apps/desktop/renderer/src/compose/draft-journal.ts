/**
 * Drafts in the browser's database. The page's own storage is quick to read but reaches the disk up to a minute late;
 * a crash of the whole application does not wait for that.
 */

const DATABASE = 'kelvaron-taskq-drafts'
const STORE = 'drafts'

let opened: Promise<IDBDatabase> | undefined
const unwritten = new Map<string, unknown>()
let isWriting = false
let written = Promise.resolve()

/** null takes the draft out. */
export function journalDraft(sessionId: string, draft: unknown): void {
  unwritten.set(sessionId, draft)
  if (!isWriting) written = write()
}

/** All drafts, by terminal. */
export async function readJournal(): Promise<ReadonlyMap<string, unknown>> {
  try {
    while (isWriting) await written
    const store = (await openDatabase()).transaction(STORE).objectStore(STORE)
    const [keys, drafts] = await Promise.all([settled(store.getAllKeys()), settled(store.getAll())])
    return new Map(keys.map((key, index) => [String(key), drafts[index]]))
  } catch {
    return new Map() // no database, no memory
  }
}

/** What changes during one write goes into the next one together. */
async function write(): Promise<void> {
  isWriting = true
  try {
    const database = await openDatabase()
    while (unwritten.size > 0) {
      const transaction = database.transaction(STORE, 'readwrite')
      const store = transaction.objectStore(STORE)
      for (const [sessionId, draft] of unwritten) {
        if (draft === null) store.delete(sessionId)
        else store.put(draft, sessionId)
      }
      unwritten.clear()
      await new Promise((resolve, reject) => {
        transaction.oncomplete = resolve
        transaction.onabort = () => reject(transaction.error)
      })
    }
  } catch {
    unwritten.clear() // full or refused: the page's own storage still has the draft
  }
  isWriting = false
}

function openDatabase(): Promise<IDBDatabase> {
  opened ??= new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1)
    request.onupgradeneeded = () => request.result.createObjectStore(STORE)
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
  return opened
}

function settled<Value>(request: IDBRequest<Value>): Promise<Value> {
  return new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error)
  })
}
