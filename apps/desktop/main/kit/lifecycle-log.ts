import { appendFileSync, mkdirSync } from 'node:fs'
import { join } from 'node:path'
import { OWNER_ONLY } from './atomic-write.ts'
import { type Clock, systemClock } from './clock.ts'

export type LifecycleLog = (message: string) => void

/**
 * The log of starts, ends and lost connections, `main-lifecycle.log`. Written at once, so that the last line before a
 * crash is on disk. A line that can't be written is lost; the caller goes on.
 */
export function createLifecycleLog(dataFolder: string, clock: Clock = systemClock): LifecycleLog {
  const file = join(dataFolder, 'main-lifecycle.log')
  return (message) => {
    try {
      mkdirSync(dataFolder, { recursive: true })
      appendFileSync(file, `[${new Date(clock.now()).toISOString()}] ${message}\n`, { mode: OWNER_ONLY })
    } catch {
      // there is no better place to complain
    }
  }
}
