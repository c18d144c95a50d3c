import { filledText, maybe, type ReadBy, record, text, textOrEmpty } from './readers.ts'

export const authUser = record({ id: filledText, displayName: textOrEmpty, avatarUrl: maybe(text) })
export type AuthUser = ReadBy<typeof authUser>

export interface AuthState {
  readonly loggedIn: boolean
  readonly user: AuthUser | null
}

export interface LoginAnswer {
  readonly ok: boolean
  readonly user?: AuthUser
  readonly error?: string
}

/** Where the user decides on a login that is under way. */
export interface LoginPage {
  readonly url: string
  /** False: no browser could be started for it. */
  readonly isOpened: boolean
}

export interface DeviceInfo {
  /** `desktop-` followed by the user's own choice or the host name. */
  readonly deviceId: string
  readonly name: string
  /** Links a phone with this computer. */
  readonly pairCode: string
}
