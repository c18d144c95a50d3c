import { shq } from '@kelvaron/shared'
import { commandsIn, type ShellCommand } from '@kelvaron/shared/command-line'
import { steadyNow } from '../../kit/clock.ts'
import { pause } from '../../kit/pause.ts'
import { answerServer, askToWait, WAIT_AGAIN_MS } from './answer-server.ts'
import { isFine, KEEPS_SERVICES, runsBeside, shownLogOf, withoutLog } from './command-rules.ts'
import { followedBy, mayEndSoon, type Start, walkOf } from './own-log.ts'
import type { CommandEnd } from './remote-shell.ts'
import { ours } from './remote-shell-text.ts'
import type { SshSession } from './ssh.ts'
import { SETTLED_MS } from './start-verdict.ts'
import { lastLines } from './text.ts'
import type { DeployRunContext, OneShotResult, ServiceStart } from './transport.ts'

const PAUSE_MS = 2000
const LOG_LENGTH = 20_000
const LOOK_MS = 60_000
/** After that the user is asked whether what runs is the service, where nothing else can tell. */
const UNCLEAR_MS = 90_000
/** Few services take longer. One that falls over again and again is down as well, and its manager keeps that to itself. */
const UNSEEN_MS = 180_000

/** The logs of a service that was gone before anybody could see where it writes. In a home folder they may be anybody's. */
const RECENT_LOGS = '[ "$PWD" != ~ ] && find . -maxdepth 2 -type f \\( -name \'*.log\' -o -name nohup.out \\) -mmin -3'

/** What it starts belongs to another user or to a service manager, and nobody can see here whether it runs. */
const isElsewhere = ({ program, manner }: ShellCommand) =>
  KEEPS_SERVICES.test(program) || /^(?:su|runuser)$/.test(program) || /\bsudo\b/.test(manner)

/** Whatever the shell starts inherits the mark. `clock`: the server's, with its zone, as `date +%s%z` tells it. */
export type MarkedStart = ServiceStart &
  Start & {
    readonly mark: string
    readonly clock: string
    /** How the command has ended whose connection was lost. Nothing: the server doesn't know, or not in time. */
    readonly statusOfLost: () => Promise<number | undefined>
    /** Ends what only shows a log in the session. */
    readonly endTails: () => Promise<void>
    /** Does what runs in front there keep a port open? */
    readonly listens: () => Promise<boolean>
  }

/** The command that starts a service. It may never give the prompt back. */
export class Launch {
  log = ''
  end: CommandEnd | undefined
  /** Whoever looks at the service can't tell whether this command is it. */
  isUnclear = false
  /** The user says that it is. */
  isService = false
  /** He doesn't want to wait for its answer. */
  isGivenUp = false
  /** It has started something that should run on, if only for a moment. */
  hasLeftProcess = false
  /** What it has left running, and where that writes its errors. */
  readonly #left = new Map<string, string>()
  #endedAt = 0
  #isClosed = false
  /** Once the user is asked whether the service is still to be waited for: takes the question back. */
  #doubt: AbortController | undefined
  /** Since when the user is being asked, such as for the password of `sudo`. */
  #askingSince: number | undefined
  #askedMs = 0
  /** The user has chosen to go on waiting, and isn't asked a second time. */
  #isPatient = false
  #limitMs: number
  readonly #startedAt = steadyNow()
  readonly #run: DeployRunContext
  readonly #session: SshSession
  readonly #askBeside: (line: string) => Promise<OneShotResult>
  readonly #start: MarkedStart
  readonly #command: string

