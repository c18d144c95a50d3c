/** What one look at a service has shown. `process` is missing where the server doesn't tell. */
export type ServiceSign =
  | { readonly state: 'down' }
  /** It says itself that it is healthy. */
  | { readonly state: 'healthy'; readonly process?: string | undefined }
  | { readonly state: 'runs'; readonly process: string }
  /** Its address answers, but says nothing of health. */
  | { readonly state: 'answers'; readonly process?: string | undefined; readonly forMs: number }

/** All that is known when a look is judged. */
export interface StartLook {
  readonly sign: ServiceSign
  /** From before the start. */
  readonly old: ServiceSign
  /** The look before this one. */
  readonly last: ServiceSign
  readonly hasBeenDown: boolean
  readonly command: 'runs' | 'ended well' | 'failed'
  /** Since the command was typed. */
  readonly waitedMs: number
}

/** `old`: what answers is certainly not what should have been started. */
export type StartVerdict = 'ready' | 'old' | 'wait'

/** Services are replaced faster than anybody looks, so where the process isn't known, some time has to pass. */
const UNKNOWN_PROCESS_MS = 5000
const UNKNOWN_PROCESS_WHILE_RUNNING_MS = 30_000
/** A service may take its time to stop. One that stays had no need of a new start. */
const SAME_PROCESS_MS = 15_000
const SAME_PROCESS_WHILE_RUNNING_MS = 60_000
const ANSWERING_MS = 15_000
const SETTLED_MS = 10_000

export function judgeStart(look: StartLook): StartVerdict {
  const { sign, last, command } = look
  if (sign.state === 'down') return 'wait'
  if (mayBeOld(look)) {
    const verdict = judgeOld(look)
    if (verdict !== 'ready') return verdict
  } else if (command === 'failed' && sign.state === 'answers') return 'wait'
  if (sign.state === 'healthy') return 'ready'
  if (sign.state === 'answers') return sign.forMs >= ANSWERING_MS ? 'ready' : 'wait'
  // many fall over only when they have read their settings
  const isSame = last.state === 'runs' && last.process === sign.process
  return isSame && look.waitedMs >= SETTLED_MS ? 'ready' : 'wait'
}

function mayBeOld({ sign, old, hasBeenDown }: StartLook): boolean {
  if (sign.state === 'down' || old.state === 'down' || hasBeenDown) return false
  return sign.process === undefined || old.process === undefined || sign.process === old.process
}

function judgeOld({ sign, command, waitedMs }: StartLook): StartVerdict {
  if (command === 'failed') return 'old'
  const isKnown = sign.state !== 'down' && sign.process !== undefined
  if (command === 'ended well') return waitedMs >= (isKnown ? SAME_PROCESS_MS : UNKNOWN_PROCESS_MS) ? 'ready' : 'wait'
  if (isKnown) return waitedMs >= SAME_PROCESS_WHILE_RUNNING_MS ? 'old' : 'wait'
  return waitedMs >= UNKNOWN_PROCESS_WHILE_RUNNING_MS ? 'ready' : 'wait'
}
