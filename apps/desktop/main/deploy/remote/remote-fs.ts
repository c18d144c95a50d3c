import {
  compareNames,
  type DeployServer,
  messageOf,
  type Outcome,
  type RemoteDirListing,
  shellPath,
  shq,
} from '@kelvaron/shared'
import type { DeployTrace } from './deploy-trace.ts'
import type { CommandEnd } from './remote-shell.ts'
import { inPlainShell } from './remote-shell-text.ts'
import type { DeploySsh, SshSession } from './ssh.ts'

const LOGIN_MS = 30_000
const COMMAND_MS = 15_000
/** A folder picker is clicked through quickly or not at all. */
const IDLE_MS = 120_000
const MOST_ENTRIES = 5000

type Answer = { readonly ok: true; readonly output: string } | { readonly ok: false; readonly error: string }

interface Errors {
  readonly late: string
  readonly failed: string
}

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
    const target = path?.trim() || '~'
    const what = `list ${target}`
    // in a terminal `ls` quotes names with blanks and, without a UTF-8 locale, writes `?` for Chinese
    const list = `QUOTING_STYLE=literal ls -1apL 2>/dev/null | head -n ${MOST_ENTRIES}`
    const answer = await this.#ask(server, what, `cd ${shellPath(target)} && pwd && ${list}`, {
      late: '列目录输出不完整（超时截断），请重试',
      failed: `目录不存在或无权限访问：${target}`,
    })
    const listing = answer.ok ? listingIn(answer.output, target) : answer
    const end = listing.ok ? `ok entries=${listing.entries?.length}` : `FAIL err=${listing.error}`
    this.#trace(`${what} @${keyOf(server)} ${end}`)
    return listing
  }

  async sshMkdirRemote(server: DeployServer, parent: string | undefined, name: string): Promise<Outcome> {
    const folder = name.trim()
    if (['', '.', '..'].includes(folder) || folder.includes('/')) {
      return { ok: false, error: '文件夹名不合法（不能为空、不能含斜杠）' }
    }
    const place = parent?.trim() || '~'
    const what = `mkdir ${place}/${folder}`
    const answer = await this.#ask(server, what, `cd ${shellPath(place)} && mkdir -p -- ${shq(folder)}`, {
      late: '新建文件夹没有响应，请重试',
      failed: '新建文件夹失败（没有权限、父目录不存在，或名称不合法）',
    })
    this.#trace(`${what} @${keyOf(server)} ok=${answer.ok}${answer.ok ? '' : ` err=${answer.error}`}`)
    return answer.ok ? { ok: true } : answer
  }

  dispose(): void {
    this.#closing.abort()
    for (const key of [...this.#pool.keys()]) this.#drop(key)
  }

  #ask(server: DeployServer, what: string, command: string, errors: Errors): Promise<Answer> {
    const key = keyOf(server)
    const before = this.#locks.get(key) ?? Promise.resolve()
    const answer = before.then(async (): Promise<Answer> => {
      try {
        const end = await this.#run(server, what, ` ${inPlainShell(command)}`)
        if (typeof end === 'string') return fail(end)
        if (end.state === 'free') return end.status === 0 ? { ok: true, output: end.output } : fail(errors.failed)
        this.#drop(key)
        return fail(end.state === 'gone' ? '连接中断，请重试' : errors.late)
      } catch (error) {
        this.#drop(key)
        return fail(messageOf(error))
      }
    })
    this.#locks.set(key, answer)
    return answer
  }

  /** Answers why there is no login. */
  async #run(server: DeployServer, what: string, command: string): Promise<CommandEnd | string> {
    const key = keyOf(server)
    const credentials = JSON.stringify([server.authType, server.keyPath, server.sshPasswordEnc, server.passphraseEnc])
    if (this.#pool.get(key)?.credentials !== credentials) this.#drop(key)
    const pooled = this.#pool.get(key)?.session
    if (pooled) {
      const end = await pooled.run(command, COMMAND_MS)
      if (end.state === 'free') return end
      this.#trace(`${what} @${key} pooled session ${end.state} → drop & retry fresh`)
      this.#drop(key)
    }
    const hasPassword = Boolean(server.sshPasswordEnc)
    this.#trace(`open ${key} auth=${server.authType} hasEnc=${hasPassword} key=${Boolean(server.keyPath)}`)
    const login = await this.#ssh.loginsOf(this.#closing, server).openSshSession({
      limitMs: LOGIN_MS,
      label: '目录浏览',
      idleTimeoutMs: IDLE_MS,
      extraOptions: ['-o', 'ConnectTimeout=10'],
    })
    if (!login.session) return login.error
    this.#pool.set(key, { session: login.session, credentials })
    return login.session.run(command, COMMAND_MS)
  }

  #drop(key: string): void {
    this.#pool.get(key)?.session.dispose()
    this.#pool.delete(key)
  }
}

const keyOf = ({ user, host, port }: DeployServer) => `${user}@${host}:${port}`

const fail = (error: string) => ({ ok: false, error }) as const

/** Names have no `/` but at their end, so whatever else the login has printed stands before the folder. */
function listingIn(output: string, target: string): RemoteDirListing {
  const lines = output.split('\n')
  const [path = target, ...names] = lines.slice(lines.findIndex((line) => line.startsWith('/')))
  const entries = names
    .filter((name) => name !== '' && name !== './' && name !== '../')
    .map((name) => (name.endsWith('/') ? { name: name.slice(0, -1), dir: true } : { name, dir: false }))
    .sort((a, b) => Number(b.dir) - Number(a.dir) || compareNames(a.name, b.name))
  return { ok: true, path, entries, ...(target === '~' && { home: path }) }
}
