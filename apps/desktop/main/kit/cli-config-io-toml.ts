/**
 * Edits of TOML files line by line, so that every comment, blank line and foreign table stays as its owner wrote it.
 * An operation that can't do this safely answers null; the file must then be left alone.
 */

export interface TomlSection {
  readonly rawName: string
  readonly name: string
  /** Written with double brackets: one of several tables of that name. */
  readonly isArray: boolean
  readonly headerIndex: number
  /** The next header's line, or the number of lines. */
  readonly end: number
}

export interface TomlIndex {
  /** The first header's line, or the number of lines: everything before it is the top level. */
  readonly preambleEnd: number
  readonly sections: readonly TomlSection[]
}

export interface TomlKeyLine {
  readonly index: number
  /** What stands behind the equals sign, comment included. */
  readonly raw: string
  /** The key is written bare. Quoted or dotted spellings name the same key, but no edit understands them. */
  readonly isPlain: boolean
}

export function scanHeader(line: string): { name: string; isArray: boolean } | null {
  const opening = /^\s*\[(\[?)/.exec(line)
  if (!opening) return null
  const isArray = opening[1] === '['
  let name = ''
  let quote = ''
  for (let at = opening[0].length; at < line.length; at++) {
    const char = line.charAt(at)
    if (quote === '"' && char === '\\') name += line.charAt(++at)
    else if (char === quote) quote = ''
    else if (quote === '' && (char === '"' || char === "'")) quote = char
    else if (quote === '' && char === ']') {
      const rest = line.slice(at + 1)
      return (isArray ? /^\]\s*(#.*)?$/ : /^\s*(#.*)?$/).test(rest) ? { name, isArray } : null
    } else name += char
  }
  return null
}

function tomlNormalizeSectionName(name: string): string {
  return name
    .split('.')
    .map((part) => part.trim())
    .join('.')
}

export function tomlIndex(lines: readonly string[]): TomlIndex {
  const inside = continuationLines(lines)
  const headers = lines.flatMap((line, headerIndex) => {
    const header = inside[headerIndex] ? null : scanHeader(line)
    return header ? [{ ...header, headerIndex }] : []
  })
  return {
    preambleEnd: headers[0]?.headerIndex ?? lines.length,
    sections: headers.map(({ name, isArray, headerIndex }, position) => ({
      rawName: name,
      name: tomlNormalizeSectionName(name),
      isArray,
      headerIndex,
      end: headers[position + 1]?.headerIndex ?? lines.length,
    })),
  }
}

const KEY_PART = String.raw`"(?:[^"\\]|\\.)*"|'[^']*'|[^\s.="'#[\]{},]+`
/** The first part of a key, further parts, and the value. */
const KEY_LINE = new RegExp(String.raw`^\s*(${KEY_PART})((?:\s*\.\s*(?:${KEY_PART}))*)\s*=\s*`)
const STRING = /"(?:[^"\\]|\\.)*"|'[^']*'/y

/** Which lines begin inside a multi-line text or list. They are content, whatever they look like. */
function continuationLines(lines: readonly string[]): boolean[] {
  let openText = ''
  let openBrackets = 0

  const scan = (line: string, from: number) => {
    let at = from
    while (at < line.length) {
      const char = line.charAt(at)
      const three = line.slice(at, at + 3)
      if (openText !== '') {
        if (three === openText) {
          at += 3
          // up to two quote marks of the text itself may stand before the closing three
          for (let own = 0; own < 2 && line.charAt(at) === openText.charAt(0); own++) at++
          openText = ''
        } else at += openText === '"""' && char === '\\' ? 2 : 1
      } else if (three === '"""' || three === "'''") {
        openText = three
        at += 3
      } else if (char === '"' || char === "'") {
        STRING.lastIndex = at
        at = STRING.test(line) ? STRING.lastIndex : line.length
      } else if (char === '#') return
      else {
        if (char === '[' || char === '{') openBrackets++
        if ((char === ']' || char === '}') && openBrackets > 0) openBrackets--
        at++
      }
    }
  }

  return lines.map((line) => {
    const isInside = openText !== '' || openBrackets > 0
    const value = isInside ? 0 : KEY_LINE.exec(line)?.[0].length
    if (value !== undefined) scan(line, value)
    return isInside
  })
}

/** The line that gives a key its value, within the lines from `start` to `end`. */
function findKey(lines: readonly string[], key: string, start: number, end: number): TomlKeyLine | null {
  const inside = continuationLines(lines)
  for (let index = start; index < end; index++) {
    const line = lines[index] ?? ''
    const match = inside[index] ? null : KEY_LINE.exec(line)
    const raw = line.slice(match?.[0].length).trim()
    if (!match || raw === '') continue
    const [, first = '', further] = match
    const isPlain = first === key && further === ''
    if (isPlain || first.replace(/^(["'])(.*)\1$/, '$2') === key) return { index, raw, isPlain }
  }
  return null
}

export function tomlFindTopKey(lines: readonly string[], key: string): TomlKeyLine | null {
  return findKey(lines, key, 0, tomlIndex(lines).preambleEnd)
}

/** `value` is null where the key stands in a form that must not be rewritten. */
export function tomlGetTopKey(lines: readonly string[], key: string): { index: number; value: string | null } | null {
  const found = tomlFindTopKey(lines, key)
  return found && { index: found.index, value: found.isPlain ? basicString(found.raw) : null }
}

/** Null as the value removes the key. */
export function tomlSetTopKey(lines: readonly string[], key: string, value: string | null): string[] | null {
  const found = tomlGetTopKey(lines, key)
  const newLine = value === null ? [] : [`${key} = "${tomlEscape(value)}"`]
  if (found) return found.value === null ? null : lines.toSpliced(found.index, 1, ...newLine)
  return value === null ? [...lines] : tomlAddTopLine(lines, newLine[0] ?? '')
}

/** Puts a new line at the end of the top level; a comment right above the first table stays with that table. */
export function tomlAddTopLine(lines: readonly string[], line: string): string[] {
  let at = tomlIndex(lines).preambleEnd
  if (at < lines.length) while (at > 0 && lines[at - 1]?.trimStart().startsWith('#')) at--
  while (at > 0 && isBlank(lines[at - 1])) at--
  const needsGap = at < lines.length && !isBlank(lines[at])
  return lines.toSpliced(at, 0, line, ...(needsGap ? [''] : []))
}

export function tomlHasArrayTable(lines: readonly string[], name: string): boolean {
  return tomlIndex(lines).sections.some((section) => section.isArray && section.name === name)
}

export function tomlFindSection(lines: readonly string[], name: string): TomlSection | undefined {
  return tomlIndex(lines).sections.find((section) => !section.isArray && section.name === name)
}

/** `body` begins with the header line. A missing table is appended. */
export function tomlReplaceSection(lines: readonly string[], name: string, body: readonly string[]): string[] | null {
  if (tomlHasArrayTable(lines, name)) return null
  const section = tomlFindSection(lines, name)
  if (!section) {
    const kept = lines.slice(0, lines.findLastIndex((line) => !isBlank(line)) + 1)
    return [...kept, ...(kept.length > 0 ? [''] : []), ...body, '']
  }
  const after = lines.slice(endOfKeys(lines, section))
  const needsGap = after.length > 0 && !isBlank(after[0]) && !isBlank(body.at(-1))
  return [...lines.slice(0, section.headerIndex), ...body, ...(needsGap ? [''] : []), ...after]
}

export function tomlRemoveSection(lines: readonly string[], name: string): string[] | null {
  if (tomlHasArrayTable(lines, name)) return null
  const section = tomlFindSection(lines, name)
  if (!section) return [...lines]
  const before = lines.slice(0, section.headerIndex)
  let from = endOfKeys(lines, section)
  // one gap is enough where there were two
  if (before.length === 0 || isBlank(before.at(-1))) while (from < lines.length && isBlank(lines[from])) from++
  return [...before, ...lines.slice(from)]
}

/** Comments behind a table's last key mostly belong to the next table, so they are none of the table's own lines. */
function endOfKeys(lines: readonly string[], section: TomlSection): number {
  const inside = continuationLines(lines)
  let end = section.end
  while (end - 1 > section.headerIndex && !inside[end - 1] && /^\s*(#.*)?$/.test(lines[end - 1] ?? '')) end--
  return end
}

export function tomlGetSectionKey(lines: readonly string[], name: string, key: string): string | null {
  const found = tomlFindSectionKey(lines, name, key)
  return found?.isPlain ? basicString(found.raw) : null
}

export function tomlFindSectionKey(lines: readonly string[], name: string, key: string): TomlKeyLine | null {
  const section = tomlFindSection(lines, name)
  return section ? findKey(lines, key, section.headerIndex + 1, section.end) : null
}

/** The text of a value that is one double-quoted string and nothing else. */
function basicString(raw: string): string | null {
  const match = /^"((?:[^"\\]|\\.)*)"$/.exec(raw)
  return match ? tomlUnescape(match[1] ?? '') : null
}

const SHORT_ESCAPES: Readonly<Record<string, string>> = { n: '\n', t: '\t', r: '\r', b: '\b', f: '\f' }

/** For the inside of a double-quoted string. */
export function tomlEscape(text: string): string {
  return text.replace(/["\\\u0000-\u001f\u007f]/g, (char) => {
    if (char === '\n') return '\\n'
    if (char === '\t') return '\\t'
    if (char === '"' || char === '\\') return `\\${char}`
    return `\\u${char.charCodeAt(0).toString(16).padStart(4, '0')}`
  })
}

export function tomlUnescape(text: string): string {
  return text.replace(/\\(?:u([0-9a-fA-F]{4})|U([0-9a-fA-F]{8})|(.))/g, (_all, short, long, char) => {
    if (char !== undefined) return SHORT_ESCAPES[char] ?? char
    const code = Number.parseInt(short ?? long, 16)
    return code <= 0x10ffff ? String.fromCodePoint(code) : '\ufffd'
  })
}

function isBlank(line: string | undefined): boolean {
  return line === undefined || line.trim() === ''
}
