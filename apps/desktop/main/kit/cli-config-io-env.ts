/**
 * Edits of dotenv files line by line, by the rules of the agents' own reader: a value ends at a `#` unless it is quoted,
 * a quoted one may run over several lines, and of two lines for one key the last counts.
 */

const ASSIGNMENT = /[^\S\n]*(?:export\s+)?([\w.-]+)(?:\s*=|:(?=\s))/y
/** A quoted text with nothing but a comment behind it. A quote mark behind a backslash ends it only if none follows. */
const QUOTED = ['"', "'", '`'].map(
  (mark) => new RegExp(`\\s*${mark}((?:\\\\${mark}|[^${mark}])*)${mark}[^\\S\\n]*(?:#[^\\n]*)?(?=\\n|$)`, 'y'),
)
const BARE = /([^#\n]*)[^\n]*/y

interface EnvEntry {
  readonly key: string
  readonly value: string
  readonly start: number
  readonly end: number
}

function envEntries(stored: readonly string[]): EnvEntry[] {
  const lines = stored.map((line) => line.replace(/\r$/, ''))
  const text = lines.join('\n')
  const entries: EnvEntry[] = []
  let at = 0
  for (let line = 0; line < lines.length; line++) {
    const key = matchAt(ASSIGNMENT, text, at)
    if (key) {
      const value = readValue(text, at + key[0].length)
      const end = line + text.slice(at, value.end).split('\n').length
      entries.push({ key: key[1] ?? '', value: value.text, start: line, end })
      while (line < end - 1) at += (lines[line++]?.length ?? 0) + 1
    }
    at += (lines[line]?.length ?? 0) + 1
  }
  return entries
}

function readValue(text: string, at: number): { text: string; end: number } {
  const quoted = QUOTED.map((form) => matchAt(form, text, at)).find((match) => match !== null)
  if (quoted) {
    const isExpanded = quoted[0].trimStart().startsWith('"')
    return { text: isExpanded ? expandBreaks(quoted[1] ?? '') : (quoted[1] ?? ''), end: at + quoted[0].length }
  }
  const bare = matchAt(BARE, text, at)
  const value = (bare?.[1] ?? '').trim()
  const inner = /^(["'`])(.*)\1$/.exec(value)?.[2] ?? value
  return { text: value.startsWith('"') ? expandBreaks(inner) : inner, end: at + (bare?.[0].length ?? 0) }
}

function matchAt(form: RegExp, text: string, at: number): RegExpExecArray | null {
  form.lastIndex = at
  return form.exec(text)
}

function expandBreaks(text: string): string {
  return text.replaceAll('\\n', '\n').replaceAll('\\r', '\r')
}

export function envGetValue(lines: readonly string[], key: string): string | null {
  return envEntries(lines).findLast((entry) => entry.key === key)?.value ?? null
}

export function envKeys(lines: readonly string[]): string[] {
  return [...new Set(envEntries(lines).map((entry) => entry.key))]
}

export function envRemoveKeys(lines: readonly string[], isUnwanted: (key: string) => boolean): string[] {
  const unwanted = envEntries(lines).filter((entry) => isUnwanted(entry.key))
  return lines.filter((_line, index) => !unwanted.some(({ start, end }) => index >= start && index < end))
}

/** Throws for a value that no spelling brings to the agent as it is. */
export function envSetKey(lines: readonly string[], key: string, value: string): string[] {
  const entry = envEntries(lines).findLast((candidate) => candidate.key === key)
  const before = entry ? lines.slice(0, entry.start) : lines.slice(0, endOfText(lines))
  const after = entry ? lines.slice(entry.end) : []
  const others = readAll([...before, ...after], key)
  for (const spelling of spellings(value)) {
    const changed = [...before, ...`${key}=${spelling}`.split('\n'), ...after]
    // what stands behind it may still change what a quote mark means
    if (envGetValue(changed, key) === value && readAll(changed, key) === others) return changed
  }
  throw new Error(`${key} 的值无法写进 .env（同时含有多种引号）`)
}

function readAll(lines: readonly string[], except: string): string {
  return JSON.stringify(envEntries(lines).flatMap(({ key, value }) => (key === except ? [] : [key, value])))
}

function spellings(value: string): string[] {
  const isBare = !/[\s"'`#]/.test(value)
  return [...(isBare ? [value] : []), `"${value.replaceAll('\r', '\\r')}"`, `'${value}'`, `\`${value}\``]
}

function endOfText(lines: readonly string[]): number {
  return lines.findLastIndex((line) => line.trim() !== '') + 1
}
