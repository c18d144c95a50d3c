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
