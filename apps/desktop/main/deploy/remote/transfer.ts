import { basename, dirname } from 'node:path'
import { messageOf, SSH_PORT, stripControlSequences } from '@kelvaron/shared'
import { steadyNow } from '../../kit/clock.ts'
import { entriesOf } from '../../kit/folder-look.ts'
import { sshTarget } from '../../terminals/spawn-shell.ts'
import type { ClientTerminal } from './client-terminals.ts'
import { keptNames, uploadedNames } from './kept-names.ts'
import { passwordQuestionsIn, questionIn } from './remote-shell-text.ts'
import { type RunLogins, type ServerLogin, STOPPED } from './ssh.ts'
import { clamp, lastLines } from './text.ts'
import type { Copy, CopyResult, LineListener } from './transport.ts'

/** Until the login is through. */
const LOGIN_MS = 45_000
const CHECK_MS = 1000
/** Progress is worth a line this often. */
const PROGRESS_LINE_MS = 5000
/** No login says more before it asks for the password. */
const LOGIN_LENGTH = 20_000

/** `app.jar   45%   12MB   3.1MB/s   00:04 ETA`: the file, how much of it, and the amount. */
const PROGRESS = /^(.*\s\d{1,3}%\s+[\d.]+\s?[KMGTP]?B?)\s/

/** Follows what `scp` prints. Only its exit proves that it is done. */
export class TransferWatch {
  readonly #hasPassword: boolean
  readonly #onLine: LineListener
  #login = ''
  #said: readonly string[] = []
  #line = ''
  #progress = ''
  #changedAt = steadyNow()
  #progressShownAt = Number.NEGATIVE_INFINITY

  constructor(hasPassword: boolean, onLine: LineListener) {
    this.#hasPassword = hasPassword
    this.#onLine = onLine
  }

