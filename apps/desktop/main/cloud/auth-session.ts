import { createHash } from 'node:crypto'
import { type AuthState, type AuthUser, authUser, maybe, read, record, text } from '@kelvaron/shared'
import type { HostSecrets } from '../host/host.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { SettingAccess } from '../kit/setting-access.ts'
import type { CloudAuth, LoginResult } from './cloud-auth.ts'
import { CloudClient, isOwnAnswer } from './cloud-request.ts'

const log = logOf('Auth')

const CHECK_TIMEOUT_MS = 8000
const TOKEN_KEY = 'cloud.auth.token'
const USER_KEY = 'cloud.auth.user'

/** Beside the user: which cloud knows the token. Earlier versions didn't say. */
const loginPlace = record({ cloud: maybe(text) })

/** Stands before a protected token. Older versions stored it without, or in the clear. */
const PROTECTED_MARK = 'protected:'

export interface IdentityChange {
  readonly token: string
  readonly userId: string
  /** False when the same user only got a new token. */
  readonly isOtherUser: boolean
}

/** The login across restarts: kept in the settings store, checked with the cloud. */
export class AuthSession {
  /** Runs after each login and logout. */
  readonly identityChanged = new Listeners<[change: IdentityChange]>('[Auth] identity')
  readonly #auth: CloudAuth
  readonly #cloud: CloudClient
  readonly #settings: SettingAccess
  readonly #secrets: HostSecrets
  #login: Promise<AuthUser> | undefined
  /** Whom the listeners know of. */
  #knownUserId: string

  constructor(auth: CloudAuth, settings: SettingAccess, secrets: HostSecrets) {
    this.#auth = auth
    this.#cloud = new CloudClient(auth)
    this.#settings = settings
    this.#secrets = secrets
    this.#knownUserId = auth.getEffectiveUserId()
  }

  /** Once, after the settings store is open and before anything asks the cloud. Answers whether somebody is logged in. */
  async restoreAuthSession(): Promise<boolean> {
    try {
      const stored = this.#settings.getSetting(TOKEN_KEY)
      const storedUser = this.#settings.getSetting(USER_KEY)
      if (!stored || !storedUser) return false
      const user = read(authUser, JSON.parse(storedUser))
      if (!user) throw new Error('the stored user has no id')
      const { cloud = this.#place() } = read(loginPlace, JSON.parse(storedUser)) ?? {}
      if (cloud !== this.#place()) {
        log.info('The stored login is for another cloud')
        return false
      }

      const token = await this.#open(stored)
      this.#auth.setAuthState(token, user)
      this.#knownUserId = user.id
      if (!stored.startsWith(PROTECTED_MARK) || !storedUser.includes(this.#place()))
        await this.#persist({ token, user })
      log.info(`Restored session for ${user.id}`)
    } catch (error) {
      log.warn('Failed to restore session:', error)
    }
    return this.#auth.isLoggedIn()
  }

  /** Asked again while a login waits for the user, it opens the page in the browser again: that may be closed by now. */
  async login(deviceName: string): Promise<AuthUser> {
    const running = this.#login
    if (running) {
      await this.#auth.showLoginPage()
      return running
    }
    this.#login = this.#logIn(deviceName).finally(() => {
      this.#login = undefined
    })
    return this.#login
  }

  async #logIn(deviceName: string): Promise<AuthUser> {
    const result = await this.#auth.startFeishuLogin(deviceName)
    await this.applyAuthSession(result)
    return result.user
  }

  async applyAuthSession(result: LoginResult): Promise<void> {
    this.#auth.setAuthState(result.token, result.user)
    // before a keyring may ask for its password: nobody may go on under the old name meanwhile
    this.#announce()
    await this.#persist(result)
  }

  clearAuthSession(): void {
    this.#auth.setAuthState(undefined, undefined)
    try {
      this.#settings.setSetting(TOKEN_KEY, '')
      this.#settings.setSetting(USER_KEY, '')
    } catch (error) {
      log.warn('Failed to clear session:', error)
    }
    this.#announce()
  }

  /** Asks the cloud whether the login still holds. A cloud that can't be reached leaves it as it is. */
  async checkAuthState(): Promise<AuthState> {
    const token = this.#auth.getEffectiveToken()
    if (this.#auth.isLoggedIn() && (await this.#isRefused()) && token === this.#auth.getEffectiveToken()) {
      this.clearAuthSession()
    }
    const user = this.#auth.getCurrentUser()
    return this.#auth.isLoggedIn() && user ? { loggedIn: true, user } : { loggedIn: false, user: null }
  }

  async #isRefused(): Promise<boolean> {
    try {
      const response = await this.#cloud.send('/api/v1/auth/me', { timeoutMs: CHECK_TIMEOUT_MS })
      await response.body?.cancel()
      // many servers refuse a token without a word; whoever says something else is a gateway on the way
      const isOwn = isOwnAnswer(response) || !response.headers.has('content-type')
      return isOwn && (response.status === 401 || response.status === 403)
    } catch {
      return false
    }
  }

  /** Throws for what can't be opened now, as with a locked keyring: it may open at the next start, and stays as it is. */
  async #open(stored: string): Promise<string> {
    if (stored.startsWith(PROTECTED_MARK)) return this.#secrets.unprotect(stored.slice(PROTECTED_MARK.length))
    try {
      return await this.#secrets.unprotect(stored)
    } catch {
      // it lies there in the clear, or nothing can be opened just now: then this throws as well
      return this.#secrets.unprotect(await this.#secrets.protect(stored))
    }
  }

  /** Where nothing can be protected, the login lasts for this run: a token never lies on the disk in the clear. */
  async #persist({ token, user }: LoginResult): Promise<void> {
    try {
      const kept = this.#secrets.available() ? PROTECTED_MARK + (await this.#secrets.protect(token)) : ''
      // somebody may have logged out meanwhile
      if (this.#auth.getEffectiveToken() !== token) return
      this.#settings.setSetting(TOKEN_KEY, kept)
      this.#settings.setSetting(USER_KEY, JSON.stringify({ ...user, cloud: this.#place() }))
    } catch (error) {
      log.warn('Failed to persist session:', error)
    }
  }

  /** The cloud's address, which may hold a secret itself. */
  #place(): string {
    return createHash('sha256').update(this.#auth.getCloudApiBase()).digest('hex')
  }

  #announce(): void {
    const userId = this.#auth.getEffectiveUserId()
    const isOtherUser = userId !== this.#knownUserId
    this.#knownUserId = userId
    this.identityChanged.emit({ token: this.#auth.getEffectiveToken(), userId, isOtherUser })
  }
}
