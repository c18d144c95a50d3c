import { type DeployServer, messageOf, SSH_PORT } from '@kelvaron/shared'
import { steadyNow } from '../../kit/clock.ts'
import { inTime } from '../../kit/in-time.ts'
import { logOf } from '../../kit/log.ts'
import { pause, type Stoppable } from '../../kit/pause.ts'
import { sshTarget } from '../../terminals/spawn-shell.ts'
import type { ClientTerminal, OpenClient } from './client-terminals.ts'
import { isFine, mayGoOn, onlyReads } from './command-rules.ts'
import { asksForPassphrase, isLineAway, loginFailure, mayWantPassword } from './login-failure.ts'
import { type CommandEnd, type Note, RemoteShell } from './remote-shell.ts'
import { ours } from './remote-shell-text.ts'
import type { LineListener, OneShotOptions, OneShotResult } from './transport.ts'

const log = logOf('DeployRunner')

const LOGIN_MS = 60_000
const ONE_SHOT_MS = 40_000
/** Whoever was let in before will be again: only the line is away, as while a laptop changes its network. */
const AWAY_MS = 5 * 60_000
const AGAIN_MS = 3000
/** A line that needs longer for nothing is dead, or slower than a new login. */
const ALIVE_MS = 10_000
/** Later, another machine may answer at the server's address: what is uploaded next would go there. */
const YOUNG_MS = 60_000
/** Whoever has stopped a run doesn't wait for a dead line. */
const TIDY_UP_MS = 10_000
/** The client still has to send the last key. */
const LAST_KEY_MS = 200
/** How long the shell may take to tidy up before its login is closed. */
const LAST_LINE_MS = 2000
/** How long a command may take to obey Ctrl-C. */
const INTERRUPT_MS = 1500
/** What a shell answers of a command that Ctrl-C has killed. */
const ENDED_BY_KEY = 130
/** A script goes on with its next line when the program in front has taken the key for itself. */
const MOST_INTERRUPTS = 3

export type ServerLogin = Pick<
  DeployServer,
  'host' | 'port' | 'user' | 'sshPasswordEnc' | 'authType' | 'keyPath' | 'passphraseEnc'
>

export type LoginResult =
  | { readonly session: SshSession }
  /** `wantsPassword`: with another one it may work. `isAway`: nobody has refused it. */
  | {
      readonly session?: undefined
      readonly error: string
      readonly wantsPassword?: boolean
      readonly isAway?: boolean
    }

interface LoginOptions {
  readonly limitMs?: number
  readonly label?: string
  readonly idleTimeoutMs?: number
  readonly extraOptions?: readonly string[]
}

/** The one on which a run works. After a restart it is another one, and so may be whoever answers at its address now. */
interface Machine {
  /** A command that succeeds only there. */
  readonly isThere: string
  /** Ends the run. */
  readonly isGone: () => void
}

const HAS_STOPPED: CommandEnd = { state: 'stopped', output: '' }

/** A login on a server. It ends when its run is stopped. */
export class SshSession {
  readonly #shell: RemoteShell
  readonly #terminal: ClientTerminal
  readonly #run: Stoppable
  readonly #stopped: () => void
  readonly #onClosed: () => void
  /** What runs is a service, which the end of its run doesn't end. */
  isService = false
  readonly openedAt = steadyNow()
  /** Its shell has ended by itself with that, as it does at a failure after `set -e`. Nothing after a lost connection. */
  exitStatus: number | undefined
  #command = ''

