import { cutText, messageOf } from '@kelvaron/shared'
import type { Handlers } from '../host/handlers.ts'
import { faultText } from '../kit/fault-text.ts'
import { logOf } from '../kit/log.ts'
import type { AuthSession } from './auth-session.ts'
import type { CloudAuth } from './cloud-auth.ts'
import type { DeviceIdentity } from './device-identity.ts'

const log = logOf('Auth')

const LONGEST_NAME = 32

interface AccountDeps {
  readonly auth: CloudAuth
  readonly session: AuthSession
  readonly device: DeviceIdentity
  readonly beforeLogout: () => void
  /** The relay registers again, so that cloud and phone see the change at once. */
  readonly onDeviceChanged: () => void
  /** What the login page calls this computer. */
  readonly hostName: string
}

export function accountHandlers(deps: AccountDeps): Handlers<'account'> {
  const { auth, session, device, onDeviceChanged, hostName } = deps

  /** Answers an error text. */
  function changeDevice(save: () => void): string | undefined {
    try {
      save()
    } catch (error) {
      return `保存失败：${faultText(error)}`
    }
    onDeviceChanged()
    return undefined
  }

  return {
    authGetState: () => session.checkAuthState(),

    async authLogin() {
      try {
        return { ok: true, user: await session.login(hostName) }
      } catch (error) {
        log.warn('Login failed:', messageOf(error))
        return { ok: false, error: messageOf(error) || '登录失败' }
      }
    },

    authLogout() {
      deps.beforeLogout()
      session.clearAuthSession()
      return { ok: true }
    },

    authGetUser: () => auth.getCurrentUser() ?? null,
    getCloudApiBase: () => auth.getCloudApiBase(),
    deviceGetInfo: () => ({
      deviceId: device.getDeviceId(),
      name: device.loadDeviceName(),
      pairCode: device.pairCode,
    }),

    deviceSetName(wanted) {
      const name = cutText(wanted.trim(), LONGEST_NAME)
      if (!name) return { ok: false, error: '名称不能为空' }
      const error = changeDevice(() => device.saveDeviceName(name))
      return error ? { ok: false, error } : { ok: true, name }
    },

    deviceSetId(wanted) {
      const id = wanted.trim()
      if (!id) return { ok: false, error: '编号不能为空' }
      if (!/^[A-Za-z0-9._-]{1,48}$/.test(id)) return { ok: false, error: '编号仅限字母/数字/._-，最长 48 字符' }
      const error = changeDevice(() => device.saveDeviceIdOverride(id))
      return error ? { ok: false, error } : { ok: true, id: device.getDeviceId() }
    },
  }
}
