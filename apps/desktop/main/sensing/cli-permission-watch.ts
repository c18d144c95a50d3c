import type { CliPermissionEvent } from '@kelvaron/shared'
import type { Clock } from '../kit/clock.ts'
import {
  findPrompt,
  PROMPT_LINES,
  type PromptHit,
  promptExcerpt,
  promptSignature,
} from './cli-permission-watch-rules.ts'
import type { ScreenModel } from './cli-screen.ts'
import { isAtShell } from './cli-screen-reading.ts'

/** A prompt is complete when its terminal has been silent for this long. */
const ANALYZE_DELAY_MS = 300
/** An answered prompt may stay on screen for a while, spinner and all. */
const ANSWERED_SUPPRESS_MS = 30_000
/** The echo of an automatic answer is no new prompt. */
const REPORT_COOLDOWN_MS = 2000
const ANSWER_COOLDOWN_MS = 1500
/** Short enough to see the gap between two prompts, long enough for a frame to be drawn. */
const GONE_CHECK_MS = 100

const isDebugging = Boolean(process.env.CLIPERM_DEBUG)

/** Watches the screen of one terminal for the questions of a coding agent and reports each of them once. */
export class PromptWatch {
  readonly #sessionId: string
  readonly #screen: ScreenModel
  readonly #isAgentTerminal: boolean
  readonly #clock: Clock
  readonly #onPrompt: (event: CliPermissionEvent) => void
  readonly #onGone: () => void
  #noticesOnly = false
  #analysis: NodeJS.Timeout | undefined
  #askedAnalysis: NodeJS.Timeout | undefined
  #goneCheck: NodeJS.Timeout | undefined
  #cooldownUntil = 0
  /** The prompt that was reported last, while it stays. */
  #active = ''
  #answered = ''
  #answeredUntil = 0
  #read: { revision: number; noticesOnly: boolean; hit: PromptHit | undefined } | undefined

  constructor(options: {
    readonly sessionId: string
    readonly screen: ScreenModel
    readonly isAgentTerminal: boolean
    readonly clock: Clock
    readonly onPrompt: (event: CliPermissionEvent) => void
    /** The reported prompt has left the screen. */
    readonly onGone: () => void
  }) {
    this.#sessionId = options.sessionId
    this.#screen = options.screen
    this.#isAgentTerminal = options.isAgentTerminal
    this.#clock = options.clock
    this.#onPrompt = options.onPrompt
    this.#onGone = options.onGone
  }

  outputCame(noticesOnly: boolean): void {
    this.#noticesOnly = noticesOnly
    this.#analyzeIn(ANALYZE_DELAY_MS)
    if (this.#active || this.#answered) {
      this.#goneCheck ??= setTimeout(() => {
        this.#goneCheck = undefined
        if (!this.#find()) this.#rearm()
      }, GONE_CHECK_MS).unref()
    }
  }

  /** The agent itself says that it asks: then the rest of its screen may move on. */
  agentAsks(): void {
    this.#askedAnalysis ??= setTimeout(() => {
      this.#askedAnalysis = undefined
      this.#analyze()
    }, ANALYZE_DELAY_MS).unref()
  }

  /** The agent itself says that it has stopped asking, so whatever it asks next is a new question. */
  agentGoesOn(): void {
    this.#cooldownUntil = 0
    this.#rearm()
  }

  get isPending(): boolean {
    return this.#find() !== undefined
  }

  get isNoticePending(): boolean {
    return this.#find()?.rule.isNotice === true
  }

  get signature(): string {
    const hit = this.#find()
    return hit ? promptSignature(hit) : ''
  }

  markAnswered(): void {
    const now = this.#clock.now()
    this.#answered = this.signature || this.#active
    this.#answeredUntil = now + ANSWERED_SUPPRESS_MS
    this.#cooldownUntil = Math.max(this.#cooldownUntil, now + ANSWER_COOLDOWN_MS)
  }

  dump(tag: string): void {
    const lines = this.#screen.tail(PROMPT_LINES)
    console.log(`[CliPerm][debug] ${tag} ${this.#sessionId} (${lines.length} rows)`)
    for (const line of lines) console.log(`[CliPerm][debug] ${line}`)
  }

  dispose(): void {
    clearTimeout(this.#analysis)
    clearTimeout(this.#askedAnalysis)
    clearTimeout(this.#goneCheck)
  }

  #find(): PromptHit | undefined {
    const { revision } = this.#screen
    if (this.#read?.revision !== revision || this.#read.noticesOnly !== this.#noticesOnly) {
      const scope = { isAgentTerminal: this.#isAgentTerminal, noticesOnly: this.#noticesOnly }
      const hit = isAtShell(this.#screen) ? undefined : findPrompt(this.#screen.tail(PROMPT_LINES), scope)
      this.#read = { revision, noticesOnly: this.#noticesOnly, hit }
    }
    return this.#read.hit
  }

  #rearm(): void {
    if (!this.#active && !this.#answered) return
    this.#active = ''
    this.#answered = ''
    console.log(`[CliPerm] prompt cleared on ${this.#sessionId}, re-armed`)
    this.#onGone()
  }

  #analyzeIn(delay: number): void {
    clearTimeout(this.#analysis)
    this.#analysis = setTimeout(() => this.#analyze(), delay).unref()
  }

  #analyze(): void {
    const now = this.#clock.now()
    if (now < this.#cooldownUntil) {
      if (isDebugging) console.log(`[CliPerm][debug] ${this.#sessionId} waits ${this.#cooldownUntil - now}ms`)
      // the next prompt may already be there, and nothing more be drawn
      this.#analyzeIn(this.#cooldownUntil - now)
      return
    }
    const hit = this.#find()
    if (!hit) {
      this.#debug('no-match')
      this.#rearm()
      return
    }
    const signature = promptSignature(hit)
    if (signature === this.#answered) {
      if (now < this.#answeredUntil) {
        this.#debug('answered-residual')
        return
      }
      this.#answered = ''
      this.#active = ''
      console.log(`[CliPerm] answered-sig window expired on ${this.#sessionId}, re-armed`)
    }
    if (signature === this.#active) {
      this.#debug('duplicate')
      const prompt = `${hit.rule.cli} prompt on ${this.#sessionId}`
      console.log(`[CliPerm] suppressed duplicate ${prompt} (signature unchanged)`)
      return
    }
    this.#active = signature
    this.#report(hit, now)
  }

  #report(hit: PromptHit, now: number): void {
    const { cli, options, isNotice = false } = hit.rule
    this.#debug(`match ${cli}`)
    console.log(`[CliPerm] detected ${isNotice ? 'notice' : `${cli} permission prompt`} on ${this.#sessionId}`)
    this.#cooldownUntil = now + REPORT_COOLDOWN_MS
    this.#onPrompt({
      sessionId: this.#sessionId,
      cliKind: cli,
      promptText: promptExcerpt(hit),
      options,
      notice: isNotice,
    })
  }

  #debug(tag: string): void {
    if (isDebugging) this.dump(tag)
  }
}
