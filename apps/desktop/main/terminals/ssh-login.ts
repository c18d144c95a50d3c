import { REMOTE_PROMPT, stripControlSequences } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'

const log = logOf('Shell')

const PASSWORD_QUESTION = /[Pp]assword\s*[:：]/
/** plink's question at the first connection to a host. It is not asked for a host whose key has changed. */
const HOST_KEY_QUESTION = 'Store key in cache?'
/** OpenSSH's question at the first connection to a host. Whoever answers it still has the login before them. */
const TRUST_QUESTION = /continue connecting \([^)]*\)\?[^\n]*$/
/** A login that waits for a password, a code or a yes; whatever is typed now is taken for the answer. */
const OPEN_QUESTION = /(?:[:：?？]|\(y\/n[^\n]*\))\s*$/

const ANSWER_DELAY_MS = 150
/** A login that has printed something and then fallen silent for this long has come to a prompt of an unknown form. */
const LOGGED_IN_AFTER_MS = 2600
/** Questions and prompts are cut anywhere by the network; this much of the text before is looked at again. */
const TAIL_LENGTH = 400

export interface SshLoginOptions {
  readonly sessionId: string
  readonly password?: string
  /** Typed once the remote shell is there. */
  readonly initialCommand?: string
  readonly write: (data: string) => void
}

/**
 * Gives the stored password to a login that asks for it, once. It stops as soon as the login is over: the next
 * "password:" may stand in a file or belong to another program.
 */
export class SshLogin {
  readonly #options: SshLoginOptions
  readonly #timers = new Set<NodeJS.Timeout>()
  #password: string | undefined
  #initialCommand: string | undefined
  #mayAcceptHostKey = true
  #silence: NodeJS.Timeout | undefined
  #tail = ''

  constructor(options: SshLoginOptions) {
    this.#options = options
    this.#password = options.password || undefined
    this.#initialCommand = options.initialCommand
  }

  feed(data: string): void {
    if (this.#password === undefined && this.#initialCommand === undefined && !this.#mayAcceptHostKey) return
    this.#tail += stripControlSequences(data)
    const { sessionId } = this.#options
    const question = PASSWORD_QUESTION.exec(this.#tail)
    const prompt = REMOTE_PROMPT.exec(this.#tail)
    if (this.#password !== undefined && question && !(prompt && prompt.index < question.index)) {
      log.info(`SSH password prompt 检测到，自动注入已存密码（${sessionId}）`)
      this.#answer(this.#password)
      this.#password = undefined
    }
    if (this.#mayAcceptHostKey && this.#tail.includes(HOST_KEY_QUESTION)) {
      log.info(`plink host key 首连确认，自动答 y 写入缓存（${sessionId}）`)
      this.#answer('y')
      this.#mayAcceptHostKey = false
    }
    if (prompt) this.#loggedIn()
    else this.#waitForSilence()
    this.#tail = this.#tail.slice(-TAIL_LENGTH)
  }

  /** Whoever types has taken the login over, unless it is to trust the host. */
  userTyped(): void {
    if (!TRUST_QUESTION.test(this.#tail)) this.#stopAnswering()
  }

  #stopAnswering(): void {
    this.#password = undefined
    this.#mayAcceptHostKey = false
  }

  dispose(): void {
    clearTimeout(this.#silence)
    for (const timer of this.#timers) clearTimeout(timer)
  }

  #loggedIn(): void {
    this.#stopAnswering()
    clearTimeout(this.#silence)
    if (this.#initialCommand === undefined) return
    this.#options.write(`${this.#initialCommand}\r`)
    this.#initialCommand = undefined
  }

  #waitForSilence(): void {
    clearTimeout(this.#silence)
    if (this.#initialCommand === undefined) return
    this.#silence = setTimeout(() => {
      if (!OPEN_QUESTION.test(this.#tail)) this.#loggedIn()
    }, LOGGED_IN_AFTER_MS)
  }

  #answer(text: string): void {
    const timer = setTimeout(() => {
      this.#timers.delete(timer)
      this.#options.write(`${text}\r`)
    }, ANSWER_DELAY_MS)
    this.#timers.add(timer)
  }
}
