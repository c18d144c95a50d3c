import { type ChildProcess, type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { shq } from '@kelvaron/shared'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { withOwnHandles } from '../kit/own-handles.ts'
import { killChildren, killNow } from '../kit/process-tree.ts'
import { AS_WRITTEN, windowsCommand } from '../kit/windows-command.ts'

const log = logOf('Shell')

const IS_WINDOWS = process.platform === 'win32'

const COMMAND_TIMEOUT_MS = 60_000
const LIFETIME_MS = 30 * 60 * 1000
const SWEEP_INTERVAL_MS = 120_000
/** How long an interrupted command may take to give the shell back before the shell is replaced. */
const RECOVERY_MS = 5000
/** Commands like `yes` print without end, and whoever asked reads only the beginning. */
const OUTPUT_LIMIT = 10 * 1024 * 1024

export interface PipeShellAnswer {
  /** The command came to its end, and says itself that it has worked. */
  readonly success: boolean
  readonly output: string
  readonly error?: string
}

interface RunningCommand {
  readonly output: CommandOutput
  readonly timer: NodeJS.Timeout
  readonly answer: (answer: PipeShellAnswer) => void
}

interface PipeShell {
  readonly id: string
  readonly createdAt: number
  /** On Windows only while a command runs. */
  process: ChildProcess | undefined
  cwd: string
  running: RunningCommand | undefined
  /** Gets the shell's output; nobody listens between commands. */
  listener: ((data: string) => void) | undefined
  /** Done when the last interrupted command no longer disturbs the next one. */
  recovered: Promise<void>
}

/** Shells without a terminal: they take one command at a time and answer with what it printed. */
export class PipeShells {
  readonly #shells = new Map<string, PipeShell>()
  readonly #environment: NodeJS.ProcessEnv
  readonly #sweeping: NodeJS.Timeout

  constructor(environment: NodeJS.ProcessEnv) {
    this.#environment = environment
    this.#sweeping = setInterval(() => this.sweep(), SWEEP_INTERVAL_MS)
    this.#sweeping.unref()
  }

  /** Answers its id. */
  shellSpawn(folder = ''): string {
    const cwd = folder.trim() || process.cwd()
    const createdAt = steadyNow()
    let unique = createdAt
    while (this.#shells.has(idOf(unique))) unique++
    const id = idOf(unique)
    const shell: PipeShell = {
      id,
      createdAt,
      process: IS_WINDOWS ? undefined : this.#start(id, cwd),
      cwd,
      running: undefined,
      listener: undefined,
      recovered: Promise.resolve(),
    }
    this.#shells.set(id, shell)
    log.info(`${id}: spawned in ${cwd}`)
    return id
  }

  async shellExec(request: { sessionId: string; command: string; timeout?: number }): Promise<PipeShellAnswer> {
    const { sessionId, command, timeout } = request
    const shell = this.#shells.get(sessionId)
    if (!shell) return failure(`终端会话不存在: ${sessionId}`)
    if (shell.running) return failure('上一次命令仍在执行中，请等待完成。')
    if (!command.trim()) return failure('未提供命令')

    const marker = `__SHELL_DONE_${shell.id}_${steadyNow()}__`
    const output = new CommandOutput(marker)
    return new Promise((answer) => {
      const interrupt = (notice: string) => this.#interrupt(shell, running, notice)
      const timer = setTimeout(() => interrupt('命令超时，已中断'), timeout || COMMAND_TIMEOUT_MS)
      const running = { output, timer, answer }
      shell.running = running
      void shell.recovered.then(() => {
        if (shell.running !== running) return
        shell.listener = (data) => {
          if (output.add(data)) this.#completed(shell, running)
          else if (output.isTooLong) interrupt('命令输出超过 10 MB，已结束')
        }
        if (IS_WINDOWS) this.#runAlone(shell, running, withMarker(command, marker))
        else shell.process?.stdin?.write(withMarker(command, marker))
      })
    })
  }

  /** Interrupts what it runs, else ends it. */
  shellKill(sessionId: string): void {
    const shell = this.#shells.get(sessionId)
    if (shell?.running) this.#interrupt(shell, shell.running, '已中断当前命令')
    else if (shell) this.#cleanUp(shell, 'killed by user')
  }

  shellSessionList(): { id: string; cwd: string; pending: boolean }[] {
    return [...this.#shells.values()].map(({ id, cwd, running }) => ({ id, cwd, pending: running !== undefined }))
  }

  /** The age counts from the creation: whoever needs a shell for longer makes a new one. */
  sweep(): void {
    const oldest = steadyNow() - LIFETIME_MS
    for (const shell of this.#shells.values()) {
      if (!shell.running && shell.createdAt < oldest) this.#cleanUp(shell, 'idle timeout')
    }
  }

  dispose(): void {
    clearInterval(this.#sweeping)
    for (const shell of this.#shells.values()) {
      this.#finish(shell, '已中断当前命令')
      killNow(shell.process)
      this.#cleanUp(shell, 'shutdown')
    }
  }

  #start(id: string, cwd: string): ChildProcessWithoutNullStreams {
    const child = spawn(...withOwnHandles('bash', []), { cwd, env: this.#environment })
    const owner = () => {
      const shell = this.#shells.get(id)
      return shell?.process === child ? shell : undefined
    }
    child.stdout.setEncoding('utf8').on('data', (data: string) => owner()?.listener?.(data))
    child.stderr.resume()
    // a write to a shell that has just ended; its end is reported below
    child.stdin.on('error', () => undefined)
    // errors stand in the answer, where they were printed
    child.stdin.write('exec 2>&1\n')
    child.on('close', (code) => {
      const shell = owner()
      if (!shell) return
      log.info(`${id}: process exited (code ${code})`)
      this.#finish(shell, `Shell 进程已退出 (code ${code})`, code === 0)
      this.#shells.delete(id)
    })
    child.on('error', (error) => {
      const shell = owner()
      if (!shell) return
      log.warn(`${id}: process error`, error.message)
      this.#finish(shell, `Shell 进程异常: ${error.message}`)
      this.#shells.delete(id)
    })
    return child
  }

  /**
   * Windows' shell reads its input in the console's own characters, and takes what follows a command for the input of
   * that one. So each command gets a shell of its own there, in the folder where the last one has ended.
   */
  #runAlone(shell: PipeShell, running: RunningCommand, command: string): void {
    const { cwd } = shell
    if (!existsSync(cwd)) {
      // the command was meant for that folder, and for no other one
      shell.cwd = homedir()
      this.#finish(shell, `文件夹已不存在：${cwd}。命令没有执行，现在的文件夹是 ${shell.cwd}`)
      return
    }
    const child = spawn(...windowsCommand(command), {
      ...AS_WRITTEN,
      cwd,
      env: this.#environment,
      stdio: ['ignore', 'pipe', 'pipe'],
    })
    shell.process = child
    child.stdout.setEncoding('utf8').on('data', (data: string) => {
      if (shell.process === child) shell.listener?.(data)
    })
    child.stderr.setEncoding('utf8').on('data', (data: string) => running.output.addError(data))
    child.on('error', (error) => {
      if (shell.running === running) this.#finish(shell, `Shell 进程异常: ${error.message}`)
    })
    child.on('close', () => {
      if (shell.running === running) this.#completed(shell, running)
    })
  }

  #completed(shell: PipeShell, { output, timer, answer }: RunningCommand): void {
    clearTimeout(timer)
    shell.running = undefined
    shell.listener = undefined
    shell.cwd = output.folder || shell.cwd
    const { exitCode } = output
    if (exitCode) answer({ success: false, output: output.text(), error: `命令失败（退出码 ${exitCode}）` })
    else answer({ success: true, output: output.text() || '(命令执行完毕，无输出)' })
  }

  #interrupt(shell: PipeShell, { output }: RunningCommand, notice: string): void {
    this.#finish(shell, notice)
    shell.recovered = this.#recover(shell, output)
  }

  /** Answers the running command with what it has printed so far. */
  #finish(shell: PipeShell, notice: string, success = false): void {
    const { running } = shell
    if (!running) return
    clearTimeout(running.timer)
    shell.running = undefined
    shell.listener = undefined
    const output = `${running.output.text()}\n[${notice}]`.trim()
    running.answer({ success, output, ...(!success && { error: notice }) })
  }

  /**
   * Ends what the shell still runs and waits until it has caught up, so that nothing old lands in the next answer. A
   * shell that doesn't come back is replaced.
   */
  async #recover(shell: PipeShell, output: CommandOutput): Promise<void> {
    if (IS_WINDOWS) {
      killNow(shell.process)
      return
    }
    output.forget()
    const isBack = new Promise<boolean>((resolve) => {
      const timer = setTimeout(() => resolve(false), RECOVERY_MS)
      shell.listener = (data) => {
        if (!output.add(data)) return
        clearTimeout(timer)
        resolve(true)
      }
    })
    const isReusable = killChildren(shell.process) && (await isBack)
    shell.listener = undefined
    if (isReusable || this.#shells.get(shell.id) !== shell) return
    const old = shell.process
    shell.process = this.#start(shell.id, existsSync(shell.cwd) ? shell.cwd : process.cwd())
    killNow(old)
  }

  #cleanUp(shell: PipeShell, reason: string): void {
    log.info(`${shell.id}: cleanup (${reason})`)
    this.#shells.delete(shell.id)
    shell.process?.kill()
  }
}

