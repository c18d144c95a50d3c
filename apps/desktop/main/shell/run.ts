import type { Host } from '../host/host.ts'
import type { EnvReader } from '../kit/env-utils.ts'
import type { LifecycleLog } from '../kit/log-file.ts'
import type { AppState } from './app-state.ts'

/** What the whole run stands on, known before the first window. */
export interface Run {
  readonly host: Host
  readonly dataFolder: string
  readonly home: string
  /** Where `.env.local` and `.env` lie. */
  readonly kelvaronRoot: string
  /** Shared by all rooms: a folder that comes to its search path reaches every terminal started later. */
  readonly environment: Record<string, string | undefined>
  readonly readEnv: EnvReader
  readonly lifecycleLog: LifecycleLog
  readonly state: AppState
  /** Pages come from a development server. */
  readonly devServer: boolean
  /** The one way to quit: no window refuses to close after it. */
  requestQuit(): void
}
