import { amount, maybe, record, text, textOrEmpty } from './readers.ts'

export interface AuthUser {
  readonly id: string
  readonly displayName: string
  readonly avatarUrl?: string
}

export interface AuthState {
  readonly loggedIn: boolean
  readonly user: AuthUser | null
}

export interface LoginAnswer {
  readonly ok: boolean
  readonly user?: AuthUser
  readonly error?: string
}

export interface DeviceInfo {
  /** `desktop-` followed by the user's own choice or the host name. */
  readonly deviceId: string
  readonly name: string
}

/** A package of the phone's app, as the cloud told of it. */
export const phoneAppDownload = record({
  url: textOrEmpty,
  version: maybe(text),
  fileName: maybe(text),
  fileSize: maybe(amount),
  /** Where to save it; without one the user is asked. */
  path: maybe(text),
})
