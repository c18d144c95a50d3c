import { REMOTE_PROMPT, stripControlSequences } from '@kelvaron/shared'
import { logOf } from '../kit/log.ts'
import type { KeyReading } from './key-reading.ts'
import { findOpenSsh, sshSettings } from './spawn-shell.ts'

const log = logOf('Shell')

/** At the end: a greeting may speak of passwords too, and what is typed then goes to the remote shell, for all to read. */
const PASSWORD_QUESTION = /[Pp]assword\s*[:：][^\S\n]*$/
/** The client's own, about the key file. */
const PASSPHRASE_QUESTION = /[Pp]assphrase for [^\n]*[:：][^\S\n]*$/
/** plink's question at the first connection to a host. It is not asked for a host whose key has changed. */
const HOST_KEY_QUESTION = /Store key in cache\?[^\n]*$/
/** A login that waits for a password, a code or a yes; whatever is typed now is taken for the answer. */
const OPEN_QUESTION = /(?:[:：?？]|\(y\/n[^\n]*\))\s*$/
/** Some questions show what is typed: whether a new host is trusted, how a login is to be confirmed. */
const HALF_ANSWERED = /[:：?？] [^\n]*$/

/**
 * OpenSSH mostly says whose password it wants: `me@web's password:`, `(me@web) Password:`. Between the second and its
 * question the server may have lines of its own, such as how long the account is locked. The account may hold an `@`
 * itself, as in `me@company@web`.
 */
const ASKED_ACCOUNTS = /(?:(?<=^\()|(?![^\n]*\n))([^\s(]+)@([^\s@]+?)(?:'s|\)) /gm

const ANSWER_DELAY_MS = 150
/** A login that has printed something and then fallen silent for this long has come to a prompt of an unknown form. */
const LOGGED_IN_AFTER_MS = 2600
/** Questions and prompts are cut anywhere by the network, and some are long; this much is looked at again. */
const TAIL_LENGTH = 4000

interface SshLoginOptions {
  readonly sessionId: string
  /** Where the login leads. */
  readonly host: string
  readonly user: string
  readonly password?: string
  /** The login is by this key, and `password` its passphrase: the server never gets that. */
  readonly keyPath?: string
  /** Typed once the remote shell is there. */
  readonly initialCommand?: string
  readonly write: (data: string) => void
  readonly keyReading: () => Promise<KeyReading | undefined>
}

/**
 * Gives the stored password to a login that asks for it, once. It stops as soon as the login is over: the next
 * "password:" may stand in a file or belong to another program.
 */
export class SshLogin {
  readonly #options: SshLoginOptions
  #password: string | undefined
  #initialCommand: string | undefined
  #mayAcceptHostKey = true
  #answering: NodeJS.Timeout | undefined
  #silence: NodeJS.Timeout | undefined
  /** As it came: the pieces may part a control sequence. */
  #output = ''
  #tail = ''

  constructor(options: SshLoginOptions) {
    this.#options = options
    this.#password = options.password || undefined
    this.#initialCommand = options.initialCommand
  }

  feed(data: string): void {
    if (this.#password === undefined && this.#initialCommand === undefined && !this.#mayAcceptHostKey) return
    this.#output = (this.#output + data).slice(-TAIL_LENGTH)
    this.#tail = stripControlSequences(this.#output)
    if (REMOTE_PROMPT.test(this.#tail)) this.#loggedIn()
    else this.#waitForSilence()
    clearTimeout(this.#answering)
    this.#answering = setTimeout(() => void this.#answer(), ANSWER_DELAY_MS)
  }

  /**
   * Whoever types has taken the login over. Not so where it asks for something else first, such as a code, or the
   * password of a server on the way: then its own question is still to come.
   */
  userTyped(): void {
    if (!OPEN_QUESTION.test(this.#tail) && !HALF_ANSWERED.test(this.#tail)) this.#stopAnswering()
    // whoever has asked so far is answered, or half so
    this.#output = HALF_ANSWERED.exec(this.#tail)?.[0] ?? ''
    // an answer begun by hand is also ended by hand
    clearTimeout(this.#answering)
    this.#answering = undefined
  }

  #stopAnswering(): void {
    this.#password = undefined
    this.#mayAcceptHostKey = false
  }

  dispose(): void {
    clearTimeout(this.#silence)
    clearTimeout(this.#answering)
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

  /** Runs once the login has fallen silent: only then is a question at the end one that waits for its answer. */
  async #answer(): Promise<void> {
    const { sessionId, write } = this.#options
    if (this.#mayAcceptHostKey && HOST_KEY_QUESTION.test(this.#tail)) {
      log.info(`plink host key 首连确认，自动答 y 写入缓存（${sessionId}）`)
      write('y\r')
      this.#mayAcceptHostKey = false
    }
    const turn = this.#answering
    if (!(await this.#isForPassword(this.#tail)) || this.#password === undefined || this.#answering !== turn) return
    log.info(`SSH password prompt 检测到，自动注入已存密码（${sessionId}）`)
    write(`${this.#password}\r`)
    this.#password = undefined
  }

  async #isForPassword(asked: string): Promise<boolean> {
    const { keyPath, keyReading } = this.#options
    if (this.#password === undefined || !(keyPath ? PASSPHRASE_QUESTION : PASSWORD_QUESTION).test(asked)) return false
    // a greeting or a program over there only prints such words: the password would be shown, or reach that program
    const reading = await keyReading()
    if (reading !== undefined && reading !== 'hidden') return false
    const isOwn = Boolean(keyPath) || (await this.#isOwnAccount(asked))
    if (!isOwn) log.info(`另一台服务器（跳板机）在要密码，不代填（${this.#options.sessionId}）`)
    return isOwn
  }

  /** The way there may lead over another server, which must not get this one's password. */
  async #isOwnAccount(asked: string): Promise<boolean> {
    const { host, user } = this.#options
    for (const [, askedUser, askedHost = ''] of asked.matchAll(ASKED_ACCOUNTS)) {
      if (user && user !== askedUser) return false
      const name = askedHost.toLowerCase()
      if (name !== host.toLowerCase() && !(await realNames(host)).includes(name)) return false
    }
    return true
  }
}

/** What the user's own SSH settings call a host. */
async function realNames(host: string): Promise<string[]> {
  const settings = await sshSettings(findOpenSsh('ssh') ?? 'ssh', [host])
  return [...settings.matchAll(/^(?:hostname|hostkeyalias) (.*)$/gm)].map(([, name = '']) => name.toLowerCase())
}
