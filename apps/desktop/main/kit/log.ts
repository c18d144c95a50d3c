import { format } from 'node:util'
import { appendLogLine, plainLine, timed } from './log-file.ts'

export interface Log {
  info(message: string, ...details: readonly unknown[]): void
  warn(message: string, ...details: readonly unknown[]): void
  error(message: string, ...details: readonly unknown[]): void
}

type Level = keyof Log

const CONSOLE_METHODS = { info: 'log', warn: 'warn', error: 'error' } as const

let file: string | undefined

/** Lines go there from now on, and only what went wrong to the console as well. */
export function keepLogIn(path: string | undefined): void {
  file = path
}

/** `logOf('TaskQueue').warn('load failed:', error)` says `[TaskQueue] load failed: …`, to the file and to the console. */
export function logOf(tag: string): Log {
  const say =
    (level: Level) =>
    (message: string, ...details: readonly unknown[]) =>
      logLine(level, `[${tag}] ${message}`, ...details)
  return { info: say('info'), warn: say('warn'), error: say('error') }
}

/** For lines whose tag comes from elsewhere. */
export function logLine(level: Level, line: string, ...details: readonly unknown[]): void {
  for (const detail of details) hideOutput(detail)
  if (file) {
    appendLogLine(file, timed(`[${level}] ${format(line, ...details)}`))
    if (level === 'info') return
  }
  const plain = details.map((detail) => (typeof detail === 'string' ? plainLine(detail) : detail))
  console[CONSOLE_METHODS[level]](plainLine(line), ...plain)
}

/** With what a program has printed or was started with, or an address that is none, errors would bring keys into the log. */
function hideOutput(error: unknown): void {
  if (!(error instanceof Error)) return
  for (const name of ['stdout', 'stderr', 'output', 'cmd', 'spawnargs', 'input']) {
    if (name in error) Object.defineProperty(error, name, { enumerable: false })
  }
  hideOutput(error.cause)
}

/** For whoever has started Pelora from a console, and only there. */
export function tellStarter(line: string): void {
  console.log(plainLine(line))
}
