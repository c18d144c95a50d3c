/** Edits of dotenv files line by line. A quoted value may run over several lines; it is taken, replaced or dropped whole. */

const ASSIGNMENT = /^\s*(?:export\s+)?([A-Za-z_][A-Za-z0-9_]*)\s*=(.*)$/
/** A quoted text with nothing but a comment behind it. */
const QUOTED_VALUE = /^\s*(?:"((?:[^"\\]|\\[\s\S])*)"|'([^']*)')[^\S\n]*(?:#.*)?(?:\n|$)/

interface EnvEntry {
  readonly key: string
  readonly value: string
  readonly start: number
  readonly end: number
}

function envEntries(lines: readonly string[]): EnvEntry[] {
  const entries: EnvEntry[] = []
  for (let start = 0; start < lines.length; start++) {
    const [, key, raw = ''] = ASSIGNMENT.exec(lines[start] ?? '') ?? []
    if (key === undefined) continue
    const quoted = readQuoted(raw, lines, start)
    const entry = quoted ?? { value: raw.replace(/(^|\s)#.*$/, '').trim(), end: start + 1 }
    entries.push({ key, start, ...entry })
    start = entry.end - 1
  }
  return entries
}

/** Nothing when the value isn't quoted as a whole; it is then taken as it stands. */
function readQuoted(raw: string, lines: readonly string[], start: number): { value: string; end: number } | undefined {
  const [all, double, single = ''] = QUOTED_VALUE.exec([raw, ...lines.slice(start + 1)].join('\n')) ?? []
  if (all === undefined) return undefined
  const value = double === undefined ? single : unescapeQuoted(double)
  return { value, end: start + all.replace(/\n$/, '').split('\n').length }
}

function unescapeQuoted(text: string): string {
  return text.replace(/\\(["\\nr])/g, (_all, char) => (char === 'n' ? '\n' : char === 'r' ? '\r' : char))
}

export function envGetValue(lines: readonly string[], key: string): string | null {
  return envEntries(lines).find((entry) => entry.key === key)?.value ?? null
}

export function envKeys(lines: readonly string[]): string[] {
  return [...new Set(envEntries(lines).map((entry) => entry.key))]
}

export function envRemoveKeys(lines: readonly string[], isUnwanted: (key: string) => boolean): string[] {
  const unwanted = envEntries(lines).filter((entry) => isUnwanted(entry.key))
  return lines.filter((_line, index) => !unwanted.some(({ start, end }) => index >= start && index < end))
}

export function envSetKey(lines: readonly string[], key: string, value: string): string[] {
  const newLines = `${key}=${encode(value)}`.split('\n')
  const entry = envEntries(lines).find((candidate) => candidate.key === key)
  if (entry) return lines.toSpliced(entry.start, entry.end - entry.start, ...newLines)
  return [...lines.slice(0, lines.findLastIndex((line) => line.trim() !== '') + 1), ...newLines]
}

function encode(value: string): string {
  if (!/[\s"'#]/.test(value)) return value
  // the agents' readers take single-quoted text literally but don't undo escapes
  if (/["\\]/.test(value) && !value.includes("'")) return `'${value}'`
  return `"${value.replace(/["\\]/g, '\\$&')}"`
}
