import { type DeployServer, type DeployStepKind, shellPath } from '@kelvaron/shared'
import { steadyClock } from '../kit/clock.ts'
import { answerServer } from './answer-server.ts'
import { type DeploySsh, isFine, type SshSession, STOPPED } from './deploy-ssh.ts'
import { lastLines } from './deploy-text.ts'
import { type CommandEnd, untypeable } from './remote-shell.ts'
import type { CommandOptions, CommandResult, DeployRunContext, LineListener, MainSession } from './transport.ts'

const LOGIN_MS = 60_000
const COMMAND_MS = 90_000
/** Half a backup must not be taken for one, and a big one takes its time. */
const BACKUP_MS = 15 * 60_000
const WAITING_LINE_MS = 30_000
/** How long a command may take to obey Ctrl-C; loops need it once more. */
const INTERRUPT_MS = 2000
/** On one disk a move is over at once. Interrupted, nobody would know which files have left their place. */
const MOVE_MS = 2000

const PLAIN_CD = /^\s*cd\s[^;&|]*$/
const MAY_CHANGE_FOLDER = /(?:^|[;&|({\s])(?:cd|pushd|popd|source|\.)(?:\s|$)/

/** The shell in which a run's commands follow each other, through lost and blocked logins. */
export class DeployMainSession implements MainSession {
  readonly #ssh: DeploySsh
  readonly #run: DeployRunContext
  readonly #server: DeployServer
  #session: SshSession | undefined
  /** Something still runs in these, or may run. They stay open until the run has ended. */
  readonly #left: SshSession[] = []
  /** Where the next command belongs. */
  #folder = ''
  /** Has led on from there, but the connection was lost before the server could say where to. */
  #lastWay: string | undefined
  /** Where the login's own shell stands while another one is in front of it. */
  #outerFolder = ''
  /** Of the step to which the last command belongs. */
  #kind: DeployStepKind | undefined
  #isDisposed = false

  constructor(ssh: DeploySsh, run: DeployRunContext, server: DeployServer) {
    this.#ssh = ssh
    this.#run = run
    this.#server = server
  }

  get folder(): string {
    return this.#folder
  }

  async sshExec(command: string, options: CommandOptions = {}): Promise<CommandResult> {
    const problem = untypeable(command)
    if (problem) return { ok: false, output: '', note: problem, isRunning: false }
    const session = await this.#readySession(options.onLine)
    if (!session) return stopped('')
    this.#kind = options.kind
    const wasInside = session.isInside
    const result = await this.#seeThrough(session, command, options)
    const mayHaveMoved = MAY_CHANGE_FOLDER.test(command) || session.isInside !== wasInside
    if (session.isIdle && mayHaveMoved) await this.#noteFolder(session, command)
    return result
  }

  async interrupt(): Promise<void> {
    const session = this.#session
    if (!session || session.isIdle) return
    for (let time = 0; time < 2 && !session.isIdle; time++) {
      session.press('\x03')
      await session.wait(INTERRUPT_MS)
    }
  }

  dispose(): void {
    this.#isDisposed = true
    for (const session of this.#left) session.dispose()
    // half of an update must not go on by itself after a stop; a service may
    this.#session?.dispose(this.#run.signal.aborted && this.#kind !== 'restart')
    this.#left.length = 0
    this.#session = undefined
  }

  /** Answers nothing when the run is stopped. */
  async #readySession(onLine: LineListener | undefined): Promise<SshSession | undefined> {
    if (this.#run.signal.aborted) return undefined
    const old = this.#session
    if (old?.isIdle) return old
    if (old) {
      this.#left.push(old)
      this.#session = undefined
      this.#folder = this.#outerFolder
      if (old.isInside) this.#lastWay = undefined
      const place = this.#folder ? `，目录 ${this.#folder}` : ''
      onLine?.(`（原来的会话${old.isGone ? '已断开' : '还在执行上一条命令'}：换新会话继续${place}）`)
      if (old.isInside && !(await this.#mayLeaveInnerShell())) return undefined
    }
    while (!this.#run.signal.aborted && !this.#isDisposed) {
      const login = await this.#ssh.openSshSession(this.#run, this.#server, { limitMs: LOGIN_MS })
      if (login.session) {
        const failure = await this.#restoreFolder(login.session)
        if (failure === undefined) {
          this.#session = login.session
          return login.session
        }
        login.session.dispose()
        await this.#ask('新会话进不了工作目录', failure)
      } else if (!this.#run.signal.aborted) {
        const hint = '网络或服务器恢复后，点「补充并重试」再登录一次；改了服务器配置，请中止后重新发布'
        await this.#ask('登录服务器失败', `${login.error}\n${hint}`)
      }
    }
    return undefined
  }

  /** `su` or `docker exec` can't be repeated by guessing, and the next command may only be right inside. */
  async #mayLeaveInnerShell(): Promise<boolean> {
    return this.#ask(
      '会话换新后不在原来的用户或容器里了',
      '前面的步骤用 su、docker exec 之类进入了另一个 shell，那个会话已不可用。点「补充并重试」在服务器的登录用户下继续，或中止',
    )
  }

  /** A question that only leaves the choice between going on and stopping the run. */
  async #ask(text: string, detail: string): Promise<boolean> {
    const { action } = await this.#run.askUser({ text, detail, canSkip: false })
    if (action === 'abort') this.#run.stop()
    return action !== 'abort'
  }

  /** Answers why the next command can't run where it belongs. */
  async #restoreFolder(session: SshSession): Promise<string | undefined> {
    const way = this.#lastWay
    if (way && !PLAIN_CD.test(way)) await this.#askFolder(way)
    const steps = [this.#folder && `cd ${shellPath(this.#folder)}`, this.#lastWay].filter((step) => step !== undefined)
    for (const step of steps.filter(Boolean)) {
      const end = await session.run(step, COMMAND_MS)
      if (end.state !== 'free' || end.status !== 0) return `$ ${step}\n${lastLines(end.output)}`
    }
    if (this.#lastWay) await this.#noteFolder(session, this.#lastWay)
    return undefined
  }

  /** A whole command can't be run again just to learn where it has led. */
  async #askFolder(way: string): Promise<void> {
    const detail = `连接在这条命令之后断开：\n$ ${way}\n写下后面的命令该在哪个目录执行（以 / 或 ~ 开头），再点「补充并重试」`
    while (!this.#run.signal.aborted) {
      const { action, input = '' } = await this.#run.askUser({ text: '不知道该在哪个目录继续', detail, canSkip: false })
      if (action === 'abort') this.#run.stop()
      if (!/^\s*[/~]/.test(input)) continue
      this.#folder = input.trim()
      this.#lastWay = undefined
      return
    }
  }

  async #noteFolder(session: SshSession, way: string): Promise<void> {
    const end = await session.run('pwd', COMMAND_MS)
    const isKnown = end.state === 'free' && end.output.startsWith('/')
    if (isKnown) this.#folder = end.output
    if (isKnown && !session.isInside) this.#outerFolder = end.output
    this.#lastWay = isKnown ? undefined : way
  }

  /** Follows a command to its end, or to the point where the user has to decide. */
  async #seeThrough(session: SshSession, command: string, options: CommandOptions): Promise<CommandResult> {
    const { onLine, kind } = options
    const limitMs = options.limitMs ?? (kind === 'backup' ? BACKUP_MS : COMMAND_MS)
    let until = steadyClock.now() + limitMs
    let end = await session.run(command, Math.min(limitMs, WAITING_LINE_MS), onLine)
    for (;;) {
      if (this.#run.signal.aborted || end.state === 'stopped') {
        const moved = kind === 'backup' && /^\s*mv\s/.test(command) && (await session.finish(MOVE_MS))
        return moved && moved.state === 'free' ? ended(moved, command) : stopped(end.output)
      }
      if (end.state === 'free') return ended(end, command)
      if (end.state === 'gone') return lost(end.output, command)
      if (end.state === 'asks') {
        if (end.question === 'more input') return incomplete(end.output)
        end = await answerServer(this.#run, session, command, end, limitMs)
        until = steadyClock.now() + limitMs
        continue
      }
      const leftMs = until - steadyClock.now()
      if (end.sign === 'silent') return unheard
      if (leftMs <= 0) return stillRuns(end, kind === 'restart', limitMs)
      if (limitMs > COMMAND_MS) onLine?.(`（命令还在执行，已等待 ${Math.round((limitMs - leftMs) / 1000)}s…）`)
      end = await session.wait(Math.min(leftMs, WAITING_LINE_MS))
    }
  }
}

const stopped = (output: string): CommandResult => ({ ok: false, output, note: STOPPED, isRunning: true })

function ended(end: Extract<CommandEnd, { state: 'free' }>, command: string): CommandResult {
  const ok = isFine(end, command)
  const note = !ok && end.status !== 0 ? { note: `命令失败，退出码 ${end.status}` } : {}
  return { ok, output: end.output, ...note, isRunning: false }
}

/** With hang-ups ignored, a command survives the connection through which it was started. */
function lost(output: string, command: string): CommandResult {
  if (/^(?:exit|logout)(?:\s+0)?$/.test(command.trim())) return { ok: true, output, isRunning: false }
  return {
    ok: false,
    output,
    note: 'SSH 会话已结束（连接中断）：命令可能没有执行完，也可能还在服务器上继续',
    isRunning: true,
  }
}

/** An idle shell shows at once what is typed. */
const unheard: CommandResult = {
  ok: false,
  output: '',
  note: '服务器没有反应，连接可能已断——不能确定命令有没有执行',
  isRunning: true,
}

const incomplete = (output: string): CommandResult => ({
  ok: false,
  output,
  note: '命令没有写完整：引号、括号或 here-document 没有结束',
  isRunning: true,
})

/** Only where a service is expected to start may steady output pass for one. */
function stillRuns(
  { output, sign }: Extract<CommandEnd, { state: 'late' }>,
  mayBeService: boolean,
  limitMs: number,
): CommandResult {
  if (mayBeService && sign === 'prints') {
    return { ok: true, output, note: '命令执行后持续有输出（服务日志接管了会话），按已启动处理', isRunning: true }
  }
  return {
    ok: false,
    output,
    note: `命令 ${Math.round(limitMs / 1000)}s 还没有结束，仍在服务器上执行`,
    isRunning: true,
  }
}
