import { tomlEscape, tomlFindTopKey } from '../kit/cli-config-io.ts'
import { CODEX_SHIM, OLD_CODEX_SHIM } from './cli-hook-install-programs.ts'
import { CODEX_NOTIFY_FLAG } from './codex-notify.ts'

/** Codex's one notifier, as its configuration names it. */
export interface CodexNotify {
  readonly index: number
  /** The quoted words of the command, exactly as written; nothing where the line must not be rewritten. */
  readonly elements?: readonly string[]
  /** Those that aren't ours. */
  readonly foreign: readonly string[]
}

export function findCodexNotify(lines: readonly string[]): CodexNotify | undefined {
  const line = tomlFindTopKey(lines, 'notify')
  if (!line) return undefined
  const { index, raw, isPlain } = line
  const strings = /"(?:[^"\\]|\\.)*"/g
  const isSimple = isPlain && /^\[[\s,]*\]$/.test(raw.replace(strings, ''))
  if (!isSimple) return { index, foreign: [] }
  const elements = raw.match(strings) ?? []
  return { index, elements, foreign: stripOurNotifyElems(elements) }
}

/** Takes out the words of every form that we ever wrote. */
function stripOurNotifyElems(elements: readonly string[]): readonly string[] {
  const texts = elements.map((element) => element.slice(1, -1))
  const without = (from: number, to: number) => elements.toSpliced(from, to - from + 1)

  const flag = texts.indexOf(CODEX_NOTIFY_FLAG)
  if (flag >= 0) return without(/\.exe$|^\//i.test(texts[flag - 1] ?? '') ? flag - 1 : flag, flag)

  const old = texts.findIndex((text) => text.includes(OLD_CODEX_SHIM))
  if (old >= 0) return without(/powershell\.exe$/i.test(texts[old - 5] ?? '') ? old - 5 : old, old)

  const shim = texts.findIndex((text) => text.includes(CODEX_SHIM))
  const isForCmd = texts[shim - 1] === '/c' && /cmd\.exe$/i.test(texts[shim - 2] ?? '')
  return shim >= 0 ? without(isForCmd ? shim - 2 : shim, shim) : elements
}

/** The program itself is the better notifier: no command interpreter comes between it and the report's text. */
export function ourNotifyElements(
  platform: NodeJS.Platform,
  { program, shim }: { program: string | undefined; shim: string },
): string[] {
  if (program !== undefined) return [program, CODEX_NOTIFY_FLAG]
  return platform === 'win32' ? ['C:\\Windows\\System32\\cmd.exe', '/c', shim] : [shim]
}

export function notifyLine(elements: readonly string[]): string {
  return `notify = [${elements.map((element) => `"${tomlEscape(element)}"`).join(', ')}]`
}
