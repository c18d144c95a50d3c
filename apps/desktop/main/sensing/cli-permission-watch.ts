import { randomUUID } from 'node:crypto'
import type { CliPermissionEvent } from '@kelvaron/shared'
import type { PromptRule, ScreenRules } from '../agents/screen.ts'
import { steadyNow } from '../kit/clock.ts'
import { logOf } from '../kit/log.ts'
import type { ProgramActivity } from '../terminals/terminals.ts'
import type { AgentReports } from './agent-reports.ts'
import { KeyOnItsWay } from './key-on-its-way.ts'
import type { ProgramInFront } from './program-in-front.ts'
import {
  findPrompt,
  isCursorAway,
  isFolded,
  isShortened,
  PROMPT_LINES,
  type PromptHit,
  promptExcerpt,
  promptSignature,
} from './prompt-reading.ts'
import type { ScreenModel } from './screen-model.ts'
import { findInputBox } from './screen-reading.ts'

const log = logOf('CliPerm')

/** A prompt is complete when its terminal has been silent for this long. */
const ANALYZE_DELAY_MS = 300
/** The echo of an automatic answer is no new prompt. */
const REPORT_COOLDOWN_MS = 2000
const ANSWER_COOLDOWN_MS = 1500
/** Moves within a menu and answers nothing. */
const ARROW = /^(?:\x1b[[O][A-D])+$/
/** Short enough to see the gap between two prompts, long enough for a frame to be drawn. */
const GONE_CHECK_MS = 100

const isDebugging = Boolean(process.env.CLIPERM_DEBUG)

interface OpenPrompt {
  readonly id: string
  /** As it stands on the screen now, and as the user was told of it. */
  readonly signature: string
  readonly toldSignature: string
  readonly rule: PromptRule
  /** The user was told only what its pane had room for. */
  readonly isFolded: boolean
  /** Since it was last seen, its pane has got another size, or a key has come that may have answered it. */
  readonly isResized: boolean
  readonly isTouched: boolean
}

/** Watches the screen of one terminal for the questions of a coding agent and reports each of them once. */
export class PromptWatch {
  readonly #sessionId: string
  readonly #screen: ScreenModel
  readonly #reports: AgentReports
  readonly #isAgentTerminal: boolean
  readonly #inFront: ProgramInFront
  readonly #onPrompt: (event: CliPermissionEvent) => void
  readonly #onGone: (promptId: string) => void
  #noticesOnly = false
  #analysis: NodeJS.Timeout | undefined
  #askedAnalysis: NodeJS.Timeout | undefined
  #goneCheck: NodeJS.Timeout | undefined
  #cooldownUntil = 0
  /** The prompt that was reported last, while it stays. */
  #open: OpenPrompt | undefined
  #suppressedId = ''
  #answered = ''
  /** The last key that was pressed at a prompt, by whomever: until the agent has read it, the screen may be out of date. */
  readonly #key: KeyOnItsWay
  /** The last key came after the last output: it may have answered a prompt that nobody has been told of. */
  #isTypedLast = false
  #read: { revision: number; rules: ScreenRules; noticesOnly: boolean; hit: PromptHit | undefined } | undefined

  constructor(options: {
    readonly sessionId: string
    readonly screen: ScreenModel
    readonly reports: AgentReports
    readonly isAgentTerminal: boolean
    readonly inFront: ProgramInFront
    readonly activity: () => Promise<ProgramActivity | undefined>
    readonly onPrompt: (event: CliPermissionEvent) => void
    /** The reported prompt has left the screen, or another one has taken its place. */
    readonly onGone: (promptId: string) => void
  }) {
    this.#sessionId = options.sessionId
    this.#screen = options.screen
    this.#reports = options.reports
    this.#isAgentTerminal = options.isAgentTerminal
    this.#inFront = options.inFront
    this.#onPrompt = options.onPrompt
    this.#onGone = options.onGone
    // the prompt may still be there
    this.#key = new KeyOnItsWay(options.activity, () => this.#screen.onceDrawn(() => this.#analyze()))
  }

  outputCame(noticesOnly: boolean): void {
    this.#noticesOnly = noticesOnly
    this.#isTypedLast = false
    this.#analyzeIn(ANALYZE_DELAY_MS)
    if (this.#open || this.#answered) {
      this.#goneCheck ??= setTimeout(() => {
        this.#goneCheck = undefined
        this.#screen.onceDrawn(() => {
          // a slow agent draws piece by piece
          if (!this.#key.isUnread && !this.#isRedrawn && this.#signature !== this.#open?.signature) this.#rearm()
        })
      }, GONE_CHECK_MS).unref()
    }
  }

  resized(): void {
    if (this.#open) this.#open = { ...this.#open, isResized: true }
  }

  keyCame(key: string): void {
    if (ARROW.test(key)) return
    this.#isTypedLast = true
    if (!this.#open) return
    this.#touch()
    this.#key.sent()
  }

  #touch(): void {
    if (this.#open) this.#open = { ...this.#open, isTouched: true }
  }

  /**
   * For a pane of another size the agent draws the same prompt anew: shorter, or so that nothing of it can be read. Its
   * input box comes back only once the prompt has gone.
   */
  get #isRedrawn(): boolean {
    if (!this.#open?.isResized || this.#open.isTouched || !this.#mayAsk || this.#inFront.isShell) return false
    return findInputBox(this.#screen.tail(PROMPT_LINES), this.#inFront.rules) === undefined
  }

  #isOpenOne(hit: PromptHit): boolean {
    const signature = promptSignature(hit)
    const open = this.#open
    // cut short it looks like the next one, and that one has not been allowed
    if (!open || (open.isTouched && isFolded(this.#textOf(hit)))) return false
    if (signature === open.signature) return true
    // other keys would answer something else
    if (!this.#isRedrawn || hit.rule.options !== open.rule.options) return false
    return open.isFolded || isFolded(this.#textOf(hit)) || isShortened(signature, open.toldSignature)
  }

  /** Until a key has arrived whatever looks like the prompt that it was meant for is that one. */
  #mayBeOpenOne(signature: string, text: string): boolean {
    return signature === this.#open?.signature || this.#open?.isResized === true || isFolded(text)
  }

  #textOf(hit: PromptHit): string {
    return promptExcerpt(hit, this.#screen.size.cols, this.#reports.message)
  }

  /** The agent itself says that it asks: then the rest of its screen may move on. */
  agentAsks(): void {
    this.#askedAnalysis ??= setTimeout(() => {
      this.#askedAnalysis = undefined
      this.#screen.onceDrawn(() => this.#analyze())
    }, ANALYZE_DELAY_MS).unref()
  }

  /** The agent itself says that it has stopped asking, so whatever it asks next is a new question. */
  agentGoesOn(): void {
    this.#cooldownUntil = 0
    this.#rearm()
  }

  get isPending(): boolean {
    return this.#find() !== undefined || this.#isRedrawn
  }

  /** That very prompt still waits for its answer, and an agent would get it. */
  isOpen(promptId: string): boolean {
    if (this.#open?.id !== promptId || this.#key.isUnread) return false
    this.#inFront.forget()
    const hit = this.#find()
    return hit ? this.#isOpenOne(hit) : this.#isRedrawn
  }

  get isCursorAway(): boolean {
    const hit = this.#find()
    return !hit || isCursorAway(hit)
  }

  get #signature(): string {
    const hit = this.#find()
    return hit ? promptSignature(hit) : ''
  }

  /** It counts for this prompt alone: an agent may ask exactly the same once more. */
  markAnswered(): void {
    const now = steadyNow()
    this.#touch()
    this.#answered = this.#signature || this.#open?.signature || ''
    this.#key.sent()
    this.#cooldownUntil = Math.max(this.#cooldownUntil, now + ANSWER_COOLDOWN_MS)
  }

  /** Only for whoever asks for it: a screen may show secrets, and logs are sent to others. */
  dump(tag: string): void {
    if (!isDebugging) return
    const lines = this.#screen.tail(PROMPT_LINES)
    log.info(`[debug] ${tag} ${this.#sessionId} (${lines.length} rows)`)
    for (const line of lines) log.info(`[debug] ${line}`)
  }

  dispose(): void {
    clearTimeout(this.#analysis)
    clearTimeout(this.#askedAnalysis)
    clearTimeout(this.#goneCheck)
    this.#key.forget()
    this.#close()
  }

  /** The question that an agent asks now. A screen may show anything: a text, a log, an old prompt. */
  #find(): PromptHit | undefined {
    const hit = this.#onScreen()
    return hit && this.#mayAsk && (hit.isAtEnd || this.#inFront.agent !== 'unknown') ? hit : undefined
  }

  /** An agent is there, and doesn't say that it does something else. */
  get #mayAsk(): boolean {
    const { word, wantsOpinion } = this.#reports
    return (!word || word === 'asking') && !wantsOpinion && this.#inFront.agent !== 'no'
  }

  #onScreen(): PromptHit | undefined {
    const { revision } = this.#screen
    const { rules } = this.#inFront
    const read = this.#read
    if (read?.revision === revision && read.rules === rules && read.noticesOnly === this.#noticesOnly) return read.hit
    const scope = { isAgentTerminal: this.#isAgentTerminal, noticesOnly: this.#noticesOnly }
    const hit = this.#inFront.isShell ? undefined : findPrompt(this.#screen.tail(PROMPT_LINES), scope, rules)
    this.#read = { revision, rules, noticesOnly: this.#noticesOnly, hit }
    return hit
  }

  #rearm(): void {
    if (!this.#open && !this.#answered) return
    this.#key.forget()
    this.#answered = ''
    log.info(`prompt cleared on ${this.#sessionId}, re-armed`)
    this.#close()
  }

  #close(): void {
    const { id } = this.#open ?? {}
    this.#open = undefined
    if (id) this.#onGone(id)
  }

  #analyzeIn(delay: number): void {
    clearTimeout(this.#analysis)
    this.#analysis = setTimeout(() => this.#screen.onceDrawn(() => this.#analyze()), delay).unref()
  }

  #analyze(): void {
    const now = steadyNow()
    if (now < this.#cooldownUntil) {
      if (isDebugging) log.info(`[debug] ${this.#sessionId} waits ${this.#cooldownUntil - now}ms`)
      // the next prompt may already be there, and nothing more be drawn
      this.#analyzeIn(this.#cooldownUntil - now)
      return
    }
    // nothing more may be drawn after an agent's end
    this.#inFront.forget()
    // and one that was killed can't take back its last word
    if (this.#inFront.isShell) this.#reports.forget()
    const hit = this.#find()
    if (!hit) {
      this.dump('no-match')
      if (!this.#isRedrawn) this.#rearm()
      return
    }
    const signature = promptSignature(hit)
    const promptText = this.#textOf(hit)
    const isAnswered = signature === this.#answered
    if (this.#isTypedLast && !this.#open && !this.#key.isUnread) {
      this.#isTypedLast = false
      this.#key.sent()
      return
    }
    if (this.#key.isUnread && (isAnswered || !this.#open || this.#mayBeOpenOne(signature, promptText))) {
      this.dump('answered-residual')
      return
    }
    this.#key.forget()
    const open = !isAnswered && this.#isOpenOne(hit) ? this.#open : undefined
    if (open && (!open.isFolded || isFolded(promptText))) {
      this.#open = { ...open, signature, isResized: open.isResized && !open.isTouched, isTouched: false }
      this.dump('duplicate')
      // once for each prompt: its agent may draw it twice a second for hours
      if (this.#suppressedId !== open.id) {
        this.#suppressedId = open.id
        const prompt = `${hit.rule.cli} prompt on ${this.#sessionId}`
        log.info(`suppressed duplicate ${prompt} (signature unchanged)`)
      }
      return
    }
    this.#answered = ''
    if (!open) this.#close()
    const id = open?.id ?? randomUUID()
    const told = { toldSignature: signature, isFolded: isFolded(promptText) }
    this.#open = { id, signature, ...told, rule: hit.rule, isResized: false, isTouched: false }
    this.#report(hit, id, promptText, now)
  }

  #report(hit: PromptHit, promptId: string, promptText: string, now: number): void {
    const { cli, options, isNotice = false } = hit.rule
    this.dump(`match ${cli}`)
    log.info(`detected ${isNotice ? 'notice' : `${cli} permission prompt`} on ${this.#sessionId}`)
    this.#cooldownUntil = now + REPORT_COOLDOWN_MS
    this.#onPrompt({
      sessionId: this.#sessionId,
      promptId,
      cliKind: cli,
      promptText,
      options,
      notice: isNotice,
    })
  }
}
