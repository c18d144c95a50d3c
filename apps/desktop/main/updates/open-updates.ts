/*
 * Builds the parts of the update feature once and connects them. The page's handlers and the timed
 * check share one trigger, so what the timer finds is what a page opened later can still ask for.
 * Cleaning the cache folder begins at once, while the first look for a version waits for
 * `start()`. `dispose()` ends the timer and the installers.
 */
import { join } from 'node:path'
import type { CloudApiConfig } from '../cloud/cloud-api-config.ts'
import type { CloudAccess } from '../cloud/cloud-request.ts'
import { manifestVersion } from '../host/app-folder.ts'
import type { Host } from '../host/host.ts'
import { Installers } from './installers.ts'
import { mobileAppHandlers } from './mobile-app.ts'
import { UpdateCheck } from './update-check.ts'
import { updateHandlers } from './update-handlers.ts'
import { UpdateTrigger } from './update-trigger.ts'

/** The start has enough to do. */
const FIRST_CHECK_MS = 5000

/** New versions of Pelora and of its phone app: finding, fetching, installing and publishing them. */
export function openUpdates(options: {
  readonly host: Host
  readonly dataFolder: string
  readonly access: CloudAccess
  readonly config: Pick<CloudApiConfig, 'getCloudApiToken'>
  readonly requestQuit: () => void
}) {
  const { host, dataFolder, access, config, requestQuit } = options
  const { app } = host
  /** Whoever works on Pelora may raise it while it runs. */
  const currentVersion = () => (app.isPackaged ? app.version : (manifestVersion() ?? app.version))
  const installers = new Installers({ access, host, folder: join(dataFolder, 'update-cache'), requestQuit })
  // Not awaited, so the handlers are available while old files are still being removed.
  void installers.cleanupUpdateCache()
  // Asks the config on each call, so a token changed later is used without building the parts
  // again.
  const getServiceToken = () => config.getCloudApiToken()
  const logFile = join(dataFolder, 'update-check.log')
  const check = new UpdateCheck({ access, getServiceToken, host, currentVersion, logFile })
  const trigger = new UpdateTrigger(() => check.checkUpdate())
  let firstCheck: ReturnType<typeof setTimeout> | undefined
  return {
    currentVersion,
    trigger,
    handlers: updateHandlers({ access, host, check, trigger, installers }),
    phoneAppHandlers: mobileAppHandlers({ access, host }),
    start() {
      firstCheck = setTimeout(() => void trigger.autoCheckUpdate('startup'), FIRST_CHECK_MS)
    },
    dispose() {
      // Does nothing when `start()` was never called, as clearTimeout accepts undefined.
      clearTimeout(firstCheck)
      installers.dispose()
    },
  }
}
