import { cliKeyFromCommand, stripControlSequences } from '@kelvaron/shared'
import type { Places } from '../agents/places.ts'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import { isResumeStyleCommand, toBareCommand } from './agent-command.ts'
import { hasCliHistory } from './cli-history.ts'

const log = logOf('CliFirstRun')

const CHECKPOINTS_MS = [1500, 4000, 8000, 12_000]
/** An agent that was gone at two checks in a row, the second no earlier than this, never really started. */
const DIED_YOUNG_AFTER_MS = 8000
const FALLBACK_WINDOW_MS = 20_000

const RESUME_ERROR_RE = new RegExp(
  [
    String.raw`\bno\s+(?:[a-z0-9]+\s+){0,3}(?:conversations?|sessions?)\b[\s\S]{0,40}?\b(?:found|exist|to\s+continue|to\s+resume)\b`,
    String.raw`\b(?:conversations?|sessions?)\b[^.\n]{0,40}?\bnot\s+found\b`,
    String.raw`\bnothing\s+to\s+resume\b`,
    String.raw`\bresume\s+failed\b`,
    String.raw`\bno\s+rollout\b`,
    String.raw`\bdeferred\s+tool\s+marker\b`,
    String.raw`\bresumed\s+session\b`,
    '没有(?:可继续|找到)的?会话',
  ].join('|'),
  'i',
)
/** There is a conversation, but its provider is gone: an empty one in its place would look as if it were lost. */
const CANNOT_CONTINUE_RE = /\b(?:no longer|not) configured\b/i
/** What shells say of a command that they don't know. */
export const CLI_NOT_FOUND_RE =
  /is not recognized as |不是内部或外部命令|command (?:'.+' )?not found|未找到命令|找不到命令|unknown command|\bsh: (?:\d+: )?\S+: not found/i
const CLI_COMPLAIN_RE = /\berror\b|exception|\bfailed\b|cannot |\bno\b.{0,30}?\bfound\b|失败|错误|无法|找不到/i

interface InitialCommandPlan {
  readonly cmd: string
  /** There was nothing to continue, so a fresh conversation is started. */
  readonly downgraded: boolean
  readonly resume: boolean
}

/** In a folder where an agent has never run, a command that continues its last conversation would only fail. */
export function planInitialCliCommand(command: string, cwd: string, places: Places): InitialCommandPlan {
  const cli = cliKeyFromCommand(command)
  const resume = isResumeStyleCommand(command)
  const downgraded = cli !== undefined && resume && !hasCliHistory(cli, cwd, places)
  return { cmd: downgraded ? toBareCommand(command) : command, downgraded, resume }
}

interface ResumeFallback {
  readonly id: string
  readonly bareCmd: string
  readonly write: (data: string) => void
  readonly userHasTyped: () => boolean
  readonly exitedToBareShell: () => boolean
}

interface ArmedFallback extends ResumeFallback {
  readonly armedAt: number
  readonly timers: NodeJS.Timeout[]
  errorSeen: boolean
  complainSeen: boolean
  notFoundSeen: boolean
  cannotContinue: boolean
  /** Checks in a row that found the agent gone. */
  bareStreak: number
}

interface ResumeSignals {
  readonly cannotContinue: boolean
  readonly notFoundSeen: boolean
  readonly userHasTyped: boolean
  readonly atBareShell: boolean
  readonly errorSeen: boolean
  readonly complainSeen: boolean
  readonly diedYoung: boolean
}

function planResumeFallback(signals: ResumeSignals): 'rewrite' | 'skip' {
  if (signals.cannotContinue || signals.notFoundSeen || signals.userHasTyped || !signals.atBareShell) return 'skip'
  return signals.errorSeen || (signals.complainSeen && signals.diedYoung) ? 'rewrite' : 'skip'
}

/**
 * Watches the first seconds of agents that should continue a conversation. One that can't, and has left the user at a
 * bare shell, is started once more without that wish.
 */
export class ResumeFallbacks {
  readonly #armed = new Map<string, ArmedFallback>()

  armCliResumeFallback(fallback: ResumeFallback): void {
    this.clearCliResumeFallback(fallback.id)
    const armed: ArmedFallback = {
      ...fallback,
      armedAt: steadyNow(),
      timers: [],
      errorSeen: false,
      complainSeen: false,
      notFoundSeen: false,
      cannotContinue: false,
      bareStreak: 0,
    }
    for (const delay of CHECKPOINTS_MS) armed.timers.push(setTimeout(() => this.#check(armed), delay))
    armed.timers.push(setTimeout(() => this.clearCliResumeFallback(fallback.id), FALLBACK_WINDOW_MS))
    this.#armed.set(fallback.id, armed)
  }

  feedCliResumeFallback(id: string, data: string): void {
    const armed = this.#armed.get(id)
    if (!armed) return
    const text = stripControlSequences(data).replaceAll('\r', '')
    armed.errorSeen ||= RESUME_ERROR_RE.test(text)
    armed.complainSeen ||= CLI_COMPLAIN_RE.test(text)
    armed.notFoundSeen ||= CLI_NOT_FOUND_RE.test(text)
    armed.cannotContinue ||= CANNOT_CONTINUE_RE.test(text)
  }

  clearCliResumeFallback(id: string): void {
    for (const timer of this.#armed.get(id)?.timers ?? []) clearTimeout(timer)
    this.#armed.delete(id)
  }

  dispose(): void {
    for (const id of [...this.#armed.keys()]) this.clearCliResumeFallback(id)
  }

  #check(armed: ArmedFallback): void {
    const atBareShell = armed.exitedToBareShell()
    armed.bareStreak = atBareShell ? armed.bareStreak + 1 : 0
    const diedYoung = armed.bareStreak >= 2 && steadyNow() - armed.armedAt >= DIED_YOUNG_AFTER_MS
    const { id, bareCmd, errorSeen, complainSeen, notFoundSeen, cannotContinue, bareStreak } = armed
    const signals = {
      cannotContinue,
      notFoundSeen,
      userHasTyped: armed.userHasTyped(),
      atBareShell,
      errorSeen,
      complainSeen,
      diedYoung,
    }
    if (planResumeFallback(signals) === 'skip') return
    const seen = `errorText=${errorSeen} complain=${complainSeen} bareStreak=${bareStreak}`
    log.info(`${id} 续会话没起来（${seen}）→ 自动补发裸命令 "${bareCmd}"`)
    this.clearCliResumeFallback(id)
    armed.write(`${bareCmd}\r`)
  }
}