  /** Answers an end that shows in the output itself. */
  feed(data: string): CopyResult | undefined {
    const lines = (this.#line + stripControlSequences(data)).split('\n').map(withLetters)
    this.#line = (lines.pop() ?? '').slice(-LOGIN_LENGTH)
    for (const line of lines) this.#show(line, true)
    this.#show(this.#line, false)
    return this.#progress === '' ? this.#lookAtLogin(data) : undefined
  }

  /** Answers an end that shows in the silence. Once it sends, the client itself notices a dead line. */
  look(): CopyResult | undefined {
    const quietMs = steadyNow() - this.#changedAt
    if (this.#progress || quietMs < LOGIN_MS) return undefined
    const error = `登录后约 ${Math.round(quietMs / 1000)} 秒没有开始上传——多为网络问题，可重试`
    return { ok: false, error, isCut: true }
  }

  /** How the client has failed, in its own words. It says the reason first, and then what has come of it. */
  failure(exitCode: number): CopyResult {
    const causes = this.#said.filter((line) => !/: (?:upload ".*" to ".*" failed|failed to upload .*)$/.test(line))
    const reason = lastLines((causes.length > 0 ? causes : this.#said).join('\n'), 3)
    const isCut = /Connection (?:closed|reset)|Broken pipe|lost connection/i.test(reason)
    const error = reason || `scp 没有说明原因（退出码 ${exitCode}）`
    return { ok: false, error: isCut ? `上传途中连接断开：${error}` : error, isCut }
  }

  #show(line: string, isWhole: boolean): void {
    // the progress is drawn again and again over the same line
    const text =
      line
        .split('\r')
        .findLast((part) => part.trim() !== '')
        ?.trim() ?? ''
    const [, progress] = PROGRESS.exec(`${text} `) ?? []
    if (progress && progress !== this.#progress) {
      this.#progress = progress
      this.#changedAt = steadyNow()
    }
    if (!isWhole && !progress) return
    const isShown = steadyNow() - this.#progressShownAt < PROGRESS_LINE_MS
    if (isWhole && text && !progress && questionIn(text) !== 'password') this.#said = [...this.#said, text].slice(-9)
    if (!text || questionIn(text) === 'password' || (!isWhole && isShown)) return
    if (!isWhole) this.#progressShownAt = steadyNow()
    this.#onLine(clamp(text.replace(/ {3,}/g, '  ')))
  }

  #lookAtLogin(data: string): CopyResult | undefined {
    this.#login = (this.#login + stripControlSequences(data)).slice(-LOGIN_LENGTH)
    this.#changedAt = steadyNow()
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

/** In its errors the client writes Chinese names as `\347\275\221`. */
function withLetters(line: string): string {
  return line.replace(/(?:\\[2-3][0-7]{2})+/g, (bytes) =>
    Buffer.from(
      bytes
        .slice(1)
        .split('\\')
        .map((byte) => Number.parseInt(byte, 8)),
    ).toString(),
  )
}

/** Windows starts no program with more than 32,767 characters, and the login's options need some of them. */
const NAMES_LENGTH = 25_000

/** Copies a file, or what is in a folder, with the system's own client. */
export async function runScp(logins: RunLogins, copy: Copy, onLine: LineListener): Promise<CopyResult> {
  const { localPath, isFolder } = copy
  const problem = await logins.whyAway()
  if (problem) return { ok: false, error: problem }
  const folder = isFolder ? localPath : dirname(localPath)
  for (const names of inCommandLines(isFolder ? contentOf(copy) : [basename(localPath)])) {
    const sent = await copyNames(logins, { ...copy, folder, names }, onLine)
    if (!sent.ok) return sent
  }
  return { ok: true }
}

function inCommandLines(names: readonly string[]): readonly (readonly string[])[] {
  const lines: string[][] = [[]]
  let length = 0
  for (const name of names) {
    // with its folder, a blank and quotes
    const needed = name.length + 5
    length += needed
    if (length > NAMES_LENGTH) {
      lines.push([])
      length = needed
    }
    lines.at(-1)!.push(name)
  }
  return lines
}

async function copyNames(
  logins: RunLogins,
  copy: Copy & { readonly folder: string; readonly names: readonly string[] },
  onLine: LineListener,
): Promise<CopyResult> {
  const { run, server } = logins
  const { options, password, open } = await logins.client()
  if (run.signal.aborted) return { ok: false, error: STOPPED }
  const watch = new TransferWatch(password !== undefined, onLine)
  let terminal: ClientTerminal | undefined
  let checking: NodeJS.Timeout | undefined
  let stop = () => {}
  try {
    return await new Promise<CopyResult>((resolve) => {
      const endWith = (result: CopyResult | undefined) => result && resolve(result)
      stop = () => resolve({ ok: false, error: STOPPED })
      run.signal.addEventListener('abort', stop)
      checking = setInterval(() => endWith(watch.look()), CHECK_MS)
      terminal = open({
        program: 'scp',
        args: [
          ...options,
          ...(server.port === SSH_PORT ? [] : ['-P', String(server.port)]),
          ...(copy.isFolder ? ['-r'] : []),
          // relative ones: to the client of Git on Windows, the letter of a drive would be a server
          ...copy.names.map((name) => `./${name}`),
          destination(server, copy.remotePath),
        ],
        folder: copy.folder,
        server,
        password,
        label: `发布上传 → ${copy.remotePath}`,
        onOutput: (data) => endWith(watch.feed(data)),
        onExit: (code) => resolve(code === 0 ? { ok: true } : watch.failure(code)),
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

/**
 * The folder itself stays here: only what is in it is copied. A link to a folder, such as `latest`, the client follows only
 * where it is named.
 */
function contentOf({ localPath, withoutPackages }: Copy): string[] {
  const hasLinks = entriesOf(localPath).some(({ isLink, isFolder }) => isLink && isFolder)
  const isWhole = !hasLinks && keptNames(localPath, withoutPackages).length === 0
  return isWhole ? ['.'] : uploadedNames(localPath, withoutPackages)
}

/** A path from the home folder on is a relative one: not every server knows what `~` means here. `~name` would be a user. */
function destination(server: ServerLogin, path: string): string {
  const host = server.host.includes(':') ? `[${server.host}]` : server.host
  const remotePath = path.trim().replace(/^~(?:\/+|$)/, './')
  return `${sshTarget({ ...server, host })}:${remotePath}`
}
