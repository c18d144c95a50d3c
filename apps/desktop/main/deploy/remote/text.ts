import { shorten, stripControlSequences } from '@kelvaron/shared'

const LINE_LENGTH = 500
const QUOTED_LINES = 6

/** Minified code and the like prints lines that nobody reads to their end. */
export function clamp(line: string): string {
  return shorten(line, LINE_LENGTH)
}

/** Maven's last words are the same for every failure. */
const ADVICE = /^\[ERROR\](?:$| (?:To see the full stack trace|Re-run Maven|For more information|\[Help \d+\]))/

/** The end of an output, as questions and failures quote it. */
export function lastLines(output: string, count = QUOTED_LINES): string {
  const lines = stripControlSequences(output)
    .split(/[\r\n]+/)
    .map((line) => clamp(line.trim()))
  return lines
    .filter((line) => line && !ADVICE.test(line))
    .slice(-count)
    .join('\n')
}

const REASON = /(?:Error|Exception)\b.*: /
const PORT_TAKEN = /EADDRINUSE|address already in use/i
const NOT_ITS_OWN = /\bkill.*Operation not permitted/
export const DISK_FULL = /No space left|没有空间|ENOSPC/

/** How a command has ended, and its last words. Many name the reason first, and then print where in the code it was. */
export function endOfCommand({ note, output }: { readonly note?: string; readonly output: string }): string {
  const end = lastLines(output)
  const reason = lastLines(output, Number.POSITIVE_INFINITY)
    .split('\n')
    .findLast((line) => REASON.test(line))
  return [
    note,
    reason && !end.includes(reason) && reason,
    end,
    PORT_TAKEN.test(output) &&
      (NOT_ITS_OWN.test(output)
        ? '端口被占用：原来的服务是别的账号启动的，这个账号停不了它。用那个账号发布，或者用 sudo 停掉它'
        : '端口被占用：原来的服务还在运行，先在启动命令前面加一行停掉它的命令'),
    DISK_FULL.test(output) && '磁盘满了：先腾出空间，再重试',
  ]
    .filter(Boolean)
    .join('\n')
}

const ERRORS =
  /cannot create|No such file or directory|Permission denied|command not found|\d: \S+: not found|Read-only file system|No space left on device|Connection refused|Connection timed out/
/** The same on a server that speaks Chinese. */
const CHINESE_ERRORS =
  /没有那个文件或目录|权限不够|(?:未找到|找不到)命令|只读文件系统|设备上没有空间|拒绝连接|连接被拒绝|连接超时/
/** What programs say when they have failed, also in the middle of a line of commands that ends well. */
export const CMD_ERR_RE = new RegExp(`${ERRORS.source}|${CHINESE_ERRORS.source}`, 'i')
