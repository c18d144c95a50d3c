import type { DeployServer } from '@kelvaron/shared'
import { steadyClock } from '../kit/clock.ts'
import { healthCommandOf, isAnswering, isHealthy, type ProbePlan, parseReadyPid } from './deploy-readiness.ts'
import { type DeploySsh, isFine, type SshSession } from './deploy-ssh.ts'
import type { DeployRunContext, ServiceStart } from './transport.ts'

const LOGIN_MS = 30_000
const PROBE_MS = 15_000
/** An address that answers, but says nothing of health, shows a running service when it keeps answering. */
const ANSWERING_MS = 15_000

/** What a probe has found. */
export interface ServiceSign {
  /** The same as before: it may be the same service. Undefined: there is none. */
  readonly id?: string
  readonly how: string
}

const NOTHING: ServiceSign = { how: '' }

/** Asks a server, through one login, whether a service is up. */
export class ServiceProbe {
  /** Of the last probe. */
  output = ''
  readonly #ssh: DeploySsh
  readonly #run: DeployRunContext
  readonly #server: DeployServer
  readonly #plan: ProbePlan
  readonly #hasHealthCommand: boolean
  readonly #onLine: (line: string) => void
  #session: SshSession | undefined
  #answersSince: number | undefined

  constructor(ssh: DeploySsh, run: DeployRunContext, { server, target, onLine }: ServiceStart, plan: ProbePlan) {
    this.#ssh = ssh
    this.#run = run
    this.#server = server
    this.#plan = plan
    this.#hasHealthCommand = healthCommandOf(target.steps) !== ''
    this.#onLine = (line) => onLine(`就绪探测：${line}`)
  }

  /** Throws when there is no way to the server. */
  async ask(): Promise<ServiceSign> {
    const { probeCmd, patterns } = this.#plan
    if (!probeCmd) return NOTHING
    const session = this.#session ?? (await this.#login())
    const end = await session.run(probeCmd, PROBE_MS, this.#onLine)
    if (end.state !== 'free') {
      // a probe that hangs must not hold up the next one
      session.dispose()
      this.#session = undefined
    }
    this.output = end.output
    if (!this.#hasHealthCommand) {
      const pid = parseReadyPid(this.output)
      return pid ? { id: pid, how: `服务进程已就绪（pid ${pid}，pgrep ${patterns.join(' | ')}）` } : NOTHING
    }
    if (isHealthy(this.output)) return { id: 'up', how: `健康探测通过（${probeCmd}）` }
    const isAnswer = end.state === 'free' && isFine(end) && isAnswering(this.output)
    this.#answersSince = isAnswer ? (this.#answersSince ?? steadyClock.now()) : undefined
    if (this.#answersSince === undefined || steadyClock.now() - this.#answersSince < ANSWERING_MS) return NOTHING
    return { id: 'answers', how: '健康地址持续有响应，内容由「健康与汇总」判读' }
  }

  dispose(): void {
    this.#session?.dispose()
  }

  async #login(): Promise<SshSession> {
    const login = await this.#ssh.openSshSession(this.#run, this.#server, { limitMs: LOGIN_MS })
    if (!login.session) throw new Error(`探测会话创建失败：${login.error}`)
    this.#session = login.session
    return login.session
  }
}
