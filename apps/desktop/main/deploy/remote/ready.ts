import { type DeployServer, messageOf, shellPath } from '@kelvaron/shared'
import { steadyClock, systemClock } from '../../kit/clock.ts'
import { pause } from '../../kit/pause.ts'
import { answerServer } from './answer-server.ts'
import { buildReadinessProbe, readyLogMarker } from './readiness.ts'
import { type CommandEnd, untypeable } from './remote-shell.ts'
import { ServiceProbe } from './service-probe.ts'
import { type DeploySsh, isFine, type SshSession, STOPPED } from './ssh.ts'
import { judgeStart, type ServiceSign } from './start-verdict.ts'
import { clamp, lastLines } from './text.ts'
import type { DeployRunContext, LineListener, ReadyResult, ServiceStart } from './transport.ts'

const PAUSE_MS = 2000
const WAITING_LINE_MS = 30_000
const LOG_LENGTH = 20_000
const QUOTED_LENGTH = 120
/** A start script that has failed may still have started something. */
const AFTER_FAILURE_MS = 20_000
/** Where nothing can be asked, a start command that ends is the best sign; a service in the foreground doesn't. */
const WITHOUT_PROBE_MS = 30_000

/** The command that starts a service. It may never give the prompt back. */
class Launch {
  log = ''
  end: CommandEnd | undefined
  /** Since when the user is being asked for what the command wants to know, such as the password of `sudo`. */
  #askingSince: number | undefined
  #askedMs = 0
  readonly #startedAt = steadyClock.now()
  readonly #session: SshSession
  readonly #command: string

  constructor(run: DeployRunContext, session: SshSession, command: string, limitMs: number, onLine: LineListener) {
    this.#session = session
    this.#command = command
    const listen = (line: string) => {
      this.log = `${this.log}${line}\n`.slice(-LOG_LENGTH)
      onLine(line)
    }
    void this.#follow(run, session.run(command, limitMs, listen), limitMs)
  }

  get isAsking(): boolean {
    return this.#askingSince !== undefined
  }

