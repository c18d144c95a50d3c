import { readFileSync } from 'node:fs'
import { onceFree } from './atomic-write.ts'
import { faultText } from './fault-text.ts'

/** A backup or a virus scanner may hold a file for seconds, and at the start there is nothing else to do. */
const PATIENCE_MS = 15_000

/**
 * What one of Pelora's own files holds; nothing only where there is none. One that can't be read now is not empty: that
 * throws, with a text for the user, or the next save would take its place.
 */
export function readOwnFile(file: string): Buffer | undefined {
  try {
    return onceFree(() => readFileSync(file), PATIENCE_MS)
  } catch (error) {
    if (isMissing(error)) return undefined
    const reason = `数据文件无法读取：${file}（${faultText(error)}）`
    throw new Error(`${reason}。文件没有改动，请稍后再打开 Pelora。`, { cause: error })
  }
}

/** Also where a file lies in the place of its folder. */
export function isMissing(error: unknown): boolean {
  return error instanceof Error && 'code' in error && (error.code === 'ENOENT' || error.code === 'ENOTDIR')
}
