import { join } from 'node:path'
import type { DeployProgressEvent } from '@kelvaron/shared'
import { appendLogLine, timed } from '../../kit/log-file.ts'

export type DeployTrace = (message: string) => void

/** Runs write one line for each event. */
const TRACE_LIMIT = 5 * 1024 * 1024
const TRACED_LENGTH = 200

/** `deploy-debug.log`: what runs, questions and folder browsing did. */
export function openDeployTrace(dataFolder: string): DeployTrace {
  const file = join(dataFolder, 'deploy-debug.log')
  return (message) => appendLogLine(file, timed(message), TRACE_LIMIT)
}

export function traceLine(event: DeployProgressEvent): string {
  if (event.type === 'line') return `line[${event.key}] ${event.line.slice(0, TRACED_LENGTH)}`
  const key = 'key' in event ? `[${event.key}]` : ''
  const status = 'status' in event ? `=${event.status}` : ''
  const end = event.type === 'done' ? ` ok=${event.ok}${event.error ? ` ${event.error}` : ''}` : ''
  return `event ${event.type}${key}${status}${end}`
}
