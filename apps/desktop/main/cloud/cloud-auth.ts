import { setTimeout as sleep } from 'node:timers/promises'
import { type AuthUser, authUser, type LoginPage, maybe, messageOf, read, record, text } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { Listeners } from '../kit/listeners.ts'
import { logOf } from '../kit/log.ts'
import type { CloudApiConfig } from './cloud-api-config.ts'
import { type CloudAccess, cloudUrl, sendJson } from './cloud-request.ts'
import { proxyRefusal } from './follow-proxy.ts'

const log = logOf('cloud-auth')

/** Who the cloud takes this desktop for while nobody is logged in. */
export const LOCAL_USER_ID = 'local-default'

/** What somebody has begun goes to his account only; what was begun before a login, to the next user's. */
export function maySendAs(userId: string, owner: string): boolean {
  return owner === userId || owner === LOCAL_USER_ID
}

const START_ATTEMPTS = 3
/** A cloud that is far away or busy may need more than ten seconds, and would otherwise let nobody in. */
const TIMEOUT_MS = 20_000
const START_RETRY_MS = 700
const POLL_PAUSE_MS = 2000
/** How long the user may take to press the button in the browser. */
const LOGIN_LIMIT_MS = 10 * 60_000

const loginStart = record({ authUrl: maybe(text), state: maybe(text), error: maybe(text) })
const loginPoll = record({ status: maybe(text), token: maybe(text), user: maybe(authUser), error: maybe(text) })

export interface LoginResult {
  readonly token: string
  readonly user: AuthUser
}

interface CloudAuthOptions {
  readonly config: CloudApiConfig
  /** Opens a web address in the user's browser. */
  readonly openExternal: (url: string) => Promise<void>
  readonly wait?: (ms: number) => Promise<unknown>
}

/** Who is logged in, for the whole process, and the login through the browser. */
export class CloudAuth implements CloudAccess {
  readonly loginPageShown = new Listeners<[page: LoginPage]>('[cloud-auth] login page')
  readonly #config: CloudApiConfig
  readonly #openExternal: (url: string) => Promise<void>
  readonly #wait: (ms: number) => Promise<unknown>
  #token: string | undefined
  #user: AuthUser | undefined
  /** The cloud that has given the token. Whatever address is set meanwhile, no other one gets to see it. */
  #base: string | undefined
  /** Where the user decides on the login that is under way. */
  #loginPage: string | undefined

  constructor({ config, openExternal, wait = waitQuietly }: CloudAuthOptions) {
    this.#config = config
    this.#openExternal = openExternal
    this.#wait = wait
  }

  getCloudApiBase(): string {
    return this.#base ?? this.#config.getCloudApiBase()
  }

  getEffectiveToken(): string {
    return this.#token || this.#config.getCloudApiToken()
  }

  getEffectiveUserId(): string {
    return this.#user?.id || LOCAL_USER_ID
  }

  getCurrentUser(): AuthUser | undefined {
    return this.#user
  }

