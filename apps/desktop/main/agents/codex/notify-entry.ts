import { join } from 'node:path'
import { tomlEscape, tomlFindTopKey } from '../../kit/cli-config-io.ts'
import { CODEX_BRIDGE, CODEX_SHIM, OLD_CODEX_SHIM } from '../hook-programs.ts'
import type { HookPlace } from '../hooks.ts'
import { CODEX_NOTIFY_FLAG } from './notify.ts'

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

/** As written in a TOML text, where a backslash is doubled. */
const OUR_BRIDGE = /cli-hooks[\\/]+codex-notify\.cjs$/

/** Takes out the words of every form that we ever wrote. */
function stripOurNotifyElems(elements: readonly string[]): readonly string[] {
  const texts = elements.map((element) => element.slice(1, -1))
  const without = (from: number, to: number) => elements.toSpliced(from, to - from + 1)

  const direct = texts.findIndex((text) => text === CODEX_NOTIFY_FLAG || OUR_BRIDGE.test(text))
  if (direct >= 0) return without(/\.exe$|^\//i.test(texts[direct - 1] ?? '') ? direct - 1 : direct, direct)

  const old = texts.findIndex((text) => text.includes(OLD_CODEX_SHIM))
  if (old >= 0) return without(/powershell\.exe$/i.test(texts[old - 5] ?? '') ? old - 5 : old, old)

  const shim = texts.findIndex((text) => text.includes(CODEX_SHIM))
  const isForCmd = texts[shim - 1] === '/c' && /cmd\.exe$/i.test(texts[shim - 2] ?? '')
  return shim >= 0 ? without(isForCmd ? shim - 2 : shim, shim) : elements
}

/**
 * Without a command interpreter wherever possible: the report holds what the agent has said, and `cmd.exe` would run what
 * looks like a command in it.
 */
export function ourNotifyElements({ platform, executable, isPackaged, folder }: HookPlace): string[] {
  if (isPackaged) return [executable, CODEX_NOTIFY_FLAG]
  return platform === 'win32' ? [executable, join(folder, CODEX_BRIDGE)] : [join(folder, CODEX_SHIM)]
}

export function notifyLine(elements: readonly string[]): string {
  return `notify = [${elements.map((element) => `"${tomlEscape(element)}"`).join(', ')}]`
}