  /** How long the service has had to come up, without the time that the user took. */
  get runningMs(): number {
    return (this.#askingSince ?? steadyClock.now()) - this.#startedAt - this.#askedMs
  }

  /** What is known of a start that did not go well. */
  get failure(): string | undefined {
    const { end } = this
    if (!end || end.state === 'late' || end.state === 'stopped') return undefined
    if (end.state === 'asks') return `启动命令在等输入：${lastLines(end.output, 1)}`
    if (end.state === 'gone') return '启动会话已断开，启动命令可能没有执行完'
    return isFine(end, this.#command) ? undefined : `启动命令失败（退出码 ${end.status}）`
  }

  get hasEndedWell(): boolean {
    return this.end?.state === 'free' && isFine(this.end, this.#command)
  }

  /** A question that is still open needs no answer any more. */
  close(): void {
    this.#session.stopWaiting()
  }

  async #follow(run: DeployRunContext, first: Promise<CommandEnd>, limitMs: number): Promise<void> {
    let end = await first
    while (end.state === 'asks' && end.question !== 'more input') {
      const since = steadyClock.now()
      this.#askingSince = since
      end = await answerServer(run, this.#session, this.#command, end, limitMs)
      this.#askedMs += steadyClock.now() - since
      this.#askingSince = undefined
    }
    this.end = end
  }
}

/**
 * Starts a service in the run's own shell, with all that was prepared for it, and waits until it is ready, which takes as
 * long as it really needs. Only the questions about it go through another login.
 */
export async function startService(
  ssh: DeploySsh,
  run: DeployRunContext,
  session: SshSession,
  start: ServiceStart,
  server: DeployServer,
): Promise<ReadyResult> {
  const { target, artifact, folder, onLine } = start
  const command = isAtHome(start.command) && folder ? `cd ${shellPath(folder)} && ${start.command}` : start.command
  const plan = buildReadinessProbe(target, artifact)
  const problem = untypeable(command) ?? untypeable(plan.probeCmd)
  if (problem) return { ok: false, how: problem, output: '' }
  const probe = new ServiceProbe(ssh, run, server, start, plan)
  let launch: Launch | undefined
  try {
    // what is up before the start is the old service
    const old = await probe.ask()
    if (command !== start.command) onLine(`（先进入部署目录 ${folder}）`)
    launch = new Launch(run, session, command, start.limitMs + WITHOUT_PROBE_MS, onLine)
    if (probe.lacksTool) onLine('（服务器上没有探测要用的程序，只能以启动命令本身为准）')
    const canProbe = plan.probeCmd !== '' && !probe.lacksTool
    return await (canProbe ? pollReady(run, start, launch, probe, old) : waitForLaunch(run, start, launch))
  } catch (error) {
    return { ok: false, how: run.signal.aborted ? STOPPED : messageOf(error), output: probe.output }
  } finally {
    launch?.close()
    probe.dispose()
  }
}

/** The run has gone nowhere yet, and the command itself doesn't say where to go. */
function isAtHome(command: string): boolean {
  return !/^\s*cd\s+["']?(?:\/|~)/.test(command)
}

async function pollReady(
  run: DeployRunContext,
  { limitMs, onLine }: ServiceStart,
  launch: Launch,
  probe: ServiceProbe,
  old: ServiceSign,
): Promise<ReadyResult> {
  const startedOn = systemClock.now()
  let toldAt = steadyClock.now()
  let failedAt: number | undefined
  let hasBeenDown = false
  let last: ServiceSign = { state: 'down' }
  for (;;) {
    await pause(run, PAUSE_MS)
    if (run.signal.aborted) return { ok: false, how: STOPPED, output: probe.output }
    const now = steadyClock.now()
    const waitedMs = launch.runningMs
    const { failure } = launch
    if (failure) failedAt ??= now
    if (failure && now - (failedAt ?? now) >= AFTER_FAILURE_MS) return { ok: false, how: failure, output: launch.log }
    if (waitedMs >= limitMs) {
      return { ok: false, how: `等待服务就绪超时（${seconds(limitMs)}s）`, output: probe.output }
    }
    if (now - toldAt >= WAITING_LINE_MS && !launch.isAsking) {
      toldAt = now
      onLine(`（仍在等待服务就绪，已等待 ${seconds(waitedMs)}s / 上限 ${seconds(limitMs)}s…）`)
    }

    const sign = await probe.ask()
    hasBeenDown ||= sign.state === 'down'
    const command = launch.failure ? 'failed' : launch.hasEndedWell ? 'ended well' : 'runs'
    const verdict = judgeStart({ sign, old, last, hasBeenDown, command, waitedMs })
    if (verdict === 'ready') return { ok: true, how: readyText(sign, probe.question), output: probe.output }
    if (verdict === 'old') {
      const how = `${launch.failure ?? '启动命令一直没有结束'}，在运行的仍是原来的服务`
      return { ok: false, how, output: launch.log }
    }
    last = sign
    const readyLine = readyLogMarker(launch.log, startedOn, waitedMs)
    if (readyLine)
      return { ok: true, how: `启动日志已就绪（${clamp(readyLine, QUOTED_LENGTH)}）`, output: probe.output }
  }
}

function readyText(sign: ServiceSign, question: string): string {
  if (sign.state === 'runs') return `服务进程已就绪（pid ${sign.process}，${question}）`
  if (sign.state === 'answers') return '健康地址持续有响应，内容由「健康与汇总」判读'
  return `健康探测通过（${question}）`
}

/** Nothing can be asked: the start command itself is all that there is to go by. */
async function waitForLaunch(run: DeployRunContext, { limitMs }: ServiceStart, launch: Launch): Promise<ReadyResult> {
  const startedOn = systemClock.now()
  for (;;) {
    await pause(run, PAUSE_MS)
    if (run.signal.aborted) return { ok: false, how: STOPPED, output: '' }
    const waitedMs = launch.runningMs
    if (launch.failure) return { ok: false, how: launch.failure, output: launch.log }
    if (launch.hasEndedWell) return { ok: true, how: '启动命令已执行完（无探测手段，按已启动处理）', output: '' }
    const isReady = readyLogMarker(launch.log, startedOn, waitedMs) !== undefined
    if (isReady || waitedMs >= Math.min(limitMs, WITHOUT_PROBE_MS)) {
      return { ok: true, how: '启动命令已发出（无探测手段，按已启动处理）', output: '' }
    }
  }
}

const seconds = (ms: number) => Math.round(ms / 1000)
