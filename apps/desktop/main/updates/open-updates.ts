import { type MobileAppDeps, mobileAppHandlers } from './mobile-app.ts'

/** New versions of the programs that belong to Pelora. */
export function openUpdates(options: MobileAppDeps) {
  return { handlers: mobileAppHandlers(options) }
}
