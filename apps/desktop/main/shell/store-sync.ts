import { type CloudApiSync, type KelvaronMemoryStore, startCloudApiSync } from '@kelvaron/server'
import type { CloudApiConfig } from '../cloud/cloud-api-config.ts'
import type { CloudAuth } from '../cloud/cloud-auth.ts'
import { logLine, logOf } from '../kit/log.ts'

const log = logOf('Memory')
/** The sync brings its own tag. */
const logger = {
  info: (message: string) => logLine('info', message),
  warn: (message: string) => logLine('warn', message),
}

/** Copies the settings store's record of who did what to the cloud, where that one takes it. */
export function startStoreSync(
  store: KelvaronMemoryStore,
  auth: CloudAuth,
  config: CloudApiConfig,
): Pick<CloudApiSync, 'setAuth'> & { dispose(): void } {
  const base = config.getCloudApiBase()
  const serviceToken = config.getCloudApiToken()
  const isWanted = base !== '' && serviceToken !== ''
  log.info(`Local SQLite ready: ${store.path} (sync ${isWanted ? 'via Cloud API' : 'disabled'})`)
  if (!isWanted) return { setAuth: () => undefined, dispose: () => undefined }
  const sync = startCloudApiSync(store, base, serviceToken, logger)
  sync.setAuth(auth.getEffectiveToken(), auth.getEffectiveUserId())
  sync.start()
  return {
    setAuth(token, userId) {
      // a login at another cloud is none of this one's business
      if (auth.getCloudApiBase() === base) sync.setAuth(token, userId)
      else sync.stop()
    },
    dispose: () => sync.stop(),
  }
}
