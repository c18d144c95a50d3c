import type { AuditEntry, KelvaronMemoryStore } from './memory-store.ts'

interface SyncLogger {
  info(message: string): void
  warn(message: string): void
}

export interface CloudApiSync {
  /** Whose entries the next ones are. */
  setAuth(token: string, userId: string): void
  start(): void
  stop(): void
}

/** Entries that come together travel together. */
const SEND_DELAY_MS = 2000
const TIMEOUT_MS = 8000

/** Copies new audit entries to the cloud. Settings never leave the computer this way. */
export function startCloudApiSync(
  store: KelvaronMemoryStore,
  base: string,
  serviceToken: string,
  logger: SyncLogger,
): CloudApiSync {
  let identity = { token: serviceToken, userId: 'local-default' }
  let waiting: AuditEntry[] = []
  let timer: NodeJS.Timeout | undefined
  let unsubscribe: (() => void) | undefined

  function stop(): void {
    unsubscribe?.()
    unsubscribe = undefined
    clearTimeout(timer)
    timer = undefined
    waiting = []
  }

  function sendNow(): void {
    clearTimeout(timer)
    timer = undefined
    const entries = waiting
    waiting = []
    if (entries.length > 0) void send(entries, identity)
  }

  async function send(entries: readonly AuditEntry[], sender: typeof identity): Promise<void> {
    try {
      const answer = await fetch(`${base}/api/v1/audit-entries`, {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${sender.token}` },
        body: JSON.stringify({ userId: sender.userId, deviceId: store.deviceId, entries }),
        signal: AbortSignal.timeout(TIMEOUT_MS),
        redirect: 'error',
      })
      await answer.body?.cancel()
      if (answer.status !== 404) return
      logger.info('[Memory] The cloud keeps no audit entries; they stay on this computer')
      stop()
    } catch (error) {
      // a copy for convenience: the entries themselves are in the store
      logger.warn(`[Memory] Audit entries not copied: ${error instanceof Error ? error.message : String(error)}`)
    }
  }

  return {
    setAuth(token, userId) {
      // what happened until now belongs to the one before
      sendNow()
      identity = { token, userId }
    },
    start() {
      unsubscribe ??= store.onAuditEntry((entry) => {
        waiting.push(entry)
        timer ??= setTimeout(sendNow, SEND_DELAY_MS).unref()
      })
    },
    stop,
  }
}
