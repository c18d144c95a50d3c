import { KelvaronMemoryStore, StoreAuditLog } from '@kelvaron/server'
import { LOCAL_USER_ID } from '../cloud/cloud-auth.ts'
import type { Host } from '../host/host.ts'
import { SettingsSurface } from './settings-surface.ts'

/** The settings store, with the log of who did what. Throws, with a text for the user, when they can’t be opened. */
export function openSettings(options: { readonly host: Host; readonly file: string; readonly deviceId: string }) {
  const { host, file, deviceId } = options
  const store = new KelvaronMemoryStore(file, deviceId)
  store.getOrCreateUser(LOCAL_USER_ID, '本机用户')
  const audit = new StoreAuditLog()
  audit.setStore(store)
  const settings = new SettingsSurface(host, store)
  return {
    settings,
    store,
    audit,
    dispose() {
      audit.setStore(undefined)
      settings.close()
    },
  }
}
