import { createHash, randomBytes } from 'node:crypto'
import { userInfo } from 'node:os'
import type { CloudUser } from './state.ts'
import type { StateFile } from './state-file.ts'

/** Somebody who leaves the login page open longer than this has forgotten it. */
const LOGIN_LIFETIME_MS = 10 * 60 * 1000

/** Who uses the cloud with its service token, without a login. */
const SERVICE_USER: CloudUser = { id: 'local-default', displayName: '本机用户', avatarUrl: '' }

type Login =
  | { readonly status: 'pending' }
  | { readonly status: 'completed'; readonly token: string; readonly user: CloudUser }
  | { readonly status: 'failed'; readonly error: string }

/** Who is logged in, and the logins that wait for a press in the browser. */
export class Accounts {
  readonly #file: StateFile
  readonly #serviceToken: string | undefined
  /** By the secret that the desktop asks with. */
  readonly #logins = new Map<string, { readonly page: string; readonly startedAt: number; login: Login }>()

  constructor(file: StateFile, serviceToken?: string) {
    this.#file = file
    this.#serviceToken = serviceToken
  }

  userOf(token: string): CloudUser | undefined {
    if (!token) return undefined
    return token === this.#serviceToken ? SERVICE_USER : this.#file.state.logins[hash(token)]
  }

  /** Logs a user in and answers the token. */
  logIn(user: CloudUser): string {
    const token = randomBytes(24).toString('base64url')
    this.#file.state.logins[hash(token)] = user
    this.#file.save()
    return token
  }

  startLogin(): { readonly state: string; readonly page: string } {
    const [state, page] = [randomBytes(18).toString('base64url'), randomBytes(18).toString('base64url')]
    this.#logins.set(state, { page, startedAt: Date.now(), login: { status: 'pending' } })
    return { state, page }
  }

  loginOf(state: string): Login | { readonly status: 'expired' } {
    const entry = this.#logins.get(state)
    if (entry && Date.now() - entry.startedAt < LOGIN_LIFETIME_MS) return entry.login
    this.#logins.delete(state)
    return { status: 'expired' }
  }

  loginOfPage(page: string): Login | { readonly status: 'expired' } {
    return this.loginOf(this.#stateOf(page))
  }

  /** The user's press in the browser. Only the first one counts. */
  decide(page: string, isAllowed: boolean): void {
    const entry = this.#logins.get(this.#stateOf(page))
    if (!entry || this.loginOfPage(page).status !== 'pending') return
    const user = localUser()
    entry.login = isAllowed
      ? { status: 'completed', token: this.logIn(user), user }
      : { status: 'failed', error: '用户取消了授权' }
  }

  #stateOf(page: string): string {
    return [...this.#logins].find(([, entry]) => entry.page === page)?.[0] ?? ''
  }
}

/** Whoever works on this machine. */
export function localUser(id = 'local'): CloudUser {
  return { id: `feishu:${id}`, displayName: id === 'local' ? userInfo().username : id, avatarUrl: '' }
}

function hash(token: string): string {
  return createHash('sha256').update(token).digest('hex')
}