  /** `askBeside`: through another login. */
  constructor(
    run: DeployRunContext,
    session: SshSession,
    command: string,
    start: MarkedStart,
    askBeside: (line: string) => Promise<OneShotResult>,
  ) {
    this.#run = run
    this.#start = start
    this.#askBeside = askBeside
    this.#session = session
    this.#command = command
    this.#limitMs = start.limitMs
    const listen = (line: string) => {
      if (this.#noteProcess(line)) return
      this.log = `${this.log}${line}\n`.slice(-LOG_LENGTH)
      start.onLine(line)
    }
    // many fall over before another line could be typed, and leave no trace
    const watched = followedBy(start.typed, this.#look())
    void this.#follow(session.run(session.untypeable(watched) ? start.typed : watched, PAUSE_MS, listen))
  }

  /** Prints what is there of all that the command has started, also as another user, and where each writes its errors. */
  #look(): string {
    const known = [...this.#left.keys()].map((process) => `${process}/environ`)
    const marked = `$(grep -ls 'pl_start=${this.#start.mark}' /proc/[0-9]*/environ)`
    const tell = `p=\${p%/environ}; grep -qs . $p/cmdline && echo "$p $(readlink $p/fd/2)"`
    return ours(`(unset pl_start; for p in ${[marked, ...known].join(' ')}; do ${tell}; done)`)
  }

  #noteProcess(line: string): boolean {
    const [, process, log = ''] = /^(\/proc\/\d+)(?: (.*))?$/.exec(line.trimEnd()) ?? []
    if (process) this.#left.set(process, log || (this.#left.get(process) ?? ''))
    return process !== undefined
  }

  /**
   * Is anything still there that the command has started? All of that has inherited the mark, but some programs lose it
   * when they give themselves another title. Throws when there is no way to the server.
   */
  async hasProcess(): Promise<boolean> {
    const look = this.#look()
    const end = await this.#session.run(look, LOOK_MS)
    // a lost line says nothing of it
    const { output, error } = end.state === 'free' ? { output: end.output } : await this.#askBeside(look)
    if (error) throw new Error(`看不到启动的进程是否还在运行：${error}`)
    // the shell may tell as well that a job has ended
    return output.split('\n').filter((line) => this.#noteProcess(line)).length > 0
  }

  /** Has it started something that should run on? Its text tells: it may be gone before anybody looks. */
  async #leavesProcess(): Promise<boolean> {
    const { commands } = this.#start
    if (!commands.some(isElsewhere)) {
      if (this.#left.size > 0 || commands.some(runsBeside)) return true
    } else if (this.#left.size > 0) {
      // what is seen for a moment is the way there
      await pause(this.#run, PAUSE_MS)
    }
    return this.hasProcess().catch(() => false)
  }

  /** It has started something, and nothing of that is there any more. */
  async hasFallenOver(): Promise<boolean> {
    return this.hasEndedWell && this.hasLeftProcess && this.endedForMs >= SETTLED_MS.runs && !(await this.hasProcess())
  }

  /** All that is known of why it has fallen over: in the background it writes into a file of its own. */
  async lastWords(): Promise<string> {
    return this.log + (await this.ownLog())
  }

  async ownLog(): Promise<string> {
    const commands = commandsIn(this.#command)
    const opened = [...this.#left.values()].findLast((path) => /^\/(?!dev\/)/.test(path))
    const named = commands.flatMap(({ writes }) => writes).find((name) => name !== '/dev/null')
    const file = opened ? shq(opened) : named
    const read = file ? `tail -n 30 ${file}` : `${RECENT_LOGS} -exec tail -n 30 {} +`
    // with an `&` at its end, a line has led only its own programs there
    const end = await this.#session.run(ours(`(${walkOf(commands)}${read})`), LOOK_MS)
    return end.state === 'free' && end.status === 0 ? end.output : ''
  }

  get isAsking(): boolean {
    return this.#askingSince !== undefined
  }

  /** How long the service has had to come up, without the time that the user took. */
  get runningMs(): number {
    return (this.#askingSince ?? steadyNow()) - this.#startedAt - this.#askedMs
  }

  get isOverdue(): boolean {
    return this.runningMs >= this.#limitMs
  }

  get mayEndSoon(): boolean {
    return !this.end && mayEndSoon(this.#start.commands, this.runningMs)
  }

  get endedForMs(): number {
    return this.end ? steadyNow() - this.#endedAt : 0
  }

  /** What is known of a start that did not go well. */
  get failure(): string | undefined {
    const { end } = this
    if (!end || end.state === 'late' || end.state === 'stopped') return undefined
    if (end.state === 'asks') return `启动命令在等输入：${lastLines(end.output, 1)}`
    if (end.state === 'gone') {
      const { exitStatus } = this.#session
      if (exitStatus !== undefined)
        return `启动命令失败（退出码 ${exitStatus}），登录也随之结束（设过 set -e 就会这样）`
      return '启动会话已断开，启动命令可能没有执行完'
    }
    return this.hasEndedWell ? undefined : `启动命令失败（${end.status === 0 ? '它报了错' : `退出码 ${end.status}`}）`
  }

  /** Where it has left the service running, its words may be about the old one: `rm old.log; ./start.sh`. */
  get hasEndedWell(): boolean {
    const { end } = this
    return end?.state === 'free' && (isFine(end, this.#command) || (end.status === 0 && this.hasLeftProcess))
  }

  /** It is down. Where others keep it, nobody can see here whether it still comes, but its user may know. */
  doubt(): void {
    const isUnseen = this.hasEndedWell && this.#start.commands.some(isElsewhere)
    if (this.#doubt || !isUnseen || this.endedForMs < UNSEEN_MS) return
    this.#doubt = new AbortController()
    const question = {
      text: `服务还没有响应（已 ${Math.round(this.endedForMs / 1000)} 秒）`,
      detail: `$ ${this.#command}\n${lastLines(this.log)}\n它一响应就会自动继续。新版本可能起不来，原因在它自己的日志里（如 pm2 logs、journalctl、docker logs）。\n点「补充并重试」继续等待，不会再执行一次`,
      ...{ canSkip: true, reply: 'choice' as const },
    }
    void this.#run.askUser(question, this.#doubt.signal).then(({ action }) => {
      if (action === 'abort') this.#run.stop()
      this.isGivenUp = action === 'skip'
    })
  }

  /** It answers. */
  trust(): void {
    this.#doubt?.abort()
  }

  /** A question that is still open needs no answer any more. */
  close(): void {
    this.#isClosed = true
    this.trust()
    this.#session.stopWaiting()
  }

  async #follow(first: Promise<CommandEnd>): Promise<void> {
    const { commands } = this.#start
    const showsLog = shownLogOf(commands) !== undefined
    let end = await first
    for (;;) {
      if (end.state === 'asks' && end.question !== 'more input') end = await this.#ask(end)
      else if (end.state !== 'late') break
      else if (this.isUnclear && !this.#isPatient && this.runningMs >= UNCLEAR_MS) end = await this.#ask(end)
      else {
        // a script that ends with `tail -f` never ends; what comes in the log is told by whoever waits for the service
        if (showsLog && this.runningMs >= SETTLED_MS.runs) await this.#start.endTails()
        end = await this.#session.wait(PAUSE_MS)
      }
      if (this.isService || this.#isClosed) break
    }
    if (end.state === 'gone' && this.#session.exitStatus === undefined) {
      const status = await this.#start.statusOfLost()
      if (status !== undefined) end = { state: 'free', status, output: end.output }
    }
    if (end.state === 'free') end = withoutLog(end, commands)
    this.#endedAt = steadyNow()
    if (end.state === 'free' && (end.status === 0 || isFine(end, this.#command))) {
      this.hasLeftProcess = await this.#leavesProcess()
    }
    this.end = end
  }

  async #ask(open: CommandEnd): Promise<CommandEnd> {
    const since = steadyNow()
    const waitedMs = this.runningMs
    this.#askingSince = since
    try {
      if (open.state === 'asks') return await answerServer(this.#run, this.#session, this.#command, open, PAUSE_MS)
      const how = { waitedMs, mayBeService: true }
      const { answer, end } = await askToWait(this.#run, this.#session, this.#command, open, how)
      this.isService = answer?.action === 'skip'
      this.#isPatient = true
      this.#limitMs = waitedMs + WAIT_AGAIN_MS
      return end
    } finally {
      this.#askedMs += steadyNow() - since
      this.#askingSince = undefined
    }
  }
}
