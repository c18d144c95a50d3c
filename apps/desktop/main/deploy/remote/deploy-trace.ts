import { join } from 'node:path'
import { appendLogLine, timed } from '../../kit/log-file.ts'

export type DeployTrace = (message: string) => void

/** Runs write one line for each event. */
const TRACE_LIMIT = 5 * 1024 * 1024

/** `deploy-debug.log`: what runs, questions and folder browsing did. */
export function openDeployTrace(dataFolder: string): DeployTrace {
  const file = join(dataFolder, 'deploy-debug.log')
  return (message) => appendLogLine(file, timed(message), TRACE_LIMIT)
}
