import { type DeployServer, messageOf, type Outcome, type RemoteDirListing } from '@kelvaron/shared'
import type { DeployTrace } from './deploy-trace.ts'
import { buildListCommand, buildMkdirCommand, parseListOutput, parseMkdirOutput } from './remote-fs-parse.ts'
import type { DeploySsh, SshSession } from './ssh.ts'

const LOGIN_MS = 30_000
const COMMAND_MS = 15_000
/** A folder picker is clicked through quickly or not at all. */
const IDLE_MS = 120_000

interface PooledSession {
  readonly session: SshSession
  /** What it was logged in with: whoever tests another password must not be let in by the old one. */
  readonly credentials: string
}

/** Looks at folders of servers and makes new ones, each server through one login that stays open for the next click. */
export class RemoteFolderBrowser {
  readonly #ssh: DeploySsh
  readonly #trace: DeployTrace
  readonly #pool = new Map<string, PooledSession>()
  /** What is asked of one server happens one after the other. */
  readonly #locks = new Map<string, Promise<unknown>>()
  readonly #closing = new AbortController()

  constructor(ssh: DeploySsh, trace: DeployTrace) {
    this.#ssh = ssh
    this.#trace = (message) => trace(`[RDP] ${message}`)
  }

  /** Without a path: the home folder of the login. */
  async sshListRemoteDir(server: DeployServer, path?: string): Promise<RemoteDirListing> {
    const what = `list ${path?.trim() || '~'}`
    const answer = await this.#ask(server, what, buildListCommand(path), '列目录输出不完整（超时截断），请重试')
    const listing = 'error' in answer ? answer : parseListOutput(answer.output, path)
    const end = listing.ok ? `ok entries=${listing.entries?.length}` : `FAIL err=${listing.error}`
    this.#trace(`${what} @${keyOf(server)} ${end}`)
    return listing
  }

  async sshMkdirRemote(server: DeployServer, parent: string | undefined, name: string): Promise<Outcome> {
    const folder = name.trim()
    if (['', '.', '..'].includes(folder) || folder.includes('/')) {
      return { ok: false, error: '文件夹名不合法（不能为空、不能含斜杠）' }
    }
    const what = `mkdir ${parent?.trim() || '~'}/${folder}`
    const answer = await this.#ask(server, what, buildMkdirCommand(parent, folder), '新建文件夹没有响应，请重试')
    const outcome = 'error' in answer ? answer : parseMkdirOutput(answer.output)
    this.#trace(`${what} @${keyOf(server)} ok=${outcome.ok}${outcome.ok ? '' : ` err=${outcome.error}`}`)
    return outcome
  }

  dispose(): void {
    this.#closing.abort()
    for (const key of [...this.#pool.keys()]) this.#drop(key)
  }

  #ask(
    server: DeployServer,
    what: string,
    command: string,
    tooLate: string,
  ): Promise<{ readonly output: string } | { readonly ok: false; readonly error: string }> {
    const key = keyOf(server)
    const before = this.#locks.get(key) ?? Promise.resolve()
    const answer = before.then(async () => {
      try {
        return await this.#run(server, what, command, tooLate)
      } catch (error) {
        this.#drop(key)
        return { ok: false as const, error: messageOf(error) }
      }
    })
    this.#locks.set(key, answer)
    return answer
  }

  async #run(server: DeployServer, what: string, command: string, tooLate: string) {
    const key = keyOf(server)
    const credentials = JSON.stringify([server.authType, server.keyPath, server.sshPasswordEnc, server.passphraseEnc])
    if (this.#pool.get(key)?.credentials !== credentials) this.#drop(key)
    const pooled = this.#pool.get(key)?.session
    if (pooled) {
      const end = await pooled.run(command, COMMAND_MS)
      if (end.state === 'free') return { output: end.output }
      this.#trace(`${what} @${key} pooled session ${end.state} → drop & retry fresh`)
      this.#drop(key)
    }
    const hasPassword = Boolean(server.sshPasswordEnc)
    this.#trace(`open ${key} auth=${server.authType} hasEnc=${hasPassword} key=${Boolean(server.keyPath)}`)
    const login = await this.#ssh.openSshSession({ signal: this.#closing.signal }, server, {
      limitMs: LOGIN_MS,
      label: '目录浏览',
      idleTimeoutMs: IDLE_MS,
      extraOptions: ['-o', 'ConnectTimeout=10'],
    })
    if (!login.session) return { ok: false as const, error: login.error }
    const { session } = login
    this.#pool.set(key, { session, credentials })
    const end = await session.run(command, COMMAND_MS)
    if (end.state === 'free') return { output: end.output }
    this.#drop(key)
    return { ok: false as const, error: end.state === 'gone' ? '连接中断，请重试' : tooLate }
  }

  #drop(key: string): void {
    this.#pool.get(key)?.session.dispose()
    this.#pool.delete(key)
  }
}

const keyOf = ({ user, host, port }: DeployServer) => `${user}@${host}:${port}`
