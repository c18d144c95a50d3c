import {
  type CloudApiSync,
  type KelvaronMemoryStore,
  startCloudApiSync,
  startPostgresMemorySync,
} from '@kelvaron/server'
import type { CloudApiConfig } from '../cloud/cloud-api-config.ts'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import { logLine, logOf } from '../kit/log.ts'
import type { Run } from './run.ts'

const log = logOf('Memory')
/** The syncs bring their own tags. */
const logger = {
  info: (message: string) => logLine('info', message),
  warn: (message: string) => logLine('warn', message),
}

/** At most one copy of the settings store's own records leaves this computer. */
export function startStoreSync(
  run: Run,
  store: KelvaronMemoryStore,
  auth: CloudAuth,
  config: CloudApiConfig,
): Pick<CloudApiSync, 'setAuth'> & { dispose(): void } {
  const ready = `Local SQLite ready: ${store.path}`
  const base = config.getCloudApiBase()
  const serviceToken = config.getCloudApiToken()
  if (base && serviceToken) {
    const sync = startCloudApiSync(store, base, serviceToken, logger)
    sync.setAuth(auth.getEffectiveToken(), auth.getEffectiveUserId())
    sync.start()
    log.info(`${ready} (sync via Cloud API)`)
    return { setAuth: (token, userId) => sync.setAuth(token, userId), dispose: () => sync.stop() }
  }
  const connection = run.readEnv(['KELVARON_POSTGRES_URL', 'DATABASE_URL'])
  const sync = connection ? startPostgresMemorySync(store, connection, logger) : undefined
  log.info(`${ready} (${connection ? 'sync via direct PostgreSQL — dev only' : 'sync disabled'})`)
  return { setAuth: () => undefined, dispose: () => sync?.stop() }
}
