import { type DeployStepKind, randomTail } from '@kelvaron/shared'
import { commandsIn, takesAway } from '@kelvaron/shared/command-line'
import { steadyNow } from '../../kit/clock.ts'
import { answerServer, askToWait, WAIT_AGAIN_MS, WAITING_LINE_MS } from './answer-server.ts'
import { isFine, mayGoOn, onlyReads, runsElsewhere, withoutAsking, withoutLog } from './command-rules.ts'
import { losesLog, mayEndSoon, prepareStart, type Start } from './own-log.ts'
import type { CommandEnd } from './remote-shell.ts'
import { ours } from './remote-shell-text.ts'
import { STANDS_STILL } from './shell-code.ts'
import { type Role, ShellState } from './shell-state.ts'
import { type RunLogins, type SshSession, STOPPED } from './ssh.ts'
import { commandOf, startService } from './start-service.ts'
import type {
  CommandOptions,
  CommandResult,
  DeployRunContext,
  LineListener,
  MainSession,
  OtherRun,
  ReadyResult,
  ServiceStart,
} from './transport.ts'

/** After that the user is asked whether to go on waiting. */
const COMMAND_MS = 90_000
/** By then, many a service that can't run has fallen over, and a job has ended. Of a log its user has seen enough. */
const SERVES_MS = 10_000
/** A start that takes longer may be the service itself, and its shell never sees an end. */
const LOST_START_MS = 60_000
/** Half a backup must not be taken for one, and a big one takes its time. */
const BACKUP_MS = 15 * 60_000
const QUIET_MS = 1000
/** A script that has started a service often says a few words more. */
const LAST_WORDS_MS = 3000
/** On one disk a move is over at once. Interrupted, nobody would know which files have left their place. */
const MOVE_MS = 2000
/** For the login that ends what runs at a stop. Given up, nobody would know what still runs. */
const END_MS = 30_000

/** The one shell of a run. Whatever it types, a start of a service too, is typed here, through lost and blocked logins. */
export class DeployMainSession implements MainSession {
  readonly #logins: RunLogins
  readonly #run: DeployRunContext
  readonly #state = new ShellState()
  #session: SshSession | undefined
  /** It has seen a lost command to its end, and nothing of the run has been typed there yet. */
  #fresh: SshSession | undefined
  /** Something still runs in these, or may run. They stay open until the run has ended. */
  readonly #left: SshSession[] = []
  /** The last one that was typed. */
  #command = ''
  /** The same, for the user, who has never seen our own. */
  #shown: string | undefined
  #isDisposed = false
  /** When a command has ended last. */
  #usedAt = 0

  constructor(logins: RunLogins, run: DeployRunContext) {
    this.#logins = logins
    this.#run = run
  }

  get folder(): string {
    return this.#state.folder
  }

  async open(): Promise<void> {
    await this.#readySession()
  }

