import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { atomicWrite, OWNER_ONLY } from './atomic-write.ts'
import { isJsonObject, type JsonObject, parseFault } from './json.ts'
import { isMissing } from './json-store.ts'
import { logOf } from './log.ts'

const log = logOf('CliConfig')

/**
 * For files that belong to other programs, such as the agents' own settings: read leniently, refuse what can't be
 * rewritten safely, keep a copy, replace whole. Read, change, back up and write within one synchronous call: several
 * parts of the application edit the same files.
 */
export * from './cli-config-io-env.ts'
export * from './cli-config-io-toml.ts'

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

/** The text of a file, or nothing when there is no such file; other failures are thrown. */
export function readTextIfExists(file: string): string | undefined {
  try {
    return readFileSync(file, 'utf8')
  } catch (error) {
    if (isMissing(error)) return undefined
    throw error
  }
}

/** Empty when there is no such file; nothing when it holds anything but an object, and must be left alone. */
export function readJsonObject(file: string): JsonObject | undefined {
  const text = readTextIfExists(file)
  const value = text === undefined ? {} : parseJsonLoose(text)
  return isJsonObject(value) ? value : undefined
}

export function splitLines(text: string): string[] {
  return text === '' ? [] : text.split(/\r?\n/)
}

export function readLinesIfExists(file: string): string[] {
  return splitLines(readTextIfExists(file) ?? '')
}

/** Keeps a copy and replaces the file. `mode` as in `atomicWrite`. */
export function rewriteFile(file: string, content: string, mode?: number): void {
  backupFile(file)
  atomicWrite(file, content, mode)
}

export function rewriteJson(file: string, value: JsonObject, mode?: number): void {
  rewriteFile(file, `${JSON.stringify(value, null, 2)}\n`, mode)
}

/** Keeps a dated copy beside the file. A copy that can't be made is reported and stops nobody. */
export function backupFile(file: string, now = new Date()): void {
  if (!existsSync(file)) return
  const prefix = `${basename(file)}.kelvaron-bak-`
  const folder = dirname(file)
  try {
    const stamp = now.toISOString().replace(/\D/g, '').slice(0, 14)
    // what the file holds may be a key, and nobody else needs the copy
    writeFileSync(join(folder, prefix + stamp), readFileSync(file), { mode: OWNER_ONLY })
    const pool = readdirSync(folder).filter((name) => name.startsWith(prefix))
    for (const name of pool.sort().slice(0, -KEPT_BACKUPS)) rmSync(join(folder, name), { force: true })
  } catch (error) {
    log.warn(`备份 ${file} 失败:`, error)
  }
}
