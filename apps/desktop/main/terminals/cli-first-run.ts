import { cliKeyFromCommand, stripControlSequences } from '@kelvaron/shared'
import type { Places } from '../agents/places.ts'
import { steadyNow } from '../kit/clock.ts'
import { isResumeStyleCommand, toBareCommand } from './agent-command.ts'
import { hasCliHistory } from './cli-history.ts'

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

interface FirstStart {
  /** The same without the wish to continue. */
  readonly bareCmd: string
  readonly write: (data: string) => void
  readonly userHasTyped: () => boolean
  readonly exitedToBareShell: () => boolean
}

/**
 * Watches the first seconds of an agent that should continue a conversation. One that can't, and has left the user at a
 * bare shell, is started once more without that wish.
 */
export class ResumeFallback {
  readonly #start: FirstStart
  readonly #armedAt = steadyNow()
  /** None once it is over. */
  readonly #timers: NodeJS.Timeout[]
  #saysWhy = false
  #complains = false
  /** Started once more it would say the same, or seem to have lost the conversation. */
  #isHopeless = false
  /** Checks in a row that found the agent gone. */
  #bareStreak = 0

  constructor(start: FirstStart) {
    this.#start = start
    this.#timers = CHECKPOINTS_MS.map((delay) => setTimeout(() => this.#check(), delay))
    this.#timers.push(setTimeout(() => this.dispose(), FALLBACK_WINDOW_MS))
  }

  feed(data: string): void {
    if (this.#timers.length === 0) return
    const text = stripControlSequences(data).replaceAll('\r', '')
    this.#saysWhy ||= RESUME_ERROR_RE.test(text)
    this.#complains ||= CLI_COMPLAIN_RE.test(text)
    this.#isHopeless ||= CLI_NOT_FOUND_RE.test(text) || CANNOT_CONTINUE_RE.test(text)
  }

  dispose(): void {
    for (const timer of this.#timers.splice(0)) clearTimeout(timer)
  }

  #check(): void {
    const { bareCmd, write, userHasTyped, exitedToBareShell } = this.#start
    const isAtShell = exitedToBareShell()
    this.#bareStreak = isAtShell ? this.#bareStreak + 1 : 0
    const diedYoung = this.#bareStreak >= 2 && steadyNow() - this.#armedAt >= DIED_YOUNG_AFTER_MS
    const hasFailed = this.#saysWhy || (this.#complains && diedYoung)
    if (!isAtShell || !hasFailed || this.#isHopeless || userHasTyped()) return
    this.dispose()
    write(`${bareCmd}\r`)
  }
}
