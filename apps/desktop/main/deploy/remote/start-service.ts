import { messageOf, shellPath, shorten } from '@kelvaron/shared'
import { steadyNow } from '../../kit/clock.ts'
import { pause } from '../../kit/pause.ts'
import { WAITING_LINE_MS } from './answer-server.ts'
import { cdTargetOf } from './command-rules.ts'
import { Launch, type MarkedStart } from './launch.ts'
import { buildReadinessProbe, readyLogMarker } from './readiness.ts'
import { untypeable } from './remote-shell.ts'
import { ServiceProbe } from './service-probe.ts'
import { type RunLogins, type SshSession, STOPPED } from './ssh.ts'
import { judgeStart, mayBeOld, SETTLED_MS, type ServiceSign, type StartLook } from './start-verdict.ts'
import { lastLines } from './text.ts'
import type { DeployRunContext, ReadyResult, ServiceStart } from './transport.ts'

const PAUSE_MS = 2000
const QUOTED_LENGTH = 120
/** A start script that has failed may still have started something. */
const AFTER_FAILURE_MS = 20_000

/**
 * Starts a service in the run's own shell, with all that was prepared for it, and waits until it is ready, which takes as
 * long as it really needs. Only the questions about it go through another login. Answers nothing when the shell was lost
 * before the command was typed.
 */
export async function startService(
  logins: RunLogins,
  run: DeployRunContext,
  session: SshSession,
  start: MarkedStart,
): Promise<ReadyResult | undefined> {
  const { target, artifact, folder, onLine } = start
  const command = commandOf(start)
  const plan = buildReadinessProbe(target, artifact)
  const problem = session.untypeable(command) ?? untypeable(plan.probeCmd)
  if (problem) return { ok: false, how: problem, output: '' }
  const probe = new ServiceProbe(logins, plan, onLine)
  let launch: Launch | undefined
  try {
    // what is up before the start is the old service
    const old = await probe.ask('启动前探测')
    if (session.isGone) return undefined
    if (command !== start.command) onLine(`（先进入部署目录 ${folder}）`)
    const canProbe = plan.probeCmd !== '' && !probe.lacksTool
    launch = new Launch(run, session, command, start, (line) => logins.sshOnce(line))
    if (probe.lacksTool) onLine('（服务器上没有探测要用的程序，只能以启动命令本身为准）')
    launch.isUnclear = !canProbe
    return await pollReady(run, start, launch, canProbe ? probe : undefined, old)
  } catch (error) {
    return { ok: false, how: run.signal.aborted ? STOPPED : messageOf(error), output: probe.output }
  } finally {
    launch?.close()
    probe.dispose()
  }
}

/** A run that has gone nowhere yet first enters the service's folder, unless the command itself says where to go. */
export function commandOf({ command, folder }: Pick<ServiceStart, 'command' | 'folder'>): string {
  const isAtHome = !/^[/~]/.test(cdTargetOf(command) ?? '')
  return isAtHome && folder ? `cd ${shellPath(folder)} && ${command}` : command
}

