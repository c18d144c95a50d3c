import { existsSync } from 'node:fs'
import { anything, read, readJson, type TaskQueueState, taskQueueState } from '@kelvaron/shared'
import { hasLostEntries, storeDamaged } from '../kit/json-store.ts'
import { logOf } from '../kit/log.ts'
import { hydrateLoadedQueue } from './task-queue-evidence.ts'
import type { QueueIdentity } from './task-queue-identity.ts'
import { blockedReasonOf } from './task-queue-rules.ts'
import { archiveLegacyJson, type QueueChanges, readLegacyJson, TaskQueueStore } from './task-queue-store.ts'
import type { QueueTable } from './task-queue-table.ts'

const log = logOf('TaskQueue')

/** Changes come in bursts and one save serves them all; yet a hard kill must not cost what the user has just written. */
const SAVE_DELAY_MS = 50

/** Of a text that is being typed a hard kill may cost the last letters: a save for each key would hold up all others. */
const TYPING_DELAY_MS = 500

/** Everything else waits during a save, so saves of huge queues come less often. */
const PAUSE_PER_SAVE_TIME = 3
const SAVE_DELAY_MAX_MS = 2000

/** After a save or a read that another program's lock has stopped. */
const RETRY_DELAY_MS = 3000

/** Another program's lock has gone by then; a full disk hasn't. */
const FAILURES_TO_TELL = 3

/** Everything waits while we wait for a lock, so only the last save and the first read may take their time. */
const LOCK_PATIENCE_MS = 100
const LOCK_PATIENCE_AT_THE_ENDS_MS = 2000

/** Keeps the queues on disk: the memory holds the truth, the file outlives the process. */
export class QueueArchive {
  readonly #table: QueueTable
  readonly #identity: QueueIdentity
  readonly #onFailing: () => void
  #store: TaskQueueStore | undefined
  #isRead = false
  /** The file has tasks that only another version can read, in queues that we may write. */
  #hasUnreadTasks = false
  #timer: NodeJS.Timeout | undefined
  #dueAt = 0
  #saveDelay = SAVE_DELAY_MS
  /** How often saving has failed since it last worked. */
  #failures = 0
  /** What the file holds, as far as this run has read or written it. Rows of others are never touched. */
  #savedStates = new Map<string, TaskQueueState>()
  #savedOwners = new Map<string, string>()

