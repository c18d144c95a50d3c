import { messageOf, SSH_PORT, stripControlSequences } from '@kelvaron/shared'
import { steadyClock } from '../../kit/clock.ts'
import { sshTarget } from '../../terminals/spawn-shell.ts'
import type { ClientTerminal } from './client-terminals.ts'
import { passwordQuestionsIn, questionIn } from './remote-shell-text.ts'
import { type DeploySsh, type ServerLogin, STOPPED } from './ssh.ts'
import { clamp, lastLines } from './text.ts'
import type { LineListener, TransferResult } from './transport.ts'

/** Until the login is through. After that the client itself notices a dead line; a slow one takes its time. */
const LOGIN_MS = 45_000
/** A line that has said nothing for a minute is dead. */
const KEEP_ALIVE = ['-o', 'ServerAliveInterval=15', '-o', 'ServerAliveCountMax=3']
/** All has been sent, but the client doesn't end. */
const FILE_QUIET_MS = 15_000
const FOLDER_QUIET_MS = 20_000
const CHECK_MS = 1000
/** Progress is worth a line this often. */
const PROGRESS_LINE_MS = 5000
/** No login says more before it asks for the password. */
const LOGIN_LENGTH = 20_000

export interface Copy {
  readonly localPath: string
  readonly remotePath: string
  readonly isFolder: boolean
}

/** `app.jar   45%   12MB   3.1MB/s   00:04 ETA`: the file, how much of it, and the amount. */
const PROGRESS = /^(.*\s(\d{1,3})%\s+[\d.]+\s?[KMGTP]?B?)\s/

/** Judges what `scp` prints. Only its exit proves that it is done; everything else is a suspicion. */
export class TransferWatch {
  readonly #copy: Copy
  readonly #hasPassword: boolean
  readonly #onLine: LineListener
  #login = ''
  #said: readonly string[] = []
  #line = ''
  #progress = ''
  #percent = 0
  #changedAt = steadyClock.now()
  #progressShownAt = Number.NEGATIVE_INFINITY

  constructor(copy: Copy, hasPassword: boolean, onLine: LineListener) {
    this.#copy = copy
    this.#hasPassword = hasPassword
    this.#onLine = onLine
  }

