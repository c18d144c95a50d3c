import type { AuthState, AuthUser, DeviceInfo, LoginAnswer, LoginPage } from '../account.ts'
import { text } from '../readers.ts'
import { event, type Outcome, request } from './rows.ts'

/** The user's login, and this computer as the account knows it. */
export const accountRows = {
  authGetState: request<AuthState>()(),
  authLogin: request<LoginAnswer>()(),
  authLogout: request<Outcome>()(),
  authGetUser: request<AuthUser | null>()(),
  deviceGetInfo: request<DeviceInfo>()(),
  deviceSetName: request<Outcome & { readonly name?: string }>()(text),
  deviceSetId: request<Outcome & { readonly id?: string }>()(text),
  /** After each login and logout, also those that no page has asked for. */
  onAuthState: event<AuthState>(),
  /** Each time that the page of a login was handed to the browser. */
  onLoginPage: event<LoginPage>(),
  getCloudApiBase: request<string>()(),
}