  async sshExec(command: string, options: CommandOptions = {}): Promise<CommandResult> {
    const session = await this.#readySession(options.onLine)
    if (!session) return stopped('')
    const refusal = session.untypeable(command)
    if (refusal) return { ok: false, output: '', note: refusal, isRunning: false }
    const isOurs = !options.onLine || options.limitMs !== undefined
    const mayServe = options.kind === 'restart' && losesLog(commandsIn(command))
    // what the user isn't shown is none of his commands, and the blank keeps it out of his history
    const start = mayServe
      ? await prepareStart(session, command, options.onLine)
      : { typed: options.onLine ? command : ` ${command}`, commands: [] }
    if (mayServe && !session.isIdle) return this.sshExec(command, options)
    this.#begin(session, command, options.kind, isOurs ? 'ours' : 'step')
    const result = await this.#seeThrough(session, command, start, options)
    this.#usedAt = steadyNow()
    if (session.isIdle) await this.#state.keep(session, command)
    // a plain `exit`
    else if (session.isGone && result.ok) this.#state.drop()
    else if (session.isGone && session.exitStatus === undefined && !isOurs)
      return (await this.#endOfLost(command, options, result)) ?? result
    return result
  }

  async startService(start: ServiceStart): Promise<ReadyResult> {
    for (;;) {
      const session = await this.#readySession(start.onLine)
      if (!session) return { ok: false, how: STOPPED, output: '' }
      const inFolder = { ...start, folder: this.folder ? '' : start.folder }
      const mark = randomTail(8)
      const { output: clock } = await session.run(ours(`export pl_start=${mark}; date +%s%z`), COMMAND_MS)
      const prepared = await prepareStart(session, commandOf(inFolder), start.onLine)
      if (!session.isIdle) continue
      this.#begin(session, commandOf(inFolder), 'restart', 'service')
      const statusOfLost = async () => {
        const status = await this.#statusOfLost(start.onLine, LOST_START_MS)
        return typeof status === 'number' ? status : undefined
      }
      const endTails = () => this.#endTails()
      const listens = () => this.#listensInFront('')
      const marked = { ...inFolder, ...prepared, mark, clock, statusOfLost, endTails, listens }
      const result = await startService(this.#logins, this.#run, session, marked)
      if (session.isIdle) await this.#state.keep(session, start.command)
      else if (result?.ok) await this.#endTails()
      if (result) return result
      this.#state.drop()
    }
  }

  get depth(): number {
    return this.#state.depth
  }

  async leaveTo(depth: number): Promise<void> {
    for (let left = this.depth; left > depth; left--) {
      await this.sshExec('exit')
      // it may refuse, such as for a job that was stopped
      if (this.depth >= left) return
    }
  }

  async othersIn(folder: string, lostAreOver: boolean): Promise<readonly OtherRun[]> {
    for (;;) {
      const session = await this.#readySession()
      const others = session ? await this.#state.claim(session, folder, lostAreOver) : []
      // a lost connection says nothing of them
      if (!session?.isGone) return others
    }
  }

  async interrupt(): Promise<void> {
    await this.#session?.interrupt()
    if (!this.#session?.isIdle) this.#state.drop()
  }

  async close(): Promise<string | undefined> {
    this.#isDisposed = true
    for (const session of this.#left) session.dispose()
    this.#left.length = 0
    this.#fresh?.dispose()
    this.#logins.leave()
    const session = this.#session
    this.#session = undefined
    // a line that is lost later says nothing of a command that has ended before
    const isCut = this.#run.signal.aborted && session?.isIdle === false && this.#state.isOpen
    // half of an update must not go on by itself after a stop; a service may, or there would be none
    const isEnded = isCut && !session.isService && (await this.#endLine(session))
    if (isCut && session.isService) await this.#endTails()
    const goesOn = isCut && (!isEnded || runsElsewhere(this.#command))
    // what the server has kept of this run goes with it
    const hasForgotten = await session?.leave(this.#state.lastLines)
    const { forgetting } = this.#state
    if (!hasForgotten && forgetting) void this.#logins.tidyUp(forgetting)
    return goesOn ? this.#shown : undefined
  }

  /** False: what was typed may go on, or have run to its end. */
  async #endLine(session: SshSession): Promise<boolean> {
    // a slow login would let it run on meanwhile
    const isInterrupted = !mayGoOn(this.#command) && !session.isGone
    const isEnded = isInterrupted && (await session.interrupt())
    if (isEnded || session.isIdle) return isEnded
    const end = this.#state.endForeground(isInterrupted)
    const onLine = (line: string) => line === STANDS_STILL && session.press('\x03', false)
    if (end && (await this.#logins.tidyUp(end, { limitMs: END_MS, onLine }))) return true
    // its shell is another user's, or in a container: Ctrl-C gets there, but may only end what is in front
    return session.interrupt()
  }

  #begin(session: SshSession, command: string, kind: DeployStepKind | undefined, role: Role): void {
    session.isService = kind === 'restart' && !onlyReads(command)
    this.#command = command
    this.#shown = role === 'ours' ? undefined : command
    this.#state.begins(session, command, role)
  }

  /** Answers nothing when the run is stopped, or ends here since no login can go on where it stood. */
  async #readySession(onLine?: LineListener): Promise<SshSession | undefined> {
    if (this.#run.signal.aborted) return undefined
    const old = this.#session
    if (old && !old.isIdle && !old.isGone) await old.wait(LAST_WORDS_MS)
    if (old?.isIdle && this.#state.isOpen) await this.#state.keep(old, this.#command)
    // a line may have died while nobody used it: better that this is lost there than a command of the user
    else if (old?.isIdle && steadyNow() - this.#usedAt > QUIET_MS) await old.run(ours(':'), COMMAND_MS)
    if (old?.isIdle && this.#state.isIn(old)) return old
    if (old?.isIdle) {
      this.#run.stop(
        '切换到的用户或容器自己退出了（闲置太久，或设过 set -e 后有命令失败），后面的命令不能在外面执行，请重新开始',
      )
      return undefined
    }
    if (old) {
      this.#left.push(old)
      this.#session = undefined
      const place = this.folder ? `，目录 ${this.folder}` : ''
      onLine?.(`（原来的会话${old.isGone ? '已断开' : '还在执行上一条命令'}：换新会话继续${place}）`)
    }
    const isBusy = old !== undefined && !old.isGone
    while (!this.#run.signal.aborted && !this.#isDisposed) {
      const session = await this.#login()
      if (!session) continue
      const problem = await this.#state.bring(session, isBusy, (inner, opener) => this.#enter(inner, opener))
      if (session.isIdle && !problem) {
        this.#session = session
        this.#usedAt = steadyNow()
        this.#stayOnMachine()
        return session
      }
      // a connection that is lost on the way says nothing
      if (problem && !session.isGone) this.#run.stop(`${isBusy ? '' : '连接断过，'}接不回原来的位置（${problem}）`)
      session.dispose()
    }
    return undefined
  }

  /** Nor may an upload go to another one: its files have no copy there. */
  #stayOnMachine(): void {
    const isThere = this.#state.isSameMachine
    const reason = '服务器没有留下原来会话的状态（它重启过，或这个地址现在是另一台机器）：检查服务器，再重新开始'
    const isGone = () => {
      // a restart has ended the command as well
      this.#state.drop()
      this.#run.stop(reason)
    }
    if (isThere) this.#logins.machine = { isThere, isGone }
  }

  /** The connection was lost, not the command: its shell may see it to its end. */
  async #endOfLost(
    command: string,
    { onLine, servicePort }: CommandOptions,
    { output }: CommandResult,
  ): Promise<CommandResult | undefined> {
    const status = await this.#statusOfLost(onLine, servicePort === undefined ? WAIT_AGAIN_MS : LOST_START_MS)
    if (this.#run.signal.aborted) return stopped(output)
    if (status === undefined) return undefined
    if (typeof status === 'string') {
      this.#run.stop(`连接断过，接不回原来的位置（${status}）`)
      return stopped(output)
    }
    // of several commands in a line the status tells only about the last
    const isClear =
      status !== 0 || commandsIn(command).every(({ joint, runs }) => runs === 'in turn' && /^(?:&&)?$/.test(joint))
    if (isClear) return ended({ state: 'free', status, output }, command)
    return {
      ok: false,
      output,
      note: '连接断过：命令已经执行完，但看不到后面的输出，不能确定每一步都成功',
      isRunning: false,
    }
  }

  /** Its exit status, or why no login can go on behind it. Nothing: the server doesn't know, or not in time. */
  async #statusOfLost(onLine: LineListener | undefined, limitMs: number): Promise<number | string | undefined> {
    if (!this.#state.canAwaitEnd) return undefined
    onLine?.('（连接断了：重新登录，看这条命令执行得怎样…）')
    // a service may be known to be up before
    while (!this.#run.signal.aborted && !this.#isDisposed) {
      const session = await this.#login()
      const status = session && (await this.#state.awaitEnd(session, limitMs))
      if (session?.isIdle && !this.#isDisposed) this.#fresh = session
      else session?.dispose()
      if (typeof status === 'number') onLine?.(`（它已经执行完，退出码 ${status}；断开之后的输出看不到）`)
      if (status !== undefined || (session && !session.isGone)) return status
    }
    return undefined
  }

  /** Nothing: it has failed, and the user has been asked. */
  async #login(): Promise<SshSession | undefined> {
    const fresh = this.#fresh
    this.#fresh = undefined
    if (fresh?.isIdle) return fresh
    const login = await this.#logins.openSshSession()
    if (login.session || this.#run.signal.aborted) return login.session
    const { error, wantsPassword } = login
    if (!wantsPassword) {
      const hint = '网络或服务器恢复后，点「补充并重试」再登录一次；改了服务器配置，请中止后重新发布'
      const detail = `${error}\n${hint}`
      const question = { text: '登录服务器失败', detail, canSkip: false, reply: 'choice' } as const
      if ((await this.#run.askUser(question)).action === 'abort') this.#run.stop(error)
      return undefined
    }
    const answer = await this.#run.askUser({
      text: '登录服务器失败',
      detail: `${error}\n也可以在这里输入密码：只用于这一次发布，不会保存`,
      canSkip: false,
      reply: 'secret',
    })
    if (answer.action === 'abort') this.#run.stop(error)
    else if (answer.input) this.#logins.password = answer.input
    return undefined
  }

  /** Into a user or container in which the run has been before. */
  async #enter(session: SshSession, opener: string): Promise<CommandEnd> {
    let end = await session.run(opener, COMMAND_MS)
    while (end.state === 'asks' && end.question !== 'more input') {
      end = await answerServer(this.#run, session, opener, end, COMMAND_MS)
    }
    return end
  }

  /** Follows a command to its end, or to the point where the user has decided. */
  async #seeThrough(
    session: SshSession,
    command: string,
    { typed, commands }: Start,
    options: CommandOptions,
  ): Promise<CommandResult> {
    const { onLine, kind, servicePort } = options
    const showsLog = onlyReads(command)
    const lookMs = servicePort === undefined && !showsLog ? WAITING_LINE_MS : SERVES_MS
    const limitMs = options.limitMs ?? (kind === 'backup' ? BACKUP_MS : COMMAND_MS)
    const startedAt = steadyNow()
    let until = startedAt + limitMs
    let end = await session.run(typed, Math.min(limitMs, lookMs), onLine)
    for (;;) {
      if (this.#run.signal.aborted || end.state === 'stopped') {
        const moved = kind === 'backup' && takesAway(command) && (await session.finish(MOVE_MS))
        return moved && moved.state === 'free' ? ended(moved, command) : stopped(end.output)
      }
      if (end.state === 'free') return ended(withoutLog(end, commands), command)
      if (end.state === 'gone') return lost(end.output, command, session.exitStatus)
      if (end.state === 'asks') {
        if (end.question === 'more input') {
          await session.interrupt()
          return incomplete(end.output)
        }
        if (onLine && withoutAsking(command, end.output)) {
          await session.interrupt()
          return { ok: false, output: end.output, note: '它要逐个问是否覆盖已有的文件', isRunning: false }
        }
        end = await answerServer(this.#run, session, command, end, limitMs)
        // it has had all its time since then
        until = steadyNow() + (end.state === 'late' ? 0 : limitMs)
        continue
      }
      if (showsLog && options.limitMs === undefined) {
        await session.interrupt()
        if (session.isIdle)
          return { ok: true, output: end.output, note: '日志先看到这里，继续下一步', isRunning: false }
      }
      const waitedMs = steadyNow() - startedAt
      if (servicePort !== undefined && !mayEndSoon(commands, waitedMs) && (await this.#listensInFront(servicePort))) {
        return await this.#leaveService(session, command, {
          output: end.output,
          note: `它在监听端口${servicePort && ` ${servicePort}`}，就是要一直运行的服务`,
        })
      }
      const leftMs = until - steadyNow()
      if (leftMs > 0) {
        if (limitMs > COMMAND_MS) onLine?.(`（命令还在执行，已等待 ${Math.round(waitedMs / 1000)} 秒…）`)
        end = await session.wait(Math.min(leftMs, lookMs))
        continue
      }
      if (options.limitMs !== undefined) return stillRuns(end, limitMs)
      // a build that prints is at work, but so is a service
      if (end.sign === 'prints' && kind !== 'restart' && waitedMs < BACKUP_MS) {
        until += WAITING_LINE_MS
        continue
      }
      // what has shown nothing yet, not even itself, may not have arrived
      const mayBeService = kind !== 'backup' && end.sign !== 'silent'
      const { answer, end: next } = await askToWait(this.#run, session, command, end, { waitedMs, mayBeService })
      if (answer?.action === 'skip') {
        return await this.#leaveService(session, command, {
          output: end.output,
          note: '按你的选择，不再等这条命令',
        })
      }
      // it may soon want another key
      until = steadyNow() + (answer?.input ? COMMAND_MS : WAIT_AGAIN_MS)
      end = next
    }
  }

  async #endTails(): Promise<void> {
    const { endTails } = this.#state
    if (endTails) await this.#logins.tidyUp(endTails)
  }

  async #listensInFront(port: string): Promise<boolean> {
    const look = this.#state.listensInFront(port)
    return look !== undefined && (await this.#logins.sshOnce(look)).output === 'listens'
  }

  async #leaveService(
    session: SshSession,
    command: string,
    result: Pick<CommandResult, 'output' | 'note'>,
  ): Promise<CommandResult> {
    this.#state.begins(session, command, 'service')
    await this.#endTails()
    return { ...result, ok: true, isRunning: true }
  }
}

const stopped = (output: string): CommandResult => ({ ok: false, output, note: STOPPED, isRunning: true })

function ended(end: Extract<CommandEnd, { state: 'free' }>, command: string): CommandResult {
  const ok = isFine(end, command)
  const note = !ok && end.status !== 0 ? { note: `命令失败，退出码 ${end.status}` } : {}
  return { ok, output: end.output, ...note, isRunning: false }
}

/** With hang-ups ignored, a command survives the connection through which it was started. */
function lost(output: string, command: string, exitStatus: number | undefined): CommandResult {
  if (commandsIn(command).every(({ text }) => /^(?:exit|logout)(?:\s+0)?$/.test(text)))
    return { ok: true, output, isRunning: false }
  if (exitStatus !== undefined) {
    const note = `命令失败，退出码 ${exitStatus}，登录也随之结束（设过 set -e 就会这样）`
    return { ok: false, output, note, isRunning: true }
  }
  return {
    ok: false,
    output,
    note: 'SSH 会话已结束（连接中断）：命令可能没有执行完，也可能还在服务器上继续',
    isRunning: true,
  }
}

const incomplete = (output: string): CommandResult => ({
  ok: false,
  output,
  note: '命令没有写完整：引号、括号或 here-document 没有结束',
  isRunning: true,
})

const stillRuns = ({ output }: CommandEnd, limitMs: number): CommandResult => ({
  ok: false,
  output,
  note: `命令 ${Math.round(limitMs / 1000)} 秒还没有结束，仍在服务器上执行`,
  isRunning: true,
})
