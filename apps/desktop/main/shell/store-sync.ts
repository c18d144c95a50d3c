import {
  type CloudApiSync,
  type KelvaronMemoryStore,
  startCloudApiSync,
  startPostgresMemorySync,
} from '@kelvaron/server'
import type { CloudApiConfig } from '../cloud/cloud-api-config.ts'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import type { Run } from './app-startup.ts'

const logger = {
  info: (message: string) => console.log(message),
  warn: (message: string) => console.warn(message),
}

/** At most one copy of the settings store's own records leaves this computer. */
export function startStoreSync(
  run: Run,
  store: KelvaronMemoryStore,
  auth: CloudAuth,
  config: CloudApiConfig,
): Pick<CloudApiSync, 'setAuth'> & { dispose(): void } {
  const ready = `[Memory] Local SQLite ready: ${store.path}`
  const base = config.getCloudApiBase()
  const serviceToken = config.getCloudApiToken()
  if (base && serviceToken) {
    const sync = startCloudApiSync(store, base, serviceToken, logger)
    sync.setAuth(auth.getEffectiveToken(), auth.getEffectiveUserId())
    sync.start()
    console.log(`${ready} (sync via Cloud API)`)
    return { setAuth: (token, userId) => sync.setAuth(token, userId), dispose: () => sync.stop() }
  }
  const connection = run.readEnv(['KELVARON_POSTGRES_URL', 'DATABASE_URL'])
  const sync = connection ? startPostgresMemorySync(store, connection, logger) : undefined
  console.log(`${ready} (${connection ? 'sync via direct PostgreSQL — dev only' : 'sync disabled'})`)
  return { setAuth: () => undefined, dispose: () => sync?.stop() }
}
