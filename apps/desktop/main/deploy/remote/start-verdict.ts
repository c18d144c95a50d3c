/** What one look at a service has shown. `process` is missing where the server doesn't tell. */
export type ServiceSign =
  | { readonly state: 'down' }
  /** It says itself that it is healthy. `forMs`: how long the same process has been seen so. */
  | { readonly state: 'healthy'; readonly process?: string | undefined; readonly forMs: number }
  | { readonly state: 'runs'; readonly process: string; readonly forMs: number }
  /** Its address answers, but says nothing of health. */
  | { readonly state: 'answers'; readonly process?: string | undefined; readonly forMs: number }

/** All that is known when a look is judged. */
export interface StartLook {
  readonly sign: ServiceSign
  /** From before the start. */
  readonly old: ServiceSign
  readonly hasBeenDown: boolean
  readonly command: 'runs' | 'ended well' | 'failed'
  /** Since the command has ended. */
  readonly endedForMs: number
}

/**
 * `old`: what answers is certainly not what should have been started. `unclear`: it may be either, and the command still
 * runs. That may be the service itself, or a build before its start.
 */
type StartVerdict = 'ready' | 'old' | 'wait' | 'unclear'

/** Services are replaced faster than anybody looks, so where the process isn't known, some time has to pass. */
const UNKNOWN_PROCESS_MS = 5000
/** A service may take its time to stop. One that stays had no need of a new start. */
const SAME_PROCESS_MS = 15_000
/** Many fall over only when they have read their settings, or given up on a database. */
export const SETTLED_MS = { healthy: 10_000, runs: 10_000, answers: 15_000 }

export function judgeStart(look: StartLook): StartVerdict {
  const { sign, command, endedForMs } = look
  if (sign.state === 'down') return 'wait'
  if (mayBeOld(look)) {
    if (command === 'failed') return 'old'
    if (command === 'runs') return 'unclear'
    if (endedForMs < (sign.process === undefined ? UNKNOWN_PROCESS_MS : SAME_PROCESS_MS)) return 'wait'
  } else if (command === 'failed' && sign.state === 'answers') return 'wait'
  return sign.forMs >= SETTLED_MS[sign.state] ? 'ready' : 'wait'
}

/** What answers may be the service from before the start. */
export function mayBeOld({ sign, old, hasBeenDown }: StartLook): boolean {
  if (sign.state === 'down' || old.state === 'down' || hasBeenDown) return false
  return sign.process === undefined || old.process === undefined || sign.process === old.process
}