  isLoggedIn(): boolean {
    return Boolean(this.#token && this.#user)
  }

  setAuthState(token: string | undefined, user: AuthUser | undefined): void {
    this.#token = token
    this.#user = user
    this.#base = token ? this.#config.getCloudApiBase() : undefined
  }

  /** Opens the login page in the browser and waits for the user's decision. Fails with a text for the user. */
  async startFeishuLogin(deviceName: string): Promise<LoginResult> {
    const base = this.#config.getCloudApiBase()
    const started = await this.#start(base, deviceName)
    const answer = read(loginStart, await started.json().catch(() => undefined))
    if (!started.ok) throw new Error(answer?.error || `登录发起失败 (HTTP ${started.status})`)

    // the system's opener also starts programs, and this address came over the network
    if (!answer?.authUrl || !/^https?:\/\//i.test(answer.authUrl)) throw new Error('登录服务返回的地址无效')
    this.#loginPage = answer.authUrl
    try {
      await this.showLoginPage()
      const state = encodeURIComponent(answer.state ?? '')
      const result = await this.#poll(cloudUrl(base, `/api/v1/auth/poll?state=${state}`))
      if (base !== this.#config.getCloudApiBase()) throw new Error('云服务的地址已更改，请重新登录')
      this.setAuthState(result.token, result.user)
      return result
    } finally {
      this.#loginPage = undefined
    }
  }

  /** Also once more. Without a browser the user can still open it elsewhere, so the login waits all the same. */
  async showLoginPage(): Promise<void> {
    const url = this.#loginPage
    if (!url) return
    const isOpened = await this.#openExternal(url).then(
      () => true,
      (error) => {
        log.warn('no browser for the login page:', messageOf(error))
        return false
      },
    )
    this.loginPageShown.emit({ url, isOpened })
  }

  async #start(base: string, deviceName: string): Promise<Response> {
    const url = cloudUrl(base, '/api/v1/auth/feishu/login')
    const body = { platform: 'desktop', deviceName }
    for (let attempt = 1; ; attempt++) {
      try {
        return await sendJson(url, { method: 'POST', body, timeoutMs: TIMEOUT_MS })
      } catch (error) {
        const reason = netErrText(error)
        log.warn(`feishu/login attempt ${attempt}/${START_ATTEMPTS} failed: ${reason}`)
        if (attempt === START_ATTEMPTS) {
          throw new Error(`无法连接登录服务（${reason}）——请检查网络或 DNS，必要时切换网络后重试`)
        }
        await this.#wait(START_RETRY_MS * attempt)
      }
    }
  }

  async #poll(url: string): Promise<LoginResult> {
    const deadline = steadyNow() + LOGIN_LIMIT_MS
    while (steadyNow() < deadline) {
      await this.#wait(POLL_PAUSE_MS)
      const { status, error, token, user } = read(loginPoll, await pollOnce(url)) ?? {}
      if (status === 'failed') throw new Error(error || '用户取消了授权')
      if (status === 'expired') throw new Error('登录已过期，请重新发起')
      if (status === 'completed' && token && user) return { token, user }
    }
    throw new Error('登录超时（授权未完成或网络不稳定），请重试')
  }
}

async function pollOnce(url: string): Promise<unknown> {
  try {
    const response = await sendJson(url, { timeoutMs: TIMEOUT_MS })
    if (response.ok) return await response.json()
    await response.body?.cancel()
  } catch (error) {
    log.warn('poll transient error (retry):', netErrText(error))
  }
  return undefined
}

function waitQuietly(ms: number): Promise<unknown> {
  return sleep(ms, undefined, { ref: false })
}

/** What `netErrText` says when nobody answered in time. */
export const TIMED_OUT = '连接超时'

/** Why no answer came, in the user's words. */
export function netErrText(error: unknown): string {
  const refusal = proxyRefusal(error)
  if (refusal) return refusal
  // fetch wraps the system's failure
  const failure = error instanceof Error && error.cause instanceof Error ? error.cause : error
  const message = failure instanceof Error ? failure.message : String(failure ?? '')
  const ownCode = failure instanceof Error && 'code' in failure ? String(failure.code) : ''
  // fetch's own name for a connection that the other side cut
  const code = ownCode === 'UND_ERR_SOCKET' ? 'ECONNRESET' : ownCode
  const isTimeout = failure instanceof Error && ['TimeoutError', 'AbortError'].includes(failure.name)

  // such as the page of a hotel that wants a login first
  if (failure instanceof SyntaxError) return '收到的不是云服务的回答，网络可能要先在浏览器里登录'
  const text = `${code} ${message}`
  if (isTimeout || /aborted|timeout/i.test(message)) return TIMED_OUT
  if (/ENOTFOUND|EAI_AGAIN/.test(text)) return '域名解析失败（DNS）'
  if (/ECONNRESET|ECONNREFUSED|ETIMEDOUT|EHOSTUNREACH|ENETUNREACH/.test(text)) {
    return `网络连接失败（${code || 'ECONNRESET'}）`
  }
  if (code === 'ENOSPC') return '磁盘已满，请腾出空间后重试'
  if (/certificate|SSL|TLS/i.test(message)) return 'HTTPS 证书/握手失败'
  // what is left of a request's own reasons only its developers understand
  return (failure === error && message.slice(0, 120)) || '网络错误'
}
