import type { Host } from '../host/host.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import { Listeners } from '../kit/listeners.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import { accountHandlers } from './account-handlers.ts'
import { AuthSession } from './auth-session.ts'
import { CloudApiConfig } from './cloud-api-config.ts'
import { CloudAuth } from './cloud-auth.ts'
import type { DeviceIdentity } from './device-identity.ts'
import { followProxy } from './follow-proxy.ts'
import { AccountSettingsSync } from './settings-sync.ts'

/** Comes before everybody who asks the cloud: nobody may speak to it before the login is restored. */
export async function openCloud(options: {
  readonly host: Pick<Host, 'openExternal' | 'resolveProxy' | 'secrets'>
  readonly readEnv: EnvReader
  readonly settings: SettingAccess
  readonly device: DeviceIdentity
  /** What the login page calls this computer. */
  readonly hostName: string
}) {
  const { host, readEnv, settings, device, hostName } = options
  const config = new CloudApiConfig(readEnv)
  const auth = new CloudAuth({ config, openExternal: (url) => host.openExternal(url) })
  const proxy = followProxy(host, readEnv, () => auth.getCloudApiBase())
  const session = new AuthSession(auth, settings, host.secrets)
  await session.restoreAuthSession()
  const accountSettings = new AccountSettingsSync(auth, device)
  /** This computer has another name or id. */
  const deviceChanged = new Listeners<[]>('[Auth] device')
  return {
    config,
    auth,
    session,
    accountSettings,
    deviceChanged,
    handlers: accountHandlers({
      ...{ auth, session, device, hostName },
      beforeLogout: () => accountSettings.sendNow(),
      onDeviceChanged: () => deviceChanged.emit(),
    }),
    dispose() {
      accountSettings.dispose()
      proxy.dispose()
    },
  }
}
