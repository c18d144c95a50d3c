import { appendFileSync, mkdirSync, renameSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { commandWithoutKeys } from '@kelvaron/shared'
import { OWNER_ONLY } from './atomic-write.ts'

/** Some days of a busy user, and still quick to open and to send. */
const LOG_LIMIT = 2 * 1024 * 1024

/**
 * Adds a line to a log. Written at once, so that the last line before a crash is on disk. A log that has grown too long
 * becomes its own predecessor, `….log.1`, in place of the one before it. A line that can't be written is lost. Users send
 * logs to others, and lines name their tasks and commands, some with a key.
 */
export function appendLogLine(file: string, line: string, limit = LOG_LIMIT): void {
  try {
    const stats = statSync(file, { throwIfNoEntry: false })
    if (!stats) mkdirSync(dirname(file), { recursive: true })
    else if (stats.size > limit) renameSync(file, `${file}.1`)
    appendFileSync(file, `${plainLine(commandWithoutKeys(line))}\n`, { mode: OWNER_ONLY })
  } catch {
    // there is no better place to complain
  }
}

/**
 * Names and messages from elsewhere stand in logs: they neither steer the terminal of whoever reads them nor look like
 * lines of their own.
 */
export function plainLine(line: string): string {
  return line.replace(/(?![\t\n])\p{Cc}/gu, '·').replaceAll('\n', '\n  ')
}

/** How most logs begin their lines. */
export function timed(message: string): string {
  return `[${new Date().toISOString()}] ${message}`
}

export type LifecycleLog = (message: string) => void

/** The log of starts, ends and lost connections, `main-lifecycle.log`. */
export function createLifecycleLog(dataFolder: string): LifecycleLog {
  const file = join(dataFolder, 'main-lifecycle.log')
  return (message) => appendLogLine(file, timed(message))
}