function idOf(ms: number): string {
  return `sh_${ms.toString(36)}`
}

/** To Windows' shell, what stands behind a loop or a condition is a part of it. */
const OPEN_ENDED = /(?:^|[&|(])\s*@?(?:for|if)\s/i

/** A command that reads its input would swallow the line behind it, and every later command. */
function withMarker(command: string, marker: string): string {
  if (!IS_WINDOWS) return `eval ${shq(command)} </dev/null; echo ":$?${marker}$PWD"\n`
  // a quote that is never closed takes along whatever follows
  if (command.split('"').length % 2 === 0) return command
  // `call` and the caret: the exit code is read when its turn comes, not along with the whole line
  const ending = `call echo :%^errorlevel%${marker}& cd`
  return `${OPEN_ENDED.test(command) ? `(${command})` : command} & ${ending}`
}

function failure(error: string): PipeShellAnswer {
  return { success: false, output: '', error }
}

/** What one command prints. Behind it the shell writes the exit code, the marker and the folder where it has led. */
class CommandOutput {
  readonly #marker: string
  #parts: string[] = []
  #errors = ''
  #length = 0
  #end = ''

  constructor(marker: string) {
    this.#marker = marker
  }

  /** True: all of it has come. On Windows only the end of the shell tells that. */
  add(data: string): boolean {
    this.#parts.push(data)
    this.#length += data.length
    const recent = this.#end + data
    const markerStart = recent.lastIndexOf(this.#marker)
    this.#end = recent.slice(markerStart === -1 ? -this.#marker.length : markerStart)
    return !IS_WINDOWS && markerStart !== -1 && this.#end.includes('\n')
  }

  /** On Windows they come by a way of their own. */
  addError(data: string): void {
    if (!this.isTooLong) this.#errors += data
    this.#length += data.length
  }

  get isTooLong(): boolean {
    return this.#length > OUTPUT_LIMIT
  }

  /** Only the marker is still waited for. */
  forget(): void {
    this.#parts = []
  }

  text(): string {
    return [this.#read().text.trim(), this.#errors.trim()].filter(Boolean).join('\n')
  }

  get exitCode(): number {
    return this.#read().exitCode
  }

  get folder(): string {
    return this.#read().folder.trim()
  }

  #read(): { text: string; exitCode: number; folder: string } {
    const output = this.#parts.join('')
    const end = output.lastIndexOf(this.#marker)
    if (end === -1) return { text: output, exitCode: 0, folder: '' }
    const codeStart = output.lastIndexOf(':', end)
    return {
      text: output.slice(0, codeStart),
      exitCode: Number(output.slice(codeStart + 1, end)),
      folder: output.slice(end + this.#marker.length),
    }
  }
}