  /** Answers an end that shows in the output itself. */
  feed(data: string): TransferResult | undefined {
    const lines = (this.#line + stripControlSequences(data)).split('\n')
    this.#line = (lines.pop() ?? '').slice(-LOGIN_LENGTH)
    for (const line of lines) this.#show(line, true)
    this.#show(this.#line, false)
    return this.#progress === '' ? this.#lookAtLogin(data) : undefined
  }

  /** Answers an end that shows in the silence. */
  look(): TransferResult | undefined {
    const { isFolder } = this.#copy
    const quietMs = steadyClock.now() - this.#changedAt
    if (this.#percent < 100) {
      if (this.#progress || quietMs < LOGIN_MS || !this.#hasPassword) return undefined
      return { ok: false, error: `登录后约 ${Math.round(quietMs / 1000)} 秒没有开始上传——多为网络问题，可重试` }
    }
    if (quietMs < (isFolder ? FOLDER_QUIET_MS : FILE_QUIET_MS)) return undefined
    if (!isFolder) {
      return { ok: false, error: '上传停滞：15 秒无进度且未收到结束信号（网络中断？）——重试即可' }
    }
    this.#onLine('（20 秒无输出且未收到退出事件：按传完处理，随后按远端核对）')
    return { ok: true }
  }

  /** Why the client has failed, in its own words. */
  get lastWords(): string {
    return lastLines(this.#said.join('\n'), 3)
  }

  #show(line: string, isWhole: boolean): void {
    // the progress is drawn again and again over the same line
    const text =
      line
        .split('\r')
        .findLast((part) => part.trim() !== '')
        ?.trim() ?? ''
    const [, progress, percent] = PROGRESS.exec(`${text} `) ?? []
    if (progress && progress !== this.#progress) {
      this.#progress = progress
      this.#percent = Number(percent)
      this.#changedAt = steadyClock.now()
    }
    if (!isWhole && !progress) return
    const isShown = steadyClock.now() - this.#progressShownAt < PROGRESS_LINE_MS
    if (isWhole && text && !progress && questionIn(text) !== 'password') this.#said = [...this.#said, text].slice(-9)
    if (!text || questionIn(text) === 'password' || (!isWhole && isShown)) return
    if (!isWhole) this.#progressShownAt = steadyClock.now()
    this.#onLine(clamp(text.replace(/ {3,}/g, '  ')))
  }

  #lookAtLogin(data: string): TransferResult | undefined {
    this.#login = (this.#login + stripControlSequences(data)).slice(-LOGIN_LENGTH)
    this.#changedAt = steadyClock.now()
    const questions = passwordQuestionsIn(this.#login)
    if (questions > 0 && !this.#hasPassword) {
      return {
        ok: false,
        error:
          '服务器要求密码，但本机没有可用的已存密码（加密串缺失或解密失败——换过应用入口/机器会这样）。请到「服务器管理」编辑该服务器，重新输入密码保存后再发布',
      }
    }
    if (questions < 2) return undefined
    return { ok: false, error: '密码可能不对（服务器再次要求输密码）——到「服务器管理」重新输入密码保存后再试' }
  }
}

/** Copies a file, or what is in a folder, with the system's own client. */
export async function runScp(
  ssh: DeploySsh,
  run: { readonly signal: AbortSignal },
  server: ServerLogin,
  copy: Copy,
  onLine: LineListener,
): Promise<TransferResult> {
  const { options, password, open } = await ssh.client(run, server)
  if (run.signal.aborted) return { ok: false, error: STOPPED }
  const watch = new TransferWatch(copy, password !== undefined, onLine)
  let terminal: ClientTerminal | undefined
  let checking: NodeJS.Timeout | undefined
  let stop = () => {}
  try {
    return await new Promise<TransferResult>((resolve) => {
      const endWith = (result: TransferResult | undefined) => result && resolve(result)
      stop = () => resolve({ ok: false, error: STOPPED })
      run.signal.addEventListener('abort', stop)
      checking = setInterval(() => endWith(watch.look()), CHECK_MS)
      terminal = open({
        program: 'scp',
        args: [
          ...options,
          ...KEEP_ALIVE,
          ...(server.port === SSH_PORT ? [] : ['-P', String(server.port)]),
          ...(copy.isFolder ? ['-r'] : []),
          copy.isFolder ? contentOf(copy.localPath) : copy.localPath,
          destination(server, copy.remotePath),
        ],
        server,
        password,
        label: `发布上传 → ${copy.remotePath}`,
        onOutput: (data) => endWith(watch.feed(data)),
        onExit: (code) =>
          resolve(
            code === 0 ? { ok: true } : { ok: false, error: watch.lastWords || `scp 没有说明原因（退出码 ${code}）` },
          ),
      })
    })
  } catch (error) {
    return { ok: false, error: messageOf(error) || 'scp 启动失败' }
  } finally {
    clearInterval(checking)
    run.signal.removeEventListener('abort', stop)
    terminal?.close()
  }
}

/** The folder itself stays here: only what is in it is copied. */
function contentOf(folder: string): string {
  return `${folder.replaceAll('\\', '/').replace(/\/+$/, '')}/.`
}

/** A path from the home folder on is a relative one: not every server knows what `~` means here. */
function destination(server: ServerLogin, path: string): string {
  const host = server.host.includes(':') ? `[${server.host}]` : server.host
  const remotePath = path.trim().replace(/^~(?:\/+|$)/, '') || '.'
  return `${sshTarget({ ...server, host })}:${remotePath}`
}
