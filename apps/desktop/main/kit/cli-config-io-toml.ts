/**
 * Edits of TOML files line by line, so that every comment, blank line and foreign table stays as its owner wrote it.
 * An operation that can't do this safely answers null; the file must then be left alone.
 */

export interface TomlSection {
  readonly name: string
  /** The name's parts: one may hold a dot itself. */
  readonly path: readonly string[]
  /** Written with double brackets: one of several tables of that name. */
  readonly isArray: boolean
  readonly headerIndex: number
  /** The next header's line, or the number of lines. */
  readonly end: number
}

interface TomlIndex {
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

export function scanHeader(line: string): { path: readonly string[]; isArray: boolean } | null {
  const opening = /^\s*\[(\[?)/.exec(line)
  if (!opening) return null
  const isArray = opening[1] === '['
  const path: string[] = []
  let part = ''
  let quote = ''
  for (let at = opening[0].length; at < line.length; at++) {
    const char = line.charAt(at)
    if (quote === '"' && char === '\\') part += line.charAt(++at)
    else if (char === quote) quote = ''
    else if (quote !== '') part += char
    else if (char === '"' || char === "'") quote = char
    else if (char === '.') {
      path.push(part.trim())
      part = ''
    } else if (char === ']') {
      const rest = line.slice(at + 1).trimEnd()
      path.push(part.trim())
      return (isArray ? /^\]\s*(#.*)?$/ : /^\s*(#.*)?$/).test(rest) ? { path, isArray } : null
    } else part += char
  }
  return null
}

export function tomlIndex(lines: readonly string[]): TomlIndex {
  const inside = continuationLines(lines)
  const headers = lines.flatMap((line, headerIndex) => {
    const header = inside[headerIndex] ? null : scanHeader(line)
    return header ? [{ ...header, headerIndex }] : []
  })
  return {
    preambleEnd: headers[0]?.headerIndex ?? lines.length,
    sections: headers.map(({ path, isArray, headerIndex }, position) => ({
      name: path.join('.'),
      path,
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

interface KeyLine extends TomlKeyLine {
  readonly path: readonly string[]
}

/** The lines from `start` to `end` that give a key its value. */
function keyLines(lines: readonly string[], start: number, end: number): KeyLine[] {
  const inside = continuationLines(lines)
  return lines.slice(start, end).flatMap((line, offset) => {
    const index = start + offset
    const match = inside[index] ? null : KEY_LINE.exec(line)
    const raw = line.slice(match?.[0].length).trim()
    if (!match || raw === '') return []
    const parts = `${match[1]}${match[2]}`.match(new RegExp(KEY_PART, 'g')) ?? []
    const path = parts.map((part) => part.replace(/^(["'])(.*)\1$/, '$2'))
    return [{ index, raw, path, isPlain: parts.length === 1 && parts[0] === path[0] }]
  })
}

function findKey(lines: readonly string[], key: string, start: number, end: number): TomlKeyLine | null {
  return keyLines(lines, start, end).find(({ path }) => path[0] === key) ?? null
}

export function tomlFindTopKey(lines: readonly string[], key: string): TomlKeyLine | null {
  return findKey(lines, key, 0, tomlIndex(lines).preambleEnd)
}

/** `value` is null where the key stands in a form that must not be rewritten. */
export function tomlGetTopKey(lines: readonly string[], key: string): { index: number; value: string | null } | null {
  const found = tomlFindTopKey(lines, key)
  return found && { index: found.index, value: found.isPlain ? basicString(found.raw) : null }
}

/** Null as the value removes the key. A comment behind the old value stays. */
export function tomlSetTopKey(lines: readonly string[], key: string, value: string | null): string[] | null {
  const found = tomlGetTopKey(lines, key)
  const comment = BASIC_STRING.exec(tomlFindTopKey(lines, key)?.raw ?? '')?.[2] ?? ''
  const newLine = value === null ? [] : [`${key} = "${tomlEscape(value)}"${comment}`]
  if (found) return found.value === null ? null : lines.toSpliced(found.index, 1, ...newLine)
  return value === null ? [...lines] : tomlAddTopLine(lines, newLine[0] ?? '')
}

/** Puts a new line at the end of the top level; a comment right above the first table stays with that table. */
export function tomlAddTopLine(lines: readonly string[], line: string): string[] {
  const inside = continuationLines(lines)
  let at = tomlIndex(lines).preambleEnd
  if (at < lines.length) while (at > 0 && !inside[at - 1] && lines[at - 1]?.trimStart().startsWith('#')) at--
  while (at > 0 && isBlank(lines[at - 1])) at--
  const needsGap = at < lines.length && !isBlank(lines[at])
  return lines.toSpliced(at, 0, line, ...(needsGap ? [''] : []))
}

export function tomlFindSection(lines: readonly string[], name: string): TomlSection | undefined {
  return tomlIndex(lines).sections.find((section) => !section.isArray && section.name === name)
}

export interface TomlObstacle {
  readonly name: string
  /** One of several tables of that name; otherwise a value, such as `{ … }`. */
  readonly isArray: boolean
}

/** What keeps a table from being added, replaced or removed: its name, or one that it lies in, is no single table. */
export function tomlFindObstacle(lines: readonly string[], name: string): TomlObstacle | undefined {
  const { preambleEnd, sections } = tomlIndex(lines)
  const list = sections.find((section) => section.isArray && isWithin(name, section.name))
  if (list) return { name: list.name, isArray: true }
  const topLevel = { name: '', headerIndex: -1, end: preambleEnd }
  const keys = [topLevel, ...sections]
    .filter((section) => !isWithin(section.name, name))
    .flatMap((section) =>
      keyLines(lines, section.headerIndex + 1, section.end).map(({ path }) =>
        [...(section.name ? [section.name] : []), ...path].join('.'),
      ),
    )
  const value = keys.find((key) => isWithin(name, key) || isWithin(key, name))
  return value === undefined ? undefined : { name: value, isArray: false }
}

function isWithin(name: string, outer: string): boolean {
  return name === outer || name.startsWith(`${outer}.`)
}

/** `body` begins with the header line. A missing table is appended. */
export function tomlReplaceSection(lines: readonly string[], name: string, body: readonly string[]): string[] | null {
  if (tomlFindObstacle(lines, name)) return null
  const section = tomlFindSection(lines, name)
  if (!section) {
    const kept = lines.slice(0, lines.findLastIndex((line) => !isBlank(line)) + 1)
    return [...kept, ...(kept.length > 0 ? [''] : []), ...body, '']
  }
  const after = lines.slice(endOfKeys(lines, section))
  const needsGap = after.length > 0 && !isBlank(after[0]) && !isBlank(body.at(-1))
  return [...lines.slice(0, section.headerIndex), ...body, ...(needsGap ? [''] : []), ...after]
}

/** The tables that lie in it go too. */
export function tomlRemoveSection(lines: readonly string[], name: string): string[] | null {
  if (tomlFindObstacle(lines, name)) return null
  const path = tomlFindSection(lines, name)?.path
  if (!path) return [...lines]
  const { sections } = tomlIndex(lines)
  return tomlRemoveTables(
    lines,
    sections.filter((section) => path.every((part, place) => section.path[place] === part)),
  )
}

export function tomlRemoveTables(lines: readonly string[], tables: readonly TomlSection[]): string[] {
  return tables.reduceRight<string[]>(removeSection, [...lines])
}

function removeSection(lines: readonly string[], section: TomlSection): string[] {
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
  while (end - 1 > section.headerIndex && !inside[end - 1] && /^\s*(#|$)/.test(lines[end - 1] ?? '')) end--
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

/** One double-quoted string, and a comment if there is one. */
const BASIC_STRING = /^"((?:[^"\\]|\\.)*)"(\s*#.*)?$/

function basicString(raw: string): string | null {
  const match = BASIC_STRING.exec(raw)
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