  /** `onFailing`: what the user does isn't kept at the moment; told once until it is kept again. */
  constructor(table: QueueTable, identity: QueueIdentity, onFailing: () => void) {
    this.#table = table
    this.#identity = identity
    this.#onFailing = onFailing
    table.changed.add((isTyping) => this.scheduleSave(Math.max(this.#saveDelay, isTyping ? TYPING_DELAY_MS : 0)))
  }

  open(path: string): void {
    this.#store = new TaskQueueStore(path, this.#warn)
    this.#read(this.#store, LOCK_PATIENCE_AT_THE_ENDS_MS)
    if (!this.#isRead) this.scheduleSave(RETRY_DELAY_MS)
  }

  /** The earliest wish counts: a stream of changes must not put the save off for ever. */
  scheduleSave(delay: number): void {
    if (!this.#store) return
    const dueAt = performance.now() + delay
    if (this.#timer && this.#dueAt <= dueAt) return
    clearTimeout(this.#timer)
    this.#dueAt = dueAt
    this.#timer = setTimeout(() => this.#save(LOCK_PATIENCE_MS), delay)
    this.#timer.unref()
  }

  /** For the end: nobody tries again after a failure. */
  flush(): void {
    this.#save(LOCK_PATIENCE_AT_THE_ENDS_MS)
    if (this.#failures > 0 && this.#failures < FAILURES_TO_TELL) this.#onFailing()
  }

  dispose(): void {
    this.#stopTimer()
    this.#store?.close()
  }

  #stopTimer(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
  }

  #save(patienceMs: number): void {
    const store = this.#store
    if (!store) return
    if (!this.#isRead) {
      this.#read(store, patienceMs)
      if (this.#isRead) this.#identity.adoptForOpenTerminals()
    }
    this.#identity.tidyUp()
    this.#stopTimer()
    if (this.#write(store, patienceMs) && this.#isRead) {
      this.#failures = 0
      return
    }
    this.scheduleSave(RETRY_DELAY_MS)
    if (++this.#failures === FAILURES_TO_TELL) this.#onFailing()
  }

  #write(store: TaskQueueStore, patienceMs: number): boolean {
    const fate = store.fate()
    if (fate === 'changed') this.#forgetFile(store)
    if (fate === 'replaced') this.#setAside(store)
    const states = new Map(
      this.#table.states().flatMap((state) => (state.items.length ? [[state.sessionId, state] as const] : [])),
    )
    const owners = new Map(this.#table.owners)
    const changes = this.#changesTo(states, owners)
    if (!Object.values(changes).some((list) => list.length)) return true

    const startedAt = performance.now()
    if (this.#hasUnreadTasks && !store.keepCopy(Date.now(), patienceMs)) return false
    this.#hasUnreadTasks = false
    const outcome = store.save(changes, patienceMs)
    const pause = (performance.now() - startedAt) * PAUSE_PER_SAVE_TIME
    this.#saveDelay = Math.min(SAVE_DELAY_MAX_MS, Math.max(SAVE_DELAY_MS, pause))
    if (outcome === 'damaged' && this.#setAside(store)) return this.#write(store, patienceMs)
    if (outcome !== 'saved') return false
    this.#savedStates = states
    this.#savedOwners = owners
    return true
  }

  #changesTo(states: ReadonlyMap<string, TaskQueueState>, owners: ReadonlyMap<string, string>): QueueChanges {
    return {
      rows: [...states.values()]
        .filter((state) => this.#savedStates.get(state.sessionId) !== state)
        .map((state) => ({
          sessionId: state.sessionId,
          state: JSON.stringify({ ...state, blockedReason: blockedReasonOf(state) }),
          updatedAt: state.updatedAt,
        })),
      goneRows: [...this.#savedStates.keys()].filter((sessionId) => !states.has(sessionId)),
      owners: [...owners].filter(([sessionId, key]) => this.#savedOwners.get(sessionId) !== key),
      goneOwners: [...this.#savedOwners.keys()].filter((sessionId) => !owners.has(sessionId)),
    }
  }

  /** A disk may be full for days: until saving works again, the log hears of it once. */
  readonly #warn: typeof log.warn = (message, ...details) => {
    if (this.#failures === 0) log.warn(message, ...details)
  }

  #forgetFile(store: TaskQueueStore): void {
    store.close()
    this.#savedStates = new Map()
    this.#savedOwners = new Map()
  }

  #setAside(store: TaskQueueStore): boolean {
    try {
      store.setAside(Date.now())
      this.#forgetFile(store)
      return true
    } catch (error) {
      log.warn('the damaged task store could not be moved aside:', error)
      return false
    }
  }

  #read(store: TaskQueueStore, patienceMs: number): void {
    const stored = store.load(patienceMs)
    if (stored.condition === 'unreadable') return
    this.#isRead = true
    const owners = new Map(stored.owners)
    let isWhole = stored.condition === 'sound'
    for (const row of stored.rows) {
      const content = readJson(anything, row.state)
      const raw = readQueueState(content)
      if (!raw) {
        // it stays in the file, with its owner, for a version that can read it
        owners.delete(row.sessionId)
        isWhole &&= isEmptyQueue(content)
        continue
      }
      if (this.#table.peek(raw.sessionId)) continue
      if (hasLostEntries(content, raw)) {
        this.#hasUnreadTasks = true
        isWhole = false
      }
      const state = this.#hydrate(raw)
      this.#table.addStored(state, stored.owners.get(raw.sessionId))
      this.#savedStates.set(row.sessionId, JSON.stringify(state) === JSON.stringify(raw) ? state : raw)
    }
    this.#savedOwners = owners
    if (!isWhole) storeDamaged.emit(store.path)
    if (stored.condition === 'damaged') this.#setAside(store)
    log.info(`loaded ${this.#table.states().length} queue(s) from ${store.path}`)
    this.#importLegacy(store)
  }

  #hydrate(state: TaskQueueState): TaskQueueState {
    return hydrateLoadedQueue(state, this.#table.spoolFolder, Date.now())
  }

  #importLegacy(store: TaskQueueStore): void {
    const path = store.path.replace(/\.sqlite3$/, '.json')
    if (!existsSync(path)) return
    const legacy = readLegacyJson(path)
    let imported = 0
    let failed = legacy ? 0 : 1
    for (const [sessionId, value] of Object.entries(legacy?.queues ?? {})) {
      if (this.#table.peek(sessionId)) continue
      if (isEmptyQueue(value)) continue
      const raw = readQueueState({ ...(value as object), sessionId })
      if (!raw) {
        failed++
        log.warn(`旧存档条目导入失败（保留原文件重试）：${sessionId}`)
        continue
      }
      this.#table.addStored(this.#hydrate(raw), legacy?.owners[sessionId])
      imported++
    }
    if (imported) {
      log.info(`imported ${imported} queue(s) from legacy ${path} (v${legacy?.version})`)
    }
    const isSaved = !imported || this.#write(store, LOCK_PATIENCE_AT_THE_ENDS_MS)
    if (!failed && isSaved) archiveLegacyJson(path)
    if (failed) log.warn(`旧 JSON 有 ${failed} 份清单读不出来，原文件保留待下次重试`)
  }
}

function isEmptyQueue(value: unknown): boolean {
  const items = (value as { items?: unknown } | null)?.items
  return Array.isArray(items) && items.length === 0
}

/** Nothing unless it is a queue with tasks. */
function readQueueState(value: unknown): TaskQueueState | undefined {
  const state = read(taskQueueState, value)
  return state?.items.length ? state : undefined
}
