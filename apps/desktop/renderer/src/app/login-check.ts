import type { AuthState } from '@kelvaron/shared'
import { callBridge } from '../base/bridge.ts'

const LOGGED_OUT: AuthState = { loggedIn: false, user: null }

/** Whoever was logged in sees his terminals at once. The cloud, which may take long, confirms it behind them. */
export async function checkLogin(show: (login: AuthState) => void): Promise<void> {
  const user = await callBridge('authGetUser')
  if (user) show({ loggedIn: true, user })
  show((await callBridge('authGetState')) ?? LOGGED_OUT)
}
