import { steadyNow } from '../../kit/clock.ts'
import { isFine } from './command-rules.ts'
import { isAnswering, isHealthy, isPlainCurl, listeningPort, type ProbePlan, parseReadyPid } from './readiness.ts'
import type { CommandEnd } from './remote-shell.ts'
import type { RunLogins, SshSession } from './ssh.ts'
import type { ServiceSign } from './start-verdict.ts'
import type { LineListener } from './transport.ts'

const PROBE_MS = 15_000
const MISSING_TOOL = /^[\w./-]*sh: .*not found/m

/** Asks a server, through one login, whether a service is up. */
export class ServiceProbe {
  /** Of the last probe. */
  output = ''
  /** The server has no program for it, such as `curl`, and never will say that anything is up. */
  lacksTool = false
  readonly #logins: RunLogins
  readonly #plan: ProbePlan
  readonly #onLine: LineListener
  #session: SshSession | undefined
  /** The state and the process that were seen last, and since when. */
  #seen = { what: '', since: 0 }

  constructor(logins: RunLogins, plan: ProbePlan, onLine: LineListener) {
    this.#logins = logins
    this.#plan = plan
    this.#onLine = onLine
  }

  /** What was asked, for the user. */
  get question(): string {
    const { probeCmd, patterns } = this.#plan
    return patterns.length > 0 ? `pgrep ${patterns.join(' | ')}` : probeCmd
  }

  /** Throws when there is no way to the server. What answers before the start is the old service, and the log says so. */
  async ask(when = '就绪探测'): Promise<ServiceSign> {
    const { probeCmd, patterns } = this.#plan
    if (!probeCmd) return { state: 'down' }
    const session = this.#session ?? (await this.#login())
    const end = await session.run(probeCmd, PROBE_MS)
    // the same answer every few seconds tells nobody anything, but that it has gone does
    if (end.output !== this.output) {
      for (const line of (end.output.trim() || '（无输出）').split('\n')) this.#onLine(`${when}：${line}`)
    }
    this.output = end.output
    this.lacksTool = end.state === 'free' && (end.status === 127 || MISSING_TOOL.test(end.output))
    if (end.state !== 'free') {
      // a probe that hangs must not hold up the next one
      session.dispose()
      this.#session = undefined
    }
    if (patterns.length > 0) {
      const process = parseReadyPid(this.output)
      const forMs = this.#seenFor(`runs ${process}`)
      return process ? { state: 'runs', process, forMs } : { state: 'down' }
    }
    const state = this.#readHealth(end)
    const process = state && this.#session && (await this.#listenerOf(this.#session))
    const forMs = this.#seenFor(`${state} ${process}`)
    return state ? { state, process, forMs } : { state: 'down' }
  }

  #seenFor(what: string): number {
    if (this.#seen.what !== what) this.#seen = { what, since: steadyNow() }
    return steadyNow() - this.#seen.since
  }

  #readHealth(end: CommandEnd): 'healthy' | 'answers' | undefined {
    if (isHealthy(this.output)) return 'healthy'
    const { probeCmd } = this.#plan
    if (end.state !== 'free' || !isFine(end, probeCmd)) return undefined
    // an answer may have no text, such as one that leads to the login page
    const isBlank = end.status === 0 && this.output === '' && isPlainCurl(probeCmd)
    return isBlank || isAnswering(this.output) ? 'answers' : undefined
  }

  /** The process behind the address, where the server shows it: a restarted service has another one. */
  async #listenerOf(session: SshSession): Promise<string | undefined> {
    const port = listeningPort(this.#plan.probeCmd)
    if (port === undefined) return undefined
    const end = await session.run(`ss -ltnp 'sport = :${port}' 2>/dev/null | grep -o 'pid=[0-9]*' | head -1`, PROBE_MS)
    return end.state === 'free' ? /pid=\d+/.exec(end.output)?.[0] : undefined
  }

  dispose(): void {
    this.#session?.dispose()
  }

  async #login(): Promise<SshSession> {
    const login = await this.#logins.openSshSession()
    if (!login.session) throw new Error(`探测会话创建失败：${login.error}`)
    this.#session = login.session
    return login.session
  }
}
