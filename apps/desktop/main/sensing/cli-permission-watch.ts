import { randomUUID } from 'node:crypto'
import type { CliPermissionEvent } from '@kelvaron/shared'
import type { PromptRule, ScreenRules } from '../agents/screen.ts'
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

/** A screen on which something moves is looked at so often; while a question waits, beside which some agents draw on, rarely. */
const LOOK_MS = 100
const LOOK_WHILE_OPEN_MS = 1000
/**
 * What has stood the same for this long is complete: a slow agent draws it piece by piece. Before that some take no key, as
 * it may have been meant for something else.
 */
const COMPLETE_MS = 250
/** Moves within a question, some with Shift. */
const ARROW = /^(?:\x1b(?:O|\[(?:1;\d)?)[A-D])+$/
const LETTERS = /^[^\0-\x1f\d]+$/

const isDebugging = Boolean(process.env.CLIPERM_DEBUG)

interface OpenPrompt {
  readonly id: string
  /** As it stands on the screen now, and as the user was told of it. */
  readonly signature: string
  readonly toldSignature: string
  readonly rule: PromptRule
  /** The user was told only what its pane had room for. */
  readonly isFolded: boolean
  /** Its pane has got another size since then. */
  readonly isResized: boolean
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
  #nextLook: NodeJS.Timeout | undefined
  /** The prompt that stood there at the last look. */
  #seen = ''
  /** The prompt that was reported last, while it stays. */
  #open: OpenPrompt | undefined
  #suppressedId = ''
  /** The last key that was pressed at a prompt, by whomever: until the agent has read it, the screen may be out of date. */
  readonly #key: KeyOnItsWay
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
    // an answered prompt is over then, whatever stands on the screen: the next one may look the same
    this.#key = new KeyOnItsWay(options.activity, () => this.#screen.onceDrawn(() => this.agentGoesOn()))
  }

  outputCame(noticesOnly: boolean): void {
    this.#noticesOnly = noticesOnly
    this.#lookIn(this.#open ? LOOK_WHILE_OPEN_MS : LOOK_MS)
  }

  resized(): void {
    if (this.#open) this.#open = { ...this.#open, isResized: true }
  }

  /** Nobody may have been told yet of the prompt that it answers. */
  keyCame(key: string): void {
    const { rule } = this.#open ?? this.#find() ?? {}
    if (rule && mayAnswer(key, rule)) this.#key.sent()
  }

  markAnswered(): void {
    this.#key.sent()
  }

  /**
   * For a pane of another size the agent draws the same prompt anew: shorter, or so that nothing of it can be read. Its
   * input box comes back only once the prompt has gone.
   */
  get #isRedrawn(): boolean {
    if (!this.#open?.isResized || !this.#mayAsk || this.#inFront.isShell) return false
    return findInputBox(this.#screen.tail(PROMPT_LINES), this.#inFront.rules) === undefined
  }

  #isOpenOne(hit: PromptHit): boolean {
    const signature = promptSignature(hit)
    const open = this.#open
    if (!open) return false
    if (signature === open.signature) return true
    // other keys would answer something else
    if (!this.#isRedrawn || hit.rule.options !== open.rule.options) return false
    return open.isFolded || isFolded(this.#textOf(hit)) || isShortened(signature, open.toldSignature)
  }

  /** Another prompt has plainly taken the place of the open one, or none: so its key was read, also where no system tells. */
  #isReplacedBy(hit: PromptHit | undefined): boolean {
    if (!hit) return !this.#isRedrawn
    if (!this.#open || this.#open.isResized) return false
    return promptSignature(hit) !== this.#open.signature && !isFolded(this.#textOf(hit))
  }

  #textOf(hit: PromptHit): string {
    return promptExcerpt(hit, this.#screen.size.cols, this.#reports.message)
  }

  /** It may have said so itself. Whatever it asks next is a new question, also if it looks the same. */
  agentGoesOn(): void {
    this.#key.forget()
    this.#close()
    this.#seen = ''
    this.#lookIn(LOOK_MS)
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

  /** Only for whoever asks for it: a screen may show secrets, and logs are sent to others. */
  dump(tag: string): void {
    if (!isDebugging) return
    const lines = this.#screen.tail(PROMPT_LINES)
    log.info(`[debug] ${tag} ${this.#sessionId} (${lines.length} rows)`)
    for (const line of lines) log.info(`[debug] ${line}`)
  }

  dispose(): void {
    this.#key.forget()
    this.#close()
    clearTimeout(this.#nextLook)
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

  #close(): void {
    const { id } = this.#open ?? {}
    if (!id) return
    this.#open = undefined
    // the next one may be there, and is looked for sooner
    clearTimeout(this.#nextLook)
    this.#nextLook = undefined
    log.info(`prompt cleared on ${this.#sessionId}, re-armed`)
    this.#onGone(id)
  }

  #lookIn(delay: number): void {
    this.#nextLook ??= setTimeout(() => {
      this.#nextLook = undefined
      this.#screen.onceDrawn(() => this.#look())
    }, delay).unref()
  }

  #look(): void {
    // whoever asks may have ended since, or have just begun
    if (this.#open || this.#onScreen()) this.#inFront.forget()
    // and one that was killed can't take back its last word
    if (this.#inFront.isShell) this.#reports.forget()
    const hit = this.#find()
    const signature = hit ? promptSignature(hit) : ''
    if (signature !== this.#seen) {
      this.#seen = signature
      this.dump(hit ? 'seen' : 'no-match')
      this.#lookIn(COMPLETE_MS)
      return
    }
    if (this.#key.isUnread) {
      if (this.#isReplacedBy(hit)) this.agentGoesOn()
    } else if (hit) this.#tell(hit, signature)
    else if (!this.#isRedrawn) this.#close()
  }

  #tell(hit: PromptHit, signature: string): void {
    const promptText = this.#textOf(hit)
    const open = this.#isOpenOne(hit) ? this.#open : undefined
    if (open && (!open.isFolded || isFolded(promptText))) {
      this.#open = { ...open, signature }
      // once for each prompt: its agent may draw for as long as it waits
      if (this.#suppressedId !== open.id) {
        this.#suppressedId = open.id
        const prompt = `${hit.rule.cli} prompt on ${this.#sessionId}`
        log.info(`suppressed duplicate ${prompt} (signature unchanged)`)
      }
      return
    }
    if (!open) this.#close()
    const id = open?.id ?? randomUUID()
    const told = { toldSignature: signature, isFolded: isFolded(promptText) }
    this.#open = { id, signature, ...told, rule: hit.rule, isResized: false }
    this.#report(hit, id, promptText)
  }

  #report(hit: PromptHit, promptId: string, promptText: string): void {
    const { cli, options, isNotice = false } = hit.rule
    this.dump(`match ${cli}`)
    log.info(`detected ${isNotice ? 'notice' : `${cli} permission prompt`} on ${this.#sessionId}`)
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

/** Letters are written into a question, as a reason, where none of its answers is one. */
function mayAnswer(key: string, { options }: PromptRule): boolean {
  return !ARROW.test(key) && (!LETTERS.test(key) || options.some((option) => LETTERS.test(option.key)))
}