/** Without a probe the start command itself is all that there is to go by. */
async function pollReady(
  run: DeployRunContext,
  { limitMs, onLine, clock, listens }: MarkedStart,
  launch: Launch,
  probe: ServiceProbe | undefined,
  old: ServiceSign,
): Promise<ReadyResult> {
  // its logs go by that, and mostly don't name the zone
  const [, time, zone] = /^(\d+)([+-]\d{4})$/.exec(clock) ?? []
  const startedOn = time ? Number(time) * 1000 : Date.now()
  let toldAt = steadyNow()
  let hasBeenDown = false
  let isWatched = false
  let toldLog = ''
  const ready = (how: string): ReadyResult => ({ ok: true, how, output: probe?.output ?? '' })
  for (;;) {
    await pause(run, PAUSE_MS)
    const waitedMs = launch.runningMs
    const { failure } = launch
    if (run.signal.aborted) return { ok: false, how: STOPPED, output: '' }
    if (launch.isService) return ready('按你的选择：这条命令就是服务，让它继续运行')
    if (launch.isGivenUp) return { ...ready('按你的选择：不再等服务响应'), isUnseen: true }
    if (failure && (!probe || launch.endedForMs >= AFTER_FAILURE_MS)) {
      return { ok: false, how: failure, output: launch.log }
    }
    if (launch.isOverdue) {
      return { ok: false, how: `等待服务就绪超时（${seconds(waitedMs)}s）`, output: probe?.output || launch.log }
    }
    if (steadyNow() - toldAt >= WAITING_LINE_MS && !launch.isAsking) {
      toldAt = steadyNow()
      onLine(`（仍在等待服务就绪，已等待 ${seconds(waitedMs)}s / 上限 ${seconds(limitMs)}s…）`)
      // whoever waits for it may see there that it won't come
      const log = launch.hasEndedWell ? lastLines(await launch.ownLog(), 2) : ''
      if (log && log !== toldLog) onLine(`服务的日志：${log.replace('\n', ' / ')}`)
      toldLog = log
    }

    const sign = await probe?.ask()
    if (sign) {
      hasBeenDown ||= sign.state === 'down'
      const command = failure ? 'failed' : launch.hasEndedWell ? 'ended well' : 'runs'
      const look: StartLook = { sign, old, hasBeenDown, command, endedForMs: launch.endedForMs }
      const verdict = judgeStart(look)
      if (verdict === 'ready' && !launch.mayEndSoon) {
        const mayHaveFallen = launch.hasLeftProcess && mayBeOld(look)
        if (!mayHaveFallen || (await launch.hasProcess())) return ready(readyText(sign, probe?.question ?? ''))
        const how = '启动的进程已经退出，在响应的仍是原来的服务（它可能占着端口，要先停掉）'
        return { ok: false, how, output: await launch.lastWords() }
      }
      if (verdict === 'old') return { ok: false, how: `${failure}，在运行的仍是原来的服务`, output: launch.log }
      if (verdict === 'wait' && sign.state !== 'down' && !mayBeOld(look) && !isWatched) {
        isWatched = true
        onLine('（服务起来了，再观察十几秒，看它会不会退出）')
      }
      if (sign.state === 'down' && (await launch.hasFallenOver())) {
        return { ok: false, how: '启动的进程已经退出，服务没有响应', output: await launch.lastWords() }
      }
      launch.isUnclear = verdict === 'unclear'
      if (sign.state === 'down') launch.doubt()
      else launch.trust()
    } else if (launch.hasEndedWell) {
      if (!launch.hasLeftProcess) return { ...ready('启动命令已执行完（看不到服务是否在运行）'), isUnseen: true }
      if (launch.endedForMs < SETTLED_MS.runs) continue
      if (await launch.hasProcess()) return ready('启动的进程在运行（没有健康地址可探测）')
      return { ok: false, how: '启动的进程几秒内就退出了', output: await launch.lastWords() }
    } else if (!launch.end && !launch.mayEndSoon && waitedMs >= SETTLED_MS.runs && (await listens())) {
      return ready('它在监听端口（没有健康地址可探测）')
    }
    const readyLine = readyLogMarker(launch.log, startedOn, waitedMs, zone, probe !== undefined)
    if (readyLine && !launch.mayEndSoon) return ready(`启动日志已就绪（${shorten(readyLine, QUOTED_LENGTH)}）`)
  }
}

function readyText(sign: ServiceSign, question: string): string {
  if (sign.state === 'runs') return `服务进程已就绪（pid ${sign.process}，${question}）`
  if (sign.state === 'answers') return '健康地址持续有响应，内容由「健康与汇总」判读'
  return `健康探测通过（${question}）`
}

const seconds = (ms: number) => Math.round(ms / 1000)
