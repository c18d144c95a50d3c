import { isUtf8 } from 'node:buffer'
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { atomicWrite, atomicWriteAll, type FileChange, OWNER_ONLY, onceFree } from './atomic-write.ts'
import { readPlainFile } from './folder-look.ts'
import { isJsonObject, type JsonObject, parseFault } from './json.ts'
import { logOf } from './log.ts'
import { isMissing } from './own-file.ts'

const log = logOf('CliConfig')

/**
 * For files that belong to other programs, such as the agents' own settings: read leniently, refuse what can't be
 * rewritten safely, keep a copy, replace whole. Read, change, back up and write within one synchronous call: several
 * parts of the application edit the same files.
 */
export * from './cli-config-io-env.ts'
export * from './cli-config-io-toml.ts'

const COPY_MARK = '.kelvaron-bak-'
/** Copies kept of each file, whoever changed it. */
const KEPT_BACKUPS = 5

/** JSON as people write it: with comments and trailing commas. Null: leave the file alone. */
export function parseJsonLoose(text: string): unknown {
  const plain = text.replace(/^\uFEFF/, '')
  try {
    return JSON.parse(plain)
  } catch {
    // comments or trailing commas, most likely
  }
  try {
    return JSON.parse(withoutTrailingCommas(withoutComments(plain)))
  } catch (error) {
    log.warn('JSON 解析失败（调用方应跳过改写）:', parseFault(error))
    return null
  }
}

// each takes strings along whole, so that nothing inside them counts
const STRING_OR_COMMENT = /"(?:[^"\\]|\\[\s\S])*"|\/\/[^\n]*\n?|\/\*[\s\S]*?(?:\*\/|$)/g
const STRING_OR_TRAILING_COMMA = /"(?:[^"\\]|\\[\s\S])*"|,(?=\s*[}\]])/g

function withoutComments(text: string): string {
  return text.replace(STRING_OR_COMMENT, (part) => {
    if (part.startsWith('"')) return part
    return part.startsWith('//') ? '\n' : ''
  })
}

function withoutTrailingCommas(text: string): string {
  return text.replace(STRING_OR_TRAILING_COMMA, (part) => (part === ',' ? '' : part))
}

/**
 * The text of a file, or nothing when there is no such file; other failures are thrown. So is another encoding than
 * UTF-8: the file would come back damaged.
 */
export function readTextIfExists(file: string): string | undefined {
  let bytes: Buffer
  try {
    bytes = onceFree(() => readPlainFile(file))
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
  if (!isUtf8(bytes)) throw new Error(`${basename(file)} 不是 UTF-8 编码，未改动（请先另存为 UTF-8）`)
  return bytes.toString('utf8')
}

/** Empty when there is no such file, or nothing in it; nothing when it holds anything but an object, and must be left alone. */
export function readJsonObject(file: string): JsonObject | undefined {
  const text = readTextIfExists(file)
  const value = text?.trim() ? parseJsonLoose(text) : {}
  return isJsonObject(value) ? value : undefined
}

const BYTE_ORDER_MARK = '\uFEFF'

/** Without what `joinLines` brings back: a byte order mark, and carriage returns where every line has one. */
export function splitLines(text: string): string[] {
  const plain = text.replace(BYTE_ORDER_MARK, '')
  return plain === '' ? [] : plain.split(lineEnd(plain))
}

/** In the form of the text that the lines came from. */
export function joinLines(lines: readonly string[], old: string): string {
  return (old.startsWith(BYTE_ORDER_MARK) ? BYTE_ORDER_MARK : '') + lines.join(lineEnd(old))
}

/** Where the ends are mixed, a carriage return may belong to a text of several lines and stays in its line. */
function lineEnd(text: string): string {
  return text.includes('\n') && !/(?<!\r)\n/.test(text) ? '\r\n' : '\n'
}

export function readLinesIfExists(file: string): string[] {
  return splitLines(readTextIfExists(file) ?? '')
}

/** Keeps copies and replaces the files: all of them or none. */
export function rewriteFiles(changes: readonly FileChange[], now = new Date()): void {
  for (const { file } of changes) backupFile(file, now)
  atomicWriteAll(changes)
}

export function rewriteLines(file: string, lines: readonly string[]): void {
  rewriteFiles([{ file, content: joinLines(lines, readTextIfExists(file) ?? '') }])
}

export function rewriteJson(file: string, value: JsonObject): void {
  rewriteFiles([{ file, content: jsonText(value) }])
}

export function jsonText(value: JsonObject): string {
  return `${JSON.stringify(value, null, 2)}\n`
}

/** Keeps a dated copy beside the file. A copy that can't be made is reported and stops nobody. */
export function backupFile(file: string, now = new Date()): void {
  const copy = copyOf(file, now)
  // of several within a second the first one has what the others replace
  if (!existsSync(file) || existsSync(copy)) return
  try {
    // what the file holds may be a key, and nobody else needs the copy
    atomicWrite(copy, readFileSync(file), OWNER_ONLY)
    for (const old of copiesOf(file).slice(0, -KEPT_BACKUPS)) rmSync(old, { force: true })
  } catch (error) {
    log.warn(`备份 ${file} 失败:`, error)
  }
}

/** The copies that were made after that second. */
export function backupsSince(file: string, time: Date): string[] {
  const first = copyOf(file, time)
  return copiesOf(file).filter((copy) => copy > first)
}

function copyOf(file: string, time: Date): string {
  return `${file}${COPY_MARK}${time.toISOString().replace(/\D/g, '').slice(0, 14)}`
}

/** Oldest first. */
export function copiesOf(file: string): string[] {
  const folder = dirname(file)
  const names = readdirSync(folder).filter((name) => name.startsWith(basename(file) + COPY_MARK))
  return names.sort().map((name) => join(folder, name))
}