  constructor(shell: RemoteShell, terminal: ClientTerminal, run: Stoppable, onClosed: () => void) {
    this.#shell = shell
    this.#terminal = terminal
    this.#run = run
    this.#onClosed = onClosed
    this.#stopped = () => shell.stop()
    run.signal.addEventListener('abort', this.#stopped)
  }

  /** Nothing runs, so that a command can be typed. */
  get isIdle(): boolean {
    return this.#shell.state === 'free'
  }

  /** The connection has ended. */
  get isGone(): boolean {
    return this.#shell.state === 'gone'
  }

  /** How many shells there are: `su` and the like put another one in front. */
  get depth(): number {
    return this.#shell.depth
  }

  /** Where the shell in front stands. */
  get note(): Note | undefined {
    return this.#shell.note
  }

  /** Why the shell in front can't be given this command. */
  untypeable(command: string): string | undefined {
    return this.#shell.untypeable(command)
  }

  async run(command: string, limitMs: number, onLine?: LineListener): Promise<CommandEnd> {
    // on a slow server the line before it may still be at work
    const last = this.isIdle || this.isGone ? undefined : await this.wait(limitMs)
    if (last && last.state !== 'free') return { ...last, output: '' }
    this.#command = command
    return this.#run.signal.aborted ? HAS_STOPPED : this.#shell.run(command, limitMs, onLine)
  }

  /** Goes on waiting for the command. */
  async wait(limitMs: number): Promise<CommandEnd> {
    return this.#run.signal.aborted ? HAS_STOPPED : this.#shell.wait(limitMs)
  }

  /** Sees a command to its end although the run was stopped. */
  finish(limitMs: number): Promise<CommandEnd> {
    return this.#shell.wait(limitMs)
  }

  press(keys: string, isSecret: boolean): void {
    this.#shell.press(keys, isSecret)
  }

  connectionEnded(exitCode: number): void {
    // 255 is the client's own failure, and 0 also that of one which was killed
    if (exitCode > 0 && exitCode < 255) this.exitStatus = exitCode
  }

  /**
   * Again where it is needed: a key is lost on a shell that is just starting the command, and loops go on. True: that has
   * ended the whole line, and nothing of it began in between.
   */
  async interrupt(): Promise<boolean> {
    let hasObeyed = false
    for (let time = 0; time < MOST_INTERRUPTS && !this.isIdle && !this.isGone; time++) {
      this.#shell.press('\x03')
      const end = await this.finish(INTERRUPT_MS)
      const status = end.state === 'free' ? end.status : 0
      hasObeyed = mayGoOn(this.#command) ? time === 0 && status === ENDED_BY_KEY : status !== 0
    }
    return hasObeyed
  }

  /** While Pelora ends: there is no time left to see what becomes of the command. */
  endCommand(): void {
    if (!this.isIdle && !this.isService) this.#shell.press('\x03')
  }

  /** Ends a wait, not the command. */
  stopWaiting(): void {
    this.#shell.stop()
  }

  /** Ends the login with some last lines. False: a command still runs, and nothing could be typed. */
  async leave(lines: readonly string[]): Promise<boolean> {
    this.#run.signal.removeEventListener('abort', this.#stopped)
    // hang-ups are ignored there, so it would outlive the login
    if (onlyReads(this.#command)) await this.interrupt()
    for (const line of lines) if (this.isIdle) await this.#shell.run(line, LAST_LINE_MS)
    this.#terminal.close()
    this.#onClosed()
    return this.isIdle
  }

  dispose(): void {
    void this.leave([])
  }
}

/** How logins are made, and all that are open. */
interface Clients {
  readonly open: OpenClient
  readonly unprotect: (data: string) => Promise<string>
  readonly sessions: Set<SshSession>
}

/** Logins with the system's own SSH client. */
export class DeploySsh {
  readonly #clients: Clients

  constructor(open: OpenClient, unprotect: (data: string) => Promise<string>) {
    this.#clients = { open, unprotect, sessions: new Set() }
  }

  /**
   * With the program, also at a logout, which nobody may hold up. It waits for a moment behind each key, since the clients
   * end with it and still have to send that.
   */
  endCommands(): void {
    const pause = new Int32Array(new SharedArrayBuffer(4))
    for (let time = 0; time < MOST_INTERRUPTS; time++) {
      for (const session of this.#clients.sessions) session.endCommand()
      Atomics.wait(pause, 0, 0, LAST_KEY_MS)
    }
  }

  loginsOf(run: Stoppable, server: ServerLogin): RunLogins {
    return new RunLogins(this.#clients, run, server)
  }
}

/** All logins of one run on its server. */
export class RunLogins {
  readonly run: Stoppable
  readonly server: ServerLogin
  /** That the user has typed for this run. */
  password: string | undefined
  /** Once it is known, this run gets no login on another one. */
  machine: Machine | undefined
  readonly #clients: Clients
  /** Where the last question beside the run was asked. A login takes longer than most of them. */
  #beside: SshSession | undefined

  constructor(clients: Clients, run: Stoppable, server: ServerLogin) {
    this.#clients = clients
    this.run = run
    this.server = server
  }

  /** The run has ended. */
  leave(): void {
    this.machine = undefined
    this.#beside?.dispose()
    this.#beside = undefined
  }

  /** Before something that can't look for itself: why is there no way to that machine? */
  async whyAway(): Promise<string | undefined> {
    if (!this.machine) return undefined
    const login = await this.#loginBeside()
    // some servers let nobody log in more than twice at a time
    login.session?.dispose()
    return login.session ? undefined : login.error
  }

  /** Nothing when none is stored or it can't be read, as on another computer. */
  async #decrypt(data: string | undefined): Promise<string | undefined> {
    return (data && (await this.#clients.unprotect(data).catch(() => ''))) || undefined
  }

  /** What `ssh` and `scp` have to know, and how to start them for this server. */
  async client(): Promise<{
    readonly options: readonly string[]
    readonly password: string | undefined
    readonly open: OpenClient
  }> {
    const { server } = this
    const keyPath = server.authType === 'key' ? server.keyPath?.trim() : undefined
    // a password that is still stored is not what this server should be told
    const stored = keyPath ? server.passphraseEnc : server.sshPasswordEnc
    const password = this.password ?? (await this.#decrypt(stored))
    return { options: loginOptions(keyPath, password !== undefined), password, open: this.#clients.open }
  }

  /** Answers a session that waits for its first command. */
  async openSshSession(options: LoginOptions = {}): Promise<LoginResult> {
    const until = steadyNow() + AWAY_MS
    for (;;) {
      const login = await this.#logIn(options)
      const isAway = !login.session && login.isAway && this.machine !== undefined
      if (!isAway || steadyNow() >= until) return login
      await pause(this.run, AGAIN_MS)
    }
  }

  async #logIn(options: LoginOptions): Promise<LoginResult> {
    const { run, server } = this
    const { limitMs = LOGIN_MS } = options
    const { password, ...client } = await this.client()
    let exitCode: number | undefined
    let terminal: ClientTerminal | undefined
    let session: SshSession | undefined
    const shell = new RemoteShell((keys) => terminal?.write(keys) ?? false)
    try {
      const target = sshTarget(server)
      terminal = client.open({
        program: 'ssh',
        args: [
          target,
          ...client.options,
          ...(options.extraOptions ?? []),
          ...(server.port === SSH_PORT ? [] : ['-p', String(server.port)]),
        ],
        server,
        password,
        idleTimeoutMs: options.idleTimeoutMs,
        label: `${options.label ?? '发布执行'} · ${target}`,
        onOutput: (data) => shell.feed(data),
        onExit: (code) => {
          exitCode = code
          shell.end()
          session?.connectionEnded(code)
        },
      })
    } catch (error) {
      log.warn('ssh spawn failed:', messageOf(error))
      return { error: messageOf(error) }
    }
    session = new SshSession(shell, terminal, run, () => session && this.#clients.sessions.delete(session))
    const hasPassword = password !== undefined
    const isKey = server.authType === 'key' && Boolean(server.keyPath?.trim())
    const login = run.signal.aborted
      ? HAS_STOPPED
      : await shell.login(limitMs, hasPassword ? (isKey ? 'passphrase' : 'password') : undefined)
    const machine = login.state === 'free' ? this.machine : undefined
    const end = machine ? await session.run(machine.isThere, limitMs) : login
    const isElsewhere = end.state === 'free' && machine !== undefined && end.status !== 0
    // a login that is lost only now is for its user to see
    if (login.state === 'free' && !isElsewhere && (end.state === 'free' || end.state === 'gone')) {
      this.#clients.sessions.add(session)
      return { session }
    }
    if (isElsewhere) machine.isGone()
    session.dispose()
    if (end.state === 'stopped' || end.state === 'free') return { error: STOPPED }
    return {
      error: loginFailure(end, { host: server.host, hasPassword, isKey, exitCode }),
      wantsPassword: mayWantPassword(end) && (!isKey || asksForPassphrase(end.output)),
      isAway: isLineAway(end),
    }
  }

  /** Puts something in order, also when the run has been stopped. False: it didn't succeed, or not in time. */
  async tidyUp(command: string, { limitMs = TIDY_UP_MS, onLine }: OneShotOptions = {}): Promise<boolean> {
    const { signal } = this.run
    const end = signal.aborted ? undefined : await this.sshOnce(command)
    if (end && !signal.aborted) return end.ok
    const afterwards = new RunLogins(this.#clients, new AbortController(), this.server)
    afterwards.password = this.password
    return (await inTime(afterwards.sshOnce(command, { onLine }), limitMs))?.ok ?? false
  }

  async sshOnce(command: string, { limitMs = ONE_SHOT_MS, onLine }: OneShotOptions = {}): Promise<OneShotResult> {
    const { session, ...failure } = await this.#loginBeside()
    if (!session) return { ok: false, output: '', ...failure }
    try {
      // with a blank before it, it stays out of the user's history
      const end = await session.run(` ${command}`, limitMs, onLine)
      const { output } = end
      if (end.state === 'free') return { ok: isFine(end, command), output }
      return { ok: false, output, error: UNFINISHED[end.state] }
    } catch (error) {
      return { ok: false, output: '', error: messageOf(error) }
    } finally {
      // whoever knows the run's machine also tells when the run has ended
      if (session.isIdle && this.machine && !this.#beside) this.#beside = session
      else session.dispose()
    }
  }

  /** The last one again, if it still lives. */
  async #loginBeside(): Promise<LoginResult> {
    const last = this.#beside
    this.#beside = undefined
    const isYoung = last !== undefined && steadyNow() - last.openedAt < YOUNG_MS
    const end = isYoung && last.isIdle ? await last.run(ours('cd'), ALIVE_MS) : undefined
    if (isYoung && end?.state === 'free' && end.status === 0) return { session: last }
    last?.dispose()
    return this.openSshSession()
  }
}

export const STOPPED = '已手动停止'

const UNFINISHED = {
  asks: '命令在等输入，没有执行完',
  late: '命令无响应',
  gone: 'SSH 会话已结束（连接中断）',
  stopped: STOPPED,
}

/** A line that has said nothing for a minute is dead, and one on which nothing moves is cut by many a router. */
const KEEP_ALIVE = ['ServerAliveInterval=15', 'ServerAliveCountMax=3']

/**
 * With a password, the client must not stop at a key whose passphrase nobody can type. With the passphrase of a key, it
 * must not go on to ask for a password: the server would be told the passphrase.
 */
function loginOptions(keyPath: string | undefined, hasPassword: boolean): string[] {
  const password = ['PubkeyAuthentication=no', 'PreferredAuthentications=password,keyboard-interactive']
  const options = [
    'StrictHostKeyChecking=accept-new',
    ...KEEP_ALIVE,
    ...(hasPassword ? (keyPath ? ['PreferredAuthentications=publickey'] : password) : []),
  ]
  return [...options.flatMap((option) => ['-o', option]), ...(keyPath ? ['-i', keyPath] : [])]
}
