import { shellPath } from '@kelvaron/shared'
import { steadyClock, systemClock } from '../kit/clock.ts'
import { buildReadinessProbe, healthCommandOf, isHealthy, parseReadyPid, readyLogMarker } from './deploy-readiness.ts'
import { type DeploySsh, isFine, type SshSession, STOPPED } from './deploy-ssh.ts'
import { clamp, lastLines } from './deploy-text.ts'
import { type CommandEnd, untypeable } from './remote-shell.ts'
import type { DeployRunContext, LineListener, ReadyResult, ServiceStart } from './transport.ts'

const LOGIN_MS = 30_000
const PAUSE_MS = 2000
const PROBE_MS = 15_000
const WAITING_LINE_MS = 30_000
const LOG_LENGTH = 20_000
const QUOTED_LENGTH = 120
/** A start script that has failed may still have started something. */
const AFTER_FAILURE_MS = 20_000
/** Where nothing can be asked, a start command that ends is the best sign; a service in the foreground doesn't. */
const WITHOUT_PROBE_MS = 30_000

/** The command that starts a service, in a login of its own, since it may never give the prompt back. */
class Launch {
  log = ''
  end: CommandEnd | undefined
  readonly #session: SshSession

  constructor(session: SshSession, command: string, limitMs: number, onLine: LineListener) {
    this.#session = session
    const listen = (line: string) => {
      this.log = `${this.log}${line}\n`.slice(-LOG_LENGTH)
      onLine(line)
    }
    void session.run(command, limitMs, listen).then((end) => {
      this.end = end
    })
  }

  /** What is known of a start that did not go well. */
  get failure(): string | undefined {
    const { end } = this
    if (!end || end.state === 'late' || end.state === 'stopped') return undefined
    if (end.state === 'asks') return `启动命令在等输入：${lastLines(end.output, 1)}`
    if (end.state === 'gone') return '启动会话已断开，启动命令可能没有执行完'
    return isFine(end) ? undefined : `启动命令失败（退出码 ${end.status}）`
  }

  get hasEndedWell(): boolean {
    return this.end?.state === 'free' && isFine(this.end)
  }

  close(): void {
    this.#session.dispose()
  }
}

/** Starts a service and waits until it is ready, which takes as long as it really needs. */
export async function startService(ssh: DeploySsh, run: DeployRunContext, start: ServiceStart): Promise<ReadyResult> {
  const { server, folder, onLine } = start
  const command = isAtHome(start.command) && folder ? `cd ${shellPath(folder)} && ${start.command}` : start.command
  const problem = untypeable(command)
  if (problem) return { ok: false, how: problem, output: '' }
  const login = await ssh.openSshSession(run, server, { limitMs: LOGIN_MS })
  if (!login.session) return { ok: false, how: login.error, output: '' }
  if (command !== start.command) onLine(`（启动会话先切工作目录 ${folder}）`)
  const launch = new Launch(login.session, command, start.limitMs + WITHOUT_PROBE_MS, onLine)
  try {
    return await pollReady(ssh, run, start, launch)
  } finally {
    launch.close()
  }
}

/** A new login starts in the home folder, unless the command itself says where to go. */
function isAtHome(command: string): boolean {
  return !/^\s*cd\s+["']?(?:\/|~)/.test(command)
}

async function pollReady(
  ssh: DeploySsh,
  run: DeployRunContext,
  { server, target, artifact, limitMs, onLine }: ServiceStart,
  launch: Launch,
): Promise<ReadyResult> {
  const { probeCmd, patterns } = buildReadinessProbe(target, artifact)
  const problem = untypeable(probeCmd)
  if (problem) return { ok: false, how: `健康检查：${problem}`, output: '' }
  const hasHealthCommand = healthCommandOf(target.steps) !== ''
  const startedAt = steadyClock.now()
  const startedOn = systemClock.now()
  let toldAt = startedAt
  let failedAt: number | undefined
  let probe: SshSession | undefined
  let output = ''
  let lastPid: string | undefined
  try {
    for (;;) {
      await pause(run.signal, PAUSE_MS)
      if (run.signal.aborted) return { ok: false, how: STOPPED, output }
      const now = steadyClock.now()
      const waitedMs = now - startedAt
      const { failure } = launch
      if (failure) failedAt ??= now
      if (failedAt !== undefined && (!probeCmd || now - failedAt >= AFTER_FAILURE_MS)) {
        return { ok: false, how: failure ?? '', output: launch.log }
      }
      if (waitedMs >= limitMs) return { ok: false, how: `等待服务就绪超时（${seconds(limitMs)}s）`, output }
      if (now - toldAt >= WAITING_LINE_MS) {
        toldAt = now
        onLine(`（仍在等待服务就绪，已等待 ${seconds(waitedMs)}s / 上限 ${seconds(limitMs)}s…）`)
      }
      const readyLine = readyLogMarker(launch.log, startedOn, waitedMs)
      if (!probeCmd) {
        if (launch.hasEndedWell) return { ok: true, how: '启动命令已执行完（无探测手段，按已启动处理）', output }
        if (readyLine || waitedMs >= WITHOUT_PROBE_MS) {
          return { ok: true, how: '启动命令已发出（无探测手段，按已启动处理）', output }
        }
        continue
      }

      if (!probe) {
        const login = await ssh.openSshSession(run, server, { limitMs: LOGIN_MS })
        if (!login.session) return { ok: false, how: `探测会话创建失败：${login.error}`, output }
        probe = login.session
      }
      const end = await probe.run(probeCmd, PROBE_MS, (line) => onLine(`就绪探测：${line}`))
      if (end.state !== 'free') {
        // a probe that hangs must not hold up the next one
        probe.dispose()
        probe = undefined
      }
      output = end.output
      const pid = hasHealthCommand ? undefined : parseReadyPid(output)
      if (hasHealthCommand && isHealthy(output)) return { ok: true, how: `健康探测通过（${probeCmd}）`, output }
      // seen once, it may be the old service on its way out, or a new one that falls over at once
      if (pid && pid === lastPid)
        return { ok: true, how: `服务进程已就绪（pid ${pid}，pgrep ${patterns.join(' | ')}）`, output }
      lastPid = pid
      if (readyLine) return { ok: true, how: `启动日志已就绪（${clamp(readyLine, QUOTED_LENGTH)}）`, output }
    }
  } finally {
    probe?.dispose()
  }
}

const seconds = (ms: number) => Math.round(ms / 1000)

function pause(signal: AbortSignal, ms: number): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer)
      signal.removeEventListener('abort', end)
      resolve()
    }
    const timer = setTimeout(end, signal.aborted ? 0 : ms)
    signal.addEventListener('abort', end)
  })
}
